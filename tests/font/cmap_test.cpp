// CMaps: those that are installed, and those that come with hostile files.
#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>

#include "dkd/font/dkcmap.h"

namespace {

// Tests that need these maps skip themselves where the folder is missing.
constexpr char kInstalled[] = "/usr/share/poppler/cMap";

DKCMap parsed(std::string_view program) {
  DKCMap map;
  map.Parse(program);
  return map;
}

double secondsOf(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Codes wrap at 65536, so 0x10000 gives <0000>. Six characters and the closing zero fit into the
// buffer.
std::string hex4(unsigned code) {
  char text[8];
  std::snprintf(text, sizeof text, "<%04X>", code & 0xFFFF);
  return text;
}

}  // namespace

TEST(CMap, EveryInstalledOneLoads) {
  if (!std::filesystem::exists(kInstalled)) GTEST_SKIP() << "poppler-data is not installed";
  int maps = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(kInstalled)) {
    if (!entry.is_regular_file()) continue;
    const std::string name = entry.path().filename();
    // The bare name is enough, whichever folder of a collection the map lies in.
    const auto map = dkCMapGetPredefined(name);
    ASSERT_TRUE(map) << name;
    EXPECT_TRUE(map->hasCids() || map->hasTexts()) << name;
    // The name tells the direction of writing, but for one map that ends in -V and is horizontal
    // all the same.
    const bool down = (name.ends_with("-V") || name == "V") && name != "Adobe-Japan1-PS-V";
    EXPECT_EQ(map->vertical, down) << name;
    ++maps;
  }
  // Without this an empty folder would pass, as the loop would check nothing.
  EXPECT_GT(maps, 150);
}

TEST(CMap, InstalledOnesSplitAndMapCodes) {
  if (!std::filesystem::exists(kInstalled)) GTEST_SKIP() << "poppler-data is not installed";
  // 88 9F in Shift-JIS and 4E 9C in UTF-16 are the same ideograph and lead to the same CID. The
  // vertical map gives 1125 too, and differs just for signs such as the comma.
  const struct {
    const char* map;
    std::string_view bytes;
    int length;
    std::uint32_t cid;
  } cases[] = {
      {"90ms-RKSJ-H", "A", 1, 264},
      {"90ms-RKSJ-H", "\x88\x9F", 2, 1125},
      {"90ms-RKSJ-V", "\x88\x9F", 2, 1125},
      {"90ms-RKSJ-V", "\x81\x41", 2, 7887},  // a comma of vertical texts
      {"UniJIS-UTF16-H", "\x4E\x9C", 2, 1125},
      {"Identity-H", "\x01\x02", 2, 0x102},
  };
  for (const auto& each : cases) {
    const auto map = dkCMapGetPredefined(each.map);
    ASSERT_TRUE(map);
    std::size_t at = 0;
    int length = 0;
    const std::uint32_t code = map->NextCode(each.bytes, at, length);
    EXPECT_EQ(length, each.length) << each.map;
    EXPECT_EQ(map->Cid(code, length), each.cid) << each.map;
  }
}

TEST(CMap, NamesFromFilesAreNoPaths) {
  // Some of these lead to real files or folders if they are joined to the path, so a name with a
  // slash, an empty one and a dot must all be refused.
  for (const char* name : {"../../../../etc/passwd", "/etc/passwd", "../Adobe-Japan1/H", "Adobe-Japan1/H", "", "."})
    EXPECT_FALSE(dkCMapGetPredefined(name)) << name;
  // This function takes a name too and must refuse it likewise.
  EXPECT_TRUE(dkCMapCidToUnicode("../cMap/Adobe-Japan1/H").empty());
}

TEST(CMap, RangesOfTextsCountUp) {
  // The last character of the target counts up: 0x1F lies 15 behind 0x10, so a becomes p. For 0x31
  // the pair D83D DE00 counts as one character, U+1F600, and gives U+1F601. A list in brackets
  // names a text for each code.
  const DKCMap map = parsed(
      "1 beginbfrange <10> <1F> <00660061> <20> <22> [<0041> <00660069> <0043>] <30> <31> <D83DDE00> endbfrange "
      "2 beginbfchar <12> <0058> <40> <> endbfchar");
  EXPECT_EQ(map.Unicode(0x10), u"fa");
  EXPECT_EQ(map.Unicode(0x1F), u"fp");
  EXPECT_EQ(map.Unicode(0x12), u"fc") << "the first block holds";
  EXPECT_EQ(map.Unicode(0x21), u"fi");
  EXPECT_EQ(map.Unicode(0x31), u"\U0001F601");
  EXPECT_EQ(map.Unicode(0x40), u"");
  EXPECT_EQ(map.Unicode(0x50), u"");
}

TEST(CMap, RangesThatReachTooFarTakeNoCodesFromThoseBehindThem) {
  // The second range runs over the third. If it held 0x130, that code would be 0x0E0B + 0x31 =
  // U+0E3C and not U+0E40.
  const DKCMap map = parsed("3 beginbfrange <00FE> <00FE> <0E0A> <00FF> <01FF> <0E0B> <0130> <0131> <0E40> endbfrange");
  const std::pair<std::uint32_t, istr> texts[] = {
      {0xFE, u"\u0E0A"}, {0xFF, u"\u0E0B"}, {0x130, u"\u0E40"}, {0x131, u"\u0E41"}};
  for (const auto& [code, text] : texts) EXPECT_EQ(map.Unicode(code), text) << code;
}

