/*
 * Splits the content of a document into pieces and writes them to files: pages, articles, or a
 * whole text beside its bookmarks. Callers read the content, sort its items into pieces and, where
 * several files result, hand both to a common loop. For each piece this takes a content of its
 * own, in which notes and links are numbered anew and links into other pieces lead to their files.
 * Headings must have their targets before the items are written, since the bookmarks lead to them.
 * Frames add a small HTML page that shows both side by side.
 */
#include "talvek3/writers/exportpieces.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <map>
#include <set>

#include "corvan2/doc/items/docfonts.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkthread.h"
#include "dkd/object/dknames.h"
#include "global/icharcase.h"
#include "global/icharencode.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"
#include "talvek3/writers/docxstyles.h"
#include "talvek3/writers/exportlink.h"
#include "talvek3/writers/exportoutline.h"
#include "talvek3/writers/exportrules.h"
#include "talvek3/writers/exportscene.h"
#include "talvek3/writers/exportwords.h"

namespace {

// ---- Parts of a document

DItem paragraph(istrview text, int style, int heading = 0) {
  ParaInfo para;
  para.runs = {{istr(text), style}};
  para.heading = heading;
  return {.what = para};
}

// Makes the content of one piece at a time from the content of all. It keeps references, so
// content, pieces and kind must outlive it, and it notes at the start which piece holds which
// target, so the pieces mustn't change afterwards.
class PieceWriter {
 public:
  PieceWriter(const VNKContent& content, const std::vector<ExportPiece>& pieces, const ExportKind& kind)
      : pieces_(pieces), kind_(kind), whole_(content) {
    // Items, notes, links and backdrops aren't copied here: Take() picks those that belong to the
    // piece.
    common_.signs = content.signs;
    common_.styles = content.styles;
    common_.pages = content.pages;
    common_.header = content.header;
    common_.footer = content.footer;
    common_.heads = content.heads;
    common_.bareHeader = content.bareHeader;
    common_.bareFooter = content.bareFooter;
    common_.targets = content.targets;
    common_.title = content.title;
    common_.author = content.author;
    common_.subject = content.subject;
    common_.keywords = content.keywords;
    common_.language = content.language;
    for (std::size_t i = 0; i < pieces.size(); ++i) {
      std::vector<DItem> items = pieces[i].items;
      vnkForEachItem(items, [&](const DItem& item) {
        for (const int target : item.targets) places_.emplace(target, i);
      });
    }
  }

  std::string fileOf(const std::string& name) const { return name + '.' + kind_.suffix; }

  /// Only its own notes, and links that lead to where things are now.
  VNKContent Take(std::size_t index) const {
    VNKContent part = common_;
    part.items = pieces_[index].items;
    part.thread = pieces_[index].thread;
    // A backdrop comes along when at least one item of the piece stands on its page.
    std::ranges::copy_if(whole_.backdrops, std::back_inserter(part.backdrops), [&part](const DItem& picture) {
      return std::ranges::find(part.items, picture.page, &DItem::page) != part.items.end();
    });
    // A negative page means that the piece is bound to none and keeps the looks of all pages.
    if (const int page = pieces_[index].page; page >= 0)
      std::erase_if(part.pages, [page](const VNKPageLook& each) { return each.page != page; });
    if (!pieces_[index].title.empty()) part.title = pieces_[index].title;
    std::map<int, int> notes, links;
    // The number of something in the piece, where it is added when it is used for the first time.
    const auto renumber = [](int& number, std::map<int, int>& known, const auto& all, auto& own) {
      if (number < 0 || static_cast<std::size_t>(number) >= all.size()) return;
      // Notes 7, 3, 7 become 0, 1, 0, and the piece gets two notes in that order.
      const auto [place, fresh] = known.try_emplace(number, static_cast<int>(own.size()));
      if (fresh) own.push_back(all[static_cast<std::size_t>(number)]);
      number = place->second;
    };
    const auto visit = [&](DItem& item) {
      auto* para = std::get_if<ParaInfo>(&item.what);
      if (!para) return;
      for (TextRun& run : para->runs) {
        renumber(run.note, notes, whole_.notes, part.notes);
        renumber(run.link, links, whole_.links, part.links);
      }
    };
    for (std::vector<DItem>* items : vnkContentListTexts(part)) vnkForEachItem(*items, visit);
    // The size is read anew each time, because visiting a note can append others. That can move
    // the list's storage, so the note is taken out while it is walked and then put back at its
    // place. The loop ends, as no note is added twice.
    for (std::size_t i = 0; i < part.notes.size(); ++i) {
      std::vector<DItem> note = std::move(part.notes[i]);  // one can have notes, too
      vnkForEachItem(note, visit);
      part.notes[i] = std::move(note);
    }
    // Comes after the notes, whose texts can add links. A target in this piece stays; one in
    // another becomes a file link such as `Name.html#Place12`; one in no piece leads nowhere, but
    // its entry remains so that the numbers in the runs still fit.
    for (VNKContentLink& link : part.links) {
      const auto place = places_.find(link.target);
      if (link.target < 0 || (place != places_.end() && place->second == index)) continue;
      link.link = {};
      if (place != places_.end()) {
        link.link.kind = DKLink::File;
        link.link.target = fileOf(pieces_[place->second].name) + "#Place" + std::to_string(link.target);
      }
      link.target = -1;
    }
    return part;
  }

