/*
 * Turns runs of text into a small HTML and back, and reads the richer markup of translation files
 * into the same runs. Both ways of reading go through Reader, which walks down an element and
 * makes a run of each piece of text between tags. What a run looks like is gathered from the
 * innermost element outwards, and a wish that is set already stays, so the nearest element wins.
 * Besides that, whole paragraphs are packed into one page under their numbers and picked out of a
 * reply by these.
 */
#include "talvek3/translate/transmarkup.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "global/ezxml.h"
#include "global/vnkutils.h"
#include "talvek3/writers/xmltext.h"

namespace {

constexpr int kDeepest = 64;  // elements within each other
constexpr std::size_t kLongestLink = 200;
constexpr ichar kLineBreak = 0x2028;

// Changes ASCII letters alone, whatever the locale, so the bytes of other UTF-8 letters stay
// whole.
std::string lower(std::string_view text) {
  std::string out(text);
  for (char& c : out)
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  return out;
}

std::string_view trimmed(std::string_view text) {
  const std::size_t first = text.find_first_not_of(" \t\r\n");
  if (first == std::string_view::npos) return {};
  return text.substr(first, text.find_last_not_of(" \t\r\n") - first + 1);
}

// What follows the number is ignored: "12pt" gives 12. Without a number at the start it returns
// false and leaves `number` as it was.
bool readNumber(std::string_view text, double& number) {
  text = trimmed(text);
  return std::from_chars(text.data(), text.data() + text.size(), number).ec == std::errc();
}

// ---- Styles

struct NamedSize {
  std::string_view name;
  double factor;
};
// Factors of the paragraph's own size, which the import multiplies and rounds: "large" in a text
// of 14 points gives 18.06, so 18.
constexpr NamedSize kSizes[] = {{"xx-small", 0.57}, {"x-small", 0.71}, {"small", 0.86},   {"medium", 1.0},
                                {"large", 1.29},    {"x-large", 1.71}, {"xx-large", 2.57}};

// Longer names come before those that they begin with.
struct NamedAlign {
  std::string_view name;
  TransAlign align;
};
constexpr NamedAlign kAligns[] = {{"left", {}},
                                  {"center", {DKTLAlign::Centre}},
                                  {"right", {DKTLAlign::Right}},
                                  {"justifyAll", {DKTLAlign::Justify, DKTLLastLine::Fill}},
                                  {"justifyRight", {DKTLAlign::Justify, DKTLLastLine::Right}},
                                  {"justify", {DKTLAlign::Justify}}};

// A value may go on behind the name.
TransAlign readAlign(std::string_view value) {
  // Both sides are compared in lower case, as the table has names like "justifyAll". An unknown
  // name gives the default alignment.
  const std::string name = lower(trimmed(value));
  const auto* found =
      std::ranges::find_if(kAligns, [&name](const NamedAlign& each) { return name.starts_with(lower(each.name)); });
  return found == std::end(kAligns) ? TransAlign() : found->align;
}

void readColour(std::string_view value, std::optional<DKRGB>& colour) {
  const auto isAlnum = [](char c) {
    return (c >= '0' && c <= '9') || (lower({&c, 1})[0] >= 'a' && lower({&c, 1})[0] <= 'z');
  };
  // Skips a "#" or quotes before the digits. Without any letter or digit the rest is empty, the
  // number can't be read, and the colour stays unset.
  value = value.substr(static_cast<std::size_t>(std::find_if(value.begin(), value.end(), isAlnum) - value.begin()));
  unsigned rgb = 0;
  // "black" has to be caught here, because its first letter is a hexadecimal digit and would be
  // read as the number 11.
  if (!lower(value).starts_with("black")) {
    value = value.substr(0, 6);
    if (std::from_chars(value.data(), value.data() + value.size(), rgb, 16).ec != std::errc()) return;
  }
  // "#FF8000" gives 255, 128 and 0, so about 1, 0.5 and 0.
  const auto part = [rgb](int shift) { return static_cast<float>(rgb >> shift & 255) / 255; };
  colour = DKRGB{part(16), part(8), part(0)};
}

// A named size becomes a factor and a number becomes points. Each is taken only while neither is
// set, so an outer element can't add a factor to an inner size.
void readSize(std::string_view value, TransWish& wish) {
  const std::string name = lower(trimmed(value));
  for (const NamedSize& each : kSizes) {
    if (!name.starts_with(each.name)) continue;
    if (!wish.resize && !wish.format.size) wish.resize = each.factor;
    return;
  }
  double size = 0;
  if (readNumber(value, size) && size > 0 && size < 1000 && !wish.format.size && !wish.resize) wish.format.size = size;
}

// "italic bold 12 Family": each word says something by its place.
void readFont(std::string_view value, TransWish& wish) {
  // "normal bold 12pt Arial, sans-serif" gives upright, bold, 12 and "Arial". The first two are
  // set to false as well as to true, so that a slant or weight from an outer element doesn't come
  // through.
  std::array<std::string_view, 3> words;
  value = trimmed(value);
  for (std::string_view& word : words) {
    word = value.substr(0, value.find_first_of(" \t"));
    value = trimmed(value.substr(word.size()));
  }
  const std::string slant = lower(words[0]);
  if (!wish.format.italic) wish.format.italic = slant.starts_with("italic") || slant.starts_with("oblique");
  if (!wish.format.bold) wish.format.bold = lower(words[1]).starts_with("bold");
  readSize(words[2], wish);
  if (wish.family.empty()) wish.family = trimmed(value.substr(0, value.find(',')));
}

// Looks for the key itself, so it takes a class as well as a whole declaration of a style. A
// negative swatch means none yet, and it stays so when no number follows the key.
void readSwatch(std::string_view text, TransWish& wish) {
  constexpr std::string_view kKey = "colid:";
  const std::size_t at = text.find(kKey);
  if (at == std::string_view::npos || wish.swatch >= 0) return;
  text = trimmed(text.substr(at + kKey.size()));
  std::from_chars(text.data(), text.data() + text.size(), wish.swatch);
}

// What an element within another one says counts more.
void readStyle(std::string_view style, TransWish& wish, bool& isRaw, std::optional<TransAlign>& align) {
  while (!style.empty()) {
    const std::string_view each = style.substr(0, style.find(';'));
    // The last declaration may lack its semicolon; the limit keeps the start of the rest within
    // the text.
    style = style.substr(std::min(each.size() + 1, style.size()));
    const std::size_t colon = each.find(':');
    if (colon == std::string_view::npos) continue;
    const std::string key = lower(trimmed(each.substr(0, colon)));
    const std::string_view value = trimmed(each.substr(colon + 1));
    double number = 0;
    const bool isNumber = readNumber(value, number);
    if (key == "text-decoration" && !wish.format.underline) {
      // Other values, such as "none", switch the line off explicitly, and an outer underline then
      // no longer counts.
      wish.format.underline = DKTLLineStyle{.on = lower(value).starts_with("underline")};
    } else if (key == "underline" && !wish.format.underline) {
      wish.format.underline = DKTLLineStyle{.on = isNumber && number != 0};
    } else if (key == "text-rise" && isNumber && !wish.format.rise) {
      wish.format.rise = number;  // in points; see the import
    } else if (key == "text-scale" && isNumber && number > 0 && !wish.format.scale) {
      // Per cent become a factor, held between 0.1 and 10: 150 gives 1.5.
      wish.format.scale = std::clamp(number, 10.0, 1000.0) / 100;
    } else if (key == "color" && !wish.colour) {
      readColour(value, wish.colour);
    } else if (key == "font-family" && wish.family.empty()) {
      wish.family = value.substr(0, 511);
    } else if (key == "font-size") {
      readSize(value, wish);
    } else if (key == "font") {
      readFont(value, wish);
    } else if (key == "colid") {
      readSwatch(each, wish);
    } else if (key == "link" && wish.link.empty()) {
      wish.link = value.substr(0, kLongestLink);
    } else if (key == "text-align" && !align) {
      // Alignment belongs to the paragraph and not to the run, so the first one found for any of
      // its runs stays.
      align = readAlign(value);
    } else if (key == "israwchars") {
      isRaw |= isNumber && number == 1;
    }
  }
}

// Holds the elements from the outermost to the current one in `way_`, as pointers into the tree,
// which has to outlive it. Runs are appended to the paragraph in the order of the text.
class Reader {
 public:
  explicit Reader(TransPara& para) : para_(para) {}