TEST(CMap, OwnCidsReplaceThoseOfARangeAroundThem) {
  // 0x11 still counts from the range, 1000 + 17, though the codes on both sides have CIDs of their
  // own. Of two entries for 0x12 the later one holds, while for texts the first block does.
  const DKCMap map = parsed(
      "1 begincodespacerange <0000> <FFFF> endcodespacerange 1 begincidrange <0000> <00FF> 1000 endcidrange "
      "3 begincidchar <0010> 5 <0012> 6 <0012> 7 endcidchar");
  const std::pair<std::uint32_t, std::uint32_t> cids[] = {{0xF, 1015}, {0x10, 5},    {0x11, 1017},
                                                          {0x12, 7},   {0xFF, 1255}, {0x100, 0}};
  for (const auto& [code, cid] : cids) EXPECT_EQ(map.Cid(code, 2), cid) << code;
  EXPECT_EQ(map.Cid(0x10, 1), 0u) << "a code of another length";
}

TEST(CMap, CidsMayComeAsTexts) {
  // The blocks lack their begin operators, and the parser has to manage with the end ones. 0x63 is
  // the third code of its range, so its CID is 0x44 + 2 = 0x46.
  DKCMap map = parsed("<0000> <FFFF> endcodespacerange <0041> <0024> endbfchar <0061> <007A> <0044> endbfrange");
  map.TakeTextsForCids();
  EXPECT_EQ(map.Cid(0x41, 2), 0x24u);
  EXPECT_EQ(map.Cid(0x63, 2), 0x46u);
  EXPECT_EQ(map.Cid(0x42, 2), 0u);
  EXPECT_FALSE(map.hasTexts());
}

TEST(CMap, CodesTakeTheirLengthFromEachByte) {
  const DKCMap map = parsed(
      "3 begincodespacerange <00> <7F> <8140> <9FFC> <E0A1A1A1> <E0FEFEFE> endcodespacerange "
      "1 begincidrange <00> <7F> 1 endcidrange");
  // 81 40 is a code of two bytes, but 81 before 20 isn't, because 20 lies outside 40 to FC. So 81
  // is taken alone and 20 is read anew. FF begins no code and takes one byte, which keeps the
  // reading going.
  const std::string_view text = "A\x81\x40\x81\x20\xE0\xA1\xA2\xA3\xFF";
  const std::pair<std::uint32_t, int> codes[] = {{0x41, 1}, {0x8140, 2},     {0x81, 1},
                                                 {0x20, 1}, {0xE0A1A2A3, 4}, {0xFF, 1}};
  std::size_t at = 0;
  for (const auto& [code, length] : codes) {
    int found = 0;
    EXPECT_EQ(map.NextCode(text, at, found), code);
    EXPECT_EQ(found, length);
  }
  EXPECT_EQ(at, text.size());
}

TEST(CMap, HugeTargetsAndRangesStaySmall) {
  // The first target has 30000 units, of which at most 256 may be kept, and the second range
  // covers all codes of four bytes, so it can't be stored code by code. 0x20001 lies behind the
  // first range and gets 0x41 + 0x20001 = 0x20042.
  std::string program = "1 beginbfrange <0000> <0001FFFF> <";
  for (int i = 0; i < 60000; ++i) program += "41";
  program += "> endbfrange 1 beginbfrange <00000000> <FFFFFFFF> <0041> endbfrange";
  DKCMap map;
  EXPECT_LT(secondsOf([&] { map.Parse(program); }), 1);
  EXPECT_LE(map.Unicode(5).size(), 256u);
  EXPECT_EQ(map.Unicode(0x20001), u"\U00020042") << "the code counts as far as it goes";
}

// Some programs write all codes as one block, and others name glyphs.
TEST(CMap, BlocksOfAnyLengthAndNamesCount) {
  std::string program = "65000 beginbfchar ";
  for (unsigned code = 0; code < 65000; ++code) program += hex4(code) + hex4(code + 1);
  const DKCMap map = parsed(program + " endbfchar 1 beginbfchar <FFFE> /eacute endbfchar");
  EXPECT_EQ(map.Unicode(64999), istr(1, static_cast<ichar>(65000)));
  EXPECT_EQ(map.Unicode(0xFFFE), u"é");
}

TEST(CMap, ManyCodeSpacesAndLongStringsAreFast) {
  std::string program;
  // The codes wrap, so the six blocks of 50000 pairs overlap one another many times.
  for (unsigned i = 0; i < 300000; ++i) {
    if (i % 50000 == 0) program += " endcodespacerange begincodespacerange ";
    program += hex4(i) + hex4(i * 7);
  }
  program += " endcodespacerange 1 begincidrange <0000> <FFFF> 0 endcidrange";
  const std::string text(4 << 20, '\xFE');
  std::size_t at = 0;
  // Parsing and splitting are timed together. The text is 4 MiB of a single byte, so a search
  // through all ranges for each code would take far too long.
  const double seconds = secondsOf([&] {
    const DKCMap map = parsed(program);
    for (int length; at < text.size();) map.NextCode(text, at, length);
  });
  EXPECT_EQ(at, text.size());
  EXPECT_LT(seconds, 5);
}
