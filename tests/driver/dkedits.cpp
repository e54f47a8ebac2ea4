// Edits the objects of real files, one after the other and in every way, and tells where a page then looks different
// than it should. Not installed.
//
//   dkedits [--objects N] [--pictures FOLDER] FILE [FIRST LAST]
//
// After each edit the page has to look the same when it was written, when its objects were let go and read anew, when
// the saved file is opened again, and as at first once the edit was undone. Grouping and dissolving change no looks at
// all.
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocstates.h"
#include "dkd/document/dkpage.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkborder.h"
#include "dkd/visual/dkcolourarray.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisquery.h"
#include "dkd/visual/dkvistransform.h"
#include "global/quaddrag.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "rip/rip.h"
#include "tests/driver/writepicture.h"

namespace {

using GroupType = DKGroup::Type;
using Surface = std::unique_ptr<RipSurface>;

constexpr double kScale = 0.8137;   // pixels a point; few edges then lie just between two pixels
constexpr int kSeen = 64;           // of 255: what edges differ by when points are rounded is less
constexpr std::size_t kNobody = 6;  // pixels that nobody misses

// ---- Edits

bool isGroup(const DKVisual* visual, GroupType type) {
  // The kind has to be asked first, since the cast holds for groups alone.
  return visual->kind == DKVisualKind::Group && static_cast<const DKGroup*>(visual)->type == type;
}

// Applies the matrix around the centre of the object's bounding box, by moving that to the origin
// and back. With the centre at (100, 50) and a width factor of 1.5, the point (120, 50) goes to
// (20, 0), (30, 0) and at last (130, 50).
DKMatrix about(const DKVisual* visual, const DKMatrix& matrix) {
  const Point centre = rectCentre(rectFromQuad(dkVisGetQuad(visual)));
  return dkMatrixConcat(dkMatrixConcat(dkMatrixTranslation(-centre.x, -centre.y), matrix),
                        dkMatrixTranslation(centre.x, centre.y));
}

// Moves the object out of its form, to the place right after the form among that one's siblings.
// It must lie in a form, which the condition of the "out" entry sees to.
int putBehindForm(DKPage* page, DKVisual* visual) {
  DKGroup* form = dkVisGetFormGroup(visual);
  return dkVisMoveChainAfter(page, form->parent, form, visual, visual);
}

// What comes last in the root is drawn last, so the copy covers the rest.
int copyToTop(DKPage* page, DKVisual* visual) {
  DKGroup* root = dkPageGetContent(page)->root;
  return dkVisInsertAfter(page, root, root->last, dkVisCopy(page, visual));
}

// With one that comes later, wherever that is.
int groupWithOther(DKPage* page, DKVisual* visual) {
  const DKGroup* root = dkPageGetContent(page)->root;
  DKVisual* other = dkVisGetNextInTree(visual, root);
  // Goes at least five objects beyond the next one and then on to one that can be selected, so
  // that the two are seldom neighbours. Near the end of the page this runs out and gives null.
  for (int i = 0; other && (i < 5 || !dkVisIsSelectable(other)); ++i) other = dkVisGetNextInTree(other, root);
  // A group cannot be grouped with something inside itself. The error counts as a refused edit,
  // not as a fault.
  if (!other || (visual->kind == DKVisualKind::Group && dkVisHasAncestor(other, static_cast<DKGroup*>(visual))))
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "There is no other object");
  std::vector<DKVisual*> objects{visual, other};
  // The two may lie in different places of the tree. After gathering, the first and last of the
  // list serve as the ends of the chain to be grouped.
  if (const int error = dkVisListGather(page, objects)) return error;
  DKGroup* group;
  return dkGroupCreate(page, objects.front(), objects.back(), group);
}

int colour(DKPage* page, DKVisual* visual) {
  static constexpr double kOrange[] = {1, 0.5, 0};
  dkVisSetFillColour(page, visual, dkPageMakeColour(page, DKColourSpace::Family::RGB, kOrange));
  return 0;
}

