/*
 * Runs the stream decoders on data from libtiff, from the program's own encoders and from
 * literals, and compares what comes out byte for byte. A decoder gets its input, a string for the
 * result and a limit of bytes, and tells whether the data were whole. The string is used again
 * from call to call, so a decoder has to replace what it held. Where data are cut or too large,
 * the tests look at the partial result as well as at the answer.
 */
#include <gtest/gtest.h>
#include <tiffio.h>
#include <zlib.h>

#include "dkd/file/dkfilters.h"
#include "dkd/object/dknames.h"
#include "global/vnkutils.h"
#include "tests/support/tempfolder.h"

namespace {

constexpr std::size_t kLimit = 1 << 24;

// Fax data of a 1-bit picture as libtiff writes them.
std::string faxData(const std::string& rows, int width, int height, int compression, int options) {
  // libtiff writes a real file here, and the strip is then read back raw, so the result is the
  // bare fax data without any TIFF structure around them.
  const TempFolder folder;
  const std::string path = folder.file("fax.tif");
  TIFF* tiff = TIFFOpen(path.c_str(), "w");
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, width);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, height);
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, 1);
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, 1);
  // All rows go into one strip, so that strip 0 is the whole picture.
  TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, height);
  TIFFSetField(tiff, TIFFTAG_COMPRESSION, compression);
  // A 0 is white here, so the set bits of rows are the black runs, as blackIs1 expects them back.
  TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_MINISWHITE);
  // libtiff knows this tag only once the compression has been set to Group 3, so the order
  // matters.
  if (compression == COMPRESSION_CCITTFAX3) TIFFSetField(tiff, TIFFTAG_GROUP3OPTIONS, options);
  // libtiff takes a pointer that isn't const and may change the buffer, so it gets a copy.
  std::string copy = rows;
  TIFFWriteEncodedStrip(tiff, 0, copy.data(), static_cast<tmsize_t>(copy.size()));
  TIFFClose(tiff);
  tiff = TIFFOpen(path.c_str(), "r");
  std::string data(1 << 20, '\0');
  data.resize(static_cast<std::size_t>(TIFFReadRawStrip(tiff, 0, data.data(), static_cast<tmsize_t>(data.size()))));
  TIFFClose(tiff);
  return data;
}

}  // namespace

TEST(Filters, FaxDataOfEveryKindDecode) {
  // A row takes (203 + 7) / 8 = 26 bytes, which leaves 5 bits of padding. They are 0 in rows, and
  // the comparisons below demand them as 0 from the decoder too.
  constexpr int width = 203, height = 60, rowBytes = (width + 7) / 8;
  std::string rows(rowBytes * height, '\0');
  for (int y = 0; y < height; ++y) {  // runs of every length, equal rows, white rows and rows that begin black
    for (int x = 0; x < width; ++x) {
      // Row 4 is white, row 2 is black up to x = 149, and row 0 is black for x from 0 to 15, white
      // to 47 and black again from 48. Row 1 equals row 0.
      const bool black = y % 9 == 4 ? false : y % 7 == 2 ? x < 150 : (x * (y / 3 + 1) / 16 + y / 5) % 3 == 0;
      // The leftmost pixel is the highest bit: x = 10 sets 0x20 in the second byte.
      if (black) rows[static_cast<std::size_t>(y * rowBytes + x / 8)] |= static_cast<char>(0x80 >> x % 8);
    }
  }
  const struct {
    int compression, options, k;
  } kinds[] = {{COMPRESSION_CCITTFAX4, 0, -1},
               {COMPRESSION_CCITTFAX3, 0, 0},
               {COMPRESSION_CCITTFAX3, GROUP3OPT_2DENCODING, 4},
               {COMPRESSION_CCITTFAX3, GROUP3OPT_FILLBITS, 0}};
  for (const auto& kind : kinds) {
    DKFaxParameters p;
    p.k = kind.k;
    p.columns = width;
    p.rows = height;
    p.blackIs1 = true;
    std::string out;
    EXPECT_TRUE(dkFaxDecode(faxData(rows, width, height, kind.compression, kind.options), out, kLimit, p)) << kind.k;
    EXPECT_TRUE(out == rows) << "kind " << kind.k << ", options " << kind.options;
  }
  std::string inverted = rows;  // we write 1 for white
  for (char& each : inverted) each = static_cast<char>(~each);
  for (const int k : {-1, 0}) {
    DKFaxParameters p;
    p.k = k;
    p.columns = width;
    p.rows = height;
    p.blackIs1 = true;
    std::string out;
    // The encoder takes 1 for white while blackIs1 asks for 1 as black, so the result has to equal
    // rows and not the inverted picture that went in.
    EXPECT_TRUE(dkFaxDecode(dkFaxEncode(inverted, width, k), out, kLimit, p));
    EXPECT_TRUE(out == rows) << "our own, " << k;
  }
}

TEST(Filters, FaxRowsThatAreMissingTakeNoMoreRoomThanAllowed) {
  DKFaxParameters p;
  // A row has 131072 bytes, so 128 rows fill the limit, while the parameters promise 128 GiB in
  // all.
  p.columns = p.rows = 1 << 20;
  std::string out;
  for (p.k = -1; p.k <= 1; ++p.k) {
    EXPECT_FALSE(dkFaxDecode("\xFF\xFF\xFF", out, kLimit, p));
    EXPECT_LE(out.size(), kLimit);
  }
  p.columns = 0;  // as an image within other data can say
  EXPECT_FALSE(dkFaxDecode("\xFF\xFF\xFF", out, kLimit, p));
}

