// A command line over the engine, for comparisons with other programs. Not installed.
#include <malloc.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <numeric>
#include <span>
#include <string>
#include <unordered_set>
#include <vector>

#include "corvan2/beginedit.h"
#include "corvan2/vnkpagetext.h"
#include "dkd/content/dkimage.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkdocstates.h"
#include "dkd/document/dkpageresize.h"
#include "dkd/edit/dktledit.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/form/dkannot.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkfontpreview.h"
#include "dkd/visual/dkpagequery.h"
#include "dkd/visual/dkpagetext.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dktextreplace.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "rip/rip.h"
#include "rip/ripfile.h"

namespace {

using Words = std::vector<std::string>;

struct Options {
  istr password;
  bool rewrite = false, forms = false;
};

int usage() {
  std::fputs(R"(usage: dkdriver [--password TEXT] COMMAND
  info FILE
  save [--rewrite|--rewrite-forms] IN OUT
  lost IN OUT
  extract IN OUT [FIRST LAST]
  join IN IN OUT
  resize IN OUT WIDTH HEIGHT
  rotate IN OUT QUARTERS
  text FILE [PAGE]
  read FILE PAGE
  paragraphs FILE [PAGE]
  fonts FILE
  boxes FILE [FIRST LAST]
  render FILE PAGE DPI OUT.png|.tif|.jpg|.bmp|.raw [DEVICE [FONT TO SHOW]]
         where DEVICE is bitmap, dithered, grey, rgb, cmyk or rgba
  time FILE FIRST LAST DPI
  retype IN OUT WORDS
  replace IN OUT TEXT REPLACEMENT
  type [--at WORD] IN OUT PAGE TEXT
         behind the first WORD of the page, or in the middle of its longest paragraph; \n is Return, \b Backspace
  typing-times FILE
  images FILE FOLDER
  streams FILE
)",
             stderr);
  return vnkErrorSet(VNK_INVALID_ARGUMENT, "the commands are above");
}

int info(const Options& options, const Words& words) {
  if (words.size() != 1) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  std::printf("pages %d\n", dkDocGetPageCount(doc.get()));
  for (int i = 0; i < dkDocGetPageCount(doc.get()); ++i) {
    const DKPage* page = dkDocGetPage(doc.get(), i);
    const Rect& box = page->cropBox;
    std::printf("%d %s %s %s %s %d\n", i + 1, vnkFtoa(box.left, 2).c_str(), vnkFtoa(box.bottom, 2).c_str(),
                vnkFtoa(box.right, 2).c_str(), vnkFtoa(box.top, 2).c_str(), page->rotation * 90);
    dkPageRelease(doc.get(), i);
  }
  return 0;
}

int save(const Options& options, const Words& words) {
  if (words.size() != 2) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  for (int i = 0; options.rewrite && i < dkDocGetPageCount(doc.get()); ++i) {
    DKPage* page = dkDocGetPage(doc.get(), i);
    dkPageSetChanged(page);
    const DKGroup* root = options.forms ? dkPageGetContent(page)->root : nullptr;
    for (DKVisual* each = root ? root->first : nullptr; each; each = dkVisGetNextInTree(each, root))
      each->changed = true;
  }
  return dkDocSave(doc.get(), words[1]);
}

