/*
 * Keeps the annotation list of a page and reads and writes what single annotations hold, down to
 * the actions of links. New annotations become objects of the document at once, but stand on no
 * page until dkPageAddAnnot appends a reference; windows are listed by dkAnnotAddPopup itself.
 * Changes through put and remove also mark the document as modified. dkAnnotSetURL,
 * dkAnnotSetActionFile and dkAnnotSetDest fill an action that has to be there already, so
 * dkAnnotAddAction comes before them.
 */
#include "dkd/form/dkannotlist.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "dkd/content/dkformcreate.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannot.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"

namespace {

// Notes and their windows are printed, keep their size at every zoom and stay upright on turned
// pages.
constexpr int kNoteFlags = DK_ANNOT_PRINT | DK_ANNOT_NO_ZOOM | DK_ANNOT_NO_ROTATE;

/// What an action has to be for its annotation to count as a link: the kinds that lead somewhere, and those that mark
/// an area of the page for exports.
constexpr std::string_view kLinkLike[] = {"GoTo",           "GoToR",           "URI",
                                          "Launch",         "Velno Image Box", "Velno Table Box",
                                          "Velno Crop Box", "Velno Area Box",  "Velno Zone Box",
                                          "Velno Order Box"};

DKArray* annotsOf(const DKPage* page) {
  // Null for a page without annotations. dkPageGetAnnotCount hands that on unchecked and relies on
  // dkArrayGetCount giving 0 for it.
  return dkDictGetArray(page->dict, DKN.Annots);
}

DKDict* newObject(DKDoc* doc, DKName subtype) {
  DKDict* annot = dkDictCreate(doc, doc->pool);
  // Added before its keys are put, so that the number in annot->ref is there for the window's
  // Parent and for the page's list.
  dkDocAddObj(doc, DKObj(annot));
  dkDictPut(annot, DKN.Type, DKObj(DKN.Annot));
  dkDictPut(annot, DKN.Subtype, DKObj(subtype));
  return annot;
}

DKArray* numbers(const DKDict* owner, std::initializer_list<DKObj> values) {
  DKArray* array = dkArrayCreate(owner->doc, *owner->pool, static_cast<std::uint32_t>(values.size()));
  for (const DKObj& value : values) dkArrayAppend(array, value);
  return array;
}

void put(DKDict* dict, DKName key, const DKObj& value) {
  dkDictPut(dict, key, value);
  dkDocSetModified(dict->doc);
}

void remove(DKDict* dict, DKName key) {
  // Only a key that was there counts as a change, so clearing what is already missing doesn't mark
  // the document as modified.
  if (dkDictRemove(dict, key)) dkDocSetModified(dict->doc);
}

istr textOf(const DKDict* dict, DKName key) {
  return dkString2ichar(dkDictGet(dict, key).asString());
}

DKDict* actionOf(const DKDict* annot) {
  DKDict* action = dkDictGetDict(annot, DKN.A);
  // Sets the error itself, so that callers can return vnkErrorCode() on null.
  if (!action) vnkErrorSet(VNK_MISSING_KEY, "The annotation has no action");
  return action;
}

}  // namespace

// ---- The list of a page

int dkPageGetAnnotCount(const DKPage* page) {
  return static_cast<int>(dkArrayGetCount(annotsOf(page)));
}

DKDict* dkPageGetAnnot(const DKPage* page, int index) {
  // Null has two meanings: an index out of range sets an error, while an entry that is no
  // dictionary sets none here. Loops over the page therefore have to skip null.
  if (index >= 0 && index < dkPageGetAnnotCount(page))
    return dkArrayGet(annotsOf(page), static_cast<std::size_t>(index)).asDict();
  vnkErrorSet(VNK_OUT_OF_RANGE, "Array index out of bounds");
  return nullptr;
}