 private:
  const std::vector<ExportPiece>& pieces_;
  const ExportKind& kind_;
  const VNKContent& whole_;
  VNKContent common_;  ///< what all pieces have
  std::map<int, std::size_t> places_;
};

// One line with links to files, in the letters of most text.
DItem linksTo(VNKContent& content, const std::vector<std::pair<istr, std::string>>& files) {
  const int letters = vnkContentAddStyle(content, docxFindStyles(content)[0].letters);
  DItem line = paragraph(u"", letters);
  ParaInfo& para = std::get<ParaInfo>(line.what);
  para.runs.clear();
  for (const auto& [text, file] : files) {
    if (!para.runs.empty()) para.runs.push_back({u" \u00A0 ", letters});
    VNKContentLink link;
    link.link.kind = DKLink::File;
    link.link.target = file;
    para.runs.push_back({.text = text, .style = letters, .link = static_cast<int>(content.links.size())});
    content.links.push_back(link);
  }
  return line;
}

// A line of its own, for pages that keep their layout.
DItem placedAt(DItem line, int page, Point start) {
  constexpr double kHeight = 10, kLetter = 0.6 * kHeight;
  auto& para = std::get<ParaInfo>(line.what);
  std::uint32_t letters = 0;
  for (const TextRun& run : para.runs) letters += static_cast<std::uint32_t>(run.text.size());
  const double width = kLetter * letters;
  para.lines = {{start, width, kHeight, 0, {{0, letters, 0, width}}}};
  line.page = std::max(page, 0);
  line.box = {start.y + kHeight, start.x, start.y, start.x + width};
  return line;
}

// ---- Articles

istr titleOf(const DKDict* thread) {
  const istr title = dkThreadGetiInfo(thread, DKN.Title);
  return title.empty() ? u"No Title" : title;
}

// What stands in the rectangles of an article, in their order. A paragraph that goes on in another column reaches over
// both, so it needs only a part of itself within one.
std::vector<DItem> itemsOf(DKDoc* doc, const VNKContent& content, const std::vector<DKBeadPlace>& all, int thread) {
  // The share of an item's own area that has to lie in the rectangle: of 5000 square points at
  // least 1500.
  constexpr double kLeast = 0.3;
  std::vector<DItem> items;
  // An item goes to the first rectangle that holds enough of it and isn't repeated in a later one.
  std::set<const DItem*> taken;
  for (const DKBeadPlace& bead : all) {
    if (bead.threadIndex != thread) continue;
    const DKPage* page = dkDocGetPage(doc, bead.page);
    if (!page) continue;
    // Brings the rectangle into the coordinates of the shown page, where the boxes of the items
    // are.
    const Rect area = dkRectTransform(bead.rect, dkPageGetMatrix(page));
    for (const DItem& item : content.items) {
      if (item.page != bead.page || taken.contains(&item)) continue;
      Rect common;
      if (!rectIntersect(common, area, item.box) || rectArea(common) < kLeast * rectArea(item.box)) continue;
      taken.insert(&item);
      items.push_back(item);
    }
  }
  return items;
}

}  // namespace

