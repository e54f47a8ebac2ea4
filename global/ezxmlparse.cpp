// The parser behind ezxml_parse_str.
//
// One pass over the text: what a "<" begins decides how far it goes, and the text up to the next "<" belongs to the
// element that is open. Entities are replaced where they are met, their own text first. Everything that a short text
// can make long is paid from one budget, so that no file can fill the memory or hang the program.
#include <algorithm>
#include <charconv>
#include <cstdio>
#include <unordered_map>
#include <unordered_set>

#include "global/ezxml.h"
#include "global/gstr.h"
#include "global/ichar.h"
#include "global/icharexpand.h"
#include "global/vnkprogress.h"

namespace {

constexpr std::string_view kSpace = " \t\r\n";
constexpr std::size_t kDeepestElement = 500, kDeepestEntity = 50, kLongestError = 511;
constexpr std::size_t kFreeWork = 16 << 20, kWorkPerByte = 16;

enum class Mode {
  Text,
  Attribute,  ///< white space becomes spaces
  Tokens,     ///< of any type but CDATA: and single ones, none at the ends
  Entity,     ///< only character references and parameter entities are replaced
};

struct Declared {
  std::string name, value;
  Mode mode;
  bool hasDefault;
};

bool isSpace(char c) {
  return kSpace.find(c) != std::string_view::npos;
}

bool startsName(char c) {
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_' || c == ':' ||
         static_cast<unsigned char>(c) >= 0x80;
}

// Names of attributes are kept as people write them ("@click"), as long as they can be written back.
bool isAttributeName(std::string_view name) {
  return !name.empty() && name.find_first_of("<>\"'&=/") == std::string_view::npos &&
         name.find('\0') == std::string_view::npos;
}

void collapseSpaces(std::string& text) {
  std::string out;
  for (const char c : text) {
    if (c != ' ' || (!out.empty() && out.back() != ' ')) out += c;
  }
  if (out.ends_with(' ')) out.pop_back();
  text = std::move(out);
}

class Parser {
 public:
  Parser(std::string_view text, ezxml_root& root, const std::function<void(const ezxml&)>& take)
      : text_(text), root_(root), take_(take), work_(kFreeWork + kWorkPerByte * text.size()) {}

  void Run(VNKProgress* progress) {
    at_ = std::min(text_.find('<'), text_.size());
    while (at_ < text_.size() && Markup()) {
      if (progress && progress->Poll()) return;
      const std::size_t end = std::min(text_.find('<', at_), text_.size());
      if (open_ && !AddText(text_.substr(at_, end - at_))) return;
      at_ = end;
    }
    if (!root_.error.empty()) return;
    if (open_)
      Fail("unclosed tag <%s>", open_->name);
    else if (root_.name.empty())
      Fail("root tag missing");
  }

 private:
  // ---- Errors

  bool Fail(const char* message, const std::string& argument = {}) {
    if (!root_.error.empty()) return false;
    char what[kLongestError + 1], error[kLongestError + 1];
    const auto line = 1 + std::count(text_.begin(), text_.begin() + static_cast<std::ptrdiff_t>(at_), '\n');
    std::snprintf(what, sizeof what, dkGStrLookup(message), argument.c_str());
    std::snprintf(error, sizeof error, dkGStrLookup("[error near line %d]: %s"), static_cast<int>(line), what);
    root_.error = error;
    return false;
  }

  bool Pay(std::size_t work) {
    if (work > work_) return Fail("too much text from entities and defaults");
    work_ -= work;
    return true;
  }

  // ---- Markup

  bool Markup() {
    const std::string_view rest = text_.substr(at_ + 1);
    if (rest.empty()) return Fail("unexpected <");
    if (startsName(rest.front())) return StartTag();
    if (rest.front() == '/') return EndTag();
    if (rest.starts_with("!--")) return Comment();
    if (rest.starts_with("![CDATA[")) return CharacterData();
    if (rest.starts_with("!DOCTYPE")) return DocumentType();
    if (rest.front() == '?') return Instruction();
    return Fail("unexpected <");
  }

  std::string_view Take(std::string_view ends) {
    const std::size_t start = at_;
    at_ = std::min(text_.find_first_of(ends, at_), text_.size());
    return text_.substr(start, at_ - start);
  }

  void SkipSpace() { at_ = std::min(text_.find_first_not_of(kSpace, at_), text_.size()); }
  char Next() const { return at_ < text_.size() ? text_[at_] : '\0'; }