// Follows what both documents have in common and tells where the second one leads to nothing.
class Comparison {
 public:
  void Add(const std::string& path, DKDoc* first, const DKObj& one, DKDoc* second, const DKObj& other) {
    const DKObj a = dkDocResolve(first, one), b = dkDocResolve(second, other);
    if (a.isNull()) return;
    if (b.isNull()) {
      std::printf("%s\n", path.c_str());
      ++lost_;
      return;
    }
    const void* place = a.asDict() ? static_cast<const void*>(a.asDict()) : a.asArray();
    if (!place || !seen_.insert(place).second) return;
    const DKDict* dict = b.asDict();
    for (const DKDictEntry& entry :
         a.asDict() ? std::span(a.asDict()->entries, a.asDict()->count) : std::span<const DKDictEntry>()) {
      if (entry.key == DKN.Parent || entry.key == DKN.Length) continue;  // those of pages and streams are made anew
      const DKObj* same = dkDictFind(dict, entry.key);
      if (same || entry.value.type == DKType::Ref)
        open_.push_back({path + "/" + entry.key->text, entry.value, same ? *same : DKObj()});
    }
    const std::uint32_t count = std::min(dkArrayGetCount(a.asArray()), dkArrayGetCount(b.asArray()));
    for (std::uint32_t i = 0; i < count; ++i)
      open_.push_back({path + "[" + std::to_string(i) + "]", a.array->items[i], b.array->items[i]});
  }
  int Run(DKDoc* first, DKDoc* second) {
    while (!open_.empty()) {
      const Pair next = std::move(open_.back());
      open_.pop_back();
      Add(next.path, first, next.a, second, next.b);
    }
    return lost_;
  }

 private:
  struct Pair {
    std::string path;
    DKObj a, b;
  };
  std::vector<Pair> open_;
  std::unordered_set<const void*> seen_;
  int lost_ = 0;
};

// Saves a file and tells what it had and the new one only names.
int lost(const Options& options, const Words& words) {
  if (words.size() != 2) return usage();
  if (const int error = save(options, words)) return error;
  std::unique_ptr<DKDoc> before, after;
  if (const int error = dkDocOpen(words[0], options.password, before)) return error;
  if (const int error = dkDocOpen(words[1], options.password, after)) return error;
  Comparison comparison;
  const auto add = [&](const std::string& path, const DKObj& a, const DKObj& b) {
    comparison.Add(path, before.get(), a, after.get(), b);
  };
  for (int i = 0; i < std::min(dkDocGetPageCount(before.get()), dkDocGetPageCount(after.get())); ++i)
    add("page " + std::to_string(i + 1), DKObj(dkDocGetPage(before.get(), i)->dict),
        DKObj(dkDocGetPage(after.get(), i)->dict));
  for (const DKDictEntry& entry : *before->catalog) {
    const DKObj* same = dkDictFind(after->catalog, entry.key);
    if (same && entry.key != DKN.Pages) add(entry.key->text, entry.value, *same);
  }
  for (const DKName key : {DKN.Info, DKN.Encrypt})
    add(key->text, dkDictGet(before->xref.trailer, key), dkDictGet(after->xref.trailer, key));
  const int count = comparison.Run(before.get(), after.get());
  return count ? vnkErrorSet(VNK_NO_SUCH_OBJECT, "%d references lead to nothing", count) : 0;
}

// Pages as a new file.
int extract(const Options& options, const Words& words) {
  if (words.size() != 2 && words.size() != 4) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  const bool all = words.size() == 2;
  return dkDocExtractPages(doc.get(), words[1], all ? 0 : std::atoi(words[2].c_str()) - 1,
                           (all ? dkDocGetPageCount(doc.get()) : std::atoi(words[3].c_str())) - 1);
}

int join(const Options& options, const Words& words) {
  if (words.size() != 3) return usage();
  std::unique_ptr<DKDoc> doc, second;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  if (const int error = dkDocOpen(words[1], options.password, second)) return error;
  const int end = dkDocGetPageCount(doc.get()), last = dkDocGetPageCount(second.get()) - 1;
  if (const int error = dkDocInsertPages(doc.get(), end, second.get(), 0, last)) return error;
  return dkDocSave(doc.get(), words[2]);
}

std::vector<int> allPages(DKDoc* doc) {
  std::vector<int> pages(static_cast<std::size_t>(dkDocGetPageCount(doc)));
  std::iota(pages.begin(), pages.end(), 0);
  return pages;
}