  void Read(const ezxml& element, int depth) {
    // Bounds the recursion; text nested deeper than this is dropped.
    if (depth > kDeepest) return;
    std::size_t from = 0;
    way_.push_back(&element);
    for (const auto& child : element.children) {
      // An element has its own text in one string, and its children know where in it they stood.
      // For "a<b>c</b>d" that is "ad" with the child at 1, which gives "a", "c" and "d". The clamp
      // keeps offsets rising and within the text.
      const std::size_t at = std::clamp(child->offset, from, element.text.size());
      add(std::string_view(element.text).substr(from, at - from));
      from = at;
      const std::string name = lower(child->name);
      if (name == "br")
        addText(istr(1, kLineBreak));
      else if (name == "tab")
        addText(u"\t");
      else if (name != "p" && name != "li" && name != "ul")  // paragraphs of their own
        Read(*child, depth + 1);
    }
    add(std::string_view(element.text).substr(from));
    way_.pop_back();
  }

 private:
  // Line ends of the file are blanks.
  void add(std::string_view utf8) {
    istr text = utf8toistr(utf8);
    for (ichar& c : text)
      if (c == u'\n' || c == u'\r') c = u' ';
    if (!text.empty()) addText(std::move(text));
  }

  void addText(istr text) {
    TransRun run;
    TransWish wish;
    run.text = std::move(text);
    // Starts at the innermost element, since the first value set is the one that stays. The raw
    // mark is the exception: one element that has it is enough.
    for (std::size_t i = way_.size(); i-- > 0;) {
      const ezxml& each = *way_[i];
      const std::string name = lower(each.name);
      if ((name == "strong" || name == "b") && !wish.format.bold) wish.format.bold = true;
      if ((name == "em" || name == "i") && !wish.format.italic) wish.format.italic = true;
      if (name == "u" && !wish.format.underline) wish.format.underline = DKTLLineStyle{.on = true};
      if (const std::string* style = ezxml_attr_nocase(&each, "style"))
        readStyle(*style, wish, run.seen.isRaw, para_.align);
      if (const std::string* raw = ezxml_attr_nocase(&each, "israwchars")) run.seen.isRaw |= *raw == "1";
      const std::string* look = name == "span" || name == "code" ? ezxml_attr_nocase(&each, "class") : nullptr;
      int number = 0;
      if (look) readSwatch(*look, wish);
      // A class that begins with a number names the look. Zero and negative numbers give 0, which
      // leaves the look open to an outer element.
      if (look && !run.look && std::from_chars(look->data(), look->data() + look->size(), number).ec == std::errc())
        run.look = std::max(number, 0);
    }
    // A run without wishes keeps a null pointer. The import takes a wish as a reason to replace
    // the paragraph, even when its text is the same.
    if (!wish.IsEmpty()) run.wish = std::make_shared<const TransWish>(std::move(wish));
    para_.runs.push_back(std::move(run));
  }

