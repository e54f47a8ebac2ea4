// Which paragraphs of an export are the notes of others.
#include "corvan2/doc/content/contentnotes.h"

#include "tests/corvan2/readcontents.h"

TEST(ContentNotes, TheyLeaveTheTextWhenItHasTheirMark) {
  VNKContent content;
  content.styles.resize(2);
  // A script above zero marks raised letters, which is how the numbers of notes are told from
  // figures in the text.
  content.styles[1].script = 1;
  const auto add = [&](std::vector<TextRun> runs) {
    ParaInfo para;
    para.runs = std::move(runs);
    content.items.push_back({.what = para});
  };
  // The raised "1 " has a blank that is no part of the mark. It becomes a run of its own in the
  // style of the text, so the later runs move up by one: the raised "2" goes from index 3 to 4.
  add({{u"As he said"}, {u"1 ", 1}, {u", 10"}, {u"2", 1}});
  add({{u"1", 1}, {u"In a letter"}});
  add({{u"3", 1}, {u"He of the isotope"}});  // nothing marks it
  vnkContentFindNotes(content);
  ASSERT_EQ(content.items.size(), 2U);
  ASSERT_EQ(content.notes.size(), 1U);
  EXPECT_EQ(textOf(content.notes[0][0]), u"In a letter");
  EXPECT_EQ(std::get<ParaInfo>(content.items[0].what).runs[1].note, 0);
  EXPECT_EQ(std::get<ParaInfo>(content.items[0].what).runs[2].text, u" ");
  EXPECT_EQ(std::get<ParaInfo>(content.items[0].what).runs[2].style, 0);
  // No paragraph begins with a raised 2, so this mark stays without a note.
  EXPECT_EQ(std::get<ParaInfo>(content.items[0].what).runs[4].note, -1);

  content = {};
  content.styles.resize(2);
  content.styles[1].script = 1;
  add({{u"Anna Green"}, {u"3", 1}});
  add({{u"3", 1}, {u"University of Linz"}});
  // Mark and number fit each other as they do above, but a paragraph in the centre is taken for a
  // part of the title and stays in the text.
  std::get<ParaInfo>(content.items[1].what).props.align = DKTLAlign::Centre;
  vnkContentFindNotes(content);
  EXPECT_TRUE(content.notes.empty()) << "where an author works";

  // Word processors may set the number as large as the note, with a tab behind it. Items of lists look so, too.
  for (const double size : {8.0, 10.0}) {
    // At 8 points the paragraph is smaller than the text of 10 and becomes a note. At 10 points it
    // is as large as the text and stays what it may be, an item of a list.
    content = {};
    content.styles = {{.size = 10}, {.size = 10, .script = 1}, {.size = size}};
    add({{u"As he said"}, {u"1", 1}});
    // Number and note share one run, and nothing is raised. Once it is found to be a note, both
    // the number and its tab go, which leaves "In a letter".
    add({{u"1\tIn a letter", 2}});
    vnkContentFindNotes(content);
    ASSERT_EQ(content.notes.size(), size < 10 ? 1U : 0U);
    EXPECT_EQ(textOf(size < 10 ? content.notes[0][0] : content.items[1]),
              size < 10 ? u"In a letter" : u"1\tIn a letter");
  }
}

// A figure stands in the column, with its notes, and the text goes on below these.
// Where the authors of a paper have such marks, too.
TEST(ContentNotes, AreNoLinesOfContents) {
  VNKContent content;
  content.styles = {{.size = 12}, {.size = 12, .script = 1}, {.size = 10}};
  // The author always has a raised 1 and the line begins with 1 in smaller letters, so only the
  // leader and what follows the title can keep the line from being a note.
  const auto countNotes = [&content](const ichar* text, bool leads) {
    ParaInfo author, line;
    author.runs = {{u"Ann Hill"}, {u"1", 1}};
    line.runs = {{text, 2}};
    if (leads) line.props.tabs = {{.at = 300, .leader = U'.'}};
    content.items = {{.what = author}, {.what = line}};
    // The content is used again for each case, so notes of the last call would be counted too.
    content.notes.clear();
    vnkContentFindNotes(content);
    return content.notes.size();
  };
  EXPECT_EQ(countNotes(u"1\tOn apples\tii", true), 0U);
  EXPECT_EQ(countNotes(u"1\tOn apples\t2", false), 0U) << "chapters have no dots";
  // The same line without a page number at its end is a note, which shows that the two cases above
  // fail for that reason and not for their size.
  EXPECT_EQ(countNotes(u"1\tOn apples", false), 1U);
}

TEST(ContentNotes, EndWhereLargerTextGoesOn) {
  VNKContent content;
  content.styles = {{.size = 10}, {.size = 8, .script = 1}, {.size = 8}};
  const auto add = [&](std::vector<TextRun> runs) {
    ParaInfo para;
    para.runs = std::move(runs);
    content.items.push_back({.frame = 1, .what = para});
  };
  add({{u"Income and its index"}, {u"1", 1}});
  add({{u"1", 1}, {u"Based on the index.", 2}});
  // It has no number, but letters of 8 points like the note before it, so it becomes the second
  // paragraph of that note.
  add({{u"Of 2005.", 2}});
  // Letters of 10 points are those of the text again. Here the note ends, and the paragraph stays
  // among the items.
  add({{u"of the measures that serve"}});
  vnkContentFindNotes(content);
  ASSERT_EQ(content.notes.size(), 1U);
  EXPECT_EQ(content.notes[0].size(), 2U);
  ASSERT_EQ(content.items.size(), 2U);
  EXPECT_EQ(textOf(content.items[1]), u"of the measures that serve");
}

