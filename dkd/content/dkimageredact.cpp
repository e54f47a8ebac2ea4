/*
 * Makes a copy of an image in which the samples under given quads are replaced by blank or by a
 * paper colour. Places brings the quads into the unit square of the picture and gives the runs
 * they touch for any size in samples, so that picture, masks and thinned-out JPEG components can
 * each ask in their own. Redactor copies the stream and picks a way by its code: JpegRedactor
 * changes JPEG blocks, fax and plain rows are changed by bits or bytes, and the rest is decoded to
 * pixels and packed again. Masks follow after the picture. The image passed in keeps its stream.
 */
#include "dkd/content/dkimageredact.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <string>
#include <vector>

#include "dkd/content/dkcolour.h"
#include "dkd/content/dkimage.h"
#include "dkd/content/dkimagecodecs.h"
#include "dkd/content/dkimagedata.h"
#include "dkd/document/dkdoc.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnkimageout.h"
#include "global/vnkjpeg.h"

namespace {

// ---- Which samples lie in the places

struct RowPart {
  // The run goes from `left` up to `right`, which is not part of it.
  int row, left, right;
  const DKRGB* paper;  ///< nullptr: blank
};

// Places in the unit square of a picture, as it is written: from the top to the bottom.
class Places {
 public:
  // The colours are not copied, and the runs point at them, so the caller's span must outlive
  // both. A quad without a colour at its index is made blank.
  Places(const DKMatrix& toImage, std::span<const Quad> places, std::span<const DKRGB> papers) : papers_(papers) {
    for (const Quad& place : places) {
      Quad& quad = quads_.emplace_back(dkQuadTransform(place, toImage));
      // The unit square has its origin at the bottom, while rows count from the top.
      for (Point& p : quad.p) p.y = 1 - p.y;
    }
  }

  /// The samples that they touch in a picture of this size.
  std::vector<RowPart> GetRuns(double width, double height) const {
    std::vector<RowPart> runs;
    for (std::size_t i = 0; i < quads_.size(); ++i) {
      Quad quad = quads_[i];
      const DKRGB* paper = i < papers_.size() ? &papers_[i] : nullptr;
      for (Point& p : quad.p) p = {p.x * width, p.y * height};
      const Rect bounds = rectFromQuad(quad);
      // With y turned round, bottom is taken as the smaller value and gives the first row. kEdge
      // draws the quad in a little: one from 1.9995 to 4.0005 gives floor(2.0005) = 2 and
      // ceil(3.9995) = 4, so rows 2 and 3 rather than 1 to 4.
      const int last = sample(std::ceil(bounds.top - kEdge), height);
      for (int row = sample(std::floor(bounds.bottom + kEdge), height); row < last; ++row) {
        // Starts the wrong way round, so that a row the quad does not reach ends with no width and
        // is dropped below.
        double left = width, right = 0;
        extent(quad, row, left, right);
        const RowPart run{row, sample(std::floor(left + kEdge), width), sample(std::ceil(right - kEdge), width), paper};
        if (run.right > run.left) runs.push_back(run);
      }
    }
    return runs;
  }

 private:
  static constexpr double kEdge = 0.001;  // of a sample; so much beside it does not touch

  // The size of a thinned-out JPEG component can be a fraction: 50.5 allows an end of 51, so the
  // sample that lies half inside counts.
  static int sample(double at, double size) { return static_cast<int>(std::clamp(at, 0.0, std::ceil(size))); }

