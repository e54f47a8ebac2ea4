// TrueType programs: tables behind a directory.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>

class DKTrueType {
 public:
  /// False for other programs, and for those without outlines of this kind.
  bool Read(std::string_view program);
  /// Takes out outlines, widths, names and the characters that lead there. All other glyphs keep their numbers. False
  /// when the program is damaged.
  bool Empty(const std::set<unsigned>& gone);
  std::string Write() const;

 private:
  void emptySummaries();
  bool emptyOutlines(const std::set<unsigned>& gone);
  void emptyMetrics(const std::set<unsigned>& gone);
  void emptyNames(const std::set<unsigned>& gone);
  void emptyCharacters(const std::set<unsigned>& gone);
  static std::string withoutGlyphs(std::string_view table, const std::set<unsigned>& gone);
  static std::map<std::uint32_t, std::uint32_t> readSegments(std::string_view text);
  static std::string writeSegments(const std::map<std::uint32_t, std::uint32_t>& glyphs, const std::set<unsigned>& gone,
                                   std::uint32_t language);
  static std::string writeGroups(std::string_view text, const std::set<unsigned>& gone);

  std::uint32_t kind_ = 0;
  std::map<std::string, std::string> tables_;
};