// All pages with what lies on them.
int resize(const Options& options, const Words& words) {
  if (words.size() != 4) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  const double width = std::atof(words[2].c_str()), height = std::atof(words[3].c_str());
  if (const int error = dkDocResizePages(doc.get(), allPages(doc.get()), width, height, DKResize::Contents))
    return error;
  return dkDocSave(doc.get(), words[1]);
}

int rotate(const Options& options, const Words& words) {
  if (words.size() != 3) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  for (const int page : allPages(doc.get())) {
    const int rotation = dkDocGetPage(doc.get(), page)->rotation;
    dkPageSetRotation(dkDocGetPage(doc.get(), page), rotation + std::atoi(words[2].c_str()));
  }
  return dkDocSave(doc.get(), words[1]);
}

void printText(const DKText* text) {
  std::string line;
  dkTextForEachChar(text, [&](const DKPlacedChar& c) { line += istrtoUTF8(text->font->Unicode(c.code, c.length)); });
  std::printf("%s\n", line.c_str());
}

void printTexts(const DKGroup* root) {
  for (const DKVisual* visual = root->first; visual; visual = dkVisGetNextInTree(visual, root)) {
    if (visual->kind == DKVisualKind::Text) printText(static_cast<const DKText*>(visual));
    if (visual->kind != DKVisualKind::Group) continue;
    for (const DKVisual* clip = static_cast<const DKGroup*>(visual)->clipTexts; clip; clip = clip->next)
      printText(static_cast<const DKText*>(clip));
  }
}

int text(const Options& options, const Words& words) {
  if (words.empty() || words.size() > 2) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  const int only = words.size() == 2 ? std::atoi(words[1].c_str()) : 0;
  if (words.size() == 2 && !dkDocGetPage(doc.get(), only - 1)) return vnkErrorSet(VNK_OUT_OF_RANGE, "No such page");
  for (int i = only ? only - 1 : 0; i < (only ? only : dkDocGetPageCount(doc.get())); ++i) {
    DKPage* page = dkDocGetPage(doc.get(), i);
    printTexts(dkPageGetContent(page)->root);
    for (const auto& appearance : dkPageGetAppearances(page)) printTexts(appearance->root);
    dkPageRelease(doc.get(), i);
  }
  return 0;
}

// The text of a page as people read and copy it.
int read(const Options& options, const Words& words) {
  if (words.size() != 2) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  DKPage* page = dkDocGetPage(doc.get(), std::atoi(words[1].c_str()) - 1);
  if (!page) return vnkErrorSet(VNK_OUT_OF_RANGE, "No such page");
  std::puts(istrtoUTF8(vnkPageGetText(page).text).c_str());
  return 0;
}

// Where a paragraph begins, and what its first frame shows of it.
bool startsOn(const DKTLStory& story, std::uint32_t first, const DKPage* page, Rect& box, std::uint32_t& frame) {
  std::uint32_t at = dkTLLineOf(story, {first, false});
  frame = story.lines[at].galley;
  if (story.galleys[frame].page != page) return false;
  const std::uint32_t end = story.paras[dkTLParaOf(story, first)].end;
  const DKTLLine& head = story.lines[at];
  box = {head.y + static_cast<double>(head.ascent), head.x, head.y, head.x};
  for (; at < story.lines.size() && story.lines[at].first < end && story.lines[at].galley == frame; ++at) {
    const DKTLLine& line = story.lines[at];
    box = {box.top, std::min(box.left, line.x), line.y + static_cast<double>(line.descent),
           std::max(box.right, line.x + line.width)};
  }
  return true;
}