  // How far a quad reaches within a row.
  static void extent(const Quad& quad, int row, double& left, double& right) {
    const auto add = [&](double x) {
      left = std::min(left, x);
      right = std::max(right, x);
    };
    // Within a row the quad reaches farthest at a corner, or where an edge crosses the row's upper
    // or lower line, so these points are enough. Consecutive corners are taken as joined by an
    // edge.
    for (int i = 0; i < 4; ++i) {
      const Point a = quad.p[i], b = quad.p[(i + 1) % 4];
      if (a.y >= row && a.y <= row + 1) add(a.x);
      for (const double y : {row + 0.0, row + 1.0}) {
        // True only when the ends lie on different sides of the line, so the division is never by
        // 0. Level edges fail the test and are covered by their corners.
        if ((a.y < y) != (b.y < y)) add(a.x + (y - a.y) / (b.y - a.y) * (b.x - a.x));
      }
    }
  }

  std::vector<Quad> quads_;
  std::span<const DKRGB> papers_;
};

// The weights add up to 1, so white has a light of 1; callers scale it by 255.
double lightOf(const DKRGB& colour) {
  return 0.299 * static_cast<double>(colour.r) + 0.587 * static_cast<double>(colour.g) +
         0.114 * static_cast<double>(colour.b);
}

// ---- Rows of samples

struct Rows {
  std::string bytes;
  int width, height;
  std::size_t bits;    ///< of all components of a pixel
  std::size_t stride;  ///< bytes of a row
  int lights = 0;      ///< 1 or 3, where pixels are bytes of grey, or of red, green and blue
};

// Rows are filled to whole bytes: ten pixels of one bit take two.
std::size_t bytesFor(int width, std::size_t bits) {
  return (static_cast<std::size_t>(width) * bits + 7) / 8;
}

// `end` is not included. From bit 4 to 20, bits 4 to 7 go one by one, byte 1 at once, and bits 16
// to 19 one by one again. The highest bit of a byte is the leftmost.
void blankBits(char* row, std::size_t bit, std::size_t end, bool ones) {
  while (bit < end) {
    if (bit % 8 == 0 && end - bit >= 8) {
      row[bit / 8] = ones ? '\xFF' : '\0';
      bit += 8;
      continue;
    }
    const int mask = 0x80 >> bit % 8;
    row[bit / 8] = static_cast<char>(ones ? row[bit / 8] | mask : row[bit / 8] & ~mask);
    ++bit;
  }
}

void blank(Rows& rows, const Places& places, bool ones) {
  // Data that ended early are filled up with zeros, so that the runs below lie within the buffer.
  rows.bytes.resize(rows.stride * static_cast<std::size_t>(rows.height));
  for (const RowPart& run : places.GetRuns(rows.width, rows.height)) {
    char* row = rows.bytes.data() + rows.stride * static_cast<std::size_t>(run.row);
    // A paper colour can be written only where pixels are whole bytes of light; elsewhere the
    // samples get blank bits.
    if (!run.paper || rows.lights == 0) {
      blankBits(row, static_cast<std::size_t>(run.left) * rows.bits, static_cast<std::size_t>(run.right) * rows.bits,
                ones);
      continue;
    }
    const double grey = lightOf(*run.paper);
    const double values[3] = {rows.lights == 1 ? grey : static_cast<double>(run.paper->r),
                              static_cast<double>(run.paper->g), static_cast<double>(run.paper->b)};
    // Each pixel starts at a multiple of `lights`, so the remainder picks its channel. A red of
    // 0.5 becomes lround(127.5) = 128.
    for (int i = run.left * rows.lights; i < run.right * rows.lights; ++i)
      row[i] = static_cast<char>(std::lround(255 * values[i % rows.lights]));
  }
}

// ---- JPEG data: each block is packed by itself, so only those below the places are packed anew

constexpr int kSide = DCTSIZE;

// The waves that a block is the sum of, by frequency and place.
struct Waves {
  double at[kSide][kSide];
  // The factors are sqrt(1/8) for the flat wave and sqrt(2/8) for the others, which makes the
  // waves orthonormal, so one table serves both directions. It is also the scale of JPEG: an even
  // block of 127 has 8 * 127 = 1016 as its first coefficient.
  Waves() {
    for (int wave = 0; wave < kSide; ++wave) {
      for (int place = 0; place < kSide; ++place)
        at[wave][place] = (wave == 0 ? std::numbers::sqrt2 / 4 : 0.5) *
                          std::cos((2 * place + 1) * wave * std::numbers::pi / (2 * kSide));
    }
  }
};

using Block = double[kSide][kSide];

// To samples with `inverse`, else to waves. The same sum serves along both sides.
void transform(Block& block, bool inverse) {
  static const Waves waves;
  // A pass sums along the rows and stores its result with rows and columns exchanged. The second
  // pass so works along the other side and turns the block back.
  for (int pass = 0; pass < 2; ++pass) {
    Block result{};
    for (int y = 0; y < kSide; ++y) {
      for (int to = 0; to < kSide; ++to) {
        for (int from = 0; from < kSide; ++from)
          result[to][y] += block[y][from] * (inverse ? waves.at[from][to] : waves.at[to][from]);
      }
    }
    std::copy_n(&result[0][0], kSide * kSide, &block[0][0]);
  }
}

// `samples` has a bit for each sample, at row * 8 + column. `value` is on JPEG's inner scale from
// -128 to 127, before a decoder adds 128. Multiplying by the table gives the true coefficients,
// and they are divided by it again at the end; the rounding there can shift the other samples of
// the block slightly.
void blankBlock(JCOEF* coefficients, const JQUANT_TBL* table, std::uint64_t samples, double value) {
  Block block;
  for (int i = 0; i < DCTSIZE2; ++i)
    block[i / kSide][i % kSide] = coefficients[i] * static_cast<double>(table->quantval[i]);
  transform(block, true);
  for (int i = 0; i < DCTSIZE2; ++i) {
    if (samples >> i & 1) block[i / kSide][i % kSide] = value;
  }
  transform(block, false);
  for (int i = 0; i < DCTSIZE2; ++i)
    coefficients[i] = static_cast<JCOEF>(std::lround(block[i / kSide][i % kSide] / table->quantval[i]));
}

// GetData is for use after Run has returned true. Its view lies in bytes_, which the destructor
// frees, so it must be copied before that.
class JpegRedactor {
 public:
  JpegRedactor(const Places& places, bool opacity) : places_(places), opacity_(opacity) {
    // The create calls need err in place, as they report through it. The structs start cleared, so
    // the destructor finds nothing to free in one that Run did not get to create.
    in_.err = out_.err = &errors_.manager;
  }
  ~JpegRedactor() {
    jpeg_destroy_compress(&out_);
    jpeg_destroy_decompress(&in_);
    std::free(bytes_);
  }
  JpegRedactor(const JpegRedactor&) = delete;
  JpegRedactor& operator=(const JpegRedactor&) = delete;

