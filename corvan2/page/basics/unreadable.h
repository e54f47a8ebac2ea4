// What looks like text and can't be read as such.
#pragma once

#include <set>
#include <vector>

#include "dkd/visual/dkspoken.h"
#include "global/ichar.h"
#include "global/quad.h"

class DKFont;
struct DKPage;

enum class VNKUnreadable {
  None,
  Picture,     ///< one that covers half of the page or more: a scan, as a rule
  Recognised,  ///< such a picture on a page that has its text behind it
  Letters      ///< of a font that doesn't say which they are
};

/// Signs of icon fonts, and others that Unicode has no characters for: no other font shows them.
inline bool vnkIsPrivateSign(ichar c) {
  return c >= 0xE000 && c <= 0xF8FF;
}

/// Stands for signs whose font doesn't say at all what they are.
constexpr ichar kVNKNamelessSign = 0xF8FF;

/// What each of a text's codes reads as.
std::vector<istr> vnkTextGetLetters(const DKText* text, const DKSpokenTexts& spoken);

/// What of this lies at a point of page space where no text was found.
VNKUnreadable vnkPageFindUnreadable(DKPage* page, Point point);

/// Fonts that don't say of most of their letters on a page which they are, and those that draw lines. What is known of
/// their other letters means nothing then. With `signs` also fonts of parts of brackets, and of signs that Unicode
/// doesn't have: no other font shows them.
std::set<const DKFont*> vnkPageFindUnreadableFonts(DKPage* page, bool signs = false);