// Pieces of pages have to come before those set aside: the link to the next page only compares `i
// + 1` with the number of pages. A failure or a cancel removes the files that are new, but not
// those that were there before.
int exportWritePieces(DKDoc* doc, const VNKContent& content, const std::vector<ExportPiece>& pieces,
                      const ExportKind& kind, const ExportSettings& settings, const std::string& folder,
                      const std::string& first, VNKProgress& progress) {
  const PieceWriter writer(content, pieces, kind);
  const auto pages = static_cast<std::size_t>(std::ranges::count(pieces, false, &ExportPiece::aside));
  const bool linked = std::string_view(kind.suffix) == "html" && settings.pageLinks && pages > 1;
  std::vector<std::string> fresh;
  const double total = progress.total();
  int error = 0;
  for (std::size_t i = 0; i < pieces.size() && !error; ++i) {
    VNKContent part = writer.Take(i);
    ExportSettings own = settings;
    // Links of the bookmarks open in the frame that writeFrameset() calls `right`.
    if (pieces[i].aside && settings.useFrames) own.frame = "right";
    if (pieces[i].aside) own.retainLayout = 0;
    if (linked && !pieces[i].aside) {
      std::vector<std::pair<istr, std::string>> files;
      const auto add = [&](const istr& text, const std::string& file) {
        if (!text.empty()) files.emplace_back(text, file);
      };
      // An empty text in the settings drops its link. The first page links to the first file only
      // when `first` names another one, such as an index.
      if (i > 0) add(settings.linkPrevious, writer.fileOf(pieces[i - 1].name));
      if (i > 0 || !first.empty()) add(settings.linkFirst, writer.fileOf(first.empty() ? pieces[0].name : first));
      if (i + 1 < pages) add(settings.linkNext, writer.fileOf(pieces[i + 1].name));
      const DItem line = linksTo(part, files);
      const double top = part.pages.empty() ? 0 : part.pages.front().height;
      constexpr double kEdge = 16;  // points from the edge of a page that keeps its layout
      // Both pages are read before the lines are inserted, which would otherwise be the first and
      // last items themselves.
      const int above = part.items.empty() ? pieces[i].page : part.items.front().page;
      const int below = part.items.empty() ? pieces[i].page : part.items.back().page;
      // Heights count from the bottom: on a page 800 high the two lines start at 784 and 16.
      part.items.insert(part.items.begin(), placedAt(line, above, {kEdge, top - kEdge}));
      part.items.push_back(placedAt(line, below, {kEdge, kEdge}));
    }
    const std::string path = vnkPathJoin(folder, writer.fileOf(pieces[i].name));
    // Asked and noted before writing, so that a file which fails halfway is removed as well.
    if (!vnkFileExists(path)) fresh.push_back(path);
    error = kind.write(doc, part, own, path, progress);
    // Writing makes up half of the total: with 100 and 5 pieces, each adds 10.
    if (!error && progress.Add(total / 2 / static_cast<double>(pieces.size()))) error = VNK_CANCEL;
  }
  if (error)
    for (const std::string& path : fresh) vnkUnlink(path);
  return error;
}

namespace {

// Call it while `content` still has its items, unless the headings have their targets already.
// Styles and links of the list are added to `content`, and PieceWriter copies the styles, so it
// must be made afterwards.
ExportPiece bookmarksOf(VNKContent& content, const std::string& name) {
  exportLeadToHeadings(content);
  ExportPiece piece;
  piece.name = exportCleanName(name) + "-BkMrk";
  piece.items = exportListOutline(content);
  piece.aside = true;
  return piece;
}

// A page with the bookmarks at its left, and what they lead to at its right.
int writeFrameset(const VNKContent& content, const std::string& folder, const std::string& name,
                  const std::string& bookmarks, const std::string& first) {
  const auto address = [](const std::string& file) {
    DKLink link;
    link.kind = DKLink::File;
    link.target = file;
    return markupText(utf8toistr(exportGetAddress(link)), MarkupForm::HTML);
  };
  const istr title = content.title.empty() ? utf8toistr(name) : content.title;
  return vnkWriteFile(vnkPathJoin(folder, exportCleanName(name) + "-Index.html"),
                      "<HTML>\n<HEAD><TITLE>" + markupText(title, MarkupForm::HTML) +
                          "</TITLE></HEAD>\n<FRAMESET COLS=\"30%, 70%\">\n\t<FRAME NAME=\"left\" SRC=\"" +
                          address(bookmarks) + "\">\n\t<FRAME NAME=\"right\" SRC=\"" + address(first) +
                          "\">\n</FRAMESET>\n</HTML>\n");
}

}  // namespace