int dkPageFindAnnot(const DKPage* page, const DKDict* annot) {
  const DKArray* annots = annotsOf(page);
  for (std::uint32_t i = 0; annot && i < dkArrayGetCount(annots); ++i) {
    const DKObj& entry = annots->items[i];
    // References are compared by number, which needs no lookup of the object; dictionaries that
    // stand in the list directly are compared by address. A null annotation is never found, and -1
    // comes without an error.
    if (entry.type == DKType::Ref ? entry.ref == annot->ref : entry.asDict() == annot) return static_cast<int>(i);
  }
  return -1;
}

int dkPageAddAnnot(DKPage* page, DKDict* annot) {
  // The list is given references only, so the annotation must be an object of the document first.
  if (!annot || !annot->ref) return vnkErrorSet(VNK_TYPE_CHECK, "Not an annot");
  DKArray* annots = annotsOf(page);
  if (!annots) {
    annots = dkArrayCreate(page->doc, page->doc->pool, 5);
    dkDictPut(page->dict, DKN.Annots, DKObj(annots));
  }
  // Later entries are drawn over earlier ones, so the new one lies on top.
  dkArrayAppend(annots, DKObj::Ref(annot->ref));
  dkDocSetModified(page->doc);
  return 0;
}

int dkPageDeleteAnnot(DKPage* page, int index, bool keepObject) {
  DKArray* annots = annotsOf(page);
  // Without a list there is nothing to delete, and the index isn't checked.
  if (!annots) return 0;
  if (index < 0 || index >= dkPageGetAnnotCount(page))
    return vnkErrorSet(VNK_OUT_OF_RANGE, "Index for dkPageDeleteAnnot");
  const auto at = static_cast<std::uint32_t>(index);
  // Copied, because its reference is still needed when the entry has left the array. The object
  // behind it is deleted only if it has a subtype as annotations do, and if the caller doesn't
  // want to keep it.
  const DKObj entry = annots->items[at];
  dkArrayDelete(annots, at);
  // Damaged lists can name the page itself, or anything else.
  if (entry.type == DKType::Ref && !keepObject && dkDictGetName(dkDocResolve(page->doc, entry).asDict(), DKN.Subtype))
    dkXRefDeleteObj(page->doc, entry.ref);
  dkDocSetModified(page->doc);
  return 0;
}

int dkAnnotItemDeletePopup(DKPage* page, DKDict* annot) {
  const DKDict* popup = dkDictGetDict(annot, DKN.Popup);
  if (!popup) return 0;
  // Looked for before the key goes: if the window isn't in the page's list, the annotation stays
  // unchanged and an error is returned. Having no window at all is no error.
  const int index = dkPageFindAnnot(page, popup);
  if (index < 0) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "Cannot find a corresponding annotation in the PDF");
  remove(annot, DKN.Popup);
  return dkPageDeleteAnnot(page, index);
}

DKDict* dkPageFindLinkAt(const DKPage* page, const Rect& rect) {
  DKDict* best = nullptr;
  // Starting with half the area means that a link must cover more than half of rect. For 100 by 20
  // that is more than 1000; of two links that cover 1200 and 1500 the second wins, and of equal
  // ones the first.
  double most = rect.width() * rect.height() / 2;
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    DKDict* annot = dkPageGetAnnot(page, i);
    Rect box, common;
    if (!annot || !dkAnnotGetRect(annot, box) || !rectIntersect(common, box, rect)) continue;
    const double covered = common.width() * common.height();
    // The area is compared first, so that actions are read only for candidates that could win.
    // Areas marked for exports count as links here too.
    if (covered <= most || !dkAnnotIsLinkLike(annot)) continue;
    most = covered;
    best = annot;
  }
  return best;
}

// ---- New annotations

DKDict* dkAnnotCreate(DKPage* page, const Rect& rect, DKName subtype, const DKPopup* popup) {
  DKDict* annot = newObject(page->doc, subtype);
  dkAnnotSetRect(annot, rect);
  // Links are left without flags; all others are at least printed.
  if (subtype != DKN.Link)
    dkDictPut(annot, DKN.F, DKObj(subtype == DKN.Text || subtype == DKN.Popup ? kNoteFlags : DK_ANNOT_PRINT));
  // The annotation isn't in the page's list yet, though its window already is. The caller has to
  // add it.
  return popup && !dkAnnotAddPopup(page, annot, *popup) ? nullptr : annot;
}