// Everything on the page that looks like it.
int recolour(DKPage* page, DKVisual* visual) {
  static constexpr double kGreen[] = {0.1, 0.7, 0.2};
  std::size_t count = 0;
  // Without a plain colour to look for nothing is done. As 0 is returned, it still counts as an
  // edit and goes through all the comparisons.
  if (!visual->gstate->fill.space || visual->gstate->fill.isPattern()) return 0;
  const DKColour green = dkPageMakeColour(page, DKColourSpace::Family::RGB, kGreen);
  return dkPageReplaceColours(page, {.from = visual->gstate->fill, .to = green, .convert = true}, count);
}

struct Edit {
  const char* name;
  // Gets a page and an object that are fresh from the tree. An error means that the edit does not
  // apply here, and the page has to be as before in that case.
  int (*run)(DKPage* page, DKVisual* visual);
  // Null means that the edit is tried on objects of all kinds.
  bool (*fits)(const DKVisual* visual) = nullptr;
  // Set for edits that must not change the picture; the page is then also compared with the one
  // from before the edit.
  bool keepsLooks = false;
};

// Each entry starts from the page as it was before the previous one, because tryEdit takes every
// edit back. So the order does not matter, and a new entry needs no cleaning up.
const Edit kEdits[] = {
    {"move", [](DKPage* p, DKVisual* v) { return dkVisualTransform(p, v, dkMatrixTranslation(30, 20)); }},
    {"scale",
     [](DKPage* p, DKVisual* v) {
       return dkVisualTransform(p, v, about(v, {1.5, 0, 0, 0.7, 0, 0}), 1.2);
     }},
    {"turn",
     [](DKPage* p, DKVisual* v) {
       // A pure turn by about 37 degrees: 0.8 and 0.6 squared add up to 1, so no size changes and
       // the line scale can be left out.
       return dkVisualTransform(p, v, about(v, {0.8, 0.6, -0.6, 0.8, 0, 0}));
     }},
    {"mirror",
     [](DKPage* p, DKVisual* v) {
       // A stretch by a side handle. Its size depends on the object, so the line scale is worked
       // out from the matrix it gives.
       const DKMatrix matrix = quadStretch(dkVisGetFrame(v), {QuadHandle::Side, 0}, {60, 0}, false);
       return dkVisualTransform(p, v, matrix, dkMatrixGetLineScale(matrix));
     }},
    {"slant", [](DKPage* p, DKVisual* v) { return dkVisualTransform(p, v, quadSkewTo(dkVisGetFrame(v), 20)); }},
    {"duplicate",
     [](DKPage* p, DKVisual* v) {
       const int error = dkVisDuplicate(p, v, v);
       return error ? error : dkVisualTransform(p, v, dkMatrixTranslation(20, 20));
     }},
    {"border",
     [](DKPage* p, DKVisual* v) {
       return dkVisAddBorderBackground(p, v, {DKFrame::Border, 3}, v);
     }},
    {"turned border",
     [](DKPage* p, DKVisual* v) {
       const int error = dkVisAddBorderBackground(p, v, {DKFrame::Border, 3}, v);
       return error ? error : dkVisualTransform(p, v, about(v, {0.8, 0.6, -0.6, 0.8, 0, 0}));
     }},
    {"border and off",
     [](DKPage* p, DKVisual* v) {
       // The border is put on and taken off at once, so the page must look as if nothing had
       // happened, which the last value of the entry demands.
       const int error = dkVisAddBorderBackground(p, v, {DKFrame::Border, 3}, v);
       return error ? error : dkVisRemoveBorderBackground(p, v, DKFrame::Border, v);
     },
     nullptr, true},
    {"recolour", recolour, [](const DKVisual* v) { return dkVisIsFilled(v) && v->kind != DKVisualKind::Group; }},
    {"delete", dkPageRemoveVisObject},
    {"group",
     [](DKPage* p, DKVisual* v) {
       DKGroup* group;
       // Grouped with its next sibling if there is one that is not a mark, else alone. Siblings
       // next to each other keep their order of drawing, so the looks must stay.
       return dkGroupCreate(p, v, v->next && v->next->kind != DKVisualKind::Mark ? v->next : v, group);
     },
     nullptr, true},
    {"group with another", groupWithOther},
    {"dissolve", [](DKPage* p, DKVisual* v) { return dkGroupDissolve(p, static_cast<DKGroup*>(v)); },
     [](const DKVisual* v) {
       // A form without transparency only holds its objects together, so dissolving it must not be
       // seen. One with transparency is blended as a whole, and its objects may look different on
       // their own; those go to "ungroup", which does not claim equal looks.
       return isGroup(v, GroupType::Select) ||
              (isGroup(v, GroupType::Form) && !static_cast<const DKGroup*>(v)->transparency);
     },
     true},
    {"ungroup", [](DKPage* p, DKVisual* v) { return dkGroupDissolve(p, static_cast<DKGroup*>(v)); },
     [](const DKVisual* v) { return isGroup(v, GroupType::Form) && static_cast<const DKGroup*>(v)->transparency; }},
    {"form",
     [](DKPage* p, DKVisual* v) {
       DKGroup* group;
       return dkGroupCreateFormGroup(p, v, v, group);
     },
     [](const DKVisual* v) { return v->kind != DKVisualKind::Shading; }, true},
    {"clip",
     [](DKPage* p, DKVisual* v) {
       DKGroup* group;
       Rect rect = rectFromQuad(dkVisGetQuad(v));
       // Less than the whole object, so that the clip really cuts something off.
       rectScale(rect, 0.6);
       return dkVisClipToRect(p, v, v, rect, group);
     }},
    {"opacity", [](DKPage* p, DKVisual* v) { return dkVisSetOpacity(p, v, 0.4), 0; }},
    {"colour", colour},
    {"forward", dkVisBringForward},
    {"backward", dkVisSendBackward},
    {"front", [](DKPage* p, DKVisual* v) { return dkVisListBringToFront(p, {v}); }},
    {"back", [](DKPage* p, DKVisual* v) { return dkVisListSendToBack(p, {v}); }},
    {"out", putBehindForm, [](const DKVisual* v) { return dkVisGetFormGroup(v) != nullptr; }},
    {"unclip", dkVisRemoveFromClip, [](const DKVisual* v) { return dkVisGetClipPath(v) != nullptr; }},
    {"copy", copyToTop},
};