  bool Run(std::string_view data) {
    if (setjmp(errors_.escape)) return false;
    jpeg_create_decompress(&in_);
    in_.mem->max_memory_to_use = kDKMostJPEGMemory;
    jpeg_create_compress(&out_);
    jpeg_mem_src(&in_, reinterpret_cast<const unsigned char*>(data.data()), data.size());
    if (jpeg_read_header(&in_, TRUE) != JPEG_HEADER_OK) return false;
    // Gives the quantised coefficients of all scans without making samples of them. The arrays
    // belong to in_, and out_ writes from them, so in_ has to live until jpeg_finish_compress.
    jvirt_barray_ptr* blocks = jpeg_read_coefficients(&in_);
    for (int i = 0; i < in_.num_components; ++i) blankComponent(i, blocks[i]);
    // Sets the defaults of out_ and takes over size, sampling and quantisation tables, so the
    // choices below have to follow it. Other markers, such as Exif data and comments, do not come
    // along.
    jpeg_copy_critical_parameters(&in_, &out_);
    out_.optimize_coding = TRUE;
    if (in_.progressive_mode) jpeg_simple_progression(&out_);
    // These decide how readers understand the colours.
    out_.write_JFIF_header = in_.saw_JFIF_marker;
    out_.write_Adobe_marker = in_.saw_Adobe_marker;
    // As bytes_ is null, the library allocates the buffer with malloc; hence the free in the
    // destructor.
    jpeg_mem_dest(&out_, &bytes_, &size_);
    jpeg_write_coefficients(&out_, blocks);
    jpeg_finish_compress(&out_);
    return true;
  }
  std::string_view GetData() const { return {reinterpret_cast<const char*>(bytes_), size_}; }

