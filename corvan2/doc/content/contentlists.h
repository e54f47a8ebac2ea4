// Lists whose items are parted by other things.
#pragma once

struct VNKContent;

/// Each story knows its own lists. Where program text, notes or pictures part the items, each of them is a story by
/// itself: then only the whole page tells that "2." goes on from "1.".
void vnkContentFindLists(VNKContent& content);
