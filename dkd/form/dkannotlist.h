// The annotations of a page: their list, what every kind of them has, and the actions of links.
//
// An annotation is its dictionary, which belongs to the document. What a setter changes is marked for the next save;
// appearances are left as they are. dklink.h tells what a link leads to.
#pragma once

#include <optional>

#include "dkd/content/dkcolour.h"
#include "dkd/form/dklink.h"

// ---- The list of a page

int dkPageGetAnnotCount(const DKPage* page);
/// nullptr for an entry that is no dictionary, and with an error for an index out of range.
DKDict* dkPageGetAnnot(const DKPage* page, int index);
/// The place of an annotation in the list, -1 when it is not there.
int dkPageFindAnnot(const DKPage* page, const DKDict* annot);
/// Puts an annotation, which must be an object of its own, on top of the others. Returns 0 or an error code.
int dkPageAddAnnot(DKPage* page, DKDict* annot);
/// Takes an annotation off the page, and out of the document unless `keepObject`. Returns 0 or an error code.
int dkPageDeleteAnnot(DKPage* page, int index, bool keepObject = false);
/// Removes the window that belongs to a note. Returns 0, also when it has none, or an error code.
int dkAnnotItemDeletePopup(DKPage* page, DKDict* annot);

/// The link or marked area that covers more than half of a rectangle, and most of it; nullptr when none does.
DKDict* dkPageFindLinkAt(const DKPage* page, const Rect& rect);

// ---- New annotations

struct DKPopup {
  Rect box;
  bool open = false;
};

/// A new annotation, which is on no page yet. Its popup, when it gets one, is on the page at once.
DKDict* dkAnnotCreate(DKPage* page, const Rect& rect, DKName subtype, const DKPopup* popup = nullptr);
/// Gives an annotation, which must be an object of its own, its window. nullptr, with an error, when that can't be.
DKDict* dkAnnotAddPopup(DKPage* page, DKDict* annot, const DKPopup& popup);
/// A new link with a thin border and no action, on no page yet.
DKDict* dkDocCreateLinkAnnot(DKDoc* doc, const Rect& rect);

/// A new, empty appearance of this size as an object of the document.
DKStream* dkFormInitAppearanceDict(DKDoc* doc, int width, int height);

// ---- What annotations have

/// The rectangle of an annotation or of a part of an article. False without one; `rect` then stays.
bool dkAnnotGetRect(const DKDict* annot, Rect& rect);
void dkAnnotSetRect(DKDict* annot, const Rect& rect);

void dkAnnotSetBorderWidth(DKDict* annot, int width);  ///< the border is solid then
double dkAnnotGetBorderStyleWidth(const DKDict* annot);
void dkAnnotSetBorderStyleWidth(DKDict* annot, double width);

/// Colours as annotations and fields have them: one, three or four numbers, and nothing for any other array.
std::optional<DKRGB> dkArrayToRGB(const DKArray* array);
DKObj dkRGBToArray(DKDoc* doc, const DKRGB& colour);

/// Nothing for an annotation without a colour, and with an error for a damaged one.
std::optional<DKRGB> dkAnnotGetColour(const DKDict* annot);
enum class DKAnnotPaint { Stroke, Interior };
void dkAnnotSetColour(DKDict* annot, const DKRGB& colour, DKAnnotPaint paint = DKAnnotPaint::Stroke);

/// The icon of a note or the name of a stamp; an empty name removes it.
void dkAnnotSetIconName(DKDict* annot, std::string_view name);
void dkAnnotSetOpen(DKDict* annot, bool open);

istr dkAnnotGetTitle(const DKDict* annot);  ///< the author
istr dkAnnotGetContents(const DKDict* annot);
/// Sets a text such as T or Contents; an empty one removes it.
void dkDictSetText(DKDict* dict, DKName key, istrview text);

/// What panes show for an annotation in one line: where a link leads, the text of any other, behind what it is.
enum class DKAnnotPrefix { None, Subtype, SubtypeOrStamp };
istr dkAnnotGetDisplayText(const DKDict* annot, DKAnnotPrefix prefix);

// ---- Actions of links

/// The kind of its action, GoTo for a plain destination; nullptr without one, and with an error where that is a fault.
DKName dkAnnotGetActionType(const DKDict* annot);
/// It leads somewhere, or marks an area of the page for exports.
bool dkAnnotIsLinkLike(const DKDict* annot);
/// It only marks an area.
bool dkAnnotIsMarkedArea(const DKDict* annot);

/// Gives it a new action of this kind in place of what it had.
DKDict* dkAnnotAddAction(DKDict* annot, std::string_view type);

/// These set what the action leads to. Each returns 0, or an error code for an annotation without an action.
int dkAnnotSetURL(DKDict* annot, std::string_view url);  ///< "http://" is put before a bare host name
int dkAnnotSetActionFile(DKDict* annot, std::string_view path);
int dkAnnotSetDest(DKDict* annot, const DKDest& dest);

/// Whether the target opens in a new window; nothing when that is left to the reader.
std::optional<bool> dkAnnotGetNewWindow(const DKDict* action);
void dkAnnotSetNewWindow(DKDict* action, std::optional<bool> newWindow);

// ---- Areas that are marked for exports

/// A text that tells an annotation from others; an empty one removes it.
std::string dkAnnotGetIID(const DKDict* annot);
void dkAnnotSetIID(DKDict* annot, std::string_view text);

/// Switches of a link's action; bit 0 ignores borders when a table is worked out. An error for other annotations.
int dkLinkGetActionFlags(const DKDict* annot, int& flags);
int dkLinkSetActionFlags(DKDict* annot, int flags);
/// The number of pages that a marked area holds for.
int dkLinkSetActionEnd(DKDict* annot, int pages);

/// How the image of an area is written; what is not given is left to the export.
struct DKImageBoxSettings {
  std::optional<int> format, depth, resolution, transparent;
  bool operator==(const DKImageBoxSettings&) const = default;
};
DKImageBoxSettings dkAnnotGetImageBoxSettings(const DKDict* annot);
void dkAnnotSetImageBoxSettings(DKDict* annot, const DKImageBoxSettings& settings);
