// Commands that tell what exports read, and write it for other programs.
#include <algorithm>
#include <cstdio>
#include <numeric>
#include <string>

#include "corvan2/doc/content/readcontent.h"
#include "corvan2/page/basics/annots.h"
#include "dkd/document/dksettings.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "talvek3/macros/vnkstyle.h"
#include "talvek3/writers/exportimages.h"
#include "talvek3/writers/exportkinds.h"
#include "talvek3/writers/exportpicture.h"
#include "talvek3/writers/exportpieces.h"
#include "talvek3/writers/exportscene.h"
#include "tests/driver/commands.h"

namespace {

// Runs are joined with nothing between them, as they may change in the middle of a word.
std::string textOf(const ParaInfo& para) {
  istr text;
  for (const TextRun& run : para.runs) text += run.text;
  return oneLine(istrtoUTF8(text));
}

// Declared ahead because the two functions call each other: pictures and tables hold lists of
// items again.
void print(const std::vector<DItem>& items, const std::string& before);

// `before` grows on the way down and tells where an item was found. A paragraph in a table of the
// header is printed as "header cell text", and one in a caption there as "header caption text".
void print(const DItem& item, const std::string& before) {
  std::printf("%d\t%s", item.page + 1, before.c_str());
  if (const ParaInfo* para = std::get_if<ParaInfo>(&item.what)) {
    // A heading goes before a list, so a numbered heading is told as "heading". The next column
    // follows the same choice: the heading's level if there is one, else the level in the list.
    const char* kind = para->heading ? "heading" : para->props.list != DKTLList::None ? "item" : "text";
    std::printf("%s\t%d\t%s\t%s\n", kind, para->heading ? para->heading : para->props.level,
                istrtoUTF8(para->label).c_str(), textOf(*para).c_str());
  } else if (const PictureInfo* picture = std::get_if<PictureInfo>(&item.what)) {
    std::printf("picture\t%d\n", picture->object);
    print(picture->captions, before + "caption ");
  } else {
    // Whatever is neither a paragraph nor a picture is taken for a table. std::get throws if DItem
    // ever gets a further kind, which then needs a branch of its own above.
    const VNKTable& table = std::get<VNKTable>(item.what);
    std::printf("table\t%zu\t%zu\n", table.rows.size(), table.columns.size());
    for (const auto& row : table.rows)
      for (const VNKTableCell& cell : row) print(cell.items, before + "cell ");
  }
}

void print(const std::vector<DItem>& items, const std::string& before) {
  for (const DItem& item : items) print(item, before);
}

// Both ends belong to the range, hence the 1: from 2 to 4 there are three pages, 2, 3 and 4,
// counted from 0.
std::vector<int> allOf(const PageNumbers& range) {
  std::vector<int> pages(static_cast<std::size_t>(range.last - range.first + 1));
  std::iota(pages.begin(), pages.end(), range.first);
  return pages;
}

// Headers and footers are kept apart from the items of pages, and are printed before and after
// them with a word in front that tells them apart.
int content(DKDoc* doc, const Options&, const Words& words) {
  PageNumbers range;
  if (const int error = findPages(doc, words, 1, range)) return error;
  const std::vector<int> pages = allOf(range);
  VNKProgress progress;
  VNKContent content;
  if (const int error = vnkDocReadContent(doc, pages, {}, progress, content)) return error;
  print(content.header, "header ");
  print(content.items, "");
  print(content.footer, "footer ");
  return 0;
}

// The ending of OUT suggests the format, then the remaining words are read one by one and may
// replace it. Nothing is written until all of them were understood.
int exportFile(DKDoc* doc, const Options&, const Words& words) {
  dkSettings().spelling = "en_GB";  // as the window does for most people
  std::string stem, suffix;
  splitExtension(words[1], stem, suffix);
  const ExportKind* kind = exportFindKind(suffix);
  ExportSettings settings;
  PageNumbers range{0, dkDocGetPageCount(doc) - 1};
  bool eachPage = false;
  for (std::size_t i = 2; i < words.size(); ++i) {
    const auto [key, value] = readKeyValue(words[i]);
    eachPage |= key == "File Per Page";
    // Replaces what the ending of the file suggested. An unknown name leaves null here, which is
    // caught after the loop.
    if (key == "format") kind = exportFindKind(value);
    if (key == "format") continue;
    if (key == "config") settings.configFile = value;
    if (key == "fonts") settings.fontsFile = value;
    if (key == "words") settings.wordsFile = value;
    if (key == "bylines") settings.bylinesFile = value;
    // Unlike the others, this one is set for the whole program and not in `settings`.
    if (key == "styles") vnkStyleSetFolder(value);
    if (key == "config" || key == "fonts" || key == "words" || key == "bylines" || key == "styles") continue;
    // All keys not handled above are offered to the settings first. What they refuse has to be
    // "pages", and anything else ends with the usage.
    if (exportSetSetting(settings, key, value)) continue;
    if (key != "pages") return usage();
    // The value is split into words as other commands get them, so findPages can read it: "3-7"
    // becomes "3" and "7", while "3" stays alone.
    const std::size_t dash = value.find('-');
    Words numbers{value.substr(0, dash)};
    if (dash != std::string::npos) numbers.push_back(value.substr(dash + 1));
    if (const int error = findPages(doc, numbers, 0, range)) return error;
  }
  // Asked only after the loop, so that format= can still help a file whose ending is unknown.
  if (!kind) return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "Nothing writes %s", words[1].c_str());
  VNKProgress progress;
  ExportCount count;
  std::string folder, name;
  // Needed for one file per page, where the writer gets a folder and the beginning of a name. A
  // single file gets the path just as it was typed.
  splitPath(stem, folder, name);
  const int error = eachPage ? exportWriteEachPage(doc, allOf(range), *kind, settings, folder, name, progress, count)
                             : exportWritePages(doc, allOf(range), *kind, settings, words[1], progress, count);
  if (error) return error;
  std::printf("%d pages, %d of them scans\n", count.pages, count.scans);
  if (count.placed > 0) std::printf("pages with texts in boxes: %d\n", count.placed);
  for (const istr& each : count.figures) std::printf("in no table: %s\n", istrtoUTF8(each).c_str());
  for (const istr& each : count.names) std::printf("beside a table: %s\n", istrtoUTF8(each).c_str());
  return 0;
}