// The raised number sets the first line in, which may look like a text by itself.
TEST(ContentNotes, BeginWithALineInAFrameOfItsOwn) {
  VNKContent content;
  content.styles = {{.size = 10}, {.size = 8, .script = 1}, {.size = 8}};
  // Boxes are given as top, left, bottom and right, with heights that grow upwards.
  const auto add = [&](int frame, Rect box, std::vector<TextRun> runs) {
    ParaInfo para;
    para.runs = std::move(runs);
    content.items.push_back({.box = box, .frame = frame, .what = para});
  };
  add(1, {100, 10, 90, 90}, {{u"An accident"}, {u"1", 1}});
  // The first line begins at 14 instead of 10 and has a frame of its own, yet its bottom at 72 is
  // the top of the next item, which goes on with the sentence.
  add(2, {80, 14, 72, 90}, {{u"1", 1}, {u"Preliminary report of the aircraft", 2}});
  add(3, {72, 10, 56, 90}, {{u"accident, dated November.", 2}});
  // It has the frame and the size of the line before, but that one ended with a full stop, so this
  // is neither joined to it nor taken into the note.
  add(3, {54, 10, 46, 90}, {{u"Another text.", 2}});
  vnkContentFindNotes(content);
  ASSERT_EQ(content.notes.size(), 1U);
  ASSERT_EQ(content.notes[0].size(), 1U);
  EXPECT_EQ(textOf(content.notes[0][0]), u"Preliminary report of the aircraft accident, dated November.");
  ASSERT_EQ(content.items.size(), 2U);
}

TEST(ContentNotes, AreNotWhatTheTextGoesOnBelow) {
  VNKContent content;
  content.styles = {{.size = 10}, {.size = 7, .script = 1}, {.size = 8}};
  const auto add = [&](Rect box, std::vector<TextRun> runs) {
    ParaInfo para;
    para.runs = std::move(runs);
    content.items.push_back({.box = box, .what = para});
  };
  add({100, 10, 90, 90}, {{u"Anna Green"}, {u"1", 1}});
  add({88, 10, 80, 90}, {{u"1", 1}, {u"University of Linz", 2}});
  // Text in full size stands below the line with the number. That makes the line an address under
  // a title rather than a note at the foot, although its mark and its smaller letters would fit.
  add({70, 10, 60, 90}, {{u"This paper is about pages."}});
  vnkContentFindNotes(content);
  EXPECT_TRUE(content.notes.empty());
  EXPECT_EQ(content.items.size(), 3U);
}

TEST(ContentNotes, SeveralMarksStandTogether) {
  VNKContent content;
  content.styles = {{.size = 10}, {.size = 10, .script = 1}, {.size = 8}};
  const auto add = [&](std::vector<TextRun> runs) {
    ParaInfo para;
    para.runs = std::move(runs);
    content.items.push_back({.what = para});
  };
  // One raised run may hold several marks with commas between them. "12" has to be found as a
  // whole, not as a 1 or a 2, and "a" and "b" have no notes, so they stay as letters.
  add({{u"Anna Green"}, {u"a,12,∗", 1}, {u", Paul Hill"}, {u"b,2", 1}});
  add({{u"∗", 1}, {u"She answers letters", 2}});
  add({{u"2", 1}, {u"Now in Linz", 2}});
  add({{u"12", 1}, {u"Now in Bath", 2}});
  vnkContentFindNotes(content);
  ASSERT_EQ(content.items.size(), 1U);
  istr marked;
  // Writes the text of the note where its mark stood, so that a mark with a wrong index shows in
  // the result. Commas and marks without notes appear as they are.
  for (const TextRun& run : std::get<ParaInfo>(content.items[0].what).runs)
    marked += run.note < 0 ? run.text : u"[" + textOf(content.notes[static_cast<std::size_t>(run.note)][0]) + u"]";
  EXPECT_EQ(marked, u"Anna Greena,[Now in Bath],[She answers letters], Paul Hillb,[Now in Linz]");
  // The paragraphs come as ∗, 2, 12, but notes are numbered as the text calls them: 12 gets index
  // 0, ∗ gets 1 and 2 gets 2.
  EXPECT_EQ(textOf(content.notes[0][0]), u"Now in Bath") << "in the order of their marks";
}

TEST(ContentNotes, SignsMarkThemAsNumbersDo) {
  // The doubled backslash leaves an octal escape for the PDF string to resolve.
  for (const std::string sign : {"1", "\\247", "\\263"}) {  // the latter: section sign, double dagger
    // The text stands at 170 and 156, the note at 46, and a short line at 60 parts them. Both
    // signs are small and raised by Ts, which is set back to 0 before the words go on.
    const VNKContent content =
        readPages({"BT /F 10 Tf 20 170 Td (She said it in May) Tj /F 6 Tf 4 Ts (" + sign +
                   ") Tj 0 Ts /F 10 Tf 0 -14 Td (and nobody heard of it again.) Tj 0 -110 Td /F 5 Tf 3 Ts (" + sign +
                   ") Tj 0 Ts /F 8 Tf 6.5 0 Td (In a letter to her son.) Tj ET 0.5 w 20 60 m 80 60 l S"});
    ASSERT_EQ(content.notes.size(), 1U) << sign;
    EXPECT_EQ(textOf(content.notes[0][0]), u"In a letter to her son.");
  }
}
