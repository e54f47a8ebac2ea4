// A paragraph is a clause when it begins with a number of several parts, and another paragraph near it counts on to or
// from that: "2.5 million people live there" has no such neighbour.
#include "talvek3/writers/docxclauses.h"

#include <algorithm>
#include <cstddef>
#include <utility>
#include <vector>

#include "global/icharcase.h"

namespace {

constexpr std::size_t kFarthest = 20;  // numbers between two that count on
constexpr istrview kWhite = u" \t\u00A0";

struct Number {
  std::size_t item;        ///< of the content
  std::vector<int> parts;  ///< {2, 1} for "2.1"
  istr label;
  bool typed = false;  ///< it stands in the text
  bool counts = false;
};

// The first word of a paragraph that goes on behind it.
istr firstWordOf(const ParaInfo& para) {
  istr word;
  for (const TextRun& run : para.runs) {
    const std::size_t end = run.text.find_first_of(kWhite);
    word += run.text.substr(0, end);
    if (end != istr::npos) return word;
  }
  return {};
}

std::vector<Number> readNumbers(const VNKContent& content) {
  std::vector<Number> numbers;
  for (std::size_t i = 0; i < content.items.size(); ++i) {
    const auto* para = std::get_if<ParaInfo>(&content.items[i].what);
    if (!para) continue;
    const bool typed = para->props.list == DKTLList::None || para->label.empty();
    istr label = typed ? firstWordOf(*para) : para->label;
    std::vector<int> parts = label.empty() ? std::vector<int>() : istrReadClause(label);
    if (!parts.empty()) numbers.push_back({i, std::move(parts), std::move(label), typed});
  }
  return numbers;
}

// "2.2" and "2.1.1" count on from "2.1".
bool countsOn(const Number& before, const Number& next) {
  std::vector<int> parts = before.parts;
  if (next.parts.size() == parts.size())
    ++parts.back();
  else
    parts.push_back(1);
  return parts == next.parts;
}

// Clauses count on from others or from the title above them; a title counts for the clause below it.
void findClauses(const VNKContent& content, std::vector<Number>& numbers) {
  const auto isClause = [&content](const Number& number) {
    return number.parts.size() > 1 && number.typed && std::get<ParaInfo>(content.items[number.item].what).heading == 0;
  };
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    for (std::size_t next = i + 1; next < std::min(numbers.size(), i + kFarthest); ++next) {
      if (!countsOn(numbers[i], numbers[next]) || !isClause(numbers[next])) continue;
      numbers[next].counts = true;
      numbers[i].counts |= isClause(numbers[i]) || numbers[i].parts.size() == 1;
      break;
    }
  }
}

void takeNumber(ParaInfo& para, std::size_t letters) {
  while (!para.runs.empty()) {
    istr& text = para.runs.front().text;
    const std::size_t own = std::min(letters, text.size());
    text.erase(0, own);
    letters -= own;
    if (letters == 0) text.erase(0, std::min(text.find_first_not_of(kWhite), text.size()));
    if (!text.empty()) return;
    para.runs.erase(para.runs.begin());
  }
}

}  // namespace

std::optional<VNKContent> docxCountClauses(const VNKContent& content) {
  std::vector<Number> numbers = readNumbers(content);
  findClauses(content, numbers);
  std::erase_if(numbers, [](const Number& number) { return !number.counts; });
  if (numbers.empty()) return {};
  VNKContent counted = content;
  std::size_t above = 1;  // the level of the last title
  for (const Number& number : numbers) {
    auto& para = std::get<ParaInfo>(counted.items[number.item].what);
    if (number.parts.size() == 1 && !number.typed) above = std::max<std::size_t>(para.props.level, 1);
    if (!number.typed) continue;
    if (number.parts.size() == 1) above = 1;
    para.labelStyle = para.runs.front().style;
    takeNumber(para, number.label.size());
    para.label = number.label;
    para.props.list = DKTLList::Numbers;
    para.props.level = static_cast<std::uint8_t>(above + number.parts.size() - 1);
  }
  return counted;
}