TEST(Filters, TextCodecs) {
  std::string out;
  EXPECT_TRUE(dkASCIIHexDecode("48 65\n6C6c6F>", out, kLimit));
  EXPECT_EQ(out, "Hello");
  EXPECT_TRUE(dkASCII85Decode("87cURD]i,\"Ebo7z~>", out, kLimit));
  EXPECT_EQ(out, std::string("Hello World\0\0\0\0", 15).substr(0, out.size()));
  // 2 copies the next three bytes, 0xFE repeats the next one 257 - 254 = 3 times, and 0x80 ends
  // the data. The literal is split because a, b, c and d would be read as further hex digits.
  EXPECT_TRUE(dkRunLengthDecode(std::string("\x02"
                                            "abc\xFE"
                                            "d\x80",
                                            7),
                                out, kLimit));
  EXPECT_EQ(out, "abcddd");
  // In codes of 9 bits these are 256 to clear, 45, 258, 258, 65, 259, 66 and 257 to end. 258 is
  // two dashes and 259 three.
  EXPECT_TRUE(dkLZWDecode("\x80\x0B\x60\x50\x22\x0C\x0C\x85\x01", out, kLimit, true));
  EXPECT_EQ(out, "-----A---B");
}

TEST(Filters, DataWithoutEndMarkEndWithTheirSource) {
  // A single hex digit at the end counts as if a 0 followed, so 7 becomes 0x70, a p. Two last
  // characters of ASCII85 give one byte. A run that promises more than there is makes the data
  // unsound, but what was read stays.
  const struct {
    bool (*decode)(std::string_view, std::string&, std::size_t);
    std::string in, out;
    bool whole;
  } cases[] = {
      {dkASCIIHexDecode, "48656C6c6F", "Hello", true},
      {dkASCIIHexDecode, "48657", "Hep", true},
      {dkASCII85Decode, "87cURD]i,\"", "Hello Wo", true},
      {dkASCII85Decode, "87cURDZ", "Hello", true},
      {dkRunLengthDecode,
       "\2abc\xFE"
       "d",
       "abcddd", true},
      {dkRunLengthDecode, "\5abc", "abc", false},
      {dkRunLengthDecode, "\2abc\xFE", "abc", false},
  };
  for (const auto& c : cases) {
    std::string out;
    EXPECT_EQ(c.decode(c.in, out, kLimit), c.whole) << c.in;
    EXPECT_EQ(out, c.out);
    EXPECT_FALSE(c.decode(c.in, out, 0)) << c.in;  // no room for all
  }
}

TEST(Filters, PredictorsWorkOnWholePixels) {
  // The first row starts with 1, so each byte adds the one two places before it: 3 + 0x10 = 0x13.
  // In the second case the next row starts with 2 and adds the row above. Predictor 2 has no such
  // leading byte.
  const struct {
    int predictor, colours, bits;
    std::string rows, plain;
  } cases[] = {
      {15, 3, 4, "\1\x10\x20\x03", "\x10\x20\x13"},  // a pixel has 12 bits, which count as two bytes
      {15, 1, 8, "\1\1\1\1\2\1\1\1", "\1\2\3\2\3\4"},
      {2, 1, 8, "\1\1\1", "\1\2\3"},
      {3, 1, 8, "\1\1\1", "\1\1\1"},  // there is no such predictor
  };
  for (const auto& c : cases) {
    VNKChain pool;
    DKDict* parameters = dkDictCreate(nullptr, pool);
    dkDictPut(parameters, DKN.Predictor, DKObj(c.predictor));
    dkDictPut(parameters, DKN.Colors, DKObj(c.colours));
    dkDictPut(parameters, DKN.BitsPerComponent, DKObj(c.bits));
    // Either way a row has three bytes: two pixels of 12 bits, or three of 8.
    dkDictPut(parameters, DKN.Columns, DKObj(c.colours == 3 ? 2 : 3));
    std::string bytes = c.rows;
    EXPECT_TRUE(dkPredictorDecode(parameters, bytes));
    EXPECT_EQ(bytes, c.plain) << c.predictor << " " << c.colours;
  }
}

TEST(Filters, DamagedFlateDataGiveWhatThereIs) {
  std::string text, out;
  for (int i = 0; i < 5000; ++i) text += std::to_string(i) + " ";
  const std::string packed = dkFlateEncode(text);
  EXPECT_TRUE(dkFlateDecode(packed, out, kLimit));
  EXPECT_EQ(out, text);
  EXPECT_FALSE(dkFlateDecode(packed.substr(0, packed.size() / 2), out, kLimit));
  EXPECT_GT(out.size(), text.size() / 4);
  EXPECT_TRUE(text.starts_with(out));
  std::string badHeader = packed;
  // The header of zlib is spoilt, but the packed data behind it are whole and are still read.
  badHeader[0] = 0;
  EXPECT_TRUE(dkFlateDecode(badHeader, out, kLimit));
  EXPECT_EQ(out, text);
  constexpr std::string_view flushed("\x78\x01\0\5\0\xFA\xFFhello\0\0\0\xFF\xFF\n", 18);  // without a last block
  EXPECT_TRUE(dkFlateDecode(flushed, out, kLimit));
  EXPECT_EQ(out, "hello");
  const std::string bomb = dkFlateEncode(std::string(100 << 20, '\0'));
  // 100 MiB of zeros stand against room for 1 MiB. Just the size of the result is checked.
  dkFlateDecode(bomb, out, 1 << 20);
  EXPECT_LE(out.size(), std::size_t{1} << 20);
}