 private:
  // White, where the components say it plainly; of opacity none.
  double blankOf(int component, const DKRGB* paper) const {
    // This is sample 0 once 128 is added, which is fully transparent.
    if (opacity_) return -128;
    if (paper && in_.num_components == 1) return 255 * lightOf(*paper) - 128;
    if (paper && in_.num_components == 3) {
      const double light = lightOf(*paper), r = static_cast<double>(paper->r), g = static_cast<double>(paper->g),
                   b = static_cast<double>(paper->b);
      // Red paper (1, 0, 0) has a light of 0.299, so in YCbCr it gets 76.2 - 128 = -51.8, then
      // -43.0 and 127.5.
      const double plain[3] = {255 * r - 128, 255 * g - 128, 255 * b - 128},
                   parted[3] = {255 * light - 128, 255 * (b - light) / 1.772, 255 * (r - light) / 1.402};
      return (in_.jpeg_color_space == JCS_RGB ? plain : parted)[component];
    }
    // Without a colour, RGB gets the top value in each component. Otherwise the first one does and
    // the differences get their middle, 0. Four components get the middle throughout.
    const bool light = in_.num_components < 4 && (component == 0 || in_.jpeg_color_space == JCS_RGB);
    return light ? 127 : 0;
  }

  void blankComponent(int index, jvirt_barray_ptr blocks) {
    const jpeg_component_info& component = in_.comp_info[index];
    if (!component.quant_table) return;  // data that were cut off before its scan hold nothing of it
    const int columns = static_cast<int>(component.width_in_blocks),
              rows = static_cast<int>(component.height_in_blocks);
    // Components can be thinned out, each with its own size: at half the columns, a picture 101
    // wide has 50.5 samples in a row, in 7 blocks of 8.
    const double width = double{1} * in_.image_width * component.h_samp_factor / in_.max_h_samp_factor,
                 height = double{1} * in_.image_height * component.v_samp_factor / in_.max_v_samp_factor;
    touched_.assign(static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows), {});
    const auto touch = [&](int row, int left, int right, const DKRGB* paper) {
      for (int x = left; x < right; ++x) {
        Touched& block = touched_[static_cast<std::size_t>(row / kSide * columns + x / kSide)];
        // Sample 3 of row 10 lies in the second row of blocks, at bit 2 * 8 + 3 = 19.
        block.samples |= std::uint64_t{1} << (row % kSide * kSide + x % kSide);
        // A block has a single paper: the last run that touches it decides for all its marked
        // samples.
        block.paper = paper;
      }
    };
    for (const RowPart& run : places_.GetRuns(width, height)) {
      // Behind its edges the picture goes on to the end of the block, mostly with copies of its last samples.
      const int right = run.right >= width ? columns * kSide : run.right;
      const int end = run.row + 1 >= height ? rows * kSide : run.row + 1;
      for (int row = run.row; row < end; ++row) touch(row, run.left, std::min(right, columns * kSide), run.paper);
    }
    for (int y = 0; y < rows; ++y) {
      // TRUE announces that the row will be changed, so the library keeps the changes if it has to
      // swap the array out.
      JBLOCKARRAY line = in_.mem->access_virt_barray(reinterpret_cast<j_common_ptr>(&in_), blocks,
                                                     static_cast<JDIMENSION>(y), 1, TRUE);
      for (int x = 0; x < columns; ++x) {
        const Touched& block = touched_[static_cast<std::size_t>(y * columns + x)];
        // Blocks without a mark keep the coefficients that were read.
        if (block.samples) blankBlock(line[0][x], component.quant_table, block.samples, blankOf(index, block.paper));
      }
    }
  }

