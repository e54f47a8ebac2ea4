// Fields of forms as exports read them.
#include "tests/corvan2/readcontents.h"

TEST(ReadFields, WhatPeopleFilledInStandsBehindItsWords) {
  // Each Add takes the next object number from 5 on, so the calls must keep the order of the list
  // of annotations. Number 4 is taken already and serves as the look of a ticked box.
  PdfBuilder pdf =  // the name has a frame
      withAnnots("BT /F 10 Tf 10 80 Td (Name) Tj 20 -30 Td (I agree) Tj -20 -30 Td (Town) Tj ET 59 77 132 16 re S",
                 "5 0 R 6 0 R 7 0 R 8 0 R");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/V(Ada)/Rect[60 78 190 92]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Btn/T(b)/V/Yes/AS/Yes/Rect[14 48 24 58]/AP<</N<</Yes 4 0 R>>>>>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(c)/F 2/V(hidden)/Rect[60 48 190 62]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(d)/DA(/F 10 Tf)/Rect[60 18 126 32]>>");
  const VNKContent content = readFile(pdf);
  ASSERT_EQ(content.items.size(), 3U);
  EXPECT_EQ(textOf(content.items[0]), u"Name Ada");
  EXPECT_EQ(textOf(content.items[1]), u"\u2612 I agree");
  // The empty field runs from 60 to 126. Its 66 points make 12 underscores of about 5.5 points,
  // which is their width at size 10.
  EXPECT_EQ(textOf(content.items[2]), u"Town ____________") << "as long as the field";
}

TEST(ReadFields, ColumnsOfFormsBeginAtTheirBoxesToTick) {
  PdfBuilder pdf = withAnnots(
      "BT /F 10 Tf 10 80 Td (Child) Tj 0 -20 Td (Group) Tj 102 0 Td (Judo) Tj -102 -30 Td (Send it to the school, "
      "please, and soon) Tj ET",
      "5 0 R 6 0 R");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/DA(/F 10 Tf)/Rect[100 78 190 92]>>");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Btn/T(b)/V/Yes/AS/Yes/Rect[100 58 110 68]/AP<</N<</Yes 4 0 R>>>>>>");
  const VNKContent content = readFile(pdf);
  ASSERT_EQ(content.items.size(), 2U);
  const auto* table = std::get_if<VNKTable>(&content.items[0].what);
  ASSERT_TRUE(table);
  // The words of the first column begin at 10 and the box at 100, which makes 90. Measured to
  // "Judo" at 112 it would be 102, far outside the tolerance.
  EXPECT_NEAR(table->columns[0], 90, 3) << "not 100, where the word begins";
}

// Another box, or a sign in it, is nearer at the left than the words above.
TEST(ReadFields, WhatIsFilledIntoABoxStandsBelowTheWordsAtItsUpperEdge) {
  PdfBuilder pdf = withAnnots(
      "BT /F 5 Tf 12 84 Td (Name) Tj 90 0 Td (Born) Tj -90 -30 Td (Town) Tj 90 0 Td (Paid) Tj -16 20 Td (/) Tj ET",
      "5 0 R 6 0 R 7 0 R 8 0 R");
  int number = 0;
  // The places follow the order of the words, so value1 belongs to "Name" and value4 to "Paid".
  // The words stand exactly on the upper edges, at 84 and 54, and the slash at 86, 74 lies inside
  // the first box.
  for (const char* place : {"10 70 98 84", "100 70 190 84", "10 40 98 54", "100 40 190 54"})
    pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/V(value" + std::to_string(++number) + ")/DA(/F 5 Tf)/Rect[" +
            place + "]>>");
  istr all;
  // A lambda can't call itself by name, so it is handed in as self. Cells hold items of their own,
  // which may be tables again.
  const auto read = [&all](const auto& self, const std::vector<DItem>& items) -> void {
    for (const DItem& item : items) {
      if (std::holds_alternative<ParaInfo>(item.what)) all += textOf(item) + u'|';
      if (const auto* table = std::get_if<VNKTable>(&item.what))
        for (const auto& row : table->rows)
          for (const VNKTableCell& cell : row) self(self, cell.items);
    }
  };
  read(read, readFile(pdf).items);
  // Every paragraph ends with a bar, so a pair is found only if the value is the very next
  // paragraph after its word.
  for (const istrview pair : {u"Name|value1", u"Born|value2", u"Town|value3", u"Paid|value4"})
    EXPECT_NE(all.find(pair), istr::npos) << istrtoUTF8(all);
}

