/*
 * Decodes JPEG and JPEG 2000 data through libjpeg and OpenJPEG into samples of a byte each, reads
 * their size from the raw header bytes, and packs rows of pixels as JPEG. Both decoders check the
 * size in the header with dkImageCheckSize before the picture is decoded, then fill a DKSamples.
 * libjpeg reports errors by a jump, so the work is split: dkJPEGDecode owns the objects, and
 * decodeRows is where the jump lands. JPEG 2000 goes from MemoryStream through the codec to
 * fillSamples, which brings components of different size, depth and sign to one form.
 */
#include "dkd/content/dkimagecodecs.h"

#include <openjpeg.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <memory>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkjpeg.h"
#include "global/vnkprogress.h"

namespace {

constexpr std::int64_t kLongestSide = 1 << 24, kMostPixels = std::int64_t{1} << 29;
constexpr std::size_t kMostSamples = std::size_t{1} << 29;   // that are decoded, each a byte
// Both limits come to 512 MB: 2^29 samples of one byte, or 2^27 of four.
constexpr std::size_t kMostIntegers = std::size_t{1} << 27;  // the same of JPEG 2000, where each takes four
// Each reduction halves both sides, so five leave a 32nd of the width and of the height.
constexpr int kMostReductions = 5;

// The library calls this between its steps, also while it reads the scans of a progressive picture.
struct JpegMonitor {
  // Has to stay the first member: libjpeg hands back a pointer to this part, and askWhetherToStop
  // casts it to the whole JpegMonitor.
  jpeg_progress_mgr manager;
  VNKProgress* progress;
};

// By libjpeg's rules error_exit does not return, so a wish to stop takes the same way out as
// damaged data. decodeRows cannot tell the two apart: with rows already made it succeeds, with
// none it fails.
void askWhetherToStop(j_common_ptr info) {
  if (reinterpret_cast<JpegMonitor*>(info->progress)->progress->PollStep()) info->err->error_exit(info);
}

// Holds plain variables alone, since a jump runs no destructors. After damage out.height is still
// that of the whole picture, so out.data can have fewer rows than it tells, and the last of them
// may be unfinished.
bool decodeRows(jpeg_decompress_struct& info, VNKJPEGErrors& errors, std::string_view in, int factor,
                int colourTransform, JpegMonitor& monitor, DKSamples& out) {
  if (setjmp(errors.escape)) return !out.data.empty();  // what was decoded before the damage is kept
  jpeg_create_decompress(&info);
  // jpeg_create_decompress makes mem and clears the struct but for err and client_data, so this
  // limit and the progress monitor can be set only after it.
  info.mem->max_memory_to_use = kDKMostJPEGMemory;
  if (monitor.progress) info.progress = &monitor.manager;
  jpeg_mem_src(&info, reinterpret_cast<const unsigned char*>(in.data()), in.size());
  if (jpeg_read_header(&info, TRUE) != JPEG_HEADER_OK || !dkImageCheckSize(info.image_width, info.image_height))
    return false;
  // jpeg_read_header fills in defaults for scale and colour spaces, so these choices have to stand
  // between it and jpeg_start_decompress. With a factor of 8, a picture 1001 wide comes out 126
  // wide, as the library rounds up.
  info.scale_num = 1;
  info.scale_denom = static_cast<unsigned>(factor);
  info.dct_method = JDCT_ISLOW;
  // An Adobe marker tells of the transform itself, whatever stands beside it.
  if (info.saw_Adobe_marker) {
    // Four components with the marker keep the library's own choice between YCCK and CMYK, which
    // follows the same transform value.
    if (info.num_components == 3) info.jpeg_color_space = info.Adobe_transform ? JCS_YCbCr : JCS_RGB;
  } else if (colourTransform >= 0) {
    // A negative colourTransform does not get here and leaves the library's guess in force.
    if (info.num_components == 3) info.jpeg_color_space = colourTransform ? JCS_YCbCr : JCS_RGB;
    if (info.num_components == 4) info.jpeg_color_space = colourTransform ? JCS_YCCK : JCS_CMYK;
  }
  // libjpeg turns YCCK into CMYK but not into RGB, so four components stay inks, for the caller to
  // convert.
  info.out_color_space = info.num_components == 1   ? JCS_GRAYSCALE
                         : info.num_components == 3 ? JCS_RGB
                         : info.num_components == 4 ? JCS_CMYK
                                                    : JCS_UNKNOWN;
  jpeg_start_decompress(&info);
  out.width = static_cast<int>(info.output_width);
  out.height = static_cast<int>(info.output_height);
  out.components = info.output_components;
  const std::size_t row = static_cast<std::size_t>(info.output_width) * static_cast<std::size_t>(out.components);
  // Measured on the scaled output: 20000 by 20000 pixels of three components are 1.2 billion
  // samples and too many, but with a factor of 4 they are 75 million and pass.
  if (row == 0 || row * info.output_height > kMostSamples) return false;
  out.data.reserve(row * info.output_height);  // touched row by row, as fresh memory costs time
  while (info.output_scanline < info.output_height) {
    // The row is added before it is read. When the read jumps out, the test at setjmp finds data
    // and counts the picture as decoded.
    out.data.resize(row * (info.output_scanline + 1));
    auto* line = reinterpret_cast<JSAMPROW>(out.data.data() + row * info.output_scanline);
    jpeg_read_scanlines(&info, &line, 1);
  }
  // jpeg_finish_decompress is left out: it would read on to the end marker, and the caller's owner
  // frees the state in any case.
  return true;
}

// The library's callbacks over a view of the data. `at` never passes the end, since each callback
// checks or clamps it, and the subtractions in read and skip rely on that.
struct MemoryStream {
  std::string_view data;
  std::size_t at = 0;
  static OPJ_SIZE_T read(void* to, OPJ_SIZE_T size, void* user) {
    auto* s = static_cast<MemoryStream*>(user);
    const std::size_t count = std::min<std::size_t>(size, s->data.size() - s->at);
    // OpenJPEG knows the end of the data by -1, not by 0.
    if (count == 0) return static_cast<OPJ_SIZE_T>(-1);
    std::memcpy(to, s->data.data() + s->at, count);
    s->at += count;
    return count;
  }
  static OPJ_OFF_T skip(OPJ_OFF_T size, void* user) {
    auto* s = static_cast<MemoryStream*>(user);
    // Where the data end first, less is moved than asked for: with 10 bytes left, a skip of 25
    // moves 10 and says so. A negative size moves nothing.
    const OPJ_OFF_T rest = static_cast<OPJ_OFF_T>(s->data.size() - s->at), moved = std::clamp<OPJ_OFF_T>(size, 0, rest);
    s->at += static_cast<std::size_t>(moved);
    return moved;
  }
  static OPJ_BOOL seek(OPJ_OFF_T to, void* user) {
    auto* s = static_cast<MemoryStream*>(user);
    if (to < 0 || static_cast<std::size_t>(to) > s->data.size()) return OPJ_FALSE;
    s->at = static_cast<std::size_t>(to);
    return OPJ_TRUE;
  }
};

// Luminance and colour differences to red, green and blue.
void convertYCC(DKSamples& samples) {
  // Components behind the third, such as opacity, are stepped over and stay as they are.
  const auto step = static_cast<std::size_t>(samples.components);
  const auto byte = [](double value) { return static_cast<char>(std::clamp(value + 0.5, 0.0, 255.0)); };
  for (std::size_t i = 0; i + step <= samples.data.size(); i += step) {
    char* pixel = &samples.data[i];
    // The differences are stored with 128 for none, so the pixel (100, 128, 178) gets a red of 100
    // + 1.402 * 50 = 170.1.
    const double y = static_cast<unsigned char>(pixel[0]), cb = static_cast<unsigned char>(pixel[1]) - 128,
                 cr = static_cast<unsigned char>(pixel[2]) - 128;
    pixel[0] = byte(y + 1.402 * cr);
    pixel[1] = byte(y - 0.344136 * cb - 0.714136 * cr);
    pixel[2] = byte(y + 1.772 * cb);
  }
}

// The reduced picture counts, since no more than that is ever made.
bool fitsReduced(const opj_image_t& image, int reduce) {
  // Each reduction divides the count by four, hence the shift by twice as many bits. Three
  // components of 2^29 pixels are 1.6 billion integers; one reduction leaves 402 million, two
  // leave 100 million, which is below 2^27. The corners are widened to 64 bits before they are
  // subtracted, so the difference cannot wrap.
  const std::int64_t width = std::int64_t{image.x1} - image.x0, height = std::int64_t{image.y1} - image.y0;
  return dkImageCheckSize(width, height) &&
         static_cast<std::size_t>(width * height) * image.numcomps >> 2 * reduce <= kMostIntegers;
}

// The first component sets the size and precision, and the others are stretched to it by repeating
// samples. Values of fewer than 8 bits are not spread out: a sample of 4 bits stays between 0 and
// 15, and a precision of 4 tells the caller so.
int fillSamples(const opj_image_t& image, DKSamples& out) {
  if (image.numcomps == 0 || image.numcomps > 16 || !image.comps[0].data)
    return vnkErrorSet(VNK_INVALID_IMAGE, "JPEG 2000 data are damaged");
  out.width = static_cast<int>(image.comps[0].w);
  out.height = static_cast<int>(image.comps[0].h);
  out.components = static_cast<int>(image.numcomps);
  out.precision = static_cast<int>(std::min<OPJ_UINT32>(image.comps[0].prec, 8));
  const std::size_t pixels = static_cast<std::size_t>(out.width) * static_cast<std::size_t>(out.height);
  if (pixels == 0 || pixels * image.numcomps > kMostSamples)
    return vnkErrorSet(VNK_INVALID_IMAGE, "JPEG 2000 image is too large");
  out.data.assign(pixels * image.numcomps, '\0');
  for (OPJ_UINT32 c = 0; c < image.numcomps; ++c) {
    const opj_image_comp_t& comp = image.comps[c];
    out.hasAlpha |= c + 1 == image.numcomps && comp.alpha;
    // Such a component keeps the zeros that assign wrote.
    if (!comp.data || comp.w == 0 || comp.h == 0) continue;
    // Signed samples are moved up by half their range: with 8 bits, -128 becomes 0 and 127 becomes
    // 255.
    const int add = comp.sgnd ? 1 << (comp.prec - 1) : 0;
    for (int y = 0; y < out.height; ++y) {
      // A component may have fewer samples than the first one.
      const std::size_t line =
          std::min<std::size_t>(static_cast<std::size_t>(y) * comp.h / static_cast<std::size_t>(out.height),
                                comp.h - 1) *
          comp.w;
      for (int x = 0; x < out.width; ++x) {
        // In a picture 100 wide with a component 50 wide, column 99 reads sample 99 * 50 / 100 =
        // 49.
        const std::size_t column = std::min<std::size_t>(
            static_cast<std::size_t>(x) * comp.w / static_cast<std::size_t>(out.width), comp.w - 1);
        int value = comp.data[line + column] + add;
        // Deeper samples keep their upper 8 bits: 4095 of 12 bits becomes 255.
        if (comp.prec > 8) value >>= comp.prec - 8;
        out.data[(static_cast<std::size_t>(y) * static_cast<std::size_t>(out.width) + static_cast<std::size_t>(x)) *
                     image.numcomps +
                 c] = static_cast<char>(std::clamp(value, 0, 255));
      }
    }
  }
  // Colours of which only the first comes in full size are differences, even when the data don't tell.
  const bool halved = image.numcomps == 3 && image.comps[0].dx == image.comps[0].dy && image.comps[1].dx != 1;
  // Asks for 8 bits because convertYCC takes 128 as the middle of the differences.
  if (image.numcomps >= 3 && out.precision == 8 && (image.color_space == OPJ_CLRSPC_SYCC || halved)) convertYCC(out);
  return 0;
}

// Some files have bytes before the picture.
std::string_view pictureOf(std::string_view in) {
  // Without a start marker find gives npos, and substr would throw; the min makes the result empty
  // instead, on which the callers fail.
  return in.substr(std::min(in.find("\xFF\xD8"), in.size()));
}

std::int64_t bigEndian(std::string_view in, std::size_t at, std::size_t size) {
  std::int64_t value = 0;
  // Where the data end early, the value is made of the bytes that are there, and of none it is 0.
  for (const char c : in.substr(std::min(at, in.size()), size)) value = value << 8 | static_cast<unsigned char>(c);
  return value;
}

bool setSize(std::int64_t width, std::int64_t height, std::int64_t components, DKSamples& out) {
  // JPEG 2000 sizes have 32 bits without a sign, so 4000000000 is cut to INT_MAX, which
  // dkImageCheckSize then refuses. The result goes by the uncut values, and `out` is filled even
  // when it is false.
  out.width = static_cast<int>(std::min<std::int64_t>(width, INT_MAX));
  out.height = static_cast<int>(std::min<std::int64_t>(height, INT_MAX));
  out.components = static_cast<int>(components);
  return width > 0 && height > 0 && components > 0;
}

}  // namespace