DKDict* dkAnnotAddPopup(DKPage* page, DKDict* annot, const DKPopup& popup) {
  DKDict* window = newObject(page->doc, DKN.Popup);
  dkAnnotSetRect(window, popup.box);
  dkDictPut(window, DKN.Parent, DKObj::Ref(annot->ref));
  dkDictPut(window, DKN.F, DKObj(kNoteFlags));
  dkAnnotSetOpen(window, popup.open);
  // Parent and Popup tie the two together. Popup is put only when the window is in the list, so a
  // failure leaves the annotation without a pointer to an unlisted window.
  if (dkPageAddAnnot(page, window)) return nullptr;
  put(annot, DKN.Popup, DKObj::Ref(window->ref));
  return window;
}

DKDict* dkDocCreateLinkAnnot(DKDoc* doc, const Rect& rect) {
  // The link is on no page and leads nowhere yet; its list entry and its action are up to the
  // caller.
  DKDict* link = newObject(doc, DKN.Link);
  dkAnnotSetRect(link, rect);
  dkAnnotSetColour(link, {});
  dkDictPut(link, DKN.H, DKObj(DKN.I));
  dkAnnotSetBorderWidth(link, 1);
  return link;
}

DKStream* dkFormInitAppearanceDict(DKDoc* doc, int width, int height) {
  DKDict* resources = dkDictCreate(doc, doc->pool);
  dkDictPut(resources, DKN.ProcSet, DKObj(numbers(resources, {DKObj(dkNameCreate("PDF"))})));
  const DKObj shared = DKObj::Ref(dkDocAddObj(doc, DKObj(resources)));
  // Rectangles are given as top, left, bottom, right: width 80 and height 20 make a box from 0, 0
  // to 80, 20.
  DKStream* form = dkFormCreate(doc, {double(height), 0, 0, double(width)}, {}, shared, {});
  dkDictPut(form->dict, DKN.FormType, DKObj(1));
  dkDocAddObj(doc, DKObj(form));
  return form;
}

// ---- What annotations have

// Parts of an article have theirs under a name of one letter.
static DKName rectKey(const DKDict* annot) {
  // R counts only when it is an array. Reading and writing both ask here, so a rectangle is
  // written back under the key it was read from, and one that is new goes to Rect.
  return dkDictGetArray(annot, DKN.R) ? DKN.R : DKN.Rect;
}

bool dkAnnotGetRect(const DKDict* annot, Rect& rect) {
  // Read into a local one, so that the caller's rectangle is unchanged on failure.
  Rect found;
  if (!dkArrayToRect(dkDictGetArray(annot, rectKey(annot)), found)) return false;
  rect = found;
  return true;
}

void dkAnnotSetRect(DKDict* annot, const Rect& rect) {
  put(annot, rectKey(annot), DKObj(dkRectToArray(annot->doc, rect)));
}

void dkAnnotSetBorderWidth(DKDict* annot, int width) {
  const DKArray* old = dkDictGetArray(annot, DKN.Border);
  // The corner radii are taken over, so 4 4 1 with a new width of 2 becomes 4 4 2. Without an old
  // border both are 0.
  const auto radius = [old](std::size_t i) { return DKObj(dkArrayGet(old, i).asReal()); };
  const DKObj x = old ? radius(0) : DKObj(0), y = old ? radius(1) : DKObj(0);
  put(annot, DKN.Border, DKObj(numbers(annot, {x, y, DKObj(width)})));
}

double dkAnnotGetBorderStyleWidth(const DKDict* annot) {
  return dkDictGetReal(dkDictGetDict(annot, DKN.BS), DKN.W);
}

void dkAnnotSetBorderStyleWidth(DKDict* annot, double width) {
  put(dkDictMakeDict(annot, DKN.BS), DKN.W, DKObj(width));
}

