// Macros that tell of pictures, of places in tables, and of articles.
#include <algorithm>
#include <cmath>
#include <string_view>

#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dklayer.h"
#include "dkd/form/dkthread.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/icharencode.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"
#include "talvek3/writers/exportscene.h"

namespace {

using Arguments = Srep::Arguments;

// What the scene has to hold before a macro may be used. isInScope tests it, and the writers rely
// on that instead of looking for null themselves.
enum class Scope { None, Picture, Image, Cell, Table, Article };

void append(std::string& out, double value) {
  vnkAppendFixed(out, value, 0);
}
// 7 becomes 07, while 12 and negative numbers stay as they are.
void appendTwoDigits(std::string& out, int value) {
  if (value >= 0 && value < 10) out += '0';
  vnkAppendInteger(out, value);
}

// ---- Pictures

const PictureInfo* pictureOf(const ExportScene& scene) {
  return scene.item ? std::get_if<PictureInfo>(&scene.item->what) : nullptr;
}

// Also the one on which other things are drawn.
DKImage* imageOf(const ExportScene& scene) {
  // Null without a picture, a document or a page, and also when no image matches, so callers
  // outside Scope::Image have to expect it.
  const PictureInfo* picture = pictureOf(scene);
  DKPage* page = picture && scene.doc ? dkDocGetPage(scene.doc, scene.item->page) : nullptr;
  if (!page) return nullptr;
  const std::vector<DKImage*> images = dkPageGetImageArray(page, true);
  // The number of the picture counts in the same list that writeImageNumber searches; a negative
  // one means that only the place can tell.
  if (picture->object >= 0 && static_cast<std::size_t>(picture->object) < images.size())
    return images[static_cast<std::size_t>(picture->object)];
  // The first image whose centre lies in the box of the item is taken. Its own box goes through
  // the matrix of the page first, so that both are in the same space.
  const auto found = std::ranges::find_if(images, [&](const DKImage* each) {
    return each->stream &&
           rectHasPoint(scene.item->box, rectCentre(dkRectTransform(each->bbox, dkPageGetMatrix(page))));
  });
  return found == images.end() ? nullptr : *found;
}
// A drawing becomes an image when it is exported, and this tells of that one.
DKImageInfo infoOf(const ExportScene& scene) {
  DKImageInfo info;
  if (const DKImage* image = imageOf(scene)) {
    dkImageGetInfo(scene.doc, image, info);
    return info;
  }
  // Without an image the numbers come from the export: 600 pixels across 144 points are 300 per
  // inch. A box without width or height would divide by zero, so the pixels themselves stand in
  // for the resolution there.
  constexpr double kPointsPerInch = 72;
  const Rect& box = scene.item->box;
  info.channels = 3;
  info.rows = scene.pictureHeight;
  info.dpiX = box.width() > 0 ? scene.pictureWidth * kPointsPerInch / box.width() : scene.pictureWidth;
  info.dpiY = box.height() > 0 ? scene.pictureHeight * kPointsPerInch / box.height() : scene.pictureHeight;
  return info;
}

// Goes into tables within tables too, in the order of items, rows and cells. Visitors get the item
// itself and no copy, which writeNumberOnPage needs to recognize its own by address.
template <class Visit>
void forEachPicture(const std::vector<DItem>& items, const Visit& visit) {
  for (const DItem& item : items) {
    if (std::holds_alternative<PictureInfo>(item.what)) visit(item);
    if (const auto* table = std::get_if<VNKTable>(&item.what))
      for (const auto& row : table->rows)
        for (const VNKTableCell& cell : row) forEachPicture(cell.items, visit);
  }
}

// Counts the pictures of the whole content on all its pages, those in tables included.
int writeCount(ExportScene& scene, const Arguments&, std::string& out) {
  int count = 0;
  forEachPicture(scene.content->items, [&count](const DItem&) { ++count; });
  return appendTwoDigits(out, count), 0;
}
int writeNumber(ExportScene& scene, const Arguments&, std::string& out) {
  return appendTwoDigits(out, scene.pictures), 0;
}
// On its page, as people read it.
int writeNumberOnPage(ExportScene& scene, const Arguments&, std::string& out) {
  int number = 0, count = 0;
  forEachPicture(scene.content->items, [&](const DItem& item) {
    // The count goes on behind the item, but number keeps what it was there: the second picture of
    // page 2 is 02, however many page 1 has. An item that isn't found in the content gives 00.
    count += item.page == scene.item->page;
    if (&item == scene.item) number = count;
  });
  return appendTwoDigits(out, number), 0;
}
int writeSuffix(ExportScene& scene, const Arguments&, std::string& out) {
  out += '.' + scene.pictureSuffix;
  return 0;
}
int writeKind(ExportScene& scene, const Arguments&, std::string& out) {
  // These are RTF's words for the format of a picture; whatever isn't "jpg" is called PNG.
  out += scene.pictureSuffix == "jpg" ? "\\jpegblip" : "\\pngblip";
  return 0;
}
// The side is a template argument, so that one function serves width and height and still fits the
// plain function pointer in kMacros.
template <int ExportScene::*Side>
int writePixels(ExportScene& scene, const Arguments&, std::string& out) {
  return append(out, scene.*Side), 0;
}

// For those who can't see it.
int writeWords(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const istr& words = pictureOf(scene)->words;
  if (!words.empty()) return markupAppendText(out, words, scene.form), 0;
  out += "Picture ";
  // Without words of its own the third picture is called "Picture 03".
  return writeNumber(scene, arguments, out);
}

int writeSpace(ExportScene& scene, const Arguments&, std::string& out) {
  const DKImage* image = imageOf(scene);
  // A drawing has no image to ask, and infoOf gives it three channels as well.
  if (!image) return out += "DeviceRGB", 0;
  const DKDict* dict = image->stream->dict;
  // Masks come first, since they are told by a flag and not by a colour space.
  if (dkDictGet(dict, DKN.ImageMask).asBool()) return out += "Mask", 0;
  DKObj space = dkDictGet(dict, DKN.ColorSpace);
  // Spaces with parameters are arrays that begin with their family, so [/ICCBased ...] is told as
  // ICCBased.
  if (space.asArray()) space = dkArrayGet(space.asArray(), 0);
  if (const DKName name = space.asName()) out += name->view();
  return 0;
}
int writeDepth(ExportScene& scene, const Arguments&, std::string& out) {
  return append(out, infoOf(scene).bits), 0;
}
int writeResolution(ExportScene& scene, const Arguments&, std::string& out) {
  const DKImageInfo info = infoOf(scene);
  append(out, std::round(info.dpiX));
  out += 'x';
  append(out, std::round(info.dpiY));
  return 0;
}
double bytesPerLine(const ExportScene& scene) {
  const DKImageInfo info = infoOf(scene);
  constexpr int kBits = 8;
  // Lines are filled up to whole bytes: 10 pixels of 1 bit and 1 channel need (10 + 7) / 8, so 2
  // bytes. The product is taken in double, where large pictures don't overflow an int.
  return std::floor((static_cast<double>(info.bits) * info.channels * scene.pictureWidth + kBits - 1) / kBits);
}
int writeBytesPerLine(ExportScene& scene, const Arguments&, std::string& out) {
  return append(out, bytesPerLine(scene)), 0;
}
int writeBytes(ExportScene& scene, const Arguments&, std::string& out) {
  // The size before compression: 2 bytes a line and 10 rows are 20.
  return append(out, bytesPerLine(scene) * infoOf(scene).rows), 0;
}

int writeLayer(ExportScene& scene, const Arguments&, std::string& out) {
  const DKImage* image = imageOf(scene);
  const DKLayerLink* link = image ? image->layer : nullptr;
  const DKObj layer = link ? dkDocResolve(scene.doc, link->layer) : DKObj();
  // Nothing is written for an image without a layer, or when the layer isn't a dictionary.
  if (layer.asDict()) markupAppendText(out, dkString2ichar(dkDictGet(layer.asDict(), DKN.Name).asString()), scene.form);
  return 0;
}
int writeLayerState(ExportScene& scene, const Arguments&, std::string& out) {
  const DKImage* image = imageOf(scene);
  // Without an image there is no layer that could hide it, so this counts as visible.
  out += !image || dkLayerChainIsVisible(scene.doc, image->layer) ? '1' : '0';
  return 0;
}

// What a press takes in place of the image.
int writeOriginal(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const std::string name = infoOf(scene).original;
  // The argument is what to write when the image names no original.
  out += name.empty() ? arguments[0] : name;
  return 0;
}
int writeOriginalEntry(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const DKImage* image = imageOf(scene);
  const DKDict* versions = image ? dkImageGetOPI(image) : nullptr;
  // An entry under 2.0 wins; 1.3 is only asked where that has none.
  for (const char* version : {"2.0", "1.3"}) {
    const DKObj value = dkDictGet(dkDictGetDict(versions, dkNameCreate(version)), dkNameCreate(arguments[0]));
    if (value.isNull()) continue;
    // Numbers, names and arrays have no string to decode, so they are written as dkObjToString
    // puts them.
    const istr text = value.asString().empty() ? utf8toistr(dkObjToString(value)) : dkString2ichar(value.asString());
    return markupAppendText(out, text, scene.form), 0;
  }
  return 0;
}

// Captions at a side of the picture; "inside" are those that stand on it.
int writeCaptions(ExportScene& scene, const Arguments& arguments, std::string& out) {
  constexpr std::string_view kSides[] = {"all", "left", "right", "top", "bottom", "inside"};
  const std::string side = arguments.empty() ? "all" : arguments[0];
  // An unknown side is an error, so that a misspelt one isn't taken for a picture without
  // captions.
  if (std::ranges::find(kSides, side) == std::end(kSides))
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "CAPTION requires left,right,top or bottom");
  const Rect& box = scene.item->box;
  bool any = false;
  for (const DItem& caption : pictureOf(scene)->captions) {
    const Point middle = rectCentre(caption.box);
    // y grows upwards. Above and below are tested before the sides, so a caption that is both
    // above and to the left counts as "top".
    const char* stands = middle.y > box.top      ? "top"
                         : middle.y < box.bottom ? "bottom"
                         : middle.x < box.left   ? "left"
                         : middle.x > box.right  ? "right"
                                                 : "inside";
    const ParaInfo* para = std::get_if<ParaInfo>(&caption.what);
    if (!para || (side != "all" && side != stands)) continue;
    // The blank goes before each caption but the first one written; those that were skipped leave
    // none.
    if (std::exchange(any, true)) out += ' ';
    for (const TextRun& run : para->runs) markupAppendText(out, run.text, scene.form);
  }
  return 0;
}

