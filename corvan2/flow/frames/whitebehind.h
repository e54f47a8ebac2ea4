// How far below the last paragraph of a text one stands that is typed behind it: nothing there shows it.
#pragma once

struct VNKGalley;
struct VNKPage;

/// In points beyond the leading. As much as running text has elsewhere on the page; where that has no other paragraphs,
/// as much as parts this one from what stands around it. 0 for names, addresses and labels: a line more belongs to
/// them.
double vnkGalleyGetWhiteBehind(const VNKPage& page, const VNKGalley& galley);