std::optional<DKRGB> dkArrayToRGB(const DKArray* array) {
  using Family = DKColourSpace::Family;
  double values[4];
  // The count of numbers names the colour space: one is grey, three are RGB, four are CMYK. Any
  // other count gives no colour.
  switch (dkArrayGetReals(array, values, 4)) {
    case 1:
      return dkColourDevice(Family::Gray)->ToRGB(values);
    case 3:
      return dkColourDevice(Family::RGB)->ToRGB(values);
    case 4:
      return dkColourDevice(Family::CMYK)->ToRGB(values);
    default:
      return {};
  }
}

// Rounded, since a float's own digits would stand in the file.
DKObj dkRGBToArray(DKDoc* doc, const DKRGB& colour) {
  DKArray* array = dkArrayCreate(doc, doc->pool, 3);
  // 0.1 as a float widens to about 0.10000000149; five decimals make it 0.1 again.
  for (const float part : {colour.r, colour.g, colour.b})
    dkArrayAppend(array, DKObj(std::round(double(part) * 1e5) / 1e5));
  return DKObj(array);
}

std::optional<DKRGB> dkAnnotGetColour(const DKDict* annot) {
  const DKArray* array = dkDictGetArray(annot, DKN.C);
  const std::optional<DKRGB> colour = dkArrayToRGB(array);
  // An empty array is a valid way to say that there is no colour, so only one that has numbers,
  // but of no usable count, is an error.
  if (!colour && dkArrayGetCount(array)) vnkErrorSet(VNK_SYNTAX, "Array too short for annot colour");
  return colour;
}

void dkAnnotSetColour(DKDict* annot, const DKRGB& colour, DKAnnotPaint paint) {
  static const DKName kIC = dkNameCreate("IC");
  put(annot, paint == DKAnnotPaint::Stroke ? DKN.C : kIC, dkRGBToArray(annot->doc, colour));
}

void dkAnnotSetIconName(DKDict* annot, std::string_view name) {
  // Without the key, programs fall back on the default icon.
  if (name.empty()) {
    remove(annot, DKN.Name);
    return;
  }
  put(annot, DKN.Name, DKObj(dkNameCreate(name)));
}

void dkAnnotSetOpen(DKDict* annot, bool open) {
  static const DKName kOpen = dkNameCreate("Open");
  put(annot, kOpen, DKObj(open));
}

istr dkAnnotGetTitle(const DKDict* annot) {
  return textOf(annot, DKN.T);
}

istr dkAnnotGetContents(const DKDict* annot) {
  return textOf(annot, DKN.Contents);
}

void dkDictSetText(DKDict* dict, DKName key, istrview text) {
  // Empty strings aren't stored; the key goes instead.
  if (text.empty())
    remove(dict, key);
  else
    put(dict, key, DKObj(dkStringCreateText(*dict->pool, text)));
}

istr dkAnnotGetDisplayText(const DKDict* annot, DKAnnotPrefix prefix) {
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  if (!subtype) return {};
  const bool stamp = prefix == DKAnnotPrefix::SubtypeOrStamp && subtype == DKN.Stamp;
  // A stamp can be listed by its name, so that one named Approved begins with "Approved: " where
  // others show their subtype. If it has no name, the prefix is left out.
  const DKName shown = prefix == DKAnnotPrefix::None ? nullptr : stamp ? dkDictGetName(annot, DKN.Name) : subtype;
  istr text;
  if (shown) text = utf8toistr(shown->view()) + u": ";
  // Links are shown by where they lead, everything else by its contents.
  text += subtype == DKN.Link ? utf8toistr(dkDictReadLink(annot->doc, annot).target) : dkAnnotGetContents(annot);
  // Line breaks and tabs become blanks, so the result fits on one line.
  std::replace_if(
      text.begin(), text.end(), [](ichar c) { return c < 0x20; }, u' ');
  return text;
}

// ---- Actions of links