int writeImageNumber(ExportScene& scene, const Arguments&, std::string& out) {
  const std::vector<DKImage*> images = dkPageGetImageArray(dkDocGetPage(scene.doc, scene.item->page), true);
  // Scope::Image makes sure that imageOf finds one, and it comes from the same list, so the search
  // can't run off the end. The third image gives 03.
  return appendTwoDigits(out, static_cast<int>(std::ranges::find(images, imageOf(scene)) - images.begin()) + 1), 0;
}
int writeImageTag(ExportScene& scene, const Arguments&, std::string& out) {
  const istr name = dkImageGetName(imageOf(scene));
  return markupAppendText(out, name.empty() ? u"Image" : name, scene.form), 0;
}
int writeImageObject(ExportScene& scene, const Arguments&, std::string& out) {
  const DKImage* image = imageOf(scene);
  // This macro only asks for a picture, so a drawing without an image gets here and is given 0.
  return append(out, image ? dkRefNumber(image->ref) : 0), 0;
}

// ---- Tables

int writeColumnCount(ExportScene& scene, const Arguments&, std::string& out) {
  return append(out, static_cast<double>(scene.table->columns.size())), 0;
}
int writeRowCount(ExportScene& scene, const Arguments&, std::string& out) {
  return append(out, static_cast<double>(scene.table->rows.size())), 0;
}
// One function for row and column, whose numbers are written as the scene holds them.
template <int ExportScene::*Place>
int writePlace(ExportScene& scene, const Arguments&, std::string& out) {
  return append(out, scene.*Place), 0;
}
// In halves of the usual size of letters, as spreadsheets in text files count; of its last column.
int writeCellWidth(ExportScene& scene, const Arguments&, std::string& out) {
  const double size = scene.usual[0].letters.size;
  if (size <= 0) return vnkErrorSet(VNK_OUT_OF_RANGE, "cellWidthGen");
  double width = scene.cell->width;
  const auto first = static_cast<std::size_t>(std::max(scene.column - 1, 0));
  // Takes the columns before the last one off a cell that spans several: of 300 points over
  // columns of 100, 80 and 120, 120 are left, which at a size of 10 are 24 halves. scene.column
  // counts from 1, the columns of the table from 0.
  for (int i = 0; i + 1 < scene.cell->columns; ++i) width -= scene.table->columns[first + static_cast<std::size_t>(i)];
  return append(out, std::max(std::round(width * 2 / size), 0.0)), 0;
}
int repeatForColumns(ExportScene& scene, const Arguments& arguments, std::string& out) {
  // A cell over three columns writes its argument three times.
  for (int i = 0; i < scene.cell->columns; ++i) out += arguments[0];
  return 0;
}
// The look of a cell's first letters, as the head of such a file numbers them: plain, bold, italic and both for each of
// seven sizes.
int writeSylkFormat(ExportScene& scene, const Arguments&, std::string& out) {
  const VNKTableCell* cell = scene.cell->cell;
  const ParaInfo* para = cell && !cell->items.empty() ? std::get_if<ParaInfo>(&cell->items[0].what) : nullptr;
  // Empty cells, and those that don't begin with text, get the plain format 0.
  if (!para || para->runs.empty()) return out += "SM0", 0;
  const CharStyle& letters = scene.content->styles[static_cast<std::size_t>(para->runs[0].style)];
  // Macros read the scene that they share, so the letters of the cell are put there just for this
  // call. They are taken out again before the error is looked at, or a failure would leave them
  // behind.
  const CharStyle* outer = std::exchange(scene.letters, &letters);
  std::string step;
  const int error = scene.macros->Expand("[FONTSIZE html]", step);
  scene.letters = outer;
  if (error) return error;
  // HTML counts sizes from 1 to 7, the largest last, and the bands run the other way. Size 3 gives
  // band 5, and with bold and italic (style 3) the number is 5 * 4 + 3 + 2, so SIDM25; plain
  // letters of size 7 get SM6.
  const int band = 8 - std::atoi(step.c_str()), style = (letters.bold ? 1 : 0) + (letters.italic ? 2 : 0);
  out += style == 0 ? "SM" : style == 1 ? "SDM" : style == 2 ? "SIM" : "SIDM";
  return append(out, band * 4 + style + 2), 0;
}