  const Places& places_;
  const bool opacity_;
  VNKJPEGErrors errors_;
  jpeg_decompress_struct in_{};
  jpeg_compress_struct out_{};
  unsigned char* bytes_ = nullptr;
  unsigned long size_ = 0;
  struct Touched {
    std::uint64_t samples = 0;  ///< a bit for each
    const DKRGB* paper = nullptr;
  };
  // A member and not a local, so that a jump out of access_virt_barray skips no destructor of a
  // vector.
  std::vector<Touched> touched_;  ///< by block
};

// ---- Streams

// Whether blank paper is made of ones: inks are none at 0, light is full at 1, and stencils paint where there is a 0.
bool isBlankOnes(const DKDict* dict, const DKColourSpace* space) {
  using Family = DKColourSpace::Family;
  const bool inks = space && (space->components == 4 || space->family == Family::Separation ||
                              space->family == Family::DeviceN || space->family == Family::Indexed);
  const DKArray* decode = dkDictGetArray(dict, DKN.Decode);
  // A Decode of [1 0] turns the meaning round: light is then blank at zeros, and ink at ones.
  return inks == (dkArrayGet(decode, 0).asReal() > dkArrayGet(decode, 1).asReal());
}

// What stands between the data and their picture.
class Redactor {
 public:
  Redactor(DKDoc* doc, const Places& places) : doc_(doc), places_(places) {}

  // A new stream in the pool of the old one; nullptr when that cannot be read. Masks have none themselves, but a file
  // may say so, even of one that is its own.
  DKStream* Run(const DKImage& image, bool isMask = false) {
    // The copy of an inline image lives in the pool of its dictionary, as it is no object of the
    // document.
    VNKChain& pool = image.ref ? doc_->pool : *image.stream->dict->pool;
    DKDict* dict = dkDictCopy(doc_, pool, image.stream->dict);
    // The copied struct still points to the old dictionary until the next line. Without its own
    // one, the changes would reach the image that was passed in.
    auto* stream = pool.New<DKStream>(*image.stream);
    stream->dict = dict;
    if (!change(image, stream)) return nullptr;
    // Other versions of the picture, and what is told of it.
    for (const char* key : {"Alternates", "OPI", "Metadata", "PieceInfo", "Thumb"})
      dkDictRemove(dict, dkNameCreate(key));
    // Has to follow change: changePixels may have just made an SMask from the picture's opacity,
    // and the places are not blanked in that yet.
    for (const DKName key : {DKN.SMask, DKN.Mask}) {
      if (DKStream* mask = dkDictGet(dict, key).asStream())
        isMask ? void(dkDictRemove(dict, key)) : changeMask(dict, key, mask);
    }
    return stream;
  }

 private:
  void changeMask(DKDict* dict, DKName key, DKStream* mask) {
    DKImage image;
    image.stream = mask;
    image.ref = mask->dict->ref;
    // Set before Run because change and the ways it picks read it. Only an SMask is opacity; a
    // stencil goes by isBlankOnes. It can go back to plain false, since masks within masks are not
    // followed.
    opacity_ = key == DKN.SMask;
    DKStream* changed = Run(image, true);
    opacity_ = false;
    // A mask that cannot be changed is taken away rather than kept with the places still in it.
    if (changed)
      dkDictPut(dict, key, DKObj::Ref(dkDocAddObj(doc_, DKObj(changed))));
    else
      dkDictRemove(dict, key);
  }

