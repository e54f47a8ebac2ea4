// From a page to the stories that can be edited on it.
#pragma once

#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "dkd/edit/dksel.h"

/// The stories that have text on a page, as they are now, in reading order. They belong to the document and stay until
/// one of their pages changes otherwise or leaves memory. Changes no object. Returns 0 or an error code.
int vnkPageBeginEdit(DKPage* page, std::vector<DKTLStory*>& stories);

/// Who asks next gets new stories, for texts are read otherwise now (DKSettings).
void vnkDocRereadTexts(DKDoc* doc);

/// Takes the next pages of a long text into its story, which ends before them, and lets its text flow on there.
int vnkStoryAddPages(DKTLStory& story);

/// Within its block one story changes pages, or a new one comes: all others that are known still hold afterwards,
/// unless they had objects in common with it.
class VNKOtherStories {
 public:
  explicit VNKOtherStories(DKDoc* doc, const DKTLStory* changing = nullptr);
  ~VNKOtherStories();
  VNKOtherStories(const VNKOtherStories&) = delete;
  VNKOtherStories& operator=(const VNKOtherStories&) = delete;

 private:
  DKDoc* doc_;
  std::vector<std::shared_ptr<DKTLStory>> others_;
};

/// Objects of the pages were moved by so much while a story changed, or have gone to other pages. All other stories
/// that are known go with theirs, but those that have lost some are made anew for whoever asks next.
void vnkStoriesFollow(const DKTLStory& changing, const std::unordered_map<const DKVisual*, Point>& moved,
                      const std::unordered_set<const DKVisual*>& gone);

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

/// Makes a frame on an empty place, `box` of the page as it is shown, and puts a line of text into it. The frame keeps
/// its width and grows down to the next text. `at` is behind the text then. An error when no font has the letters.
int vnkPageNewTextBox(DKPage* page, const Rect& box, DKFont* font, double size, istrview text, DKTLSelection& at);

/// An empty frame, likewise, which may grow as far; `fromRight`: its lines are read from there.
DKTLGalley vnkPageNewGalley(DKPage* page, const Rect& box, bool fromRight);

/// Lets the text of a story flow on into the frames of another one; that one is gone then.
int vnkLinkStories(DKTLStory& story, DKTLStory& next);
/// Takes a frame out of a story that has others. It has a story of its own then.
int vnkUnlinkGalley(DKTLStory& story, std::uint32_t galley);