TEST(ReadFields, HighFieldsStandBehindTheWordsOfTheirFirstLine) {
  PdfBuilder pdf = withAnnots("BT /F 10 Tf 10 80 Td (Remarks) Tj 0 -70 Td (Thank you) Tj ET", "5 0 R");
  // The field is 60 points high and its middle lies at 60, well below the word at 80. Only its
  // first line, right under the upper edge at 90, is level with "Remarks".
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/DA(/F 5 Tf)/Rect[60 30 126 90]>>");
  const VNKContent content = readFile(pdf);
  ASSERT_EQ(content.items.size(), 2U);
  // At size 5, the field's own, twice as many underscores would be needed for the same 66 points.
  EXPECT_EQ(textOf(content.items[0]), u"Remarks ____________") << "as long as the field, in the letters of the words";
}

TEST(ReadFields, FieldsWithoutValuesSayWhatTheyShow) {
  PdfBuilder pdf = withAnnots("BT /F 10 Tf 10 50 Td (Some text) Tj ET", "5 0 R");
  // There is no /V here. The words can come only from the appearance, the stream that is added
  // next as object 6.
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/Rect[10 70 110 84]/DA(/Helv 10 Tf 0 g)/AP<</N 6 0 R>>>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 100 14]/Resources<<" + kFonts + ">>",
                "BT /F 10 Tf 2 3 Td (filled in by a script) Tj ET");
  const VNKContent content = readFile(pdf);
  ASSERT_EQ(content.items.size(), 2U);
  EXPECT_EQ(textOf(content.items[0]), u"filled in by a script");
}

TEST(ReadFields, SignaturesArePicturesWithTheirWords) {
  // The second field is object 7, because the appearance of the first one takes number 6 in
  // between.
  PdfBuilder pdf = withAnnots("BT /F 10 Tf 10 80 Td (Above) Tj 0 -60 Td (Below) Tj ET", "5 0 R 7 0 R");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Sig/T(a)/Rect[10 40 110 54]/AP<</N 6 0 R>>>>");
  pdf.AddStream("/Type/XObject/Subtype/Form/BBox[0 0 100 14]/Resources<<" + kFonts + ">>",
                "BT /F 10 Tf 2 3 Td (Signed by Ada) Tj ET");
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Sig/T(b)/Rect[10 60 110 70]>>");  // nobody has signed there
  const VNKContent content = readFile(pdf);
  // The unsigned field has no appearance and lies between "Above" and the signature. If it made an
  // item, there would be four, and the picture would not be the second.
  ASSERT_EQ(content.items.size(), 3U);
  ASSERT_TRUE(std::holds_alternative<PictureInfo>(content.items[1].what));
  EXPECT_EQ(std::get<PictureInfo>(content.items[1].what).words, u"Signed by Ada");
}