  bool change(const DKImage& image, DKStream* stream) {
    DKStreamData data;
    Rows rows{};
    if (!dkImageGetSize(stream, rows.width, rows.height) || dkStreamDecode(image.stream, data) != 0) return false;
    // The blocks are tried first, as this leaves the rest of the picture as it was. Data that
    // libjpeg refuses are decoded and packed anew.
    if (data.imageFilter == DKN.DCTDecode) return changeJPEG(data, stream) || changePixels(image, stream, rows);
    if (data.imageFilter == DKN.JPXDecode) return changePixels(image, stream, rows);
    const DKDict* dict = stream->dict;
    const bool stencil = dkDictGet(dict, DKN.ImageMask).asBool();
    const DKColourSpace* space =
        image.space || stencil ? image.space : dkColourLoadSpace(doc_, dkDictGet(dict, DKN.ColorSpace), nullptr);
    if (!stencil && !space) return false;
    // In a soft mask, light means visible, so blank is the opposite: grey that would be filled
    // with ones gets zeros.
    const bool ones = isBlankOnes(dict, stencil ? nullptr : space) != opacity_;
    if (data.imageFilter) return changeFax(data, stream, rows, ones);
    const std::int64_t bits = stencil ? 1 : dkDictGetInt(dict, DKN.BitsPerComponent, 8);
    if (bits < 1 || bits > 16) return false;
    rows.bits = static_cast<std::size_t>(bits) * (stencil ? 1 : space->components);
    rows.stride = bytesFor(rows.width, rows.bits);
    rows.bytes = std::move(data.bytes);
    using Family = DKColourSpace::Family;
    // Only grey and RGB of 8 bits with an ordinary Decode can take a paper colour as bytes from 0
    // to 255. In an Indexed space, for one, the byte would be a place in the palette.
    const bool light = space && space->family != Family::Indexed && space->family != Family::Separation &&
                       space->family != Family::DeviceN && space->family != Family::Lab;
    if (light && ones && bits == 8 && (space->components == 1 || space->components == 3) && !opacity_)
      rows.lights = static_cast<int>(space->components);
    blank(rows, places_, ones);
    dkStreamSetContent(stream, rows.bytes);
    return true;
  }

  bool changeJPEG(const DKStreamData& data, DKStream* stream) {
    JpegRedactor jpeg(places_, opacity_);
    if (!jpeg.Run(data.bytes)) return false;
    const DKObj colours = dkDictGet(data.imageParameters, DKN.ColorTransform);
    // The bytes are copied, as jpeg frees its own on return. ColorTransform goes along, since
    // without an Adobe marker it decides how the colours are read.
    dkStreamSetPacked(stream, {std::string(jpeg.GetData()), DKN.DCTDecode, {{DKN.ColorTransform, colours}}});
    return true;
  }

  // Rows of black and white, from any code that is made for them.
  bool changeFax(const DKStreamData& data, DKStream* stream, Rows& rows, bool ones) {
    // The data can have more columns than Width says. The places are measured on rows.width, while
    // the length of a row follows `columns`.
    int columns = rows.width;
    if (data.imageFilter == DKN.CCITTFaxDecode) {
      const DKFaxParameters parameters = dkFaxParameters(data.imageParameters, rows.height);
      columns = parameters.columns;
      dkFaxDecode(data.bytes, rows.bytes, kMostBytes, parameters);
    } else {
      DKStreamData globals;
      const DKStream* shared = dkDictGet(data.imageParameters, DKN.JBIG2Globals).asStream();
      int height = rows.height;
      bool whole = true;
      if ((shared && dkStreamDecode(shared, globals) != 0) ||
          dkJBIG2Decode(data.bytes, globals.bytes, rows.bytes, columns, height, &whole) != 0 || !whole)
        return false;
    }
    rows.bits = 1;
    rows.stride = bytesFor(columns, 1);
    // With fewer columns than Width, runs would reach beyond the end of a row.
    if (columns < rows.width || rows.bytes.empty()) return false;
    blank(rows, places_, ones);
    // JBIG2 data come out as Group 4 too, so the new stream needs no globals.
    dkStreamSetPacked(stream, dkFaxPack(rows.bytes, columns, rows.height));
    return true;
  }