// ---- Objects

// By their place in the tree, as each edit has a tree of its own. Those of all kinds and places in turn.
std::vector<int> chooseObjects(DKPage* page, std::size_t most) {
  // Sorts the objects of the page into 64 kinds and picks from these in turn, so that a page with
  // a thousand texts and one picture still has its picture tried. The result holds places in the
  // tree, in rising order and without repeats, at most as many as asked for.
  std::vector<std::vector<int>> kinds(64);
  const DKGroup* root = dkPageGetContent(page)->root;
  int place = 0;
  // The place goes up for each object, also for those skipped below, since objectAt counts them
  // all. Both walks must stay the same.
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root), ++place) {
    if (!dkVisIsSelectable(each) || rectIsEmpty(rectFromQuad(dkVisGetQuad(each)))) continue;
    const DKGroup* form = dkVisGetFormGroup(each);
    // Eight classes for each kind of visual: 4 for a layer, 2 for a form, and 1 for a form with
    // transparency or, outside forms, for a clip. The last two exclude each other, so the sum
    // stays below 8. Kind 2 on a layer in a plain form gives 16 + 4 + 2 = 22.
    const unsigned kind = static_cast<unsigned>(each->kind) * 8 + (each->layer ? 4 : 0) + (form ? 2 : 0) +
                          (form && form->transparency) + (!form && dkVisGetClipPath(each));
    kinds[kind].push_back(place);
  }
  std::vector<int> chosen;
  // The limit on rounds ends the loop on pages with fewer objects than asked for.
  for (std::size_t round = 0; chosen.size() < most && round < most; ++round) {
    for (const std::vector<int>& kind : kinds) {
      // The step spreads the picks over the kind. With 13 objects and 6 wanted it is 13 / 6 + 1 =
      // 3, giving 0, 3, 6, 9, 12 and 15 % 13 = 2.
      if (round < kind.size() && chosen.size() < most)
        chosen.push_back(kind[round * (kind.size() / most + 1) % kind.size()]);
    }
  }
  // The remainder can lead back to an object already taken: with 20 objects and 6 wanted the step
  // is 4, and the sixth pick is 20 % 20 = 0 again. Sorting first brings such pairs together for
  // unique.
  std::sort(chosen.begin(), chosen.end());
  chosen.erase(std::unique(chosen.begin(), chosen.end()), chosen.end());
  return chosen;
}