// Each paragraph in a line: page, box in its frame's upright space (left, bottom, right, top), alignment, story and
// frame, number in the story, text.
int paragraphs(const Options& options, const Words& words) {
  constexpr const char* kAligns[] = {"left", "centre", "right", "justify"};
  if (words.empty() || words.size() > 2) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  const int only = words.size() == 2 ? std::atoi(words[1].c_str()) : 0;
  if (words.size() == 2 && !dkDocGetPage(doc.get(), only - 1)) return vnkErrorSet(VNK_OUT_OF_RANGE, "No such page");
  for (int i = only ? only - 1 : 0; i < (only ? only : dkDocGetPageCount(doc.get())); ++i) {
    DKPage* page = dkDocGetPage(doc.get(), i);
    std::vector<DKTLStory*> stories;
    if (const int error = vnkPageBeginEdit(page, stories)) return error;
    for (std::size_t number = 0; number < stories.size(); ++number) {
      const DKTLStory& story = *stories[number];
      std::uint32_t first = 0;
      for (std::size_t para = 0; para < story.paras.size(); first = story.paras[para++].end) {
        Rect box;
        std::uint32_t frame;
        if (!startsOn(story, first, page, box, frame)) continue;
        std::printf("%d\t%s %s %s %s\t%s\t%zu.%u\t%zu\t%s\n", i + 1, vnkFtoa(box.left, 1).c_str(),
                    vnkFtoa(box.bottom, 1).c_str(), vnkFtoa(box.right, 1).c_str(), vnkFtoa(box.top, 1).c_str(),
                    kAligns[static_cast<int>(story.paras[para].props.align)], number + 1, frame + 1, para + 1,
                    istrtoUTF8(dkTLGetStr(story, first, story.paras[para].end - 1)).c_str());
      }
    }
    dkPageRelease(doc.get(), i - 10);
  }
  return 0;
}

// The fonts and what draws them: their own program, one that stands in, or none.
int fonts(const Options& options, const Words& words) {
  if (words.size() != 1) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  for (const DKFontListEntry& entry : dkDocGetFontList(doc.get())) {
    const DKFont* font = dkDocGetFont(doc.get(), DKObj(entry.dict));
    const bool own = font->embedded() || font->kind() == DKFont::Kind::Type3;
    const char* program = own                                ? "own"
                          : dkFontListEntryIsEmbedded(entry) ? "damaged"
                          : font->face()                     ? "stand-in"
                                                             : "none";
    std::printf("%-40s %-16s %-8s %s\n", entry.name.c_str(), dkFontListGetTypeText(entry), program,
                !own && font->face() ? font->face()->name().c_str() : "");
  }
  return 0;
}

// Each character of the pages with its box, from the upper left corner of the page: left, top, right, bottom.
int boxes(const Options& options, const Words& words) {
  if (words.size() != 1 && words.size() != 3) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  const int pages = dkDocGetPageCount(doc.get());
  const int first = words.size() == 3 ? std::max(std::atoi(words[1].c_str()), 1) : 1;
  const int last = words.size() == 3 ? std::min(std::atoi(words[2].c_str()), pages) : pages;
  for (int i = first - 1; i < last; ++i) {
    DKPage* page = dkDocGetPage(doc.get(), i);
    const Rect& media = page->mediaBox;
    std::printf("page %d\n", i + 1);
    const DKGroup* root = dkPageGetContent(page)->root;
    for (const DKVisual* visual = root->first; visual; visual = dkVisGetNextInTree(visual, root)) {
      if (visual->kind != DKVisualKind::Text) continue;
      const auto* text = static_cast<const DKText*>(visual);
      dkTextForEachChar(text, [&](const DKPlacedChar& c) {
        const Rect cell = rectFromQuad(dkTextCell(text, c));
        std::printf("%.3f %.3f %.3f %.3f %s\n", cell.left - media.left, media.top - cell.top, cell.right - media.left,
                    media.top - cell.bottom, istrtoUTF8(text->font->Unicode(c.code, c.length)).c_str());
      });
    }
    dkPageRelease(doc.get(), i);
  }
  return 0;
}

