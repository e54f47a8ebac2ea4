// From a page to the stories that can be edited on it.
#pragma once

#include <memory>
#include <vector>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dksel.h"

/// The stories that have text on a page, as they are now, in reading order. They belong to the document and stay until
/// one of their pages changes otherwise or leaves memory. Changes no object. Returns 0 or an error code.
int vnkPageBeginEdit(DKPage* page, std::vector<DKTLStory*>& stories);

/// Who asks next gets new stories, for texts are read otherwise now (DKSettings).
void vnkDocRereadTexts(DKDoc* doc);

/// Takes the next pages of a long text into its story, which ends before them, and lets its text flow on there.
int vnkStoryAddPages(DKTLStory& story);

struct VNKPage;
/// What stands on a page, as its stories are made from it: each line has texts of its own.
std::shared_ptr<const VNKPage> vnkPageGetAnalysis(DKPage* page);

struct DKTextFrame;
/// The texts of a page that say they stand in this frame get one of their own, with the paragraphs that are seen there;
/// so far they only say which of them begins a line. Returns 0 or an error code.
int vnkPageStoreBox(DKPage* page, const DKTextFrame* frame);

/// Who goes through the stories of a document (dkDocForEachPage) lets so many pages stay: they can reach back to them.
constexpr int kPagesOfStory = 9;
class VNKPagesRead : public DKPageWalk {
 public:
  explicit VNKPagesRead(DKDoc* doc) : DKPageWalk(doc, kPagesOfStory) {}
};