// The way back from a place to an object in whatever tree the page has now. Null when the tree has
// fewer objects than that.
DKVisual* objectAt(DKPage* page, int place) {
  const DKGroup* root = dkPageGetContent(page)->root;
  DKVisual* each = root->first;
  while (each && place-- > 0) each = dkVisGetNextInTree(each, root);
  return each;
}

// ---- Pictures

Surface draw(DKDoc* doc, int page, double scale = kScale) {
  RipParams params;
  params.page = dkDocGetPage(doc, page);
  params.scaleX = params.scaleY = scale;
  // The edits are about the content of the page, so annotations are left out of the pictures.
  params.annotations = false;
  Surface surface;
  // Without a picture there is nothing to compare, so the whole program ends, with another code
  // than for faults.
  if (ripRender(params, surface)) std::exit(2);
  return surface;
}

// How many pixels differ. `right` and `down` say how far the second picture is moved; what left it does not count.
std::size_t difference(const RipSurface& a, const RipSurface& b, int right = 0, int down = 0) {
  // The bounds keep to what both pictures cover. With right = 16 the pixel x of the first is held
  // against x + 16 of the second, so x ends 16 before the second's edge. A pixel counts once,
  // however many of its three colours are off.
  const RipBox box = a.box();
  std::size_t count = 0;
  for (int y = box.top; y < std::min(box.bottom, b.box().bottom - down); ++y) {
    for (int x = box.left; x < std::min(box.right, b.box().right - right); ++x) {
      const std::uint8_t *p = const_cast<RipSurface&>(a).at(x, y),
                         *q = const_cast<RipSurface&>(b).at(x + right, y + down);
      count += std::abs(p[0] - q[0]) > kSeen || std::abs(p[1] - q[1]) > kSeen || std::abs(p[2] - q[2]) > kSeen;
    }
  }
  return count;
}

// ---- One file

class Check {
 public:
  Check(std::string file, std::string pictures) : file_(std::move(file)), pictures_(std::move(pictures)) {}

  // Tries the edits on one page. The document is taken by reference because each edit that was
  // done ends with another document in its place. Pointers to pages or objects do not outlast
  // that, so they are looked up anew by number each time.
  int Page(std::unique_ptr<DKDoc>& doc, int page, std::size_t objects) {
    // A page that cannot be edited is passed over and is no error.
    if (dkPageCheckEditable(dkDocGetPage(doc.get(), page))) return 0;
    // Drawn once before all edits; each undo has to lead back to this picture.
    const Surface first = draw(doc.get(), page);
    if (const int error = whole(doc, page, *first)) return error;
    // The places are chosen once, before the first of these edits, and hold for all of them
    // because the undone page has the same tree.
    for (const int place : chooseObjects(dkDocGetPage(doc.get(), page), objects)) {
      for (const Edit& edit : kEdits) {
        if (edit.fits && !edit.fits(objectAt(dkDocGetPage(doc.get(), page), place))) continue;
        what_ = "page " + std::to_string(page + 1) + " object " + std::to_string(place) + " " + edit.name;
        const auto run = [&](DKPage* edited) {
          DKVisual* const object = objectAt(edited, place);
          return object ? edit.run(edited, object) : vnkErrorSet(VNK_PARSING, "An object was lost");
        };
        const auto look = [&](const RipSurface& now) {
          if (edit.keepsLooks) compare("looks", *first, now);
        };
        if (const int error = tryEdit(doc, page, *first, run, look)) return error;
      }
    }
    return 0;
  }
  int edits = 0, faults = 0;

