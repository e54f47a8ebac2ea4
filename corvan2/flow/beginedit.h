// From a page to the stories that can be edited on it.
#pragma once

#include <memory>
#include <vector>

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

/// For those who go through a document page by page: pages that weren't in memory leave it again when no story of the
/// pages behind reaches back to them, and the last ones with this object.
class VNKPagesRead {
 public:
  explicit VNKPagesRead(DKDoc* doc);
  ~VNKPagesRead();
  VNKPagesRead(const VNKPagesRead&) = delete;
  VNKPagesRead& operator=(const VNKPagesRead&) = delete;

  void Leave(int page) const;  ///< for the next one

 private:
  void release(int page) const;

  DKDoc* doc_;
  std::vector<bool> loaded_;  ///< at first
};
