// A page of a few lines and the story that they are.
#pragma once

#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlmake.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktextsplit.h"
#include "tests/visual/editedpage.h"

// The resources of the page: F is the name that the content stream selects its font by. Helvetica
// is a standard PDF font, so no font file is needed.
constexpr char kHelvetica[] = "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>";

// Lines end with "\n" where a paragraph ends, with "-" where a word is parted. They stand 12 points apart in Helvetica
// of 10 points, from (20, 88) on, in a frame of 160 points.
class FlowingPage : public EditedPage {
 public:
  // The base class first builds the page from the content stream; then the texts found on it are
  // paired with the strings in tree order. Text drawn by "before" would therefore be taken for the
  // first line, while what "behind" draws comes after the last pair. The last string has to end
  // with "\n", since a paragraph gets its props at its closing line.
  explicit FlowingPage(const std::vector<std::string>& lines, DKTLParaProps props = {}, std::string_view before = {},
                       std::string_view behind = {})
      : EditedPage(PdfBuilder::Page(content(lines, before, behind), kHelvetica)) {
    DKTLSourceGalley source;
    source.galley.page = page();
    // Top, left, bottom, right: the first baseline at 88 is 10 points below the top.
    source.galley.box = {98, 20, 0, 180};
    source.galley.lowest = 0;
    std::size_t line = 0;
    const DKGroup* root = this->root();
    for (DKVisual* each = root->first; each && line < lines.size(); each = dkVisGetNextInTree(each, root)) {
      if (each->kind != DKVisualKind::Text) continue;
      auto* text = static_cast<DKText*>(each);
      const std::string& string = lines[line++];
      const DKTLLineEnd end = string.ends_with('\n')  ? DKTLLineEnd::Para
                              : string.ends_with('-') ? DKTLLineEnd::Hyphen
                                                      : DKTLLineEnd::Wrap;
      const auto count = static_cast<std::uint32_t>(dkTextGetCodeCount(text));
      // One run over all codes of the text object; the line's end is noted beside it, as "\n" is
      // not in the text on the page.
      source.lines.push_back({{{text, 0, count, false}}, end});
      if (end == DKTLLineEnd::Para) source.paras.push_back(props);
    }
    // An expectation and not an assertion, because gtest's ASSERT macros return and cannot be used
    // in a constructor.
    EXPECT_EQ(dkTLCreateFromTexts({&source, 1}, story), 0);
  }

  // Gives a caret, an empty selection, behind the first occurrence of the word in the whole story.
  DKTLSelection Behind(istrview word) {
    const istr text = dkTLGetStr(story, 0, static_cast<std::uint32_t>(story.chars.size()));
    const std::size_t found = text.find(word);
    EXPECT_NE(found, istr::npos) << istrtoUTF8(word);
    // Soft hyphens are not read.
    std::uint32_t at = 0;
    // Positions in the string and in story.chars differ where a character reads as nothing. For a,
    // soft hyphen, b and the word "b" the string is "ab" and the goal is 2; the lengths add up to
    // 1, 1, 2, so the caret is at 3.
    for (std::size_t read = 0; read < found + word.size(); ++at) read += dkTLGetStr(story, at, at + 1).size();
    return {&story, at, at, false};
  }
  // Reflows and shows the story at once, so Lines() may be read straight after. A failed assertion
  // leaves this method alone, and the test goes on.
  void Type(istrview word, istrview text) {
    DKTLSelection at = Behind(word);
    ASSERT_EQ(dkTLInsertText(at, text), 0);
    ASSERT_EQ(dkTLShow(story), 0);
  }
  // Deletes backwards from the end of the word, one character a step. The count need not match the
  // word: "lazy and old" with 8 leaves "lazy".
  void Delete(istrview word, int count) {
    DKTLSelection at = Behind(word);
    for (int i = 0; i < count; ++i) ASSERT_EQ(dkTLDeleteChar(at, true), 0);
    ASSERT_EQ(dkTLShow(story), 0);
  }

  /// What the page shows, line by line from the top: "y text|", the parts of a line in brackets of their own.
  std::string Lines() const {
    std::vector<std::pair<double, std::string>> lines;
    const DKGroup* root = this->root();
    for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
      if (each->kind != DKVisualKind::Text || each->excluded) continue;
      const auto* text = static_cast<DKText*>(each);
      const double y = text->matrix.f;
      // Compares with the text visited just before, so the parts of a line are joined when they
      // follow each other in the tree.
      if (lines.empty() || std::abs(lines.back().first - y) > 0.01) lines.push_back({y, {}});
      lines.back().second += istrtoUTF8(dkTextGetString(text));
    }
    // Highest baseline first, whatever the order in the tree. Being stable, the sort leaves parts
    // on the same baseline in tree order.
    std::stable_sort(lines.begin(), lines.end(), [](const auto& a, const auto& b) { return a.first > b.first + 0.01; });
    std::string all;
    // Baselines are rounded to whole points, which hides small shifts; tests that care for them
    // look at story.lines.
    for (const auto& [y, text] : lines) all += std::to_string(static_cast<int>(std::lround(y))) + " " + text + "|";
    return all;
  }

  // Its lines refer to text objects of the page. As a member it is destroyed before the base class
  // that holds the page.
  DKTLStory story;

 private:
  // Static because it runs to supply the argument of the base class, before the members of this
  // class exist.
  static std::string content(const std::vector<std::string>& lines, std::string_view before, std::string_view behind) {
    std::string content(before);
    int y = 88;
    for (const std::string& line : lines) {
      content += "BT /F 10 Tf 20 " + std::to_string(y) + " Td (";
      // The "\n" is just a mark for the constructor and is not drawn. Parentheses would end the
      // PDF string, so they get a backslash; a closing "-" is drawn.
      for (const char c : line)
        content += c == '\n' ? "" : c == '(' || c == ')' ? std::string{'\\', c} : std::string{c};
      content += ") Tj ET\n";
      y -= 12;
    }
    return content + std::string(behind);
  }
};
