// Commands that open, change and save whole files.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <numeric>
#include <span>
#include <string>
#include <unordered_set>
#include <vector>

#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkimagepage.h"
#include "dkd/document/dkpageresize.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkprint.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"
#include "tests/driver/commands.h"

namespace {

// Boxes are printed as the file has them, without the rotation, which is kept in quarter turns: 1
// is told as 90.
int info(DKDoc* doc, const Options&, const Words& words) {
  std::printf("pages %d\n", dkDocGetPageCount(doc));
  return forEachPage(doc, words, 1, [](const DKPage* page, int i) {
    const Rect& box = page->cropBox;
    std::printf("%d %s %s %s %s %d\n", i + 1, vnkFtoa(box.left, 2).c_str(), vnkFtoa(box.bottom, 2).c_str(),
                vnkFtoa(box.right, 2).c_str(), vnkFtoa(box.top, 2).c_str(), page->rotation * 90);
    return 0;
  });
}

// Also the first half of `lost`, which so takes the same options.
int save(DKDoc* doc, const Options& options, const Words& words) {
  // Without --rewrite the loop ends at once and pages keep their state. With it, each page is
  // marked as changed though nothing in it was.
  for (int i = 0; options.rewrite && i < dkDocGetPageCount(doc); ++i) {
    DKPage* page = dkDocGetPage(doc, i);
    dkPageSetChanged(page);
    // Only --rewrite-forms reads the content and marks everything in its tree as well. A page
    // without a root is left at the page's own mark.
    const DKGroup* root = options.forms ? dkPageGetContent(page)->root : nullptr;
    for (DKVisual* each = root ? root->first : nullptr; each; each = dkVisGetNextInTree(each, root))
      each->changed = true;
  }
  DKSaveOptions how;
  how.finalSave = words.back() == "final";
  how.dropLayout = words.back() == "nolayout";
  return dkDocSave(doc, words[1], nullptr, how);
}

// Follows what both documents have in common and tells where the second one leads to nothing.
class Comparison {
 public:
  // Handles one pair and puts what lies below it into open_ instead of calling itself, so deep or
  // long chains of objects can't exhaust the stack.
  void Add(const std::string& path, DKDoc* first, const DKObj& one, DKDoc* second, const DKObj& other) {
    const DKObj a = dkDocResolve(first, one), b = dkDocResolve(second, other);
    // What led to nothing before can't be lost, so only things that the first document really has
    // are counted.
    if (a.isNull()) return;
    if (b.isNull()) {
      std::printf("%s\n", path.c_str());
      ++lost_;
      return;
    }
    // Objects are known by their address in the first document. One that is reached again is not
    // followed again, which ends circles; numbers, names and other plain values have no such
    // address and end here too.
    const void* place = a.asDict() ? static_cast<const void*>(a.asDict()) : a.asArray();
    if (!place || !seen_.insert(place).second) return;
    const DKDict* dict = b.asDict();
    for (const DKDictEntry& entry :
         a.asDict() ? std::span(a.asDict()->entries, a.asDict()->count) : std::span<const DKDictEntry>()) {
      if (entry.key == DKN.Parent || entry.key == DKN.Length) continue;  // those of pages and streams are made anew
      const DKObj* same = dkDictFind(dict, entry.key);
      // A direct value that is gone was left out on purpose or by default and isn't told. If it
      // was a reference, it is followed with an empty partner, and counts as lost if it leads to
      // something in the first document.
      if (same || entry.value.type == DKType::Ref)
        open_.push_back({path + "/" + entry.key->text, entry.value, same ? *same : DKObj()});
    }
    // Only the places that both arrays have are compared; further ones on either side are ignored.
    const std::uint32_t count = std::min(dkArrayGetCount(a.asArray()), dkArrayGetCount(b.asArray()));
    for (std::uint32_t i = 0; i < count; ++i)
      open_.push_back({path + "[" + std::to_string(i) + "]", a.array->items[i], b.array->items[i]});
  }
  // Works through open_ until nothing is left, the last one added first. Pairs have to be added
  // before, and both documents have to stay open until it returns.
  int Run(DKDoc* first, DKDoc* second) {
    while (!open_.empty()) {
      // Moved out before Add is called, as that appends to open_ and could move its contents
      // elsewhere.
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
  // Addresses of dictionaries and arrays in the first document, valid only as long as it is open.
  std::unordered_set<const void*> seen_;
  int lost_ = 0;
};

// Saves a file and tells what it had and the new one only names.
int lost(DKDoc* doc, const Options& options, const Words& words) {
  // Saves first, then opens both files from the disk, so that the comparison sees neither the
  // marks that saving set in `doc` nor anything that is only in memory.
  if (const int error = save(doc, options, words)) return error;
  std::unique_ptr<DKDoc> before, after;
  if (const int error = dkDocOpen(words[0], options.password, before)) return error;
  if (const int error = dkDocOpen(words[1], options.password, after)) return error;
  Comparison comparison;
  const auto add = [&](const std::string& path, const DKObj& a, const DKObj& b) {
    comparison.Add(path, before.get(), a, after.get(), b);
  };
  // Pages are paired by number, up to the shorter document. Their dictionaries are the beginning
  // from which the rest is found.
  for (int i = 0; i < std::min(dkDocGetPageCount(before.get()), dkDocGetPageCount(after.get())); ++i)
    add("page " + std::to_string(i + 1), DKObj(dkDocGetPage(before.get(), i)->dict),
        DKObj(dkDocGetPage(after.get(), i)->dict));
  // Pages are left out because the loop above has them already. An entry that the new catalog
  // doesn't have at all is not told.
  for (const DKDictEntry& entry : *before->catalog) {
    const DKObj* same = dkDictFind(after->catalog, entry.key);
    if (same && entry.key != DKN.Pages) add(entry.key->text, entry.value, *same);
  }
  // These hang on the trailer and can't be reached from pages or the catalog.
  for (const DKName key : {DKN.Info, DKN.Encrypt})
    add(key->text, dkDictGet(before->xref.trailer, key), dkDictGet(after->xref.trailer, key));
  const int count = comparison.Run(before.get(), after.get());
  return count ? vnkErrorSet(VNK_NO_SUCH_OBJECT, "%d references lead to nothing", count) : 0;
}

// Pages as a new file.
int extract(DKDoc* doc, const Options&, const Words& words) {
  PageNumbers pages;
  if (const int error = findPages(doc, words, 2, pages)) return error;
  std::vector<DKPage*> records;
  for (int page = pages.first; page <= pages.last; ++page) records.push_back(dkDocGetPage(doc, page));
  // The records still belong to `doc`, which has to stay open while they are written.
  return dkPagesWriteFile(records, words[1]);
}

// What the window's Print makes of pages, whether for a file or for a printer.
int print(DKDoc* doc, const Options&, const Words& words) {
  PageNumbers pages;
  if (const int error = findPages(doc, words, 2, pages)) return error;
  std::vector<DKPage*> records;
  for (int page = pages.first; page <= pages.last; ++page) records.push_back(dkDocGetPage(doc, page));
  const int error = dkPagesPrint(records, words[1], {});
  // An error of printing itself goes first. Otherwise the document is asked whether it was
  // modified, as printing must leave it as it was.
  return !error && dkDocIsModified(doc) ? vnkErrorSet(VNK_INVALID_DATA, "Printing changed the document") : error;
}

// Appends to the first document in memory and saves that under the third word, so neither of the
// two files read is changed.
int join(DKDoc* doc, const Options& options, const Words& words) {
  std::unique_ptr<DKDoc> second;
  if (!words[1].ends_with(".pdf")) {  // an image
    int count = 0;
    const int error = dkDocInsertFileAsPages(doc, words[1], dkDocGetPageCount(doc), count);
    return error ? error : dkDocSave(doc, words[2]);
  }
  if (const int error = dkDocOpen(words[1], options.password, second)) return error;
  // Inserting at the number of pages means after the last one. `last` is counted from 0 and
  // belongs to the range, hence the 1 less.
  const int end = dkDocGetPageCount(doc), last = dkDocGetPageCount(second.get()) - 1;
  if (const int error = dkDocInsertPages(doc, end, second.get(), 0, last)) return error;
  return dkDocSave(doc, words[2]);
}

std::vector<int> allPages(DKDoc* doc) {
  std::vector<int> pages(static_cast<std::size_t>(dkDocGetPageCount(doc)));
  std::iota(pages.begin(), pages.end(), 0);
  return pages;
}

// All pages with what lies on them.
int resize(DKDoc* doc, const Options&, const Words& words) {
  const double width = std::atof(words[2].c_str()), height = std::atof(words[3].c_str());
  if (const int error = dkDocResizePages(doc, allPages(doc), width, height, DKResize::Contents)) return error;
  return dkDocSave(doc, words[1]);
}

int deletePages(DKDoc* doc, const Options&, const Words& words) {
  // Without LAST, words.back() is FIRST again, so "5" deletes just page 5, which is 4 when counted
  // from 0.
  const int first = std::atoi(words[2].c_str()), last = std::atoi(words.back().c_str());
  const int error = dkDocDeletePages(doc, first - 1, last - 1);
  return error ? error : dkDocSave(doc, words[1]);
}

int rotate(DKDoc* doc, const Options&, const Words& words) {
  for (const int page : allPages(doc)) {
    const int rotation = dkDocGetPage(doc, page)->rotation;
    // Added to the rotation that the page already has: one quarter and QUARTERS as 1 make two.
    // Pages with different rotations therefore stay different.
    dkPageSetRotation(dkDocGetPage(doc, page), rotation + std::atoi(words[2].c_str()));
  }
  return dkDocSave(doc, words[1]);
}

const DriverCommand kInfo("info FILE", 1, 1, info);
const DriverCommand kSave("save [--rewrite|--rewrite-forms] IN OUT [final|nolayout]", 2, 3, save);
const DriverCommand kLost("lost IN OUT", 2, 2, lost);
const DriverCommand kExtract("extract IN OUT [FIRST [LAST]]", 2, 4, extract);
const DriverCommand kDelete("delete-pages IN OUT FIRST [LAST]", 3, 4, deletePages);
const DriverCommand kPrint("print IN OUT [FIRST [LAST]]", 2, 4, print);
const DriverCommand kJoin("join IN IN OUT", 3, 3, join);
const DriverCommand kResize("resize IN OUT WIDTH HEIGHT", 4, 4, resize);
const DriverCommand kRotate("rotate IN OUT QUARTERS", 3, 3, rotate);

}  // namespace