bool dkImageCheckSize(std::int64_t width, std::int64_t height) {
  // The sides are compared first, so the product is at most 2^48 and cannot overflow. 20000 by
  // 20000 is 400 million and passes; 30000 by 30000 is 900 million and sets the error.
  if (width > 0 && height > 0 && width <= kLongestSide && height <= kLongestSide && width * height <= kMostPixels)
    return true;
  vnkErrorSet(VNK_INVALID_IMAGE, "A picture of %lld by %lld pixels can't be drawn", static_cast<long long>(width),
              static_cast<long long>(height));
  return false;
}

// The first frame header: a marker from C0 to CF that is no table.
bool dkJPEGReadSize(std::string_view in, DKSamples& out) {
  in = pictureOf(in);
  // Starts behind the start marker. Ten bytes reach from a marker to the component count of a
  // frame header, so the reads below stay within the data.
  for (std::size_t at = 2; at + 10 <= in.size();) {
    const auto marker = static_cast<unsigned char>(in[at + 1]);
    if (in[at] != '\xFF' || marker == 0xFF || marker == 0) {  // filling
      ++at;
    } else if (marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC) {
      // Behind the marker stand two bytes of length and one of precision; then the height comes
      // before the width.
      return setSize(bigEndian(in, at + 7, 2), bigEndian(in, at + 5, 2), bigEndian(in, at + 9, 1), out);
    } else {
      // The length counts its own two bytes but not the marker, so a length of 16 moves on by 18.
      // Even a length of 0 moves on by 2, so the loop ends.
      at += 2 + static_cast<std::size_t>(bigEndian(in, at + 2, 2));
    }
  }
  return false;
}