  // The text in quotes that begins here; false when the second one is missing.
  bool Quoted(std::string_view& value) {
    const char quote = text_[at_];
    const std::size_t end = text_.find(quote, at_ + 1);
    if (end == std::string_view::npos) return Fail(quote == '"' ? "missing \"" : "missing '");
    value = text_.substr(at_ + 1, end - at_ - 1);
    at_ = end + 1;
    return true;
  }
  bool AtQuote() const { return Next() == '"' || Next() == '\''; }

  bool StartTag() {
    if (!open_ && !root_.name.empty()) return Fail("markup outside of root element");
    if (depth_ == kDeepestElement) return Fail("elements nested too deeply");
    ++at_;
    const std::string_view name = Take(" \t\r\n/>");
    ezxml* element = &root_;
    if (open_)
      element = ezxml_add_child(open_, name, open_->text.size());
    else
      root_.name = name;
    const auto found = declared_.find(element->name);
    const std::vector<Declared>* declared = found == declared_.end() ? nullptr : &found->second;
    for (SkipSpace(); Next() && Next() != '/' && Next() != '>'; SkipSpace()) {
      if (!Attribute(*element, declared)) return false;
    }
    if (declared && !AddDefaults(*element, *declared)) return false;
    const bool empty = Next() == '/';
    if (empty) ++at_;
    if (Next() != '>') return Fail("missing >");
    ++at_;
    if (!empty) {
      open_ = element;
      ++depth_;
    } else {
      HandOver(*element);
    }
    return true;
  }

  // The first attribute of a name counts. One without a value in quotes is empty.
  bool Attribute(ezxml& element, const std::vector<Declared>* declared) {
    const std::string_view name = Take(" \t\r\n=/>");
    at_ = std::min(text_.find_first_not_of(" \t\r\n=", at_), text_.size());
    std::string_view raw;
    if (AtQuote() && !Quoted(raw)) return false;
    if (!Pay(element.attributes.size() + (declared ? declared->size() : 0))) return false;
    Mode mode = Mode::Attribute;
    for (std::size_t i = 0; declared && i < declared->size(); ++i) {
      if ((*declared)[i].name == name) mode = (*declared)[i].mode;
    }
    std::string value;
    if (!Decode(raw, mode, value)) return false;
    if (isAttributeName(name) && !ezxml_attr(&element, name))
      element.attributes.push_back({std::string(name), value, false});
    return true;
  }

  bool AddDefaults(ezxml& element, const std::vector<Declared>& declared) {
    for (const Declared& each : declared) {
      if (!Pay(element.attributes.size() + each.value.size() + each.name.size())) return false;
      if (each.hasDefault && !ezxml_attr(&element, each.name))
        element.attributes.push_back({each.name, each.value, true});
    }
    return true;
  }

  bool EndTag() {
    at_ += 2;
    const std::string name(Take(" \t\r\n>"));
    const std::size_t end = text_.find('>', at_);
    if (end == std::string_view::npos) return Fail("missing >");
    if (!open_ || open_->name != name) return Fail("unexpected closing tag </%s>", name);
    at_ = end + 1;
    const ezxml& closed = *std::exchange(open_, open_->parent);
    --depth_;
    HandOver(closed);
    return true;
  }

  void HandOver(const ezxml& element) {
    if (!take_ || element.parent != &root_) return;
    take_(element);
    root_.children.pop_back();
  }

  bool Comment() {
    const std::size_t end = text_.find("--", at_ + 4);
    if (end == std::string_view::npos || !text_.substr(end + 2).starts_with('>')) return Fail("unclosed <!--");
    at_ = end + 3;
    return true;
  }

  bool CharacterData() {
    const std::size_t start = at_ + 9, end = text_.find("]]>", start);
    if (end == std::string_view::npos) return Fail("unclosed <![CDATA[");
    at_ = end + 3;
    std::string text(text_.substr(start, end - start));
    for (std::size_t line = 0; (line = text.find("\r\n", line)) != std::string::npos;) text.erase(line, 1);
    htmlDecodeEntities(text);
    if (open_) open_->text += text;
    return true;
  }

  bool Instruction() {
    const std::size_t start = at_ + 2, end = text_.find("?>", start);
    if (end == std::string_view::npos) return Fail("unclosed <?");
    const std::string_view whole = text_.substr(start, end - start);
    const std::string_view target = whole.substr(0, whole.find_first_of(kSpace));
    std::string_view rest = whole.substr(target.size());
    rest.remove_prefix(std::min(rest.find_first_not_of(kSpace), rest.size()));
    at_ = end + 2;
    if (target != "xml") {
      root_.instructions.push_back({std::string(target), std::string(rest), root_.name.empty()});
    } else if (const std::size_t found = rest.find("standalone"); found != std::string_view::npos) {
      rest.remove_prefix(found + 10);
      rest.remove_prefix(std::min(rest.find_first_not_of(" \t\r\n='\""), rest.size()));
      standalone_ = rest.starts_with("yes");
    }
    return true;
  }

