// Small PDF files for tests, built from the texts of their objects.
#pragma once

#include <string>
#include <string_view>
#include <vector>

class PdfBuilder {
 public:
  /// Adds object number 1, 2, ... and gives its number.
  int Add(std::string_view body);
  int AddStream(std::string_view keys, std::string_view content);
  void Replace(int number, std::string_view body) { objects_[static_cast<std::size_t>(number - 1)] = body; }

  /// One page of 200 by 100 points with this content, its resources and its catalogue (always objects 1 to 4, so it
  /// comes first).
  static PdfBuilder Page(std::string_view content, std::string_view resources = "");

  /// The file with a classic cross-reference table. `startShift` damages the offset at its end.
  std::string File(int startShift = 0) const;

 private:
  std::vector<std::string> objects_;
};