TEST(ReadFields, LayoutsHaveFieldsAsTheyShowThem) {
  PdfBuilder pdf = withAnnots("", "5 0 R 6 0 R 7 0 R");
  pdf.Add(  // a comb of ten cells
      "<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/V(abc)/Ff 16777216/MaxLen 10/Rect[10 78 110 92]"
      "/DA(/Cour 10 Tf 1 0 0 rg)>>");
  // Flag 4096 allows several lines. The box is 24 points high, which is enough for two lines of
  // size 10 but not for a third.
  pdf.Add(
      "<</Type/Annot/Subtype/Widget/FT/Tx/T(b)/V(one\\ntwo\\nthree)/Ff 4096/Rect[10 40 110 64]/DA(/Helv 10 Tf 0 g)>>");
  pdf.Add("<</Type/Annot/Subtype/FreeText/Contents(a long remark)/Rect[120 80 160 92]/DA(/Helv 10 Tf 0 g)>>");
  VNKReadOptions options;
  options.layout = true;
  const VNKContent content = readFile(pdf, options);
  ASSERT_EQ(content.items.size(), 3U);
  EXPECT_EQ(textOf(content.items[0]), u"a\tb\tc");
  const ParaInfo& comb = std::get<ParaInfo>(content.items[0].what);
  ASSERT_EQ(comb.lines.at(0).words.size(), 3U);
  // Ten cells share 100 points, so each is 10 wide. A Courier letter of size 10 takes 6, which
  // leaves 2 on either side, and 10 + 2 is 12.
  EXPECT_NEAR(comb.lines[0].start.x, 12, 0.1) << "in the middle of its cell";
  // Words are measured from the start of their line: the third letter is two cells on, at 20, not
  // at 32.
  EXPECT_NEAR(comb.lines[0].words[2].left, 20, 0.1);
  const CharStyle& look = content.styles[static_cast<std::size_t>(comb.runs[0].style)];
  EXPECT_EQ(look.family, "Courier New");
  EXPECT_EQ(look.colour, (DKRGB{1, 0, 0}));
  EXPECT_EQ(textOf(content.items[1]), u"one\u2028two\u2028three");
  // The line without room stays in the text, but its style marks it as unseen.
  for (const TextRun& run : std::get<ParaInfo>(content.items[1].what).runs)
    EXPECT_EQ(content.styles[static_cast<std::size_t>(run.style)].unseen, run.text.ends_with(u"three"))
        << "which has no room";
  EXPECT_TRUE(textOf(content.items[2]).ends_with(u"remark")) << "its own program may have had room for it";
}

TEST(ReadFields, BoxesToTickKeepTheirOrderAndTheirWords) {
  PdfBuilder pdf =
      withAnnots("BT /F 10 Tf 60 80 Td (Will it go abroad?) Tj -50 -30 Td (By cheque) Tj 80 0 Td (or card) Tj ET",
                 "5 0 R 6 0 R 7 0 R 8 0 R");
  const auto box = [&pdf](const char* place, bool on) {
    pdf.Add(std::string("<</Type/Annot/Subtype/Widget/FT/Btn/T(b)") + (on ? "/V/Yes/AS/Yes" : "/V/Off/AS/Off") +
            "/Rect[" + place + "]/AP<</N<</Yes 4 0 R>>>>>>");
  };
  // The order of these calls is the order of the objects, not what decides the text: both boxes
  // stand left of the question, and the one further left must come first.
  box("20 78 30 88", false);
  box("44 78 54 88", true);
  box("60 48 70 58", true);  // right behind "cheque"
  box("126 48 136 58", false);
  istr all;
  VNKContent content = readFile(pdf);
  vnkForEachItem(content.items, [&all](DItem& item) {
    if (std::holds_alternative<ParaInfo>(item.what)) all += textOf(item) + u'|';
  });
  // The bar after each paragraph makes sure that a box and its words are found only if they share
  // one paragraph.
  for (const istrview part : {u"\u2610 \u2612 Will it", u"cheque \u2612", u"card \u2610"})
    EXPECT_NE(all.find(part), istr::npos) << istrtoUTF8(all);
}

TEST(ReadFields, LinesToWriteOnThatAreTypedAreEnough) {
  PdfBuilder pdf =
      withAnnots("BT /F 10 Tf 10 80 Td (Total ____________________) Tj 0 -50 Td (Thank you) Tj ET", "5 0 R");
  // The empty field lies over the typed underscores. A line of its own for it would be a third
  // item.
  pdf.Add("<</Type/Annot/Subtype/Widget/FT/Tx/T(a)/DA(/F 10 Tf)/Rect[38 78 140 90]>>");
  EXPECT_EQ(readFile(pdf).items.size(), 2U);
}
