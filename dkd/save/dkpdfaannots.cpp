// Comments and form fields of a file for an archive: each has one look that prints, and none does anything by itself.
#include <algorithm>
#include <array>
#include <unordered_set>

#include "dkd/file/dkstream.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotmerge.h"
#include "dkd/form/dkannotstore.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dkfieldadd.h"
#include "dkd/form/dkfieldlook.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkpdfarun.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"

namespace {

constexpr std::int64_t kInvisible = 1, kToggles = 256;

// A missing name is none of them, so a comment without a subtype ends up with the unknown kinds.
bool isOneOf(DKName name, std::initializer_list<const char*> names) {
  return name && std::ranges::any_of(names, [name](const char* each) { return name->view() == each; });
}

class Annots {
 public:
  explicit Annots(DKPDFARun& run) : run_(run), doc_(run.doc) {}

  // Pages go first, since they find the hidden fields in `gone_`. These leave the form before
  // `cleanFields` goes through what remains.
  int Run() {
    const auto convert = [this](DKPage* page, int index) { return convertPage(page, index); };
    if (const int error = dkDocForEachPage(doc_, dkDocGetAllPages(doc_), run_.progress, convert, 0.1)) return error;
    if (!gone_.empty() && !run_.edited) dkFormRemoveWidgets(doc_, gone_);
    DKDict* form = dkDictGetDict(doc_->catalog, DKN.AcroForm);
    if (!form) return 0;
    // These would let a reader build new looks, show another form in place of this one, or
    // calculate values, so that the page would no longer be what was stored.
    for (const DKName key : {dkNameCreate("NeedAppearances"), DKN.XFA, DKN.CO}) dkDictRemove(form, key);
    cleanFields(dkDictGetArray(form, DKN.Fields), 0);
    return 0;
  }

 private:
  // Sorts the comments of a page into those that stay, those drawn into the page and those that
  // go. For PDF/A-1, take a highlight with opacity 0.5, a sound with text and a hidden note: the
  // highlight stays with an empty look and is drawn, the sound is drawn and leaves a text note,
  // the hidden one goes. Three entries become two.
  int convertPage(DKPage* page, int index) {
    DKArray* annots = dkDictGetArray(page->dict, DKN.Annots);
    if (!annots) return 0;
    std::vector<DKObj> kept, notes;
    std::vector<const DKDict*> drawn;  // that become a part of the page
    std::vector<DKDict*> clear;        // of these, those that stay as comments
    for (const DKObj& each : *annots) {
      DKDict* annot = dkDocResolve(doc_, each).asDict();
      // What is no dictionary isn't kept either, and the smaller count makes the list be written
      // anew without it.
      if (!annot) continue;
      const Fate fate = judge(annot, index);
      if (fate == Fate::Gone) {
        if (dkDictGet(annot, DKN.Subtype).isName(DKN.Widget)) gone_.insert(annot);
        continue;
      }
      if (fate == Fate::Drawn) {
        drawn.push_back(annot);
        // Without text there is nothing to preserve beyond the look, and no note is made.
        if (dkDictGet(annot, DKN.Contents).asString().empty()) continue;
        notes.push_back(DKObj::Ref(dkDocAddObj(doc_, DKObj(makeNote(annot)))));
        continue;
      }
      // Must run before the look is judged for transparency and merged, since it settles which
      // look the comment has.
      if (const int error = convert(page, annot)) return error;
      kept.push_back(each);
      // Transparency is allowed from part 2 on. In an edited archive the note alone is enough,
      // because `keepLevel` gives up at `Pictured`.
      if (run_.part > 1 || !isSeenThrough(annot)) continue;
      run_.Note(DKPDFAChange::Pictured, index, u"transparent comment");
      if (run_.edited) continue;
      clear.push_back(annot);
      drawn.push_back(annot);
    }
    // Merging needs the looks, so it comes before the loop that empties them.
    if (const int error = drawn.empty() ? 0 : dkPageMergeAnnots(page, {}, &drawn)) return error;
    for (DKDict* annot : clear) {  // the page shows them now
      dkDictRemove(annot, DKN.CA);
      putLook(annot, DKObj(emptyLook(annot)));
    }
    kept.insert(kept.end(), notes.begin(), notes.end());
    // Notes exist only where something was drawn, so here the entries are the same as before. What
    // changed within them was changed in place, and the array needn't be touched.
    if (drawn.empty() && kept.size() == annots->count) return 0;
    DKArray* list = dkArrayCreate(doc_, doc_->pool, static_cast<std::uint32_t>(kept.size()));
    for (const DKObj& each : kept) dkArrayAppend(list, each);
    kept.empty() ? void(dkDictRemove(page->dict, DKN.Annots)) : dkDictPut(page->dict, DKN.Annots, DKObj(list));
    return 0;
  }

