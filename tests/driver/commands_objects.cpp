// Commands that list the objects of a page and change one of them as the object tool does.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "dkd/save/dksave.h"
#include "dkd/visual/dkacrosspages.h"
#include "dkd/visual/dkborder.h"
#include "dkd/visual/dkcolourarray.h"
#include "dkd/visual/dkinsertimage.h"
#include "dkd/visual/dkoutlines.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagequery.h"
#include "dkd/visual/dkvisflags.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/quaddrag.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"
#include "tests/driver/commands.h"

namespace {

Quad shownFrame(const DKPage* page, const DKVisual* visual) {
  return dkQuadTransform(dkVisGetFrame(visual), dkPageGetMatrix(page));
}

std::string colourText(bool painted, const DKColour& colour) {
  if (!painted || !colour.space) return "-";
  return colour.isPattern() ? "pattern" : writeColour(colour.rgb());
}

// Number, kind, corners as the page is shown, fill, line and line width.
int objects(DKDoc* doc, const Options&, const Words& words) {
  static constexpr const char* kKinds[] = {"text", "path", "image", "shading", "mark", "group"};
  DKPage* page = findPage(doc, words[1]);
  if (!page) return VNK_OUT_OF_RANGE;
  int number = 0;
  for (const DKVisual* each : dkPageGetPickable(page)) {
    std::printf("%d %s", ++number, kKinds[static_cast<int>(each->kind)]);
    for (const Point& p : shownFrame(page, each).p)
      std::printf(" %s,%s", vnkFtoa(p.x, 3).c_str(), vnkFtoa(p.y, 3).c_str());
    const bool paints = each->gstate && each->kind != DKVisualKind::Group;
    std::printf(" %s %s %s\n", paints ? colourText(dkVisIsFilled(each), each->gstate->fill).c_str() : "-",
                paints ? colourText(dkVisIsStroked(each), each->gstate->stroke).c_str() : "-",
                vnkFtoa(dkVisGetLineWidth(each), 3).c_str());
  }
  return 0;
}

/// The object of a number that `objects` shows; nullptr, with VNK_OUT_OF_RANGE, when there is none.
DKVisual* findObject(DKPage* page, const std::string& number) {
  const std::vector<DKVisual*> all = dkPageGetPickable(page);
  const auto at = static_cast<std::size_t>(std::atoi(number.c_str()));
  if (at >= 1 && at <= all.size()) return all[at - 1];
  vnkErrorSet(VNK_OUT_OF_RANGE, "There is no object %s", number.c_str());
  return nullptr;
}

// The movement on the page as it is shown, and what it does to lines.
bool movementOf(const Quad& frame, const Words& words, DKMatrix& matrix, double& lineScale) {
  const auto value = [&](std::size_t i) { return std::atof(words[i].c_str()); };
  const std::string& what = words[4];
  lineScale = 1;
  if (what == "stretch" && words.size() == 8) {
    const int handle = std::atoi(words[5].c_str()) - 1;
    if (handle < 0 || handle > 7) return false;
    const QuadHandle taken{handle < 4 ? QuadHandle::Corner : QuadHandle::Side, handle % 4};
    matrix = quadStretch(frame, taken, {value(6), value(7)}, false);
    lineScale = dkMatrixGetLineScale(matrix);
  } else if (what == "move" && words.size() == 7) {
    matrix = dkMatrixTranslation(value(5), value(6));
  } else if (what == "turn" && words.size() == 6) {
    matrix = dkMatrixRotateAbout(degToRad(value(5)), quadCentre(frame));
  } else if (what == "skew" && words.size() == 6) {
    matrix = quadSkewTo(frame, value(5));
  } else {
    return false;
  }
  return true;
}

int setBorder(DKPage* page, DKVisual* visual, const std::string& width) {
  if (width == "none") return dkVisRemoveBorderBackground(page, visual, DKFrame::Border, visual);
  return dkVisAddBorderBackground(page, visual, {DKFrame::Border, std::atof(width.c_str())}, visual);
}

int object(DKDoc* doc, const Options&, const Words& words) {
  DKPage* page = findPage(doc, words[2]);
  DKVisual* visual = page ? findObject(page, words[3]) : nullptr;
  if (!visual) return VNK_OUT_OF_RANGE;
  if (words[4] == "border" && words.size() == 6) {
    const int error = setBorder(page, visual, words[5]);
    return error ? error : dkDocSave(doc, words[1]);
  }
  if (words[4] == "alone" && words.size() == 5) return dkPageExportObjects(page, {visual}, words[1]);
  DKMatrix matrix;
  double lineScale;
  if (!movementOf(shownFrame(page, visual), words, matrix, lineScale)) return usage();
  const int error = dkVisualTransform(page, visual, dkPageFromShown(page, matrix), lineScale);
  return error ? error : dkDocSave(doc, words[1]);
}

// Number, the colour as it is shown, whether texts have it, and how it is told.
int swatches(DKDoc* doc, const Options&, const Words&) {
  for (const DKSwatch& each : dkDocGetColourCatalogue(doc, nullptr))
    std::printf("%d %s %s %s\n", each.number, colourText(true, each.colour).c_str(), each.text ? "text" : "-",
                dkColourGetText(doc, each.colour).c_str());
  return 0;
}

// Of six digits for red, green and blue.
DKColour colourOf(const std::string& hex, double* values) {
  const long rgb = std::strtol(hex.c_str(), nullptr, 16);
  for (int i = 0; i < 3; ++i) values[i] = static_cast<double>(rgb >> (16 - 8 * i) & 0xFF) / 255;
  return {dkColourDevice(DKColourSpace::Family::RGB), values, {}};
}

int recolour(DKDoc* doc, const Options&, const Words& words) {
  double from[3], to[3];
  const DKReplaceColours request{.from = colourOf(words[2], from), .to = colourOf(words[3], to), .convert = true};
  std::size_t count = 0;
  const int error =
      forEachPage(doc, words, 4, [&](DKPage* page, int) { return dkPageReplaceColours(page, request, count); });
  if (error) return error;
  std::printf("%zu\n", count);
  return dkDocSave(doc, words[1]);
}

int replacePicture(DKDoc* doc, const Options&, const Words& words) {
  static constexpr std::pair<std::string_view, DKInsertImage::Fit> kFits[] = {
      {"fill", DKInsertImage::Fill}, {"fit", DKInsertImage::Inside}, {"stretch", DKInsertImage::Stretch}};
  DKPage* page = findPage(doc, words[2]);
  DKInsertImage request{.path = words[4], .target = page ? findObject(page, words[3]) : nullptr};
  if (!request.target) return VNK_OUT_OF_RANGE;
  const auto* fit =
      std::find_if(std::begin(kFits), std::end(kFits), [&](const auto& each) { return each.first == words[5]; });
  if (fit == std::end(kFits)) return usage();
  request.fit = fit->second;
  DKImage* image = nullptr;
  const int error = dkInsertImageApply(page, request, image);
  return error ? error : dkDocSave(doc, words[1]);
}

// In the middle of the page.
int insertPicture(DKDoc* doc, const Options&, const Words& words) {
  DKPage* page = findPage(doc, words[2]);
  if (!page) return VNK_OUT_OF_RANGE;
  const DKInsertImage request{.path = words[3], .area = {dkPageGetShownHeight(page), 0, 0, dkPageGetShownWidth(page)}};
  DKImage* image = nullptr;
  const int error = dkInsertImageApply(page, request, image);
  return error ? error : dkDocSave(doc, words[1]);
}

int across(DKDoc* doc, const Options&, const Words& words) {
  static constexpr std::pair<std::string_view, DKAcrossPages::What> kWhats[] = {
      {"copy", DKAcrossPages::Copy}, {"replace", DKAcrossPages::Replace}, {"delete", DKAcrossPages::Delete}};
  DKPage* page = findPage(doc, words[2]);
  DKVisual* visual = page ? findObject(page, words[3]) : nullptr;
  if (!visual) return VNK_OUT_OF_RANGE;
  const auto* what =
      std::find_if(std::begin(kWhats), std::end(kWhats), [&](const auto& each) { return each.first == words[6]; });
  if (what == std::end(kWhats)) return usage();
  DKAcrossPages pages;
  if (const int error = pages.Begin(page, {visual}, what->second)) return error;
  const Words range{words[0], words[4], words[5]};
  const int error = forEachPage(doc, range, 1, [&](DKPage* each, int) { return pages.Apply(each); });
  return error ? error : dkDocSave(doc, words[1]);
}

int outlines(DKDoc*, const Options& options, const Words& words) {
  std::size_t kept = 0;
  std::unique_ptr<DKDoc> doc;  // which may be replaced
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  if (const int error = dkDocCreateTextOutlines(doc, nullptr, kept)) return error;
  if (kept) std::printf("%zu texts stay text\n", kept);
  return dkDocSave(doc.get(), words[1]);
}

const DriverCommand kObjects("objects FILE PAGE", 2, 2, objects);
const DriverCommand kSwatches("swatches FILE", 1, 1, swatches);
const DriverCommand kRecolour("recolour IN OUT RRGGBB RRGGBB [FIRST [LAST]]", 4, 6, recolour);
const DriverCommand kAcross("across IN OUT PAGE NUMBER FIRST LAST copy|replace|delete", 7, 7, across);
const DriverCommand kOutlines("outlines IN OUT", 2, 2, outlines, false);
const DriverCommand kInsertPicture("insert-picture IN OUT PAGE FILE", 4, 4, insertPicture);
const DriverCommand kReplacePicture("replace-picture IN OUT PAGE NUMBER FILE fill|fit|stretch", 6, 6, replacePicture);
const DriverCommand kObject(
    "object IN OUT PAGE NUMBER move DX DY | stretch HANDLE DX DY | turn DEGREES | skew DEGREES | "
    "border WIDTH|none | alone\n"
    "         where HANDLE is 1 to 4 for a corner, from the lower left one on, and 5 to 8 for the side behind it",
    5, 8, object);

}  // namespace
