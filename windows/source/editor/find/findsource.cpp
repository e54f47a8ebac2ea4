/*
 * Gives comments, bookmarks and link targets one shape, so that they can be read, shown and
 * replaced without knowing their kind. Read() makes a fresh list of entries, and Show() and
 * Replace() take one of these back. An entry holds a pointer to an object of its document, so it
 * has to be used with that document and read again once the objects may have changed.
 */
#include "editor/find/findsource.h"

#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotitem.h"
#include "dkd/form/dkbookmark.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"

namespace {

// Reads the annotations without the pages' records, which would have to be kept or let go.
template <class Each>
void forEachAnnot(DKDoc* doc, const Each& each) {
  for (int page = 0; page < dkDocGetPageCount(doc); ++page) {
    const DKDict* dict = dkDocGetObj(doc, doc->pages[static_cast<std::size_t>(page)].ref).asDict();
    const DKArray* annots = dkDictGetArray(dict, DKN.Annots);
    for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
      if (DKDict* annot = dkArrayGet(annots, i).asDict()) each(annot, page);
    }
  }
}

class CommentSource : public FindSource {
 public:
  CommentSource()
      : FindSource("FindOther", "Find and Replace in Comments", "FindRepAnnots", "Replaced %1 occurrences in comments",
                   DK_PERM_ANNOTATE, DocChange::Annots) {}

  std::vector<FindEntry> Read(DKDoc* doc) const override {
    std::vector<FindEntry> entries;
    forEachAnnot(doc, [&](DKDict* annot, int page) {
      const DKName subtype = dkDictGetName(annot, DKN.Subtype);
      // Popups only show the text of another annotation, links have a source of their own, and
      // widgets belong to form fields.
      if (subtype == DKN.Popup || subtype == DKN.Link || subtype == DKN.Widget) return;
      // Annotations without text get no entry, so an index counts only those with text.
      if (istr text = dkAnnotGetContents(annot); !text.empty()) entries.push_back({annot, page, std::move(text)});
    });
    return entries;
  }
  void Show(const FindEntry& entry) const override { Q_EMIT GetWishes().ShowComment(entry.item); }
  int Replace(DKDoc* doc, const FindEntry& entry, istrview text) const override {
    return dkAnnotItemSetContents(dkDocGetPage(doc, entry.page), entry.item, text);
  }
};

class BookmarkSource : public FindSource {
 public:
  BookmarkSource()
      : FindSource("FindOther", "Find and Replace in Bookmarks", "FindRepBookmarks",
                   "Replaced %1 occurrences in bookmarks", DK_PERM_ASSEMBLE, DocChange::Bookmarks) {}

  std::vector<FindEntry> Read(DKDoc* doc) const override {
    std::vector<FindEntry> entries;
    // A bookmark lies on no page, hence -1. The titles are moved out, as the list of bookmarks
    // isn't used afterwards.
    for (DKBookmark& each : dkDocGetBookmarks(doc)) entries.push_back({each.item, -1, std::move(each.title)});
    return entries;
  }
  void Show(const FindEntry& entry) const override { Q_EMIT GetWishes().ShowBookmark(entry.item); }
  int Replace(DKDoc* doc, const FindEntry& entry, istrview text) const override {
    dkBookmarkSetTitle(doc, entry.item, text);
    return 0;
  }
};

// Blanks in addresses are written as "%20", which nobody types.
std::string replaceIn(std::string text, std::string_view old, std::string_view by) {
  // Goes on behind the inserted text, so that isn't searched again. `old` must not be empty, or
  // the loop would never end.
  for (std::size_t at = text.find(old); at != std::string::npos; at = text.find(old, at + by.size()))
    text.replace(at, old.size(), by);
  return text;
}

class LinkSource : public FindSource {
 public:
  LinkSource()
      : FindSource("FindLinks", "Find and Replace in Hyperlinks", "FindRepHyperlink",
                   "Replaced %1 occurrences in links", DK_PERM_MODIFY, DocChange::Annots) {}

  std::vector<FindEntry> Read(DKDoc* doc) const override {
    std::vector<FindEntry> entries;
    forEachAnnot(doc, [&](DKDict* annot, int page) {
      if (dkDictGetName(annot, DKN.Subtype) != DKN.Link) return;
      const DKLink link = dkDictReadLink(doc, annot);
      if (link.kind != DKLink::URI && link.kind != DKLink::File) return;
      const std::string target = link.kind == DKLink::URI ? replaceIn(link.target, "%20", " ") : link.target;
      // The place counts the listed links of a page from 0: links on pages 3, 3 and 5 get 0, 1 and
      // 0. Links of other kinds were left out above and don't count.
      const bool first = entries.empty() || entries.back().page != page;
      entries.push_back({annot, page, utf8toistr(target), first ? 0 : entries.back().place + 1});
    });
    return entries;
  }
  void Show(const FindEntry& entry) const override { Q_EMIT GetWishes().ShowLink(entry.page, entry.item); }
  int Replace(DKDoc* doc, const FindEntry& entry, istrview text) const override {
    const std::string target = istrtoUTF8(text);
    // The entry doesn't tell the kind of the link, so it is read again. An address gets back the
    // "%20" that Read() turned into blanks, so "a b" is written as "a%20b"; the name of a file is
    // written as it is.
    const bool file = dkDictReadLink(doc, entry.item).kind == DKLink::File;
    const int error =
        file ? dkAnnotSetActionFile(entry.item, target) : dkAnnotSetURL(entry.item, replaceIn(target, " ", "%20"));
    if (!error) dkDocSetModified(doc);
    return error;
  }
};

}  // namespace

// Callers get the sources only through these functions, as a FindSource that they own.
std::unique_ptr<FindSource> MakeCommentSource() {
  return std::make_unique<CommentSource>();
}
std::unique_ptr<FindSource> MakeBookmarkSource() {
  return std::make_unique<BookmarkSource>();
}
std::unique_ptr<FindSource> MakeLinkSource() {
  return std::make_unique<LinkSource>();
}