int render(const Options& options, const Words& words) {
  constexpr std::pair<std::string_view, RipDevice> kDevices[] = {
      {"bitmap", RipDevice::Bitmap}, {"dithered", RipDevice::Dithered}, {"grey", RipDevice::Grey},
      {"rgb", RipDevice::RGB},       {"cmyk", RipDevice::CMYK},         {"rgba", RipDevice::RGBA}};
  if (words.size() < 4 || words.size() > 6) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  const double dpi = std::atof(words[2].c_str());
  RipParams params;
  params.page = dkDocGetPage(doc.get(), std::atoi(words[1].c_str()) - 1);
  if (!params.page || !(dpi > 0)) return vnkErrorSet(VNK_OUT_OF_RANGE, "No such page or resolution");
  params.scaleX = params.scaleY = dpi / 72;
  std::unique_ptr<DKPageContent> preview;
  if (words.size() == 6) preview = dkPageShowFontFamily(params.page, words[5]);
  params.content = preview.get();
  const VNKImageFormat format = words[3].ends_with(".tif")   ? VNKImageFormat::TIFF
                                : words[3].ends_with(".jpg") ? VNKImageFormat::JPEG
                                : words[3].ends_with(".bmp") ? VNKImageFormat::BMP
                                : words[3].ends_with(".raw") ? VNKImageFormat::Raw
                                                             : VNKImageFormat::PNG;
  const std::string device = words.size() > 4 ? words[4] : "rgb";
  const auto* chosen =
      std::find_if(std::begin(kDevices), std::end(kDevices), [&](const auto& each) { return each.first == device; });
  if (chosen == std::end(kDevices)) return usage();
  params.device = chosen->second;
  return ripRenderImage(params, {words[3], format, dpi, {}, {}});
}