int exportWriteWeb(DKDoc* doc, VNKContent& content, const ExportKind& kind, const ExportSettings& settings,
                   const std::string& path, VNKProgress& progress) {
  std::string folder, file, stem, suffix;
  splitPath(path, folder, file);
  splitExtension(file, stem, suffix);
  // Comes before the items move away, as the headings among them can get their targets here.
  ExportPiece bookmarks = bookmarksOf(content, stem);
  // Without frames one file holds everything. The list of bookmarks goes before the text, but not
  // where pages keep their layout, as it has no place on them.
  if (!settings.useFrames || bookmarks.items.empty()) {
    if (!settings.retainLayout)
      content.items.insert(content.items.begin(), bookmarks.items.begin(), bookmarks.items.end());
    return kind.write(doc, content, settings, path, progress);
  }
  ExportPiece whole;
  whole.name = stem;
  whole.items = std::move(content.items);
  const std::string left = bookmarks.name + '.' + kind.suffix;
  const int error =
      exportWritePieces(doc, content, {std::move(whole), std::move(bookmarks)}, kind, settings, folder, "", progress);
  return error ? error : writeFrameset(content, folder, stem, left, file);
}

std::string exportGetPageName(const std::string& name, int page) {
  char number[16];
  // At least two digits: page 0 gives 01, page 99 gives 100.
  std::snprintf(number, sizeof number, "%02d", page + 1);
  return exportCleanName(name) + number;
}

int exportWriteEachPage(DKDoc* doc, const std::vector<int>& pages, const ExportKind& kind, const ExportSettings& chosen,
                        const std::string& folder, const std::string& name, VNKProgress& progress, ExportCount& count) {
  const ExportSettings settings = exportGetEffective(kind, chosen);
  VNKContent content;
  if (const int error =
          exportReadContent(doc, pages, exportGetReadOptions(kind, settings), settings, progress, content))
    return error;
  // Counts while the items are still in `content`; further down they move to the pieces.
  count = exportCount(pages, content, kind);
  std::map<int, ExportPiece> pieces;
  // Pages without items get their piece here, too. The map puts the pieces in page order and makes
  // one of a page named twice.
  for (const int page : pages) pieces[page].name = exportGetPageName(name, page);
  for (auto& [page, piece] : pieces) piece.page = settings.retainLayout ? page : -1;
  for (DItem& item : content.items) pieces[item.page].items.push_back(std::move(item));
  std::vector<ExportPiece> all;
  for (auto& [page, piece] : pieces) all.push_back(std::move(piece));
  if (!settings.bookmarks) return exportWritePieces(doc, content, all, kind, settings, folder, "", progress);
  const std::string first = all.front().name + '.' + kind.suffix;
  // The headings stand in the pieces already.
  content.items.clear();
  // The items go back into one list to get their targets, then return in the same order. This
  // works because moving them leaves the pieces' lists at their size, and exportLeadToHeadings()
  // neither adds nor removes items.
  for (ExportPiece& piece : all) std::ranges::move(piece.items, std::back_inserter(content.items));
  exportLeadToHeadings(content);
  auto item = content.items.begin();
  for (ExportPiece& piece : all)
    for (DItem& each : piece.items) each = std::move(*item++);
  content.items.clear();
  ExportPiece bookmarks = bookmarksOf(content, name);
  const std::string left = bookmarks.name + '.' + kind.suffix;
  const bool framed = settings.useFrames && !bookmarks.items.empty();
  // Goes behind the pages, as exportWritePieces() needs it.
  if (!bookmarks.items.empty()) all.push_back(std::move(bookmarks));
  const int error = exportWritePieces(doc, content, all, kind, settings, folder, "", progress);
  return error || !framed ? error : writeFrameset(content, folder, name, left, first);
}

std::string exportGetArticleName(const std::string& name, int thread) {
  char number[16];
  std::snprintf(number, sizeof number, "_T%02d", thread + 1);
  return exportCleanName(name) + number;
}