// The codestream begins with its size, wherever it begins. What lies before it is short.
bool dkJPXReadSize(std::string_view in, DKSamples& out) {
  const std::size_t at = in.find("\xFF\x4F\xFF\x51");
  // The component count, the last thing read here, takes bytes 40 and 41.
  if (at == std::string_view::npos || in.size() - at < 42) return false;
  const auto number = [&](std::size_t offset) { return bigEndian(in, at + offset, 4); };
  // The header gives a far corner and an offset, not a size: a corner at 1000 and an offset of 100
  // make a width of 900.
  return setSize(number(8) - number(16), number(12) - number(20), bigEndian(in, at + 40, 2), out);
}

int dkJPEGDecode(std::string_view in, int factor, int colourTransform, DKSamples& out, VNKProgress* progress) {
  in = pictureOf(in);
  // Cleared, so that jpeg_destroy_decompress finds nothing to free when jpeg_create_decompress
  // itself fails.
  jpeg_decompress_struct info{};
  VNKJPEGErrors errors;
  info.err = &errors.manager;
  JpegMonitor monitor{{}, progress};
  monitor.manager.progress_monitor = askWhetherToStop;
  // Declared last and so destroyed first, while the errors and the monitor that info points to
  // still exist.
  const std::unique_ptr<jpeg_decompress_struct, decltype(&jpeg_destroy_decompress)> owner(&info,
                                                                                          jpeg_destroy_decompress);
  const bool decoded = decodeRows(info, errors, in, factor, colourTransform, monitor, out);
  return decoded ? 0 : vnkErrorSet(VNK_INVALID_IMAGE, "JPEG data are damaged");
}

