// Pages of text for tests that read them, and what is read.
#pragma once

#include <gtest/gtest.h>

#include "corvan2/doc/replace/vnkreplace.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/frames/showstory.h"
#include "corvan2/flow/textboxes.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dksettings.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/edit/dktledit.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "global/vnkerror.h"
#include "tests/corvan2/evenpage.h"
#include "tests/visual/editedpage.h"

inline constexpr char kFonts[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// Text is 5 points high unless the content sets another font. The content has to be operators that
// may stand between BT and ET.
inline PdfBuilder pageWith(std::string_view content) {
  return PdfBuilder::Page("BT /F 5 Tf " + std::string(content) + " ET", kFonts);
}

// Paragraphs end with "|", stories with "#".
inline std::string read(DKPage* page) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  std::string text;
  for (const DKTLStory* story : stories) {
    std::uint32_t first = 0;
    for (const DKTLPara& para : story->paras) {
      // A paragraph's end is where the next one starts, and its last character is left out. With
      // ends at 5 and 9 the texts are taken from 0 to 4 and from 5 to 8.
      text += istrtoUTF8(dkTLGetStr(*story, first, para.end - 1)) + "|";
      first = para.end;
    }
    // The "|" of the last paragraph turns into the story's "#", so this counts on a story having
    // at least one paragraph.
    text.back() = '#';
  }
  return text;
}

// Where the lines of each story stand; "!" marks those without room.
inline std::string linesOf(DKPage* page) {
  std::vector<DKTLStory*> stories;
  EXPECT_EQ(vnkPageBeginEdit(page, stories), 0);
  std::string all;
  for (const DKTLStory* story : stories) {
    // Heights are rounded to whole points, so a story with lines at 90 and 84.2, the second
    // without room, reads "90 84! # ".
    for (const DKTLLine& line : story->lines)
      all += std::to_string(std::lround(line.y)) + (line.flags & DKTL_LINE_OVERSET ? "!" : "") + " ";
    all += "# ";
  }
  return all;
}

inline constexpr int kLongText = 12;  // pages

// A paragraph that fills them.
inline PdfBuilder longText() {
  std::string word = "abcd";  // another one on each page, or these would be its header
  const auto lines = [&] {
    // The word is kept between calls, so the first page has "abdc" and not "abcd". Four letters
    // have 24 orders, enough for the 12 pages without using one twice.
    std::next_permutation(word.begin(), word.end());
    return "6 TL 10 90 Td (" + word + " goes on and on and on) Tj T* (and on and on it goes " + word + ") Tj";
  };
  PdfBuilder pdf = pageWith(lines());
  std::string kids = "3 0 R";
  for (int i = 1; i < kLongText; ++i) {
    // Objects 3 and 4 are the first page and its content. Page i is 3 + 2i with its content behind
    // it, so the second has 5 and 6 and the twelfth 25 and 26. The page must be added before its
    // stream, or these numbers are wrong.
    const int number = 3 + 2 * i;
    kids += " " + std::to_string(number) + " 0 R";
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + std::to_string(number + 1) + " 0 R/Resources<<" + kFonts + ">>>>");
    pdf.AddStream("", "BT /F 5 Tf " + lines() + " ET");
  }
  // The list of pages can be written only now that all their numbers are known.
  pdf.Replace(2, "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string(kLongText) + "/MediaBox[0 0 200 100]>>");
  return pdf;
}

// Needs a document with at least kLongText pages, as longText() makes it.
inline std::string textOfAll(const EditedPage& edited) {
  std::string text;
  for (int i = 0; i < kLongText; ++i) text += istrtoUTF8(vnkPageGetText(edited.page(i)).text) + " ";
  return text;
}
