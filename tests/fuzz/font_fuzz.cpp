// Hostile fonts: whatever a font program, a CMap or a map of glyphs holds, reading texts with it, typing in it, drawing
// and saving it must end. The first byte tells what the others are.
//
//   scripts/build fuzz
//   export ASAN_OPTIONS=detect_leaks=0    # the list of installed fonts is never released
//   build/fuzz/bin/font-fuzz -max_len=60000 -timeout=20 -rss_limit_mb=3000 CASES [SEEDS]
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagetext.h"
#include "global/vnkfile.h"
#include "rip/rip.h"
#include "tests/support/pdfbuilder.h"

namespace {

// Object 5 is the font, 6 the stream with the bytes of the case.
struct Kind {
  const char *font, *streamKeys;
};
constexpr Kind kKinds[] = {
    {"/TrueType/BaseFont/X/FontDescriptor<</Flags 4/FontFile2 6 0 R>>", ""},
    {"/TrueType/BaseFont/X/Encoding/WinAnsiEncoding/FontDescriptor<</Flags 32/FontFile2 6 0 R>>", ""},
    {"/Type1/BaseFont/X/FontDescriptor<</Flags 4/FontFile 6 0 R>>", ""},
    {"/Type1/BaseFont/X/FontDescriptor<</Flags 4/FontFile3 6 0 R>>", "/Subtype/Type1C"},
    {"/Type0/BaseFont/X/Encoding/Identity-H/DescendantFonts[<</Type/Font/Subtype/CIDFontType2"
     "/FontDescriptor<</Flags 4/FontFile2 6 0 R>>>>]",
     ""},
    {"/Type0/BaseFont/X/Encoding/Identity-V/DescendantFonts[<</Type/Font/Subtype/CIDFontType0"
     "/FontDescriptor<</Flags 4/FontFile3 6 0 R>>>>]",
     "/Subtype/CIDFontType0C"},
    {"/Type0/BaseFont/X/Encoding 6 0 R/DescendantFonts[<</Type/Font/Subtype/CIDFontType2>>]", ""},
    {"/Type1/BaseFont/Helvetica/ToUnicode 6 0 R", ""},
    {"/Type0/BaseFont/Arial/Encoding/Identity-H/ToUnicode 6 0 R/DescendantFonts[<</Type/Font/Subtype/CIDFontType2"
     "/CIDToGIDMap 6 0 R>>]",
     ""},
};

void useFont(DKDoc* doc) {
  DKFont* font = dkDocGetFont(doc, DKObj::Ref(dkRefMake(5, 0)));
  if (!font) return;
  dkFontGetMappableChars(font);
  dkFontAddCharacters(font, u"AŽя漢\u05D0\U0001F600");
  dkDocGetFontList(doc);
}

void draw(DKPage* page) {
  RipParams params;
  params.page = page;
  std::unique_ptr<RipSurface> surface;
  ripRender(params, surface);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  if (size == 0) return 0;
  const Kind& kind = kKinds[data[0] % std::size(kKinds)];
  PdfBuilder pdf = PdfBuilder::Page("BT /F 20 Tf 10 40 Td (\\000A\\000Bfi\\344\\377 Az) Tj ET", "/Font<</F 5 0 R>>");
  pdf.Add("<</Type/Font/Subtype" + std::string(kind.font) + ">>");
  pdf.AddStream(kind.streamKeys, std::string_view(reinterpret_cast<const char*>(data) + 1, size - 1));
  std::unique_ptr<DKDoc> doc;
  if (dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc) != 0) return 0;
  DKPage* page = dkDocGetPage(doc.get(), 0);
  draw(page);
  vnkPageGetText(page);
  useFont(doc.get());
  VNKMemoryOutput out;
  dkDocWrite(doc.get(), out, nullptr, {});
  return 0;
}