DKName dkAnnotGetActionType(const DKDict* annot) {
  const DKObj type = dkDictGet(annot, DKN.Type);
  const DKName subtype = dkDictGetName(annot, DKN.Subtype);
  const auto fail = [](int code, const char* message) -> DKName {
    vnkErrorSet(code, "%s", message);
    return nullptr;
  };
  // With neither key there is no type, which isn't reported as an error.
  if (type.isNull() && !subtype) return nullptr;
  if (!type.isNull() && !type.isName(DKN.Annot)) return fail(VNK_TYPE_CHECK, "Not an annotation");
  // Type may be missing in an annotation, but that is accepted for links only.
  if (type.isNull() && subtype != DKN.Link) return fail(VNK_TYPE_CHECK, "Not a link annotation");
  // An action comes before a destination. Dest alone does what a GoTo action does, and is reported
  // as one.
  if (const DKDict* action = dkDictGetDict(annot, DKN.A)) return dkDictGetName(action, DKN.S);
  if (dkDictFind(annot, DKN.Dest)) return dkNameCreate("GoTo");
  return fail(VNK_SYNTAX, "Not a valid annot (no dest or action)");
}

bool dkAnnotIsLinkLike(const DKDict* annot) {
  const DKName type = dkAnnotGetActionType(annot);
  // This also clears an error that was pending before the call, so earlier errors have to be dealt
  // with first.
  if (!type) vnkErrorClear();  // most annotations have no action, which is an answer here
  return type && std::ranges::find(kLinkLike, type->view()) != std::end(kLinkLike);
}

bool dkAnnotIsMarkedArea(const DKDict* annot) {
  // The first test ensures that there is a type, so the second call can't give null.
  return dkAnnotIsLinkLike(annot) && dkAnnotGetActionType(annot)->view().starts_with("Velno ");
}

DKDict* dkAnnotAddAction(DKDict* annot, std::string_view type) {
  if (!annot) {
    vnkErrorSet(VNK_TYPE_CHECK, "dkAnnotAddAction: Not an annot");
    return nullptr;
  }
  DKDict* action = dkDictCreate(annot->doc, annot->doc->pool);
  dkDictPut(action, DKN.S, DKObj(dkNameCreate(type)));
  dkDictRemove(annot, DKN.Dest);  // readers would follow this one
  // Takes the place of any action that was there. The new one holds just its type; the caller
  // fills in the target.
  put(annot, DKN.A, DKObj::Ref(dkDocAddObj(annot->doc, DKObj(action))));
  return action;
}

int dkAnnotSetURL(DKDict* annot, std::string_view url) {
  DKDict* action = actionOf(annot);
  if (!action) return vnkErrorCode();
  std::string address;
  for (const char byte : vnkCompleteAddress(url)) {  // an address has neither blanks nor letters beyond ASCII
    constexpr char kDigits[] = "0123456789ABCDEF";
    // Char may be signed, and a byte such as C3 would then give a negative index into the digits.
    const auto code = static_cast<unsigned char>(byte);
    // A blank becomes %20, and a letter of two bytes, C3 BC, becomes %C3%BC. The percent sign
    // itself passes, so addresses that are already encoded aren't encoded twice.
    if (code > ' ' && code < 0x7F)
      address += byte;
    else
      address += {'%', kDigits[code >> 4], kDigits[code & 15]};
  }
  put(action, DKN.URI, DKObj(dkStringCreate(*action->pool, address)));
  return 0;
}

int dkAnnotSetActionFile(DKDict* annot, std::string_view path) {
  static const DKName kUF = dkNameCreate("UF");
  DKDict* action = actionOf(annot);
  if (!action) return vnkErrorCode();
  istr text = utf8toistr(path);
  // PDF separates folders with slashes: docs\a.pdf becomes docs/a.pdf.
  std::ranges::replace(text, u'\\', u'/');
  DKDict* fileSpec = dkDictGetDict(action, DKN.F);
  // Where F is a dictionary, both names in it are replaced, or readers that prefer UF would still
  // open the old file. Its other keys stay. Otherwise F is written as a plain string.
  if (fileSpec) dkDictSetText(fileSpec, kUF, text);
  dkDictSetText(fileSpec ? fileSpec : action, DKN.F, text);
  return 0;
}