  TransPara& para_;
  std::vector<const ezxml*> way_;
};

}  // namespace

// The last line matters for justified text only. What the table lacks is called "left"; the names
// are constants, so the view stays valid.
std::string_view transAlignGetName(const TransAlign& align) {
  const auto* found = std::ranges::find_if(kAligns, [&align](const NamedAlign& each) {
    return each.align.align == align.align &&
           (align.align != DKTLAlign::Justify || each.align.lastLine == align.lastLine);
  });
  return found == std::end(kAligns) ? kAligns[0].name : found->name;
}

void transReadElement(const ezxml& element, TransPara& para) {
  Reader(para).Read(element, 0);
}

// Look 0 gets no tag, unless it is code, which then has class "0". Line breaks within the text
// become "<br>", also one at its very end.
void transAppendHTML(std::string& out, const std::vector<TransRun>& runs, bool keepCode) {
  for (const TransRun& run : runs) {
    const bool isCode = keepCode && run.fixedPitch;
    const std::string name = isCode ? "code" : "span";
    if (run.look || isCode) out += "<" + name + " class=\"" + std::to_string(run.look) + "\">";
    for (std::size_t at = 0; at < run.text.size();) {
      const std::size_t end = std::min(run.text.find(kLineBreak, at), run.text.size());
      xmlAppendText(out, istrview(run.text).substr(at, end - at));
      if (end < run.text.size()) out += "<br>";
      at = end + 1;
    }
    if (run.look || isCode) out += "</" + name + ">";
  }
}

bool transReadHTML(std::string_view html, std::vector<TransRun>& runs) {
  std::string xml = "<p>";
  // HTML leaves <br> open, but the XML parser needs it closed, so the forms of it are rewritten as
  // "<br/>". One that lacks its ">" is copied as it is.
  for (std::size_t at = 0; at < html.size(); ++at) {
    const std::string tag = html[at] == '<' ? lower(html.substr(at, 4)) : std::string();
    const std::size_t end =
        tag == "<br>" || tag == "<br " || tag == "<br/" ? html.find('>', at) : std::string_view::npos;
    if (end == std::string_view::npos) {
      xml += html[at];
    } else {
      xml += "<br/>";
      at = end;
    }
  }
  const std::unique_ptr<ezxml_root> root = ezxml_parse_str(xml + "</p>");
  // On failure `runs` keeps what it had.
  if (!root || !root->error.empty() || root->name != "p") return false;
  TransPara para;
  transReadElement(*root, para);
  runs = std::move(para.runs);
  return true;
}

// `html` has to be markup already, as it isn't escaped here.
void transAppendParagraph(std::string& page, std::size_t number, std::string_view html) {
  page += "<p id=\"" + std::to_string(number) + "\">" + std::string(html) + "</p>\n";
}

// `<p id="3">Hola</p>` puts "Hola" into paragraphs[3]. The vector has its size already: a number
// outside it is skipped.
void transTakeParagraphs(std::string_view page, std::vector<std::string>& paragraphs) {
  constexpr std::string_view kStart = "<p id=", kEnd = "</p>";
  for (std::size_t at = page.find(kStart); at != std::string_view::npos; at = page.find(kStart, at)) {
    at += kStart.size() + 1;  // quotes of either kind
    // Stays the largest value if no number can be read, and so fails the check against the size
    // below.
    std::size_t number = SIZE_MAX;
    std::from_chars(page.data() + std::min(at, page.size()), page.data() + page.size(), number);
    const std::size_t begin = page.find('>', at), end = page.find(kEnd, at);
    // A reply that was cut off ends the search; the paragraphs found before that are kept.
    if (begin == std::string_view::npos || end == std::string_view::npos || begin > end) break;
    if (number < paragraphs.size()) paragraphs[number] = page.substr(begin + 1, end - begin - 1);
    at = end;
  }
}
