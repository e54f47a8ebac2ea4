// Formulas: signs, letters of other fonts and numbers, set apart from the text, with hardly a word among them.
#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>

struct DKFont;
struct VNKColumn;
struct VNKLine;
struct VNKPage;

class VNKFormulas {
 public:
  explicit VNKFormulas(const VNKPage& page) : page_(page) {}

  /// `lines` from top to bottom, into VNKPage::lines; `built`: fraction bars are drawn there, or signs that nobody can
  /// read; `among`: they stand beside each other as cells do, and must be signs for the most part.
  bool Is(std::span<const std::uint32_t> lines, const VNKColumn& column, bool built, bool among = false) const;
  /// Whether a line has no words of a text: it may be one of a formula.
  bool MayHave(const VNKLine& line) const;

 private:
  bool isOfSigns(const DKFont* font) const;
  bool isProgram(const VNKLine& line) const;

  const VNKPage& page_;
  mutable std::unordered_map<const DKFont*, bool> ofSigns_;  ///< fonts, as far as they were asked for
};

/// Gives each formula of several lines a block of its own, also where it stands as close to the text as lines do to
/// each other. For those who draw formulas: text that moves takes them along.
void vnkPagePartFormulas(VNKPage& page);