// FORMAT, if given, goes before the ending of OUT, which may then be a folder without any. The
// stem is taken from the name alone, without its folder.
int exportArticles(DKDoc* doc, const Options&, const Words& words) {
  std::string folder, name, stem, suffix;
  splitPath(words[1], folder, name);
  splitExtension(name, stem, suffix);
  const ExportKind* kind = exportFindKind(words.size() > 3 ? words[3] : suffix);
  if (!kind) return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "Nothing writes %s", words[1].c_str());
  // Pages are typed from 1 but counted from 0, so 3 becomes 2. Both a 0 and no word at all become
  // -1, which stands for the articles of all pages.
  const int page = words.size() > 2 ? std::atoi(words[2].c_str()) - 1 : -1;
  VNKProgress progress;
  return exportWriteArticles(doc, exportFindArticles(doc, page), *kind, {}, words[1], stem, progress);
}

// Boxes are numbered from 1 in the order in which vnkDocReadAnnots returns them, counting only
// those of the table kind. Without a NUMBER the first one is written.
int exportTable(DKDoc* doc, const Options&, const Words& words) {
  std::string stem, suffix;
  splitExtension(words[1], stem, suffix);
  // Kept in a variable of its own because `kind` below is an iterator into it and is used until
  // the end.
  const auto kinds = exportGetTableKinds();
  const std::string name = words.size() > 3 ? words[3] : suffix;
  const auto kind =
      std::ranges::find_if(kinds, [&](const ExportKind& each) { return each.name == name || each.suffix == name; });
  const std::vector<VNKAnnot> areas = vnkDocReadAnnots(doc);
  std::vector<const DKDict*> boxes;
  for (const VNKAnnot& each : areas)
    if (vnkAnnotGetKind(each.annot) == VNKAnnotKind::Table) boxes.push_back(each.annot);
  // A word that is no number becomes 0, and a negative one becomes huge when cast. Both are then
  // refused by the check against 1 and the number of boxes.
  const std::size_t number = words.size() > 2 ? static_cast<std::size_t>(std::atoi(words[2].c_str())) : 1;
  // Has to come before the last line, which follows the iterator and takes boxes[number - 1]
  // without asking again.
  if (kind == kinds.end() || number < 1 || number > boxes.size())
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "No such format or table box");
  VNKProgress progress;
  return exportWriteTable(doc, boxes[number - 1], *kind, {}, words[1], progress);
}