int dkAnnotSetDest(DKDict* annot, const DKDest& dest) {
  DKDict* action = actionOf(annot);
  if (!action) return vnkErrorCode();
  // Made before anything is put, so a destination that can't be written leaves the old one in
  // place.
  DKArray* place = dkDestToArray(annot->doc, dest);
  if (!place) return vnkErrorCode();
  put(action, DKN.D, DKObj(place));
  return 0;
}

std::optional<bool> dkAnnotGetNewWindow(const DKDict* action) {
  const DKObj value = dkDictGet(action, dkNameCreate("NewWindow"));
  // There are three answers: yes, no, and nothing when the key is missing or no boolean.
  return value.type == DKType::Bool ? std::optional(value.boolean) : std::nullopt;
}

void dkAnnotSetNewWindow(DKDict* action, std::optional<bool> newWindow) {
  static const DKName kNewWindow = dkNameCreate("NewWindow");
  // Tests whether there is a value, not what it is: false is written as false, and only nothing
  // removes the key.
  if (newWindow)
    put(action, kNewWindow, DKObj(*newWindow));
  else
    remove(action, kNewWindow);
}

// ---- Areas that are marked for exports

static const DKName kIID = dkNameCreate("IID");

std::string dkAnnotGetIID(const DKDict* annot) {
  // Handed over byte for byte both here and in dkAnnotSetIID, without the text conversion of
  // dkDictSetText.
  return std::string(dkDictGet(annot, kIID).asString());
}

void dkAnnotSetIID(DKDict* annot, std::string_view text) {
  if (text.empty())
    remove(annot, kIID);
  else
    put(annot, kIID, DKObj(dkStringCreate(*annot->pool, text)));
}

static int checkLink(const DKDict* annot) {
  if (dkDictGetName(annot, DKN.Subtype) == DKN.Link) return 0;
  return vnkErrorSet(VNK_TYPE_CHECK, "Invalid annotation type, not a link");
}

static int setActionNumber(DKDict* annot, DKName key, int value) {
  if (const int error = checkLink(annot)) return error;
  // A link without an action has nowhere to keep the number; this counts as success and changes
  // nothing.
  if (DKDict* action = dkDictGetDict(annot, DKN.A)) put(action, key, DKObj(value));
  return 0;
}

int dkLinkGetActionFlags(const DKDict* annot, int& flags) {
  // Filled in before the check, so flags is overwritten even when an error is returned.
  flags = static_cast<int>(dkDictGetInt(dkDictGetDict(annot, DKN.A), DKN.Flags));
  return checkLink(annot);
}

int dkLinkSetActionFlags(DKDict* annot, int flags) {
  return setActionNumber(annot, DKN.Flags, flags);
}

int dkLinkSetActionEnd(DKDict* annot, int pages) {
  return setActionNumber(annot, dkNameCreate("End"), pages);
}

// Ties a key to its member, so that reading and writing share one table and a new setting needs
// just one more row.
struct ImageBoxKey {
  const char* key;
  std::optional<int> DKImageBoxSettings::*setting;
};
static constexpr ImageBoxKey kImageBoxKeys[] = {{"Format", &DKImageBoxSettings::format},
                                                {"Depth", &DKImageBoxSettings::depth},
                                                {"Rez", &DKImageBoxSettings::resolution},
                                                {"Transparent", &DKImageBoxSettings::transparent}};

DKImageBoxSettings dkAnnotGetImageBoxSettings(const DKDict* annot) {
  DKImageBoxSettings settings;
  for (const auto& [key, setting] : kImageBoxKeys) {
    const DKObj value = dkDictGet(annot, dkNameCreate(key));
    // Values of other types are passed over, and their setting stays empty.
    if (value.type == DKType::Int) settings.*setting = static_cast<int>(value.integer);
  }
  return settings;
}

void dkAnnotSetImageBoxSettings(DKDict* annot, const DKImageBoxSettings& settings) {
  for (const auto& [key, setting] : kImageBoxKeys) {
    // Asks whether the setting is given, so 0 is written too. An empty one leaves the key in the
    // file as it is and doesn't remove it.
    if (settings.*setting) put(annot, dkNameCreate(key), DKObj(*(settings.*setting)));
  }
}