// ---- Articles

template <const DKName& Key>
int writeThread(ExportScene& scene, const Arguments&, std::string& out) {
  // The key is a template argument, so each entry has a function of its own. Without a thread
  // nothing is written.
  const DKDict* thread = dkDocGetThread(scene.doc, scene.content->thread);
  if (thread) markupAppendText(out, dkThreadGetiInfo(thread, Key), scene.form);
  return 0;
}
// These have to be objects at namespace scope, because writeThread takes its key by reference as a
// template argument.
const DKName kTitle = dkNameCreate("Title"), kSubject = dkNameCreate("Subject"), kAuthor = dkNameCreate("Author"),
             kKeywords = dkNameCreate("Keywords");
int writeThreadNumber(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const int offset = arguments.empty() ? 0 : std::atoi(arguments[0].c_str());
  // Threads count from 0 and are shown from 1. The offset leads to neighbours: with thread 2, an
  // argument of -1 gives 02; whatever falls below 1 becomes 01.
  return appendTwoDigits(out, std::max(scene.content->thread + 1 + offset, 1)), 0;
}

struct Macro {
  const char* name;
  // Adds its text to out and returns 0, or an error code.
  int (*write)(ExportScene& scene, const Arguments& arguments, std::string& out);
  Scope scope = Scope::None;
  // How many arguments a macro takes. Writers with a least of 1 read arguments[0] without a check,
  // so the two have to be changed together.
  std::size_t least = 0, most = 0;
};
// The scope has to cover all that the writer follows without a test: IMAGE_NUM needs an image that
// was found, while IMAGE_XID copes with none and only asks for a picture.
constexpr Macro kMacros[] = {
    {"PIC_COUNT", writeCount, Scope::Picture},
    {"PIC_NUM", writeNumber, Scope::Picture},
    {"PIC_DISP_NUM", writeNumberOnPage, Scope::Picture},
    {"PIC_WORDS", writeWords, Scope::Picture},
    {"PIC_SPACE", writeSpace, Scope::Picture},
    {"PIC_DEPTH", writeDepth, Scope::Picture},
    {"PIC_REZ", writeResolution, Scope::Picture},
    {"PICLAYER", writeLayer, Scope::Picture},
    {"PICLAYERVIS", writeLayerState, Scope::Picture},
    {"PIX_WIDTH", writePixels<&ExportScene::pictureWidth>, Scope::Picture},
    {"PIX_HEIGHT", writePixels<&ExportScene::pictureHeight>, Scope::Picture},
    {"BYTES_PER_LINE", writeBytesPerLine, Scope::Picture},
    {"NUM_BYTES", writeBytes, Scope::Picture},
    {"PIC_EXT", writeSuffix, Scope::Picture},
    {"PIC_KIND", writeKind, Scope::Picture},
    {"OPINAME", writeOriginal, Scope::Picture, 1, 1},
    {"OPI", writeOriginalEntry, Scope::Picture, 1, 1},
    {"CAPTION", writeCaptions, Scope::Picture, 0, 1},
    {"IMAGE_NUM", writeImageNumber, Scope::Image},
    {"IMAGE_TAG", writeImageTag, Scope::Image},
    {"IMAGE_XID", writeImageObject, Scope::Picture},
    {"NUMCOLS", writeColumnCount, Scope::Table},
    {"NUMROWS", writeRowCount, Scope::Table},
    {"ROWINDEX", writePlace<&ExportScene::row>, Scope::Table},
    {"COLINDEX", writePlace<&ExportScene::column>, Scope::Cell},
    {"CELLWIDTH", writeCellWidth, Scope::Cell},
    {"COLSPANCHAR", repeatForColumns, Scope::Cell, 1, 1},
    {"SYLKFORMAT", writeSylkFormat, Scope::Cell},
    {"THREAD", writeThread<kTitle>, Scope::Article},
    {"THREAD_TITLE", writeThread<kTitle>, Scope::Article},
    {"THREAD_SUBJECT", writeThread<kSubject>, Scope::Article},
    {"THREAD_AUTHOR", writeThread<kAuthor>, Scope::Article},
    {"THREAD_KEY", writeThread<kKeywords>, Scope::Article},
    {"THREAD_ID", writeThreadNumber, Scope::Article, 0, 1},
};

bool isInScope(const ExportScene& scene, Scope scope) {
  switch (scope) {
    case Scope::Picture:
      return pictureOf(scene) != nullptr;
    case Scope::Image:
      return imageOf(scene) != nullptr;
    case Scope::Cell:
      // Both are needed, as writeCellWidth takes the width from the cell and the columns from the
      // table.
      return scene.cell && scene.table;
    case Scope::Table:
      return scene.table != nullptr;
    case Scope::Article:
      // A negative thread means that the content belongs to no article.
      return scene.doc && scene.content->thread >= 0;
    default:
      return true;
  }
}

}  // namespace

void exportAddObjectMacros(Srep& macros, ExportScene& scene) {
  // The scope is judged by the scene that is handed in, so it follows the item or cell that this
  // holds at the time. SYLKFORMAT also expands another macro through scene.macros, which
  // exportAddOtherMacros sets, so that has to be in place before it is used.
  exportPushMacros(macros, scene, kMacros,
                   [](const ExportScene& now, const Macro& macro) { return isInScope(now, macro.scope); });
}