// With a negative page all articles count, otherwise those whose first rectangle, with index 0, is
// on that page. The set sorts them and drops repeats.
std::vector<int> exportFindArticles(DKDoc* doc, int page) {
  std::set<int> found;
  for (const DKBeadPlace& bead : dkDocGetBeads(doc))
    if (page < 0 || (bead.page == page && bead.index == 0)) found.insert(bead.threadIndex);
  return {found.begin(), found.end()};
}

int exportWriteArticles(DKDoc* doc, const std::vector<int>& threads, const ExportKind& kind,
                        const ExportSettings& chosen, const std::string& path, const std::string& name,
                        VNKProgress& progress) {
  const ExportSettings settings = exportGetEffective(kind, chosen, true);
  std::set<int> pages;
  const std::vector<DKBeadPlace> beads = dkDocGetBeads(doc);
  for (const DKBeadPlace& bead : beads)
    if (std::ranges::find(threads, bead.threadIndex) != threads.end()) pages.insert(bead.page);
  VNKContent content;
  if (const int error = exportReadContent(doc, {pages.begin(), pages.end()}, exportGetReadOptions(kind, settings),
                                          settings, progress, content))
    return error;
  std::vector<ExportPiece> pieces;
  for (const int thread : threads) {
    pieces.push_back({titleOf(dkDocGetThread(doc, thread)), exportGetArticleName(name, thread),
                      itemsOf(doc, content, beads, thread)});
    pieces.back().thread = thread;
  }
  // Sorted by title without regard to case; equal titles keep the given order. The file names were
  // made before, so they keep the number of the thread.
  std::ranges::stable_sort(pieces, {}, [](const ExportPiece& piece) { return istrLower(piece.title); });
  const DocxStyles usual = docxFindStyles(content);
  const int letters = vnkContentAddStyle(content, usual[0].letters),
            titles = vnkContentAddStyle(content, usual[1].letters),
            heads = vnkContentAddStyle(content, usual[2].letters);
  for (std::vector<DItem>* items : vnkContentListTexts(content)) items->clear();  // its pieces have them

  const bool single = !vnkIsDirectory(path), listed = pieces.size() > 1;
  // Copied after the styles were added, so their numbers hold in both.
  VNKContent index = content;
  const std::string file = doc->path.empty() ? name : vnkPathGetName(doc->path);
  index.items = {
      paragraph(utf8toistr("Extracted " + std::to_string(pieces.size()) + " threads from " + file), heads, 2)};
  for (ExportPiece& piece : pieces) {
    VNKContentLink link;
    // In one file an entry leads to the target of the article's title, else to the article's own
    // file.
    if (single) {
      link.target = content.targets++;
    } else {
      link.link.kind = DKLink::File;
      link.link.target = piece.name + '.' + kind.suffix;
    }
    DItem entry = paragraph(piece.title, letters), title = paragraph(piece.title, titles, 1);
    std::get<ParaInfo>(entry.what).runs[0].link = static_cast<int>(index.links.size());
    // Goes behind the links copied from `content`, so the numbers in the articles' runs still fit.
    index.links.push_back(link);
    index.items.push_back(std::move(entry));
    if (single) title.targets = {link.target};
    piece.items.insert(piece.items.begin(), std::move(title));
  }
  if (!single) {
    const std::string first = exportCleanName(name) + "-Index";
    if (const int error = exportWritePieces(doc, content, pieces, kind, settings, path, listed ? first : "", progress))
      return error;
    index.notes.clear();
    return listed ? kind.write(doc, index, settings, vnkPathJoin(path, first + '.' + kind.suffix), progress) : 0;
  }
  if (!listed) index.items.clear();
  // `content` has counted on since the copy was made.
  index.targets = content.targets;
  for (ExportPiece& piece : pieces)
    index.items.insert(index.items.end(), std::make_move_iterator(piece.items.begin()),
                       std::make_move_iterator(piece.items.end()));
  // All goes through Take() as a single piece, which leaves out unused notes and links and cuts
  // links to text outside the articles.
  const std::vector<ExportPiece> whole = {{{}, {}, std::move(index.items)}};
  return kind.write(doc, PieceWriter(index, whole, kind).Take(0), settings, path, progress);
}
