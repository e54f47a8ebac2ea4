// What a document remembers of its translation: the old text of each paragraph, the numbers that its looks have in the
// translator's file, and the number of each text.
//
// Paragraphs have their own number too. But they lose it when other text pushes them to another page, and looks get
// others when fonts are exchanged, or when what a link leads to has moved.
#pragma once

#include <cstdint>
#include <set>
#include <string_view>
#include <vector>

#include "dkd/layout/dktlpara.h"
#include "global/ichar.h"

struct DKDict;
struct DKDoc;

/// What a text is known by. White space may be read otherwise in another copy, and a hyphen at a line end once more of
/// the document is known.
istr transKeyOf(istrview text);
/// The same as a number, not negative.
std::int32_t transNumberOf(istrview text);
/// `before`: of what stands ahead of the text.
std::uint32_t transHashOf(std::string_view text, std::uint32_t before = 2'166'136'261U);

class TransNotes {
 public:
  explicit TransNotes(DKDoc* doc, bool create = false);
  bool IsEmpty() const { return !originals_; }

  /// The paragraphs that have this text since they were translated, and others with the same, in reading order.
  std::vector<std::int32_t> GetParagraphs(std::int32_t text) const;
  void SetParagraphs(std::int32_t text, const std::vector<std::int32_t>& paragraphs);
  /// 0 for a paragraph that wasn't translated, or when several have its text and it doesn't tell which one it is.
  std::int32_t FindParagraph(const DKTLParaProps& props, istrview text) const;

  istr GetOriginal(std::int32_t paragraph) const;
  void SetOriginal(std::int32_t paragraph, istrview text);

  /// The look of most letters, then all of them as they come in the text; empty when there is only one.
  std::vector<std::int32_t> GetLooks(std::int32_t paragraph) const;
  void SetLooks(std::int32_t paragraph, const std::vector<std::int32_t>& looks);

  /// Takes out all that is noted of these paragraphs; 0 stands for any.
  void Forget(const std::set<std::int32_t>& paragraphs);

 private:
  DKDict* texts_ = nullptr;
  DKDict* originals_ = nullptr;
  DKDict* looks_ = nullptr;
};