 private:
  // All objects together: the picture moves, or is the one of a larger scale.
  int whole(std::unique_ptr<DKDoc>& doc, int page, const RipSurface& first) {
    // Whole pixels, so that edges fall on the pixels in the same way after the move. Divided by
    // the scale they are points: 16 / 0.8137 is about 19.7.
    constexpr int kRight = 16, kDown = 12;
    // Has to be drawn before the edits, as it is the picture that the enlarged page must match.
    const Surface large = draw(doc.get(), page, 2 * kScale);
    const Rect box = dkDocGetPage(doc.get(), page)->cropBox;
    // On a turned page the move would go another way in the picture than the comparison expects.
    if (dkDocGetPage(doc.get(), page)->rotation) return 0;
    // Down is negative, as heights on a page grow upwards and rows of a picture downwards. The
    // enlarging keeps the upper left corner in place: 2 * left - left is left again, and likewise
    // for the top.
    const DKMatrix move = dkMatrixTranslation(kRight / kScale, -kDown / kScale),
                   enlarge{2, 0, 0, 2, -box.left, -box.top};
    const auto transform = [](const DKMatrix& matrix, double lineScale) {
      // Captured by value, since the function returned here is called when the parameters are
      // gone.
      return [matrix, lineScale](DKPage* edited) {
        int error = 0;
        // Goes along the root's own children and not into groups, whose contents would otherwise
        // be moved twice.
        for (DKVisual* each = dkPageGetContent(edited)->root->first; each && !error; each = each->next)
          error = dkVisualTransform(edited, each, matrix, lineScale);
        return error;
      };
    };
    what_ = "page " + std::to_string(page + 1) + " all moved";
    const auto isMoved = [&](const RipSurface& now) { compare("looks", first, now, kRight, kDown); };
    if (const int error = tryEdit(doc, page, first, transform(move, 1), isMoved)) return error;
    what_ = "page " + std::to_string(page + 1) + " all enlarged";
    // The enlarged page shows the upper left part of the large picture. The page comes first, and
    // difference stops at its edges.
    const auto isLarge = [&](const RipSurface& now) { compare("looks", now, *large); };
    return tryEdit(doc, page, first, transform(enlarge, 2), isLarge);
  }

  // An edit that is refused is none.
  template <class Run, class Look>
  int tryEdit(std::unique_ptr<DKDoc>& doc, int page, const RipSurface& first, const Run& run, const Look& look) {
    // Keeps the state before the edit, runs it, and compares the page at each later stage with the
    // picture taken right after the edit. At the end the kept state replaces the document.
    DKDocStates states(doc.get());
    if (const int error = states.Add(doc.get())) return error;
    // Nothing is taken back here: the document goes on as it is, so a refused edit must not have
    // changed the page.
    if (run(dkDocGetPage(doc.get(), page))) return vnkErrorClear(), 0;
    ++edits;
    // Drawn from the objects in memory, before anything is written. It is the measure for
    // "written", "released" and "saved", so a wrong picture here shows up only through "looks".
    const Surface edited = draw(doc.get(), page);
    look(*edited);
    // Adding a state has the edited page written, which is what the next comparison is about.
    if (const int error = states.Add(doc.get())) return error;
    compare("written", *edited, *draw(doc.get(), page));
    // The state just added has to go again, so that Take further down gives the one from before
    // the edit.
    states.Drop();
    // Lets the objects go, so that the next drawing has to read them from what was written.
    dkPageRelease(doc.get(), page);
    compare("released", *edited, *draw(doc.get(), page));

    // Remembered to tell whether the comparison of the saved file, and not an earlier one, found a
    // fault.
    const int before = faults;
    // The process number keeps runs side by side from writing to the same file.
    const std::string path = "/tmp/dkedits-" + std::to_string(getpid()) + ".pdf";
    if (const int error = dkDocSave(doc.get(), path)) return error;
    std::unique_ptr<DKDoc> saved;
    if (const int error = dkDocOpen(path, {}, saved)) return error;
    compare("saved", *edited, *draw(saved.get(), page));
    // Closes the saved file before it is renamed or removed.
    saved = nullptr;
    // The file stays only if it looked wrong, a folder was given and the renaming worked, which
    // returns 0. In all other cases it is removed, also when the folder is on another file system
    // and rename fails.
    if (faults == before || pictures_.empty() || std::rename(path.c_str(), picture("saved.pdf").c_str()))
      std::remove(path.c_str());

    // The edited document is destroyed by this assignment, and the caller goes on with the one
    // from before the edit.
    doc = states.Take();
    if (!doc) return vnkErrorOr(VNK_PARSING);
    compare("undone", first, *draw(doc.get(), page));
    return 0;
  }