  enum class Fate { Kept, Drawn, Gone };
  // Decides by flags first, then by kind. `Kept` means that the part of PDF/A knows the kind,
  // `Drawn` that only its look survives, `Gone` that nothing does. Drawing is noted only where
  // something is lost, like a sound or an attachment; polygons and the like look the same as part
  // of the page and go unmentioned.
  Fate judge(const DKDict* annot, int page) {
    const DKName kind = dkDictGetName(annot, DKN.Subtype);
    const std::int64_t flags = dkDictGetInt(annot, DKN.F);
    const bool hidden = flags & (DK_ANNOT_HIDDEN | DK_ANNOT_NO_VIEW | kInvisible);
    // Popups and links are spared, as `convert` just clears their hiding flags.
    if (hidden && kind != DKN.Popup && kind != DKN.Link) {
      run_.Note(DKPDFAChange::LeftOut, page, kind == DKN.Widget ? u"hidden field" : u"hidden comment");
      return Fate::Gone;
    }
    if (isOneOf(kind, {"Text", "Link", "FreeText", "Line", "Square", "Circle", "Highlight", "Underline", "Squiggly",
                       "StrikeOut", "Stamp", "Ink", "Popup", "Widget", "PrinterMark"}))
      return Fate::Kept;
    if (run_.part > 1 && isOneOf(kind, {"Polygon", "PolyLine", "Caret", "Watermark", "Redact"})) return Fate::Kept;
    if (isOneOf(kind, {"FileAttachment"})) {
      static const DKName kFile = dkNameCreate("FS");
      if (dkPDFAKeepsFile(run_, dkDictGetDict(annot, kFile))) return Fate::Kept;
      run_.Note(DKPDFAChange::LeftOut, page, u"attachment");
    } else if (!isOneOf(kind, {"Polygon", "PolyLine", "Caret", "Watermark", "Redact", "TrapNet"})) {
      run_.Note(DKPDFAChange::LeftOut, page,
                isOneOf(kind, {"Sound", "Movie", "Screen", "RichMedia"}) ? u"sound or film" : u"comment");
    }
    return Fate::Drawn;
  }

  // Highlights darken the text below them, other comments may let it through.
  bool isSeenThrough(const DKDict* annot) const {
    if (!dkDictGet(annot, DKN.Subtype).isName(DKN.Widget) && dkDictGetReal(annot, DKN.CA, 1) != 1) return true;
    const DKStream* look = dkAnnotGetAppearance(annot);
    return look && dkPDFADrawsTransparent(look->dict);
  }

  // What somebody wrote to a comment stays where it was, though its look is the page's.
  DKDict* makeNote(const DKDict* annot) {
    // Takes over text, author, date, place and colour, but not the old kind or look. The empty
    // look keeps a reader from drawing an icon over the picture that is now on the page.
    DKDict* note = dkDictCreate(doc_, doc_->pool);
    for (const DKName key : {DKN.Type, DKN.Rect, DKN.Contents, DKN.T, DKN.M, DKN.P, DKN.C}) {
      if (const DKObj* value = dkDictFind(annot, key)) dkDictPut(note, key, *value);
    }
    dkDictPut(note, DKN.Subtype, DKObj(DKN.Text));
    dkDictPut(note, DKN.F, DKObj(DK_ANNOT_PRINT | DK_ANNOT_NO_ZOOM | DK_ANNOT_NO_ROTATE));
    DKDict* looks = dkDictMakeDict(note, DKN.AP);
    dkDictPut(looks, DKN.N, numbered(DKObj(emptyLook(note))));
    return note;
  }

  // Brings flags, actions and look into the allowed form, in place. A text comment without flags
  // gets print, no zoom and no rotate, 4 + 8 + 16 = 28. Links lose their other flags, all else
  // keeps them except those that hide or toggle.
  int convert(DKPage* page, DKDict* annot) {
    const DKName kind = dkDictGetName(annot, DKN.Subtype);
    const bool field = kind == DKN.Widget;
    std::int64_t flags = DK_ANNOT_PRINT;
    if (kind == DKN.Text) flags |= DK_ANNOT_NO_ZOOM | DK_ANNOT_NO_ROTATE;
    if (kind != DKN.Link) flags |= dkDictGetInt(annot, DKN.F);
    flags &= ~(kInvisible | DK_ANNOT_HIDDEN | DK_ANNOT_NO_VIEW | kToggles);
    // The default -1 never equals the new flags, so a missing entry is always written.
    if (dkDictGetInt(annot, DKN.F, -1) != flags) dkDictPut(annot, DKN.F, DKObj(flags));
    dkDictRemove(annot, DKN.AA);
    if (!dkDictGetArray(annot, DKN.Rect)) dkDictPut(annot, DKN.Rect, DKObj(dkRectToArray(doc_, Rect{})));
    // Only fields lose their main action here; a link would be pointless without its own.
    if (field) dkDictRemove(annot, DKN.A);
    if (kind == DKN.Popup || (kind == DKN.Link && !dkAnnotGetAppearance(annot))) {
      dkDictRemove(annot, DKN.AP);
      return 0;
    }
    return convertLook(page, annot, field);
  }