  // ---- Text

  bool AddText(std::string_view raw) {
    std::string text;
    if (!Decode(raw, Mode::Text, text)) return false;
    htmlDecodeEntities(text);
    open_->text += text;
    return true;
  }

  bool Decode(std::string_view raw, Mode mode, std::string& out) {
    if (!Append(raw, mode, out, 0)) return false;
    if (mode == Mode::Tokens) collapseSpaces(out);
    return true;
  }

  bool Append(std::string_view raw, Mode mode, std::string& out, std::size_t depth) {
    for (std::size_t i = 0; i < raw.size(); ++i) {
      const char c = raw[i];
      if (c == '\r' && i + 1 < raw.size() && raw[i + 1] == '\n') continue;
      if (c == '&' && AppendCharacter(raw, i, out)) continue;
      if (c == (mode == Mode::Entity ? '%' : '&')) {
        const std::string* replacement = Replacement(raw, i, mode == Mode::Entity ? parameters_ : entities_);
        if (replacement) {
          if (depth == kDeepestEntity) return Fail("entities nested too deeply");
          if (!Pay(replacement->size() + 1) || !Append(*replacement, mode, out, depth + 1)) return false;
          continue;
        }
      }
      out += (mode == Mode::Attribute || mode == Mode::Tokens) && isSpace(c) ? ' ' : c;
    }
    return true;
  }

  // A reference like "&#65;" or "&#x41;": `at` moves to its end.
  static bool AppendCharacter(std::string_view raw, std::size_t& at, std::string& out) {
    if (at + 2 >= raw.size() || raw[at + 1] != '#') return false;
    const bool hex = raw[at + 2] == 'x';
    const char *first = raw.data() + at + (hex ? 3 : 2), *last = raw.data() + raw.size();
    std::uint32_t code = 0;
    const auto [end, error] = std::from_chars(first, last, code, hex ? 16 : 10);
    if (error != std::errc() || end == last || *end != ';' || code == 0 || code > 0x10FFFF ||
        (code >= 0xD800 && code < 0xE000))
      return false;
    istr character;
    istrAppend(character, code);
    out += istrtoUTF8(character);
    at = static_cast<std::size_t>(end - raw.data());
    return true;
  }

  // The text of the entity that is named at a place, which then moves to the reference's end.
  static const std::string* Replacement(std::string_view raw, std::size_t& at,
                                        const std::unordered_map<std::string, std::string>& entities) {
    const std::size_t end = raw.find_first_of(";&%< \t\r\n", at + 1);
    if (end == std::string_view::npos || raw[end] != ';') return nullptr;
    const auto found = entities.find(std::string(raw.substr(at + 1, end - at - 1)));
    if (found == entities.end()) return nullptr;
    at = end;
    return &found->second;
  }

  // ---- The document type's own declarations

  bool DocumentType() {
    const std::size_t start = text_.find_first_of("[>", at_);
    if (start == std::string_view::npos) return Fail("unclosed <!DOCTYPE");
    if (text_[start] == '>') {
      at_ = start + 1;
      return true;
    }
    std::size_t bracket = start, end;
    do {
      bracket = text_.find(']', bracket + 1);
      if (bracket == std::string_view::npos) return Fail("unclosed <!DOCTYPE");
      end = text_.find_first_not_of(kSpace, bracket + 1);
    } while (end == std::string_view::npos || text_[end] != '>');
    const std::string_view whole = std::exchange(text_, text_.substr(0, bracket));
    at_ = start + 1;
    const bool sound = Declarations();
    text_ = whole;
    at_ = end + 1;
    return sound;
  }

  bool Declarations() {
    while (true) {
      at_ = std::min(text_.find_first_of("<%", at_), text_.size());
      const std::string_view rest = text_.substr(at_);
      if (rest.empty()) return true;
      bool sound = true;
      if (rest.front() == '%') {
        if (!standalone_) return true;  // what follows may depend on declarations that are not here
        ++at_;
      } else if (rest.starts_with("<!ENTITY")) {
        sound = EntityDeclaration();
      } else if (rest.starts_with("<!ATTLIST")) {
        sound = AttributeDeclarations();
      } else if (rest.starts_with("<!--")) {
        sound = Comment();
      } else if (rest.starts_with("<?")) {
        sound = Instruction();
      } else {
        Take(">");
      }
      if (!sound) return false;
    }
  }

