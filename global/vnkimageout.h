// Pictures are written row by row, into files or memory: PNG, TIFF, JPEG, BMP, and the rows alone.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class VNKFileReplacement;
class VNKOutput;

enum class VNKImageFormat : std::uint8_t { JPEG = 1, TIFF = 4, PNG = 16, BMP = 32, Raw = 64 };

/// Rows are whole bytes. In Bits a set bit is white; alpha is not multiplied into the colours.
enum class VNKPixelKind : std::uint8_t { Bits, Grey, RGB, CMYK, RGBA, Indexed4, Indexed8 };

/// Where a picture was taken from. PNG and TIFF files also tell when, and by which program.
struct VNKImageSource {
  std::string document = {};  ///< the name of its file; empty: nothing is told
  int page = 0;               ///< from 1 on
};

struct VNKImagePage {
  int width = 0, height = 0;
  double dotsPerInch = 72;
  VNKPixelKind kind = VNKPixelKind::RGB;
  std::string comment, copyright;
  VNKImageSource source = {};
  std::vector<std::uint8_t> palette;  ///< red, green, blue of each index
  std::string profile;                ///< an ICC profile that TIFF files keep with the colours
};

/// A new picture. A file takes the place of an old one only when End succeeds; destroyed before that, it leaves no
/// trace. Any other output has to be finished by its owner. All functions return 0 or an error code.
///
///         Bits  Grey  RGB  CMYK    RGBA  Indexed
///   PNG   yes   yes   yes          yes
///   TIFF  yes   yes   yes  yes     yes
///   JPEG        yes   yes  as RGB
///   BMP   yes   yes   yes                yes
///   Raw   yes   yes   yes  yes     yes   yes
class VNKImageOutput {
 public:
  static int Create(VNKImageFormat format, const std::string& path, std::unique_ptr<VNKImageOutput>& output);
  static int Create(VNKImageFormat format, VNKOutput& out, std::unique_ptr<VNKImageOutput>& output);
  virtual ~VNKImageOutput();
  VNKImageOutput(const VNKImageOutput&) = delete;
  VNKImageOutput& operator=(const VNKImageOutput&) = delete;

  /// Begins the picture. A TIFF file takes further ones as pages.
  int Begin(const VNKImagePage& page);
  /// The next row from the top.
  int WriteRow(const std::uint8_t* row);
  int End();

  int jpegQuality = 85;
  bool jpegProgressive = false;
  bool jpegKeepsInks = false;  ///< CMYK stays as it is, which PDF files can show and many other programs cannot

 protected:
  VNKImageOutput();
  virtual int begin() = 0;
  virtual int writeRow(const std::uint8_t* row) = 0;
  virtual int end() = 0;

  VNKOutput& out() { return *out_; }

  VNKImagePage page_;
  int row_ = 0;  ///< how many were written
  bool begun_ = false;

 private:
  VNKOutput* out_ = nullptr;
  std::string path_;
  std::unique_ptr<VNKFileReplacement> file_;
};

/// Bytes of a row.
std::size_t vnkPixelRowBytes(VNKPixelKind kind, int width);
