// Looks of annotations whose file gives them none: note icons, stamps, form fields, and what dkannotdraw.h draws.
#pragma once

#include <string_view>

#include "dkd/document/dkpage.h"

/// What an annotation without an appearance is drawn as: a form like a stored one, and the box on the page that it
/// fills. The form is no object of the document and is never saved.
struct DKAnnotLook {
  DKStream* form = nullptr;
  Rect place;
};

/// Its form is nullptr for kinds that show nothing by themselves. Notes have another look while they are pressed, and
/// fields show another part of what they hold when they are scrolled.
DKAnnotLook dkAnnotBuildLook(const DKPage* page, const DKDict* annot, bool pressed = false,
                             const Point* scroll = nullptr);

/// A note's icon: "Note", "Comment", ... and its size in points.
struct DKNoteIcon {
  std::string_view name;
  double width, height;
  /// Its drawing, begun with the annotation's colour for filling and dark lines.
  std::string_view content;
};

/// The icon of this name; that of "Note" for any other name.
const DKNoteIcon& dkNoteIconFind(std::string_view name);

/// How large a stamp is when nobody wants it otherwise, in points as it is read.
Point dkStampGetSize(DKDoc* doc, std::string_view name);