// Pictures as exports write them: the page, the image's number or -1, and the place.
int pictures(DKDoc* doc, const Options&, const Words& words) {
  ExportSettings settings;
  // Set before the words are read, so that a KEY=VALUE can still choose another format.
  settings.imageFormat = kExportAsStored;
  for (std::size_t i = 2; i < words.size(); ++i) {
    const std::size_t equals = std::min(words[i].find('='), words[i].size() - 1);
    if (!exportSetSetting(settings, words[i].substr(0, equals), words[i].substr(equals + 1)))
      return vnkErrorSet(VNK_INVALID_ARGUMENT, "No such setting: %s", words[i].c_str());
  }
  std::vector<int> pages(static_cast<std::size_t>(dkDocGetPageCount(doc)));
  std::iota(pages.begin(), pages.end(), 0);
  VNKProgress progress;
  VNKContent content;
  if (const int error = vnkDocReadContent(doc, pages, {}, progress, content)) return error;
  int number = 0;
  // Takes only pictures from here on: std::get below throws if an item were anything else.
  for (const DItem& item : exportFindImages(doc, content)) {
    ExportPicture picture;
    if (const int error = exportLoadPicture(doc, item, settings, progress, picture)) return error;
    // Files are numbered from 1 through the whole document, not anew on each page; the ending
    // follows from how the picture was loaded.
    const std::string name = std::to_string(++number) + "." + picture.suffix;
    // The file is written before its row is printed, so each row stands for a file that is there.
    if (const int error = vnkWriteFile(vnkPathJoin(words[1], name), picture.bytes)) return error;
    std::printf("%s\t%d\t%d\t%.2f %.2f %.2f %.2f\t%d\n", name.c_str(), item.page + 1,
                std::get<PictureInfo>(item.what).object, item.box.left, item.box.bottom, item.box.right, item.box.top,
                std::get<PictureInfo>(item.what).withText);
  }
  return 0;
}

const DriverCommand kPictures("pictures IN FOLDER [KEY=VALUE]...     all of them, as exports write them", 2, 99,
                              pictures);
const DriverCommand kExportTable("export-table IN OUT [NUMBER [FORMAT]]     what stands in a table box", 2, 4,
                                 exportTable);
// Builds the scene that macros see before the first text of a page. Only the first page of the
// range is read, and the scene holds pointers into `content`, which therefore has to live as long
// as the scene is used.
int expandMacros(DKDoc* doc, const Options&, const Words& words) {
  PageNumbers range;
  if (const int error = findPages(doc, words, 2, range)) return error;
  VNKContent content;
  VNKProgress progress;
  if (const int error = vnkDocReadContent(doc, {range.first}, {}, progress, content)) return error;
  ExportScene scene;
  scene.doc = doc;
  scene.content = &content;
  scene.path = words[0];
  scene.usual = docxFindStyles(content);
  scene.sections = exportFindSections(content);
  // On a page without items, the scene is left without item, paragraph and letters.
  if (!content.items.empty()) {
    scene.item = &content.items.front();
    // Null if the page begins with a picture or a table.
    scene.para = std::get_if<ParaInfo>(&scene.item->what);
    scene.letters = &scene.usual[0].letters;
  }
  Srep macros;
  exportAddMacros(macros, scene);
  std::string text;
  // The text is printed even after an error, to show how far it got; the error is returned
  // afterwards.
  const int error = macros.Expand(words[1], text);
  std::printf("%s\n", text.c_str());
  return error;
}

const DriverCommand kExpand("expand FILE TEXT [PAGE]     the macros of styles, as before the first text of a page", 2,
                            3, expandMacros);
const DriverCommand kExportArticles(
    "export-articles IN OUT [PAGE [FORMAT]]     those that begin on a page, or with 0 all; a folder gets a file for "
    "each",
    2, 4, exportArticles);
const DriverCommand kExport(
    "export IN OUT [pages=FIRST-LAST] [format=NAME] [KEY=VALUE]...     as the preferences call them, such as "
    "'Retain Layout=1'; else the ending of OUT tells the format",
    2, 60, exportFile);
const DriverCommand kContent("content FILE [FIRST [LAST]]     what exports read: kind, level, label, text", 1, 3,
                             content);

}  // namespace
