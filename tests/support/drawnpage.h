// A page of a small PDF as pixels.
#pragma once

#include <memory>
#include <string>

#include "rip/ripsurface.h"
#include "tests/support/pdfbuilder.h"

struct DKDoc;

class DrawnPage {
 public:
  explicit DrawnPage(const PdfBuilder& pdf, double scale = 1);
  DrawnPage(DKDoc* doc, double scale, int page = 0);

  /// The colour at a point of the page, as "RRGGBB".
  std::string At(double x, double y) const;
  /// The largest difference of any pixel's colour value.
  int Difference(const DrawnPage& other) const;
  bool ok() const { return surface_ != nullptr; }
  /// As a PNG file, for people to look at.
  void Save(const std::string& path) const;

 private:
  void draw(DKDoc* doc, int page);
  double scale_;
  std::unique_ptr<RipSurface> surface_;
};
