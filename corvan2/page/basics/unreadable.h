// What looks like text and can't be read as such.
#pragma once

#include <set>

#include "global/quad.h"

class DKFont;
struct DKPage;

enum class VNKUnreadable {
  None,
  Picture,     ///< one that covers half of the page or more: a scan, as a rule
  Recognised,  ///< such a picture on a page that has its text behind it
  Letters      ///< of a font that doesn't say which they are
};

/// What of this lies at a point of page space where no text was found.
VNKUnreadable vnkPageFindUnreadable(DKPage* page, Point point);

/// Fonts that don't say of most of their letters on a page which they are, and those that draw lines. What is known of
/// their other letters means nothing then. With `signs` also fonts of parts of brackets, and of signs that Unicode
/// doesn't have: no other font shows them.
std::set<const DKFont*> vnkPageFindUnreadableFonts(DKPage* page, bool signs = false);
