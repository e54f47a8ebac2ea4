// Text that the object tool has selected, as selections of its stories: formats change it like text under the caret.
#pragma once

#include <functional>
#include <vector>

#include "dkd/edit/dksel.h"

class CMainFrame;
struct DKPage;
struct DKVisual;

class TextObjects {
 public:
  explicit TextObjects(CMainFrame& frame) : frame_(frame) {}

  struct Selected {
    DKPage* page = nullptr;
    std::vector<DKVisual*> all;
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
