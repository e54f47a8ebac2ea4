// The numbers of a list or of sections when some of them go: "4." follows "2." then, and becomes "3.". Each takes the
// number of the one before it as that is written, so it has the same letters, wherever these come from.
#pragma once

#include <functional>
#include <vector>

#include "dkd/visual/dkpagetext.h"

struct DKPage;

class VNKCountedLabels {
 public:
  /// `goes` tells it of a letter by its place.
  VNKCountedLabels(DKPage* page, const std::function<bool(const Rect&)>& goes);
  /// Puts them where they are to be, before anything has gone, and "4.1" follows "4.". Returns 0 or an error code.
  int CountOn();

 private:
  struct Label {
    istr before, after;
    int value;
    Rect box;
    double size;
    bool goes;
    bool sentence;  ///< the line says one
    DKPageText letters;
    istr GetNumber() const { return before + utf8toistr(std::to_string(value)); }
  };
  static bool areAlike(const Label& a, const Label& b);

  DKPage* page_;
  std::vector<Label> labels_;    ///< of one list, from the first that goes
  std::size_t count_ = 0;        ///< of those that go
  std::vector<DKPageText> all_;  ///< numbers of the page
};
