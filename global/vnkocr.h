// Text in a picture, as the program "tesseract" reads it.
//
// Places are in pixels from the picture's lower left corner, upward as everywhere.
#pragma once

#include <string>
#include <vector>

#include "global/ichar.h"
#include "global/quad.h"
#include "global/vnkprogram.h"

struct VNKOCRWord {
  istr text;
  Rect box;               ///< around its ink, upright also where the line is not
  double confidence = 0;  ///< 0 to 100
};

struct VNKOCRLine {
  std::vector<VNKOCRWord> words;  ///< in the order in which they are read
  Point base;                     ///< where its baseline begins
  double angle = 0;  ///< of the baseline, in degrees against the clock, -45 to 315; 90 for a line that reads upward
  double size = 0;   ///< from the top of tall letters to the foot of those that go below the baseline
};

struct VNKOCRLanguage {
  const char* name;  ///< "German"
  const char* code;  ///< "deu"; several are joined by "+"
  bool installed;
};

/// The languages that can be offered, in their order. Asks the program each time, so what was installed meanwhile is
/// there; without the program none is installed.
std::vector<VNKOCRLanguage> vnkOCRLanguages();
/// The package to install before text in these languages ("deu+eng") can be recognised; empty when all is there. Ask
/// first: a missing language among several is left out without a word.
std::string vnkOCRMissingPackage(const std::string& codes);

enum class VNKOCRLayout {
  Page,   ///< may be turned by quarters, have columns and pictures
  Line,   ///< one upright line
  Lines,  ///< upright ones, each below the other
};

/// The recognition of one picture, which runs beside us. Have several of them at once. The end of the object ends it.
class VNKOCR {
 public:
  /// `picture` is a PNG, TIFF, JPEG or PNM file, and has to stay until the end. Returns 0 or an error code.
  int Start(const std::string& picture, double dotsPerInch, const std::string& codes, VNKOCRLayout layout);
  bool Poll() { return program_.Poll(); }                              ///< whether it has ended
  bool Wait(int milliseconds) { return program_.Wait(milliseconds); }  ///< the same, after that time at the latest
  /// What was found, once it has ended. Returns 0, also when there is no text, or an error code.
  int Finish(std::vector<VNKOCRLine>& lines);

 private:
  VNKProgram program_;
};
