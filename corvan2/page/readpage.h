// Reads pages: whoever wants to know what stands on one begins here.
#pragma once

#include <memory>
#include <vector>

#include "corvan2/page/basics/vnkpage.h"

/// `alone`: without looking at the pages around, which tell the headers, the leading and where lines break.
/// `copies`: with words that are printed over themselves to look bold, each as often as it stands there.
VNKPage vnkPageAnalyse(DKPage* page, bool alone = false, bool copies = false);
/// The same reading for all who ask until the page changes; it belongs to them all. Names objects of the page, so
/// nobody keeps it for longer than these.
std::shared_ptr<const VNKPage> vnkPageRead(DKPage* page);
/// The texts of one stored frame, read as if they stood on the page alone: one frame that nobody has stored yet. Its
/// lines stay, its paragraphs are found anew.
VNKPage vnkPageReadBox(DKPage* page, const DKTextFrame* frame);
/// Stories that were made from it have noted their frames with the texts: the reading says the same and still holds.
void vnkPageKeepReading(DKPage* page);
/// Texts are read otherwise from now on (DKSettings).
void vnkDocForgetReadings(DKDoc* doc);

/// What people have drawn around text that is to keep to itself.
std::vector<Rect> vnkPageGetZones(const DKPage* page);
/// The reading for texts of pages, without the pages around. `copies`: see vnkPageAnalyse. `values` are read with what
/// they belong to.
VNKPage vnkPageAnalyseInRows(DKPage* page, bool copies, bool values);
