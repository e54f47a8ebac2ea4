// What kind of text paragraphs are: headlines, bylines, captions, or whatever the author's program calls them.
#pragma once

struct VNKPage;
struct VNKPageItems;

/// Fills ParaInfo::entity of the page's items. Its articles are found already, where these are wanted.
void vnkItemsNameEntities(VNKPageItems& items, const VNKPage& page);