  // Says nothing when at most six pixels differ. The fault is counted before the pictures are
  // named, so the numbers in their names begin at 1, and both pictures of a fault, as well as its
  // saved file, share one.
  void compare(const char* moment, const RipSurface& wanted, const RipSurface& got, int right = 0, int down = 0) {
    const std::size_t pixels = difference(wanted, got, right, down);
    if (pixels <= kNobody) return;
    ++faults;
    std::printf("%s %s: %s: %zu pixels\n", file_.c_str(), what_.c_str(), moment, pixels);
    if (pictures_.empty()) return;
    writePicture(wanted, picture("wanted.ppm"));
    writePicture(got, picture("got.ppm"));
  }

  std::string picture(const char* name) const { return pictures_ + "/" + std::to_string(faults) + "-" + name; }

  std::string file_, pictures_, what_;
};

}  // namespace

int main(int argc, char** argv) {
  std::vector<std::string> words;
  std::string pictures;
  std::size_t objects = 6;
  for (int i = 1; i < argc; ++i) {
    const std::string word = argv[i];
    // An option without a value after it falls through to the words, where the count below mostly
    // turns it down.
    if (word == "--objects" && i + 1 < argc)
      objects = static_cast<std::size_t>(std::atoi(argv[++i]));
    else if (word == "--pictures" && i + 1 < argc)
      pictures = argv[++i];
    else
      words.push_back(word);
  }
  if (words.size() != 1 && words.size() != 3)
    return std::fputs("usage: dkedits [--objects N] [--pictures FOLDER] FILE [FIRST LAST]\n", stderr), 2;
  if (!pictures.empty()) std::filesystem::create_directories(pictures);
  std::unique_ptr<DKDoc> doc;
  // If opening fails the loop does not begin, but the error and the line with the counts are still
  // printed.
  int error = dkDocOpen(words[0], {}, doc);
  Check check(words[0], pictures);
  // Without a range just the first page is tried.
  const int first = words.size() == 3 ? std::atoi(words[1].c_str()) - 1 : 0;
  const int last = words.size() == 3 ? std::atoi(words[2].c_str()) - 1 : 0;
  // A last page beyond the end is cut off: 2 to 99 in a file of 5 pages gives the indexes 1 to 4.
  // The first error ends the loop.
  for (int i = first; !error && i <= last && i < dkDocGetPageCount(doc.get()); ++i) error = check.Page(doc, i, objects);
  if (error) std::printf("%s: error %d: %s\n", words[0].c_str(), error, vnkErrorMessage().c_str());
  std::printf("%s: %d edits, %d faults\n", words[0].c_str(), check.edits, check.faults);
  // Gives 1 for an error or any fault, whatever their number; 2 is kept for wrong arguments and
  // failed drawing.
  return error || check.faults;
}
