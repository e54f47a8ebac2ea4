// Text that isn't under the caret, as selections of its stories: that of the objects which the object tool has
// selected, or what is marked on pages. Formats change it like text under the caret.
#pragma once

#include <functional>
#include <map>
#include <vector>

#include "dkd/edit/dksel.h"

class CMainFrame;
struct DKPage;
struct DKVisual;
struct Quad;

/// What lies under these places, given by page, in the order of the text. Pages that can't be edited have none.
std::vector<DKTLSelection> FindMarkedTexts(const std::map<int, std::vector<Quad>>& places);

class TextObjects {
 public:
  explicit TextObjects(CMainFrame& frame) : frame_(frame) {}

  struct Selected {
    DKPage* page = nullptr;      ///< the first one of marked texts
    std::vector<DKVisual*> all;  ///< none where text is marked
    std::vector<DKTLSelection> texts;
  };
  Selected Get() const;

  /// Each returns an error code.
  using Change = std::function<int(DKTLSelection& range)>;
  /// One step for Undo; the objects stay selected. Returns 0 where nothing was selected.
  int Edit(const char* name, const Change& change);
  /// The same with whole paragraphs, each of them once.
  int EditParas(const char* name, const Change& change);

 private:
  int edit(const char* name, Selected& objects, std::vector<DKTLSelection>& ranges, const Change& change);

  CMainFrame& frame_;
};