  bool EntityDeclaration() {
    at_ += 8;
    SkipSpace();
    const bool parameter = Next() == '%';
    if (parameter) {
      ++at_;
      SkipSpace();
    }
    const std::string name(Take(" \t\r\n>"));
    SkipSpace();
    if (AtQuote()) {
      std::string_view raw;
      std::string value;
      if (!Quoted(raw) || !Decode(raw, Mode::Entity, value)) return false;
      if (!parameter && !CheckCircle(name, value)) return false;
      (parameter ? parameters_ : entities_).try_emplace(name, std::move(value));
    }
    Take(">");
    return true;
  }

  template <class Visit>
  static void ForEachReference(std::string_view value, Visit visit) {
    for (std::size_t at = 0; (at = value.find('&', at)) != std::string_view::npos; ++at) {
      const std::size_t end = value.find_first_of(";& ", at + 1);
      if (end != std::string_view::npos && value[end] == ';') visit(std::string(value.substr(at + 1, end - at - 1)));
    }
  }

  bool CheckCircle(const std::string& name, const std::string& value) {
    std::unordered_set<std::string> seen;
    std::vector<std::string> open;
    const auto visit = [&](std::string each) {
      if (seen.insert(each).second) open.push_back(std::move(each));
    };
    ForEachReference(value, visit);
    for (const std::string& each : open) referenced_.insert(each);
    if (!referenced_.contains(name)) return true;  // nothing leads back here
    while (!open.empty()) {
      const std::string each = std::move(open.back());
      open.pop_back();
      if (each == name) return Fail("circular entity declaration &%s", name);
      const auto found = entities_.find(each);
      if (found == entities_.end()) continue;
      if (!Pay(found->second.size() + 1)) return false;
      ForEachReference(found->second, visit);
    }
    return true;
  }

  bool AttributeDeclarations() {
    at_ += 9;
    SkipSpace();
    const std::string element(Take(" \t\r\n>"));
    if (element.empty()) return Fail("unclosed <!ATTLIST");
    for (SkipSpace(); Next() != '>'; SkipSpace()) {
      Declared declared{std::string(Take(" \t\r\n>")), {}, Mode::Tokens, false};
      SkipSpace();
      if (!isAttributeName(declared.name) || !AttributeType(declared.mode)) return Fail("malformed <!ATTLIST");
      SkipSpace();
      if (text_.substr(at_).starts_with("#FIXED")) {
        at_ += 6;
        SkipSpace();
      }
      if (AtQuote()) {
        std::string_view raw;
        if (!Quoted(raw) || !Decode(raw, declared.mode, declared.value)) return false;
        declared.hasDefault = true;
      } else if (Next() == '#') {
        Take(" \t\r\n>");
      } else {
        return Fail("malformed <!ATTLIST");
      }
      declared_[element].push_back(std::move(declared));
    }
    return true;
  }

  bool AttributeType(Mode& mode) {
    if (Next() != '(') {
      const std::string_view type = Take(" \t\r\n>(");
      if (type == "CDATA") mode = Mode::Attribute;
      if (type.empty()) return false;
      if (type != "NOTATION") return true;
      SkipSpace();
    }
    if (Next() != '(') return false;
    Take(")");
    if (Next() != ')') return false;
    ++at_;
    return true;
  }

  std::string_view text_;
  std::size_t at_ = 0;
  ezxml_root& root_;
  const std::function<void(const ezxml&)>& take_;
  ezxml* open_ = nullptr;
  std::size_t depth_ = 0;
  std::size_t work_;
  bool standalone_ = false;
  std::unordered_map<std::string, std::string> parameters_,
      entities_{{"lt", "&#60;"}, {"gt", "&#62;"}, {"quot", "&#34;"}, {"apos", "&#39;"}, {"amp", "&#38;"}};
  std::unordered_set<std::string> referenced_;                       // in the values of entities
  std::unordered_map<std::string, std::vector<Declared>> declared_;  // by element
};

}  // namespace

std::unique_ptr<ezxml_root> ezxml_parse_str(std::string_view text, VNKProgress* progress,
                                            const std::function<void(const ezxml& child)>& take) {
  auto root = std::make_unique<ezxml_root>();
  std::string converted;
  if (text.starts_with("\xFE\xFF") || text.starts_with("\xFF\xFE")) {
    converted = istrtoUTF8(istrFromBytes(text));
    text = converted;
  }
  Parser(text, *root, take).Run(progress);
  return root;
}
