// Rows of a form: each asks for something that belongs into the field behind it, and most of them are counted. Their
// labels stand below each other as the lines of a paragraph do, but nobody reads on from one to the next: each is a
// text of its own, so that the others stay beside their numbers and fields when it is changed.
#pragma once

#include <optional>
#include <vector>

struct VNKLine;
struct VNKPage;

class VNKFormRows {
 public:
  /// The page has its lines and fields, which are few or none but on forms.
  explicit VNKFormRows(const VNKPage& page);

  /// Whether a row ends with the upper one of two lines below each other, and another begins with the lower one.
  bool ArePartedBetween(const VNKLine& above, const VNKLine& next) const;
  /// Whether a field stands behind a line, with nothing but its number and dots before that.
  bool IsAsked(const VNKLine& line) const;
  /// Whether a number begins it, or stands before it.
  bool IsCounted(const VNKLine& line) const;
  /// Where the text begins behind the number that it begins with; HUGE_VAL without one.
  double FindCountedText(const VNKLine& line) const;

 private:
  struct Line {
    double fieldEnd;  ///< how far down the field behind it reaches; HUGE_VAL without one
    bool counted;
    bool number;  ///< it is nothing but the number of the text behind it
  };
  const Line& get(const VNKLine& line) const;
  double findFieldEnd(const VNKLine& line) const;
  struct Number {
    double end, text;  ///< of the number that begins a line, and where its text begins
  };
  std::optional<Number> findNumber(const VNKLine& line) const;
  bool isCounted(const VNKLine& line) const;
  bool hasNumberBefore(const VNKLine& line) const;
  bool isRowAsked(const VNKLine& first) const;
  bool isNumber(const VNKLine& line) const;

  const VNKPage& page_;
  mutable std::vector<std::optional<Line>> lines_;  ///< found when somebody asks
};