int time(const Options& options, const Words& words) {
  if (words.size() != 4) return usage();
  const auto start = std::chrono::steady_clock::now();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  for (int page = std::atoi(words[1].c_str()); page <= std::atoi(words[2].c_str()); ++page) {
    RipParams params;
    params.page = dkDocGetPage(doc.get(), page - 1);
    if (!params.page) return vnkErrorSet(VNK_OUT_OF_RANGE, "No such page");
    params.scaleX = params.scaleY = std::atof(words[3].c_str()) / 72;
    std::unique_ptr<RipSurface> surface;
    if (const int error = ripRender(params, surface)) return error;
    dkPageRelease(doc.get(), page - 1);
  }
  std::printf("%.3f\n", std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  return 0;
}

template <class Visit>
void forEachStream(DKDoc* doc, const Visit& visit) {
  for (std::uint32_t number = 1; number < doc->xref.entries.size(); ++number) {
    const DKObj value = dkDocGetObj(doc, dkRefMake(number, doc->xref.entries[number].generation));
    if (const DKStream* stream = value.asStream()) visit(number, stream);
  }
}

// Each image of the file as NUMBER.ppm in sRGB, or as NUMBER.pgm for a stencil, 255 where it paints.
int images(const Options& options, const Words& words) {
  if (words.size() != 2) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  int failed = 0;
  forEachStream(doc.get(), [&](std::uint32_t number, const DKStream* stream) {
    int width, height;
    if (!dkDictGet(stream->dict, DKN.Subtype).isName(DKN.Image) || !dkImageGetSize(stream, width, height)) return;
    DKImage image;
    image.stream = const_cast<DKStream*>(stream);
    const auto pixels = dkImageLoad(doc.get(), &image, width, height);
    if (!pixels) {
      std::printf("%u cannot be read\n", number);
      return;
    }
    const bool stencil = pixels->rgb.empty();
    const std::vector<std::uint8_t>& data = stencil ? pixels->alpha : pixels->rgb;
    std::string out =
        (stencil ? "P5 " : "P6 ") + std::to_string(pixels->width) + " " + std::to_string(pixels->height) + " 255\n";
    out.append(data.begin(), data.end());
    if (const int error =
            vnkWriteFile(vnkPathJoin(words[1], std::to_string(number) + (stencil ? ".pgm" : ".ppm")), out))
      failed = error;
  });
  return failed;
}

// Decodes every stream, images down to their pixels, and tells which were damaged.
int streams(const Options& options, const Words& words) {
  if (words.size() != 1) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  forEachStream(doc.get(), [&](std::uint32_t number, const DKStream* stream) {
    DKStreamData data;
    if (dkStreamDecode(stream, data) != 0)
      std::printf("%u %s\n", number, vnkErrorMessage().c_str());
    else if (data.damaged)
      std::printf("%u damaged, %zu bytes\n", number, data.bytes.size());
    int width, height;
    if (!dkDictGet(stream->dict, DKN.Subtype).isName(DKN.Image) || !dkImageGetSize(stream, width, height)) return;
    DKImage image;
    image.stream = const_cast<DKStream*>(stream);
    if (!dkImageLoad(doc.get(), &image, width, height)) std::printf("%u image cannot be read\n", number);
  });
  return 0;
}

// The text with other words in place of the one in its middle.
istr withOtherWord(const istr& text, istrview words) {
  const std::size_t blank = text.rfind(u' ', text.size() / 2);
  const std::size_t begin = blank == istr::npos ? 0 : blank + 1;
  return istr(text.substr(0, begin)).append(words).append(text.substr(std::min(text.find(u' ', begin), text.size())));
}

// Types in a text as the window does. Prints the page and what the text covered before and after it, in points from the
// upper left corner of the page as it is shown: left, top, right, bottom.
void retypeAt(DKPage* page, int number, Point point, istrview words) {
  DKText* text = dkPageTextAt(page, point, 1);
  if (!text) return;
  const DKVisual* const behind = text->next;
  Rect covered = text->bbox;
  const int error = dkTextSetString(page, text, withOtherWord(dkTextGetString(text), words));
  for (const DKVisual* each = text; each != behind; each = each->next) covered = rectUnion(covered, each->bbox);
  const Rect box = dkRectTransform(covered, dkPageGetMatrix(page));
  const double height = dkPageGetShownHeight(page);
  std::printf("%d %.1f %.1f %.1f %.1f%s\n", number, box.left, height - box.top, box.right, height - box.bottom,
              error ? " refused" : "");
}

// Changes a word in three texts of each of the first pages.
int retype(const Options& options, const Words& words) {
  constexpr int kPages = 3;
  if (words.size() != 3) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  for (int i = 0; i < std::min(kPages, dkDocGetPageCount(doc.get())); ++i) {
    DKPage* page = dkDocGetPage(doc.get(), i);
    const DKGroup* root = dkPageGetContent(page)->root;
    std::vector<Point> places;
    for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (each->kind == DKVisualKind::Text && dkTextGetString(static_cast<const DKText*>(each)).size() > 3)
        places.push_back(rectCentre(each->bbox));
    }
    for (std::size_t part = 1; part < 4 && !places.empty(); ++part)
      retypeAt(page, i + 1, places[places.size() * part / 4], utf8toistr(words[2]));
  }
  return dkDocSave(doc.get(), words[1]);
}

// Replaces a text once on each page. Prints the pages that had it, the seconds for that and for noting a state of the
// document afterwards, and the megabytes that it then holds.
int replace(const Options& options, const Words& words) {
  if (words.size() != 4) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  DKDocStates states(doc.get());
  if (const int error = states.Add(doc.get())) return error;
  const auto start = std::chrono::steady_clock::now();
  int changed = 0;
  for (int i = 0; i < dkDocGetPageCount(doc.get()); ++i) {
    DKPage* page = dkDocGetPage(doc.get(), i);
    const DKPageText text = vnkPageGetText(page);
    const std::vector<DKTextRange> found = dkPageTextFind(text, {utf8toistr(words[2])});
    changed += !found.empty() && dkPageTextReplace(page, text, found[0], utf8toistr(words[3])) == 0;
    dkPageRelease(doc.get(), i);
  }
  const auto replaced = std::chrono::steady_clock::now();
  malloc_trim(0);
  const double held = static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd) / 1e6;
  if (const int error = states.Add(doc.get())) return error;
  const std::chrono::duration<double> edits = replaced - start, state = std::chrono::steady_clock::now() - replaced;
  std::printf("%d pages, %.2f s, %.3f s, %.1f MB\n", changed, edits.count(), state.count(), held);
  return dkDocSave(doc.get(), words[1]);
}

