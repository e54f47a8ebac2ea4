// Data are an element for each field, and forms of these have many more. So nothing is made of them: what stands
// between marks is compared in its order, each text with the element that it stands in. Marks that only hold others may
// come and go with their values.
#include "dkd/document/dkxfachanges.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <vector>

#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "global/ezxml.h"

namespace {

struct Said {
  std::string where, text;
  bool attribute = false;
  bool operator==(const Said&) const = default;
};

bool isBlank(char c) {
  return static_cast<unsigned char>(c) <= ' ';
}

// As people compare values: "1 000" is the same as "1000".
std::string withoutBlanks(std::string_view text) {
  std::string result(text);
  std::erase_if(result, isBlank);
  return result;
}

std::string decoded(std::string_view text) {
  if (text.find('&') == text.npos) return withoutBlanks(text);
  std::string element = "<t>";
  element.append(text).append("</t>");
  return withoutBlanks(ezxml_parse_str(element)->text);
}

// The attributes of an element, but for those that only tell how data are built.
void addAttributes(const std::string& element, std::string_view mark, std::vector<Said>& all) {
  constexpr std::array<std::string_view, 4> kPlain = {"xfa:dataNode=", "xmlns", "name=", "checksum="};
  while (true) {
    while (!mark.empty() && (isBlank(mark.front()) || mark.front() == '/')) mark.remove_prefix(1);
    if (mark.empty()) return;
    const std::size_t quote = mark.find_first_of("\"'"),
                      end = quote == mark.npos ? quote : mark.find(mark[quote], quote + 1);
    const std::string_view each = mark.substr(0, end == mark.npos ? end : end + 1);
    if (std::ranges::none_of(kPlain, [&](std::string_view plain) { return each.starts_with(plain); }))
      all.push_back({element, std::string(each), true});
    mark.remove_prefix(each.size());
  }
}

std::vector<Said> read(std::string_view xml) {
  std::vector<Said> all;
  std::string element;
  for (std::size_t at = 0, end = 0; at < xml.size(); at = end) {
    end = std::min(xml.find(xml[at] == '<' ? '>' : '<', at), xml.size());
    const std::string_view part = xml.substr(at, end - at);
    if (part.front() != '<') {
      if (std::string text = decoded(part); !text.empty()) all.push_back({element, std::move(text)});
      continue;
    }
    if (end < xml.size()) ++end;
    std::size_t name = 1;
    while (name < part.size() && !isBlank(part[name]) && part[name] != '/') ++name;
    if (name == 1) continue;  // the end of an element
    element = part.substr(1, name - 1);
    addAttributes(element, part.substr(name), all);
  }
  return all;
}

bool follows(const std::string& before, const std::string& now, const DKFilledTexts& filled) {
  const std::vector<Said> was = read(before), is = read(now);
  // Elements have the names of their fields. Nobody fills in a script.
  const auto isFilled = [&filled](const Said& said, const std::set<std::string>& texts) {
    if (said.attribute || !texts.contains(said.text)) return false;
    return filled.filled.contains(said.where) || (said.where != "script" && !filled.kept.contains(said.where));
  };
  std::size_t i = 0, k = 0;
  while (i < was.size() || k < is.size()) {
    if (i < was.size() && k < is.size() && was[i] == is[k])
      ++i, ++k;
    else if (k < is.size() && isFilled(is[k], filled.now))
      ++k;
    else if (i < was.size() && isFilled(was[i], filled.before))
      ++i;
    else
      return false;
  }
  return true;
}

bool isSameStream(const DKStream* before, const DKStream* now, const DKFilledTexts& filled, bool holdsValues) {
  DKStreamData was, is;
  if (!before || !now || dkStreamDecode(before, was) != 0 || dkStreamDecode(now, is) != 0) return false;
  return was.bytes == is.bytes || (holdsValues && follows(was.bytes, is.bytes, filled));
}

}  // namespace

void DKFilledTexts::Note(const DKObj& value, std::set<std::string>& texts) const {
  const auto note = [&texts](const DKObj& each) {
    if (each.type == DKType::Name) texts.insert(withoutBlanks(each.name->view()));
    if (each.type == DKType::String) texts.insert(withoutBlanks(istrtoUTF8(dkString2ichar(each.asString()))));
  };
  note(value);
  // Lists have several values, but no lists among them: one could hold itself.
  for (std::uint32_t i = 0; i < dkArrayGetCount(value.asArray()); ++i) note(dkArrayGet(value.array, i));
}

void DKFilledTexts::NoteField(std::string_view name, bool isFilled) {
  (isFilled ? filled : kept).insert(istrtoUTF8(dkString2ichar(name.substr(0, name.find('[')))));
}

// One stream, or one for each part, behind its name.
bool dkXFAFollowsFields(const DKObj& before, const DKObj& now, const DKFilledTexts& filled) {
  const DKArray *a = before.asArray(), *b = now.asArray();
  if (!a || !b) return isSameStream(before.asStream(), now.asStream(), filled, true);
  if (a->count != b->count) return false;
  for (std::uint32_t i = 0; i + 1 < a->count; i += 2) {
    const std::string_view name = dkArrayGet(a, i).asString();
    if (name != dkArrayGet(b, i).asString() ||
        !isSameStream(dkArrayGet(a, i + 1).asStream(), dkArrayGet(b, i + 1).asStream(), filled,
                      name == "datasets" || name == "form"))
      return false;
  }
  return true;
}
