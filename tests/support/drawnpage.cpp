#include "tests/support/drawnpage.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "dkd/document/dkdoc.h"
#include "global/vnkfile.h"
#include "rip/rip.h"
#include "rip/ripfile.h"
#include "tests/support/pageunit.h"

DrawnPage::DrawnPage(const PdfBuilder& pdf, double scale) : scale_(scale) {
  std::unique_ptr<DKDoc> doc;
  EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc), 0);
  if (doc) draw(doc.get(), 0);
}

DrawnPage::DrawnPage(DKDoc* doc, double scale, int page) : scale_(scale) {
  draw(doc, page);
}

void DrawnPage::draw(DKDoc* doc, int page) {
  RipParams params;
  params.page = dkDocGetPage(doc, page);
  params.scaleX = params.scaleY = scale_;
  EXPECT_EQ(ripRender(params, surface_), 0);
  scale_ *= pageUnitOf(doc);
}

std::string DrawnPage::At(double x, double y) const {
  const RipBox& box = surface_->box();
  const int column = static_cast<int>(x * scale_), row = box.bottom - 1 - static_cast<int>(y * scale_);
  const std::uint8_t* pixel = surface_->at(column, row);
  char text[8];
  std::snprintf(text, sizeof text, "%02X%02X%02X", pixel[0], pixel[1], pixel[2]);
  return text;
}

int DrawnPage::Difference(const DrawnPage& other) const {
  const RipBox& box = surface_->box();
  if (other.surface_->box().width() != box.width() || other.surface_->box().height() != box.height()) return 255;
  int most = 0;
  for (int y = box.top; y < box.bottom; ++y) {
    const std::uint8_t *a = surface_->at(0, y), *b = other.surface_->at(0, y);
    for (int i = 0; i < box.width() * 4; ++i) most = std::max(most, std::abs(a[i] - b[i]));
  }
  return most;
}

void DrawnPage::Save(const std::string& path) const {
  const RipBox& box = surface_->box();
  std::unique_ptr<VNKImageOutput> file;
  ASSERT_EQ(VNKImageOutput::Create(VNKImageFormat::PNG, path, file), 0);
  RipRows rows(RipDevice::RGB, box.width());
  VNKImagePage page;
  page.width = box.width();
  page.height = box.height();
  ASSERT_EQ(file->Begin(page), 0);
  for (int y = box.top; y < box.bottom; ++y) ASSERT_EQ(file->WriteRow(rows.Next(surface_->at(0, y))), 0);
  EXPECT_EQ(file->End(), 0);
}