// ---- Typing into text that flows

// Behind a word, or in the middle of the longest paragraph between two words.
DKTLSelection findPlace(const std::vector<DKTLStory*>& stories, istrview word) {
  DKTLSelection place;
  std::uint32_t longest = 0;
  for (DKTLStory* story : stories) {
    std::uint32_t first = 0;
    istr text;
    std::vector<std::uint32_t> ends;  // of the characters that show each unit of the text
    for (std::uint32_t i = 0; i < story->chars.size() && !word.empty(); ++i) {
      text += dkTLCharGetStr(*story, i);
      ends.resize(text.size(), i + 1);
    }
    const std::size_t found = word.empty() ? istr::npos : text.find(word);
    if (found != istr::npos) {
      const std::uint32_t at = ends[found + word.size() - 1];
      return {story, at, at, false};
    }
    for (const DKTLPara& para : story->paras) {
      if (word.empty() && para.end - first > longest) {
        longest = para.end - first;
        const std::uint32_t at = dkTLWordLeft(*story, first + longest / 2);
        place = {story, at, at, false};
      }
      first = para.end;
    }
  }
  return place;
}

int typeKey(DKTLSelection& caret, ichar key) {
  const int error = key == u'\b' ? dkTLDeleteChar(caret, true) : dkTLInsertText(caret, istrview(&key, 1));
  return error ? error : dkTLShow(*caret.story);
}

int type(const Options& options, const Words& words) {
  Words rest = words;
  istr word;
  if (rest.size() == 6 && rest[0] == "--at") {
    word = utf8toistr(rest[1]);
    rest.erase(rest.begin(), rest.begin() + 2);
  }
  if (rest.size() != 4) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(rest[0], options.password, doc)) return error;
  DKPage* page = dkDocGetPage(doc.get(), std::atoi(rest[2].c_str()) - 1);
  if (!page) return vnkErrorSet(VNK_OUT_OF_RANGE, "No such page");
  std::vector<DKTLStory*> stories;
  if (const int error = vnkPageBeginEdit(page, stories)) return error;
  DKTLSelection caret = findPlace(stories, word);
  if (!caret.story) return vnkErrorSet(VNK_DOES_NOT_EXIST, "The page has no such text");
  istr text = utf8toistr(rest[3]);
  for (std::size_t at = 0; (at = text.find(u'\\', at)) != istr::npos && at + 1 < text.size(); ++at) {
    if (text[at + 1] == u'n') text.replace(at, 2, u"\n");
    if (text[at + 1] == u'b') text.replace(at, 2, u"\b");
  }
  for (const ichar key : text) {
    if (const int error = typeKey(caret, key)) return error;
  }
  return dkDocSave(doc.get(), rest[1]);
}

double milliseconds(std::chrono::steady_clock::time_point since) {
  return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - since).count();
}