int dkJPXDecode(std::string_view in, int reduce, bool indexes, DKSamples& out) {
  MemoryStream source{in};
  const bool bare = in.starts_with("\xFF\x4F\xFF\x51");
  const std::unique_ptr<opj_codec_t, decltype(&opj_destroy_codec)> codec(
      opj_create_decompress(bare ? OPJ_CODEC_J2K : OPJ_CODEC_JP2), opj_destroy_codec);
  const std::unique_ptr<opj_stream_t, decltype(&opj_stream_destroy)> stream(opj_stream_default_create(OPJ_TRUE),
                                                                            opj_stream_destroy);
  // The stream keeps this pointer, so source is declared before it and outlives it. Without a
  // function to free it, the library leaves it alone.
  opj_stream_set_user_data(stream.get(), &source, nullptr);
  opj_stream_set_user_data_length(stream.get(), in.size());
  opj_stream_set_read_function(stream.get(), MemoryStream::read);
  opj_stream_set_skip_function(stream.get(), MemoryStream::skip);
  opj_stream_set_seek_function(stream.get(), MemoryStream::seek);
  opj_dparameters_t parameters;
  opj_set_default_decoder_parameters(&parameters);
  parameters.cp_reduce = static_cast<OPJ_UINT32>(reduce);
  if (indexes) parameters.flags |= OPJ_DPARAMETERS_IGNORE_PCLR_CMAP_CDEF_FLAG;
  opj_image_t* made = nullptr;
  bool read = opj_setup_decoder(codec.get(), &parameters) && opj_read_header(stream.get(), codec.get(), &made);
  const std::unique_ptr<opj_image_t, decltype(&opj_image_destroy)> image(made, opj_image_destroy);
  // Kept for the second try below. A picture that fits unreduced does not get its reduction
  // raised, so that call stays at 0 and cannot call itself again.
  const bool fits = read && made && fitsReduced(*made, 0);
  // Only now is the size known, after cp_reduce was given, so the factor is set anew. With
  // `indexes` it is not raised, since a mean of two palette indexes would name some unrelated
  // colour; too large a picture is refused instead.
  if (read && made) {
    while (!indexes && reduce < kMostReductions && !fitsReduced(*made, reduce)) ++reduce;
    read =
        fitsReduced(*made, reduce) && opj_set_decoded_resolution_factor(codec.get(), static_cast<OPJ_UINT32>(reduce));
  }
  // Of data that end too early, what there is can be shown.
  opj_decoder_set_strict_mode(codec.get(), OPJ_FALSE);
  if (read) read = opj_decode(codec.get(), stream.get(), made);
  if (!read || !made) {
    if (reduce > 0 && fits) return dkJPXDecode(in, 0, indexes, out);  // fewer resolutions than asked for
    return vnkErrorSet(VNK_INVALID_IMAGE, "JPEG 2000 data are damaged");
  }
  return fillSamples(*made, out);
}

// `pixels` holds its rows without gaps, each as long as vnkPixelRowBytes says. `data` keeps what
// it had when an error comes before End has succeeded.
int dkJPEGEncode(const std::uint8_t* pixels, int width, int height, VNKPixelKind kind, int quality, std::string& data) {
  VNKMemoryOutput bytes;
  std::unique_ptr<VNKImageOutput> output;
  if (const int error = VNKImageOutput::Create(VNKImageFormat::JPEG, bytes, output)) return error;
  output->jpegQuality = quality;
  output->jpegKeepsInks = true;
  VNKImagePage page;
  page.width = width;
  page.height = height;
  page.kind = kind;
  if (const int error = output->Begin(page)) return error;
  const std::size_t row = vnkPixelRowBytes(kind, width);
  for (int y = 0; y < height; ++y) {
    if (const int error = output->WriteRow(pixels + row * static_cast<std::size_t>(y))) return error;
  }
  if (const int error = output->End()) return error;
  data = bytes.Take();
  return bytes.error();
}
