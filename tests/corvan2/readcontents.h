// Documents of some small pages as exports read them.
#pragma once

#include <gtest/gtest.h>

#include <numeric>
#include <string>
#include <vector>

#include "corvan2/doc/content/readcontent.h"
#include "global/vnkprogress.h"
#include "tests/visual/editedpage.h"

inline istr textOf(const DItem& item) {
  istr text;
  for (const TextRun& run : std::get<ParaInfo>(item.what).runs) text += run.text;
  return text;
}

/// Pages of 300 by 200 points, with Helvetica as /F and Courier as /C.
inline PdfBuilder pagesOf(const std::vector<std::string>& pages) {
  const std::string fonts =
      "<</Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>/C<</Type/Font/Subtype/Type1/BaseFont/Courier>>>>>>";
  PdfBuilder pdf = PdfBuilder::Page(pages[0], fonts.substr(2, fonts.size() - 4));
  std::string kids = "3 0 R";
  for (std::size_t i = 1; i < pages.size(); ++i) {
    const int number = 3 + 2 * static_cast<int>(i);
    pdf.Add("<</Type/Page/Parent 2 0 R/Contents " + std::to_string(number + 1) + " 0 R/Resources" + fonts + ">>");
    pdf.AddStream("", pages[i]);
    kids += " " + std::to_string(number) + " 0 R";
  }
  pdf.Replace(2, "<</Type/Pages/Kids[" + kids + "]/Count " + std::to_string(pages.size()) + "/MediaBox[0 0 300 200]>>");
  return pdf;
}
/// Its first pages.
inline VNKContent readFile(const PdfBuilder& pdf, const VNKReadOptions& options = {}, std::size_t count = 1) {
  const EditedPage edited(pdf);
  VNKProgress progress;
  VNKContent content;
  std::vector<int> pages(count);
  std::iota(pages.begin(), pages.end(), 0);
  EXPECT_EQ(vnkDocReadContent(edited.doc(), pages, options, progress, content), 0);
  return content;
}
inline VNKContent readPages(const std::vector<std::string>& pages, const VNKReadOptions& options = {}) {
  return readFile(pagesOf(pages), options, pages.size());
}

inline const std::string kFonts = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

/// A page of 200 by 100 points with links, comments or fields: objects from 5 on, as `annots` names them.
inline PdfBuilder withAnnots(const std::string& content, const std::string& annots) {
  PdfBuilder pdf = PdfBuilder::Page(content, kFonts);
  pdf.Replace(3, "<</Type/Page/Parent 2 0 R/Contents 4 0 R/Resources<<" + kFonts + ">>/MediaBox[0 0 200 100]/Annots[" +
                     annots + "]>>");
  return pdf;
}

/// Six pages; right ones have "How they grow" above their text, left ones "A Book of Fruit".
inline std::vector<std::string> bookWithTwoHeads() {
  std::vector<std::string> pages;
  const char* texts[] = {"Apples", "Pears", "Plums", "Nuts", "Figs", "Limes"};
  for (int i = 0; i < 6; ++i) {
    const std::string number = std::to_string(i + 1);
    pages.push_back("BT /F 8 Tf 20 185 Td (" +
                    (i % 2 ? number + ") Tj 200 0 Td (A Book of Fruit" : "How they grow) Tj 250 0 Td (" + number) +
                    ") Tj ET BT /F 10 Tf 20 150 Td (" + texts[i] + " are what this page is about) Tj ET");
  }
  return pages;
}

/// The texts of these pages, one behind the other.
inline std::string textsOf(const std::vector<std::string>& pages) {
  const VNKContent content = readPages(pages);
  std::string text;
  for (const DItem& item : content.items)
    if (const auto* para = std::get_if<ParaInfo>(&item.what))
      text += (para->newPage ? "page:" : "") + istrtoUTF8(textOf(item)) + "|";
  for (const DItem& item : content.header) text += "head:" + istrtoUTF8(textOf(item)) + "|";
  return text;
}
