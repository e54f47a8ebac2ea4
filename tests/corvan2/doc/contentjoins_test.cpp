// Texts that go on behind something else.
#include "corvan2/doc/content/contentjoins.h"

#include <gtest/gtest.h>

#include "corvan2/doc/items/pageitems.h"
#include "corvan2/page/basics/hyphens.h"
#include "tests/corvan2/readcontents.h"

namespace {

// Items of two pages, in letters of 10 points or, for notes, of 7.
class Joins {
 public:
  // Style 0 is for text and style 1, the smaller one, for notes. Styles are given by index, so
  // their order here counts.
  Joins() { content_.styles = {{.size = 10}, {.size = 7}}; }

  // Each text gets a frame of its own, as if it stood in another column, so whatever is joined
  // here is joined across frames. The page is the one that TurnPage() has reached.
  void AddText(const istr& text, int style = 0) {
    DItem item{.page = items_.index, .box = {24, 0, 0, 100}, .frame = frame_++};
    ParaInfo& para = std::get<ParaInfo>(item.what);
    para.runs = {{text, style}};
    para.props.leading = 12;
    items_.Add(std::move(item), {});
  }
  void AddTable() { items_.Add({.page = items_.index, .what = VNKTable()}, {}); }
  void TurnPage() {
    ++items_.index;
    // Items below this index came from earlier pages. It has to be set before the next page adds
    // its first item, or that item would count as an old one.
    items_.before = items_.size();
  }
  std::string GetTexts() const {
    std::string all;
    for (const DItem& item : content_.items)
      all += (std::holds_alternative<VNKTable>(item.what) ? "table" : istrtoUTF8(textOf(item))) + "|";
    return all;
  }
  VNKPageItems& items() { return items_; }

 private:
  VNKContent content_;
  const VNKReadOptions options_;
  // Members are initialised in the order of their declaration, so this one has to come after the
  // content and the options that it is built from. What Add() puts in here is read back from
  // content_ by GetTexts().
  VNKPageItems items_{content_, options_};
  int frame_ = 0;
};

}  // namespace

TEST(ContentJoins, WordsGoOnBehindNotesInTheNextColumn) {
  Joins joins;
  joins.AddText(u"It was about the for-");
  joins.AddText(u"small notes say nothing.", 1);
  joins.AddText(u"mation of words.");
  joins.AddText(u"Another one ends well-");
  joins.AddText(u"Known as it is.");
  // The first part of "for-" finds "mation" behind the smaller note, loses its hyphen and takes
  // the rest in, while the note moves behind the whole. "well-" keeps its hyphen, as "Known"
  // begins with a capital.
  vnkItemsJoinWords(joins.items(), {});
  EXPECT_EQ(joins.GetTexts(),
            "It was about the formation of words.|small notes say nothing.|Another one ends well-|Known as it is.|");
}

TEST(ContentJoins, SentencesGoOnOnTheNextPageBehindNotesAndTables) {
  const auto join = [](const istr& end, const istr& caption, const istr& begin) {
    Joins joins;
    joins.AddText(end);
    // Without a caption the table follows the text directly, which the last case needs.
    if (!caption.empty()) joins.AddText(caption);
    joins.AddTable();
    joins.AddText(u"a note.", 1);
    joins.TurnPage();
    joins.AddText(begin);
    vnkItemsJoinPages(joins.items());
    return joins.GetTexts();
  };
  // No full stop ends the first text and a small letter begins the second, so they become one,
  // placed before caption, table and note.
  EXPECT_EQ(join(u"It was full, so that the", u"Table 1: Rivers.", u"last ones are missing."),
            "It was full, so that the last ones are missing.|Table 1: Rivers.|table|a note.|");
  EXPECT_EQ(join(u"It was full.", u"Table 1: Rivers.", u"last ones"),
            "It was full.|Table 1: Rivers.|table|a note.|last ones|");
  // An open end is not enough: the capital of "Rivers" keeps the two apart.
  EXPECT_EQ(join(u"It was full, and", u"Table 1: Rivers.", u"Rivers"),
            "It was full, and|Table 1: Rivers.|table|a note.|Rivers|");
  EXPECT_EQ(join(u"What it costs is", u"", u"for each of them."), "What it costs is|table|a note.|for each of them.|")
      << "a table within a sentence";
}

// The last line of a column may be full, and a title begins the next one.
TEST(ContentJoins, ATitleAtTheHeadOfAColumnIsNoEndOfTheTextBefore) {
  // The title stands at 170, and the three lines at 152, 142 and 132, so 18 points part it from a
  // text whose lines are 10 apart.
  const auto column = [](int x, const std::string& title, const std::string& first) {
    std::string text = "BT /F 8 Tf 10 TL " + std::to_string(x) + " 170 Td (" + title + ") Tj 0 -8 Td ";
    for (const char* rest :
         {" is all that they ask for, and", " is what we have to say to it.", " may come and ask us for help."})
      text += "T* (" + first + rest + ") Tj ";
    return text + "ET ";
  };
  std::string all;
  for (const DItem& item : readPages({column(20, "Our teams", "This") + column(160, "How we can help", "That")}).items)
    all += istrtoUTF8(textOf(item)) + "|";
  EXPECT_NE(all.find("help.|How we can help|That"), std::string::npos) << all;
}