// From a key to the changed part of the page as pixels, as a window of 150 % shows it.
int typingTimes(const Options& options, const Words& words) {
  constexpr double kScale = 1.5;
  if (words.size() != 1) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  std::vector<double> layout, all;
  for (int i = 0; i < dkDocGetPageCount(doc.get()); ++i) {
    DKPage* page = dkDocGetPage(doc.get(), i);
    std::vector<DKTLStory*> stories;
    if (!dkPageIsEditable(page) || vnkPageBeginEdit(page, stories)) continue;
    std::unique_ptr<RipSurface> surface;
    RipParams params;
    params.page = page;
    params.scaleX = params.scaleY = kScale;
    ripRender(params, surface);  // fonts and pictures are read by now, as in the window
    for (DKTLStory* story : stories) {
      std::uint32_t first = 0;
      for (std::size_t para = 0; para < story->paras.size(); first = story->paras[para++].end) {
        const std::uint32_t at = dkTLStepRight(*story, dkTLWordLeft(*story, (first + story->paras[para].end) / 2));
        DKTLSelection caret{story, at, at, false};
        for (const ichar key : {u'n', u'\b'}) {
          const auto start = std::chrono::steady_clock::now();
          if (typeKey(caret, key)) break;
          layout.push_back(milliseconds(start));
          for (const DKTLDamage& damage : dkTLTakeDamage(*story)) {
            const double height = dkPageGetShownHeight(page);
            const Rect box = dkRectTransform(damage.area, dkPageGetMatrix(page));
            params.area = ripBoxAround(
                {(height - box.bottom) * kScale, box.left * kScale, (height - box.top) * kScale, box.right * kScale},
                ripPageBox(page, kScale, kScale));
            if (!params.area.empty()) ripRender(params, surface);
          }
          all.push_back(milliseconds(start));
        }
      }
    }
    params.area = {};
    dkPageRelease(doc.get(), i);
  }
  if (all.empty()) return vnkErrorSet(VNK_DOES_NOT_EXIST, "The file has no text that flows");
  const auto print = [](const char* name, std::vector<double>& times) {
    std::sort(times.begin(), times.end());
    std::printf("%s median %.2f, p99 %.2f, worst %.2f ms\n", name, times[times.size() / 2],
                times[times.size() * 99 / 100], times.back());
  };
  std::printf("%zu keys\n", all.size());
  print("objects", layout);
  print("picture", all);
  return 0;
}

int run(Words words) {
  Options options;
  std::string command;
  for (std::size_t i = 0; i < words.size();) {
    if (words[i] == "--password" && i + 1 < words.size()) {
      options.password = utf8toistr(words[i + 1]);
      words.erase(words.begin() + static_cast<std::ptrdiff_t>(i), words.begin() + static_cast<std::ptrdiff_t>(i) + 2);
    } else if (words[i] == "--rewrite" || words[i] == "--rewrite-forms") {  // the latter as after edits within forms
      options.rewrite = true;
      options.forms = words[i] == "--rewrite-forms";
      words.erase(words.begin() + static_cast<std::ptrdiff_t>(i));
    } else if (command.empty()) {
      command = words[i];
      words.erase(words.begin() + static_cast<std::ptrdiff_t>(i));
    } else {
      break;  // options stand before file names
    }
  }
  if (command == "info") return info(options, words);
  if (command == "save") return save(options, words);
  if (command == "lost") return lost(options, words);
  if (command == "extract") return extract(options, words);
  if (command == "join") return join(options, words);
  if (command == "resize") return resize(options, words);
  if (command == "rotate") return rotate(options, words);
  if (command == "text") return text(options, words);
  if (command == "read") return read(options, words);
  if (command == "paragraphs") return paragraphs(options, words);
  if (command == "fonts") return fonts(options, words);
  if (command == "boxes") return boxes(options, words);
  if (command == "render") return render(options, words);
  if (command == "time") return time(options, words);
  if (command == "retype") return retype(options, words);
  if (command == "replace") return replace(options, words);
  if (command == "type") return type(options, words);
  if (command == "typing-times") return typingTimes(options, words);
  if (command == "images") return images(options, words);
  if (command == "streams") return streams(options, words);
  return usage();
}

}  // namespace

int main(int argc, char** argv) {
  const int error = run(Words(argv + 1, argv + argc));
  if (error) std::fprintf(stderr, "%s: %s\n", vnkErrorText(error), vnkErrorMessage().c_str());
  return error ? 1 : 0;
}