  // Pictures in other codes are packed anew, as grey ones or in the colours of the screen.
  bool changePixels(const DKImage& image, DKStream* stream, const Rows& size) {
    const auto pixels = dkImageLoad(doc_, &image, size.width, size.height);
    if (!pixels || pixels->rgb.empty()) return false;
    const bool grey = dkDictGetName(stream->dict, DKN.ColorSpace) == DKN.DeviceGray;
    // Takes the size that the loader returned, which need not be the one asked for.
    Rows rows{{}, pixels->width, pixels->height, grey ? std::size_t{8} : std::size_t{24}, 0};
    rows.stride = bytesFor(rows.width, rows.bits);
    // There are three bytes for each pixel, and those of a grey one are equal, so the first of
    // each three is enough.
    for (std::size_t i = 0; i < pixels->rgb.size(); i += grey ? 3 : 1) rows.bytes += static_cast<char>(pixels->rgb[i]);
    if (!opacity_) rows.lights = grey ? 1 : 3;
    blank(rows, places_, !opacity_);
    std::string jpeg;
    if (dkJPEGEncode(reinterpret_cast<const std::uint8_t*>(rows.bytes.data()), rows.width, rows.height,
                     grey ? VNKPixelKind::Grey : VNKPixelKind::RGB, kQuality, jpeg) != 0)
      return false;
    DKDict* dict = stream->dict;
    DKImageData data{rows.width, rows.height, 8, DKObj(grey ? DKN.DeviceGray : DKN.DeviceRGB)};
    data.data = {std::move(jpeg), DKN.DCTDecode};
    // Opacity that stood within the data, or was told by their colours.
    if (!dkDictGet(dict, DKN.SMask).asStream() && !dkDictGet(dict, DKN.Mask).asStream()) data.alpha = pixels->alpha;
    // The new JPEG carries no opacity, so nothing may send a reader to look for it there.
    dkDictRemove(dict, DKN.SMaskInData);
    // An array names ranges of the old sample values, which mean nothing in the new data. A mask
    // that is a stream stays, for Run to change.
    if (dkDictGet(dict, DKN.Mask).asArray()) dkDictRemove(dict, DKN.Mask);
    dkImageSetData(stream, data);
    return true;
  }

  static constexpr std::size_t kMostBytes = std::size_t{1} << 30;
  static constexpr int kQuality = 90;

  DKDoc* doc_;
  const Places& places_;
  bool opacity_ = false;  ///< of another picture: where there is none, nothing is seen
};

}  // namespace

int dkImageRedact(DKDoc* doc, const DKImage* image, std::span<const Quad> quads, DKImage& redacted,
                  std::span<const DKRGB> papers) {
  // Where no sample is touched this equal copy is the result, so a return of 0 with the old stream
  // in it means that nothing was changed.
  redacted = *image;
  DKMatrix toImage;
  int width, height;
  // A matrix without an inverse squeezes the picture into a line or a point, so the quads cannot
  // be brought back to its samples.
  if (!calcInverseMatrix(toImage, image->matrix) || !dkImageGetSize(image->stream, width, height)) return 0;
  const Places places(toImage, quads, papers);
  if (places.GetRuns(width, height).empty()) return 0;
  // On failure this is null, so the caller must look at the error before drawing `redacted`.
  redacted.stream = Redactor(doc, places).Run(*image);
  if (!redacted.stream)
    return vnkErrorSet(VNK_UNSUPPORTED_IMAGE, "A picture on this page cannot be read, and so not changed");
  // An inline image gets no object; its new stream is reached through redacted.stream.
  if (image->ref) redacted.ref = dkDocAddObj(doc, DKObj(redacted.stream));
  return 0;
}