  // One look, that of its present state; of boxes and buttons one for each state.
  int convertLook(DKPage* page, DKDict* annot, bool field) {
    // Looks that readers would make up themselves are built and stored here, so that each reader
    // shows the same. The new look is built before the old one is removed.
    if (dkAnnotIsDrawnByReader(doc_, annot)) {
      const VNKErrorGuard guard;  // without a look that can be made it has an empty one
      const DKAnnotLook look = dkAnnotBuildLook(page, annot);
      dkDictRemove(annot, DKN.AP);
      if (field && dkFieldIsBox(dkAcroFormGetKind(annot)))
        dkAcroFormUpdateAppearanceStream(doc_, annot);
      else if (const int error = look.form ? dkAnnotStoreLook(annot, look) : 0)
        return error;
    }
    // An empty set of states counts as no look. Several states are narrowed to the present one,
    // unless it is a button. Whatever is still neither a stream nor states gets the empty look.
    DKObj normal = dkDictGet(dkDictGetDict(annot, DKN.AP), DKN.N);
    if (normal.type == DKType::Dict && normal.dict->count == 0) normal = {};
    if (normal.type == DKType::Dict && !isButton(annot)) normal = DKObj(dkAnnotGetAppearance(annot));
    if (normal.type != DKType::Stream && normal.type != DKType::Dict) normal = DKObj(emptyLook(annot));
    putLook(annot, normal);
    return 0;
  }

  // Buttons have looks by states, all else has one.
  void putLook(DKDict* annot, DKObj normal) {
    // A button with a single look gets one state for it, and `AS` has to name that state, or
    // nothing would be shown.
    if (normal.type == DKType::Stream && isButton(annot)) {
      static const DKName kShown = dkNameCreate("Shown");
      DKDict* states = dkDictCreate(doc_, doc_->pool);
      dkDictPut(states, kShown, numbered(normal));
      dkDictPut(annot, DKN.AS, DKObj(kShown));
      normal = DKObj(states);
    }
    DKDict* looks = dkDictCreate(doc_, doc_->pool);
    dkDictPut(looks, DKN.N, numbered(normal));
    dkDictPut(annot, DKN.AP, DKObj(looks));
  }

  static bool isButton(const DKDict* annot) {
    return dkDictGet(annot, DKN.Subtype).isName(DKN.Widget) && dkFieldGetType(annot) == DKN.Btn;
  }

  // PDF allows streams only as objects with a number. One that has a number keeps it, so a look
  // that several comments share isn't stored twice.
  DKObj numbered(const DKObj& value) {
    if (value.type != DKType::Stream) return value;
    return DKObj::Ref(value.stream->dict->ref ? value.stream->dict->ref : dkDocAddObj(doc_, value));
  }

  DKStream* emptyLook(const DKDict* annot) {
    DKDict* dict = dkDictCreate(doc_, doc_->pool);
    Rect rect;
    dkArrayToRect(dkDictGetArray(annot, DKN.Rect), rect);
    dkDictPut(dict, DKN.Type, DKObj(DKN.XObject));
    dkDictPut(dict, DKN.Subtype, DKObj(DKN.Form));
    // `Rect` is ordered top, left, bottom, right. A comment at 100 200 150 230 gets a box 50 wide
    // and 30 high that starts at 0 0.
    dkDictPut(dict, DKN.BBox, DKObj(dkRectToArray(doc_, {rect.top - rect.bottom, 0, 0, rect.right - rect.left})));
    return dkStreamCreate(doc_, doc_->pool, dict, "");
  }

  // Walks the tree of fields. `cleaned_` and the depth of 50 end it where damaged `Kids` lead back
  // to a parent.
  void cleanFields(DKArray* fields, int depth) {
    constexpr int kDeepest = 50;
    for (std::uint32_t i = 0; depth < kDeepest && i < dkArrayGetCount(fields); ++i) {
      DKDict* field = dkArrayGet(fields, i).asDict();
      if (!field || !cleaned_.insert(field).second) continue;
      // A single `|` on purpose: with `||` the second action would stay whenever the first was
      // there.
      if (dkDictRemove(field, DKN.AA) | dkDictRemove(field, DKN.A))
        run_.Note(DKPDFAChange::LeftOut, -1, u"action of a field");
      // What a signature was made over is another file.
      const DKDict* value = dkDictGetDict(field, DKN.V);
      if (value && dkDictFind(value, DKN.ByteRange) && !run_.edited) {
        dkDictRemove(field, DKN.V);
        run_.Note(DKPDFAChange::LeftOut, -1, u"signature");
      }
      cleanFields(dkDictGetArray(field, DKN.Kids), depth + 1);
    }
  }

  DKPDFARun& run_;
  DKDoc* doc_;
  std::unordered_set<const DKDict*> gone_, cleaned_;  ///< fields
};

}  // namespace

int dkPDFAConvertAnnots(DKPDFARun& run) {
  return Annots(run).Run();
}
