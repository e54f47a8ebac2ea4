/*
 * Brings the XMP packet of a document in step with its information dictionary, and reads, drops or
 * writes the claim to be an archive file. Packet decodes the stream to UTF-8, and PacketReader
 * walks the tags once and notes each property with the places where it stands. Replacements for
 * these places are gathered, applied together by change(), and encoded again by Packet::Store.
 * Places are offsets into the text, so it must not change between Run and change(). A whole new
 * packet is written only for an archive.
 */
#include "dkd/document/dkmetadata.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <optional>
#include <vector>

#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "global/ezxml.h"
#include "global/vnkutils.h"
#include "global/xmltext.h"

namespace {

constexpr std::string_view kRdf = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";
constexpr std::string_view kDublinCore = "http://purl.org/dc/elements/1.1/";
constexpr std::string_view kBasic = "http://ns.adobe.com/xap/1.0/";
constexpr std::string_view kPdf = "http://ns.adobe.com/pdf/1.3/";
constexpr std::string_view kClaim = "http://www.aiim.org/pdfa/ns/id/";
constexpr std::string_view kXml = "http://www.w3.org/XML/1998/namespace";

enum class Form { Text, Date, Languages, List };

// What the document information has, and where metadata say the same.
struct Entry {
  const char* key;
  std::string_view space;
  const char* name;
  Form form;
};
// The order counts: dkDocGetMetadataTexts takes the first four, by their index, as those that
// people read.
constexpr Entry kEntries[] = {{"Title", kDublinCore, "title", Form::Languages},
                              {"Author", kDublinCore, "creator", Form::List},
                              {"Subject", kDublinCore, "description", Form::Languages},
                              {"Keywords", kPdf, "Keywords", Form::Text},
                              {"Producer", kPdf, "Producer", Form::Text},
                              {"Creator", kBasic, "CreatorTool", Form::Text},
                              {"CreationDate", kBasic, "CreateDate", Form::Date},
                              {"ModDate", kBasic, "ModifyDate", Form::Date}};

std::string prefixOf(std::string_view space) {
  return space == kDublinCore ? "dc" : space == kPdf ? "pdf" : "xmp";
}

// ---- The text of a packet, with where its properties stand

struct Range {
  std::size_t begin = 0, end = 0;
};

// Offsets and not copies of the text, so that a change replaces just these bytes. `whole` takes in
// the tags, or for an attribute its name, its quotes and the blanks before it; `value` is what
// stands between.
struct Property {
  std::string space, name;
  bool attribute = false, closed = false;  ///< `closed`: an element that ends with its tag
  Range whole, value;
  struct Item {
    Range text;
    std::string language;  ///< "x-default" stands for all
  };
  std::vector<Item> items;  ///< of a list
};

std::string_view cut(std::string_view text, const Range& range) {
  return text.substr(range.begin, range.end - range.begin);
}

// Goes through the tags of a packet and finds the properties that stand directly in its descriptions.
class PacketReader {
 public:
  explicit PacketReader(std::string_view text) : text_(text) {}

  /// False when this is no metadata.
  bool Run() {
    while ((at_ = text_.find('<', at_)) != text_.npos) {
      // The bare "<!" comes last, as it would also match comments and CDATA and end them at the
      // first ">" inside.
      if (skip("<!--", "-->") || skip("<?", "?>") || skip("<![CDATA[", "]]>") || skip("<!", ">")) continue;
      if (!(text_.substr(at_, 2) == "</" ? close() : open())) return false;
    }
    // An RDF element must have ended, and no element may still be open.
    return end_ != 0 && elements_.empty();
  }

  std::vector<Property> properties;
  std::size_t end() const { return end_; }  ///< where the last description ends and another one can stand
  const std::string& rdf() const { return rdf_; }

 private:
  struct Element {
    std::string_view name;  ///< as it stands
    std::string_view space, local;
    std::size_t names;    ///< how many prefixes were known before
    std::size_t content;  ///< where it begins
    int property = -1;
  };

  bool skip(std::string_view begin, std::string_view end) {
    if (!text_.substr(at_).starts_with(begin)) return false;
    const std::size_t found = text_.find(end, at_ + begin.size());
    // Without an end the rest of the text is passed over, and the loop in Run stops.
    at_ = found == text_.npos ? text_.size() : found + end.size();
    return true;
  }

  std::string_view word() {
    const std::size_t begin = at_;
    at_ = std::min(text_.find_first_of(" \t\r\n/>=", at_), text_.size());
    return text_.substr(begin, at_ - begin);
  }

  std::string_view spaceOf(std::string_view name, bool attribute) const {
    const std::size_t colon = name.find(':');
    // An attribute without a prefix belongs to no namespace, while an element without one takes
    // the default, which is stored under the empty prefix.
    if (colon == name.npos && attribute) return {};
    const std::string_view prefix = colon == name.npos ? std::string_view() : name.substr(0, colon);
    if (prefix == "xml") return kXml;
    // From the back, so that the innermost declaration of a prefix wins.
    for (auto each = prefixes_.rbegin(); each != prefixes_.rend(); ++each) {
      if (each->first == prefix) return each->second;
    }
    return {};
  }
  // Without a colon, find gives npos, and npos + 1 is 0, so the whole name comes back.
  static std::string_view localOf(std::string_view name) { return name.substr(name.find(':') + 1); }

  // `depth` counts elements from the outside. open() asks twice: before its own push, whether the
  // parent is a description, and after it, whether the new element is one.
  bool isDescription(std::size_t depth) const {
    return depth >= 2 && elements_[depth - 1].space == kRdf && elements_[depth - 1].local == "Description" &&
           elements_[depth - 2].space == kRdf && elements_[depth - 2].local == "RDF";
  }

  bool open() {
    const std::size_t begin = at_++;
    Element element;
    element.name = word();
    element.names = prefixes_.size();
    struct Attribute {
      std::string_view name;
      Range whole, value;
    };
    std::vector<Attribute> attributes;
    for (;;) {
      // Taken before the blanks, so that removing the attribute takes them along.
      const std::size_t before = at_;
      at_ = std::min(text_.find_first_not_of(" \t\r\n", at_), text_.size());
      if (at_ == text_.size()) return false;
      if (text_[at_] == '>' || text_[at_] == '/') break;
      const std::string_view name = word();
      at_ = text_.find_first_of("\"'", at_);
      if (name.empty() || at_ == text_.npos) return false;
      // The quote that began the value also ends it; the other kind can stand inside.
      const std::size_t end = text_.find(text_[at_], at_ + 1);
      if (end == text_.npos) return false;
      attributes.push_back({name, {before, end + 1}, {at_ + 1, end}});
      at_ = end + 1;
      const std::string_view value = cut(text_, attributes.back().value);
      // Declarations are gathered here and names are resolved only after the loop, because a
      // prefix can be declared in the very tag that uses it, even behind its use.
      if (name == "xmlns")
        prefixes_.emplace_back("", value);
      else if (name.starts_with("xmlns:"))
        prefixes_.emplace_back(name.substr(6), value);
    }
    const bool closed = text_[at_] == '/';
    at_ = text_.find('>', at_);
    if (at_ == text_.npos) return false;
    element.content = ++at_;
    element.space = spaceOf(element.name, false);
    element.local = localOf(element.name);

    // A child of a description begins a property, and deeper elements take over its number. Value
    // and items start behind their tag and are empty for now; leave() sets their ends.
    if (isDescription(elements_.size())) {
      element.property = static_cast<int>(properties.size());
      properties.push_back(
          {std::string(element.space), std::string(element.local), false, closed, {begin, at_}, {at_, at_}, {}});
    } else if (!elements_.empty() && elements_.back().property >= 0) {
      element.property = elements_.back().property;
      if (element.space == kRdf && element.local == "li") {
        const auto language = std::ranges::find(attributes, "xml:lang", &Attribute::name);
        properties[static_cast<std::size_t>(element.property)].items.push_back(
            {{at_, at_}, language == attributes.end() ? "" : std::string(cut(text_, language->value))});
      }
    }
    if (element.space == kRdf && element.local == "RDF") rdf_ = element.name.substr(0, element.name.find(':'));
    elements_.push_back(std::move(element));
    // Descriptions can carry properties as attributes too. Those in the RDF and XML namespaces,
    // such as rdf:about, are none, nor are those whose prefix is unknown.
    if (isDescription(elements_.size())) {
      for (const Attribute& each : attributes) {
        const std::string_view space = spaceOf(each.name, true);
        if (!space.empty() && space != kRdf && space != kXml)
          properties.push_back(
              {std::string(space), std::string(localOf(each.name)), true, false, each.whole, each.value, {}});
      }
    }
    // An element that ends with its tag gets no end tag, so it is left at once with empty content.
    if (closed) leave(at_, at_);
    return true;
  }

  bool close() {
    const std::size_t begin = at_;
    at_ += 2;
    if (elements_.empty() || word() != elements_.back().name) return false;
    at_ = text_.find('>', at_);
    if (at_ == text_.npos) return false;
    leave(begin, ++at_);
    return true;
  }

  void leave(std::size_t contentEnd, std::size_t end) {
    const Element& element = elements_.back();
    // The parent has the same number as long as the element lies deeper in a property; only the
    // outermost one ends it.
    const bool inside = elements_.size() > 1 && elements_[elements_.size() - 2].property == element.property;
    if (element.property >= 0) {
      Property& property = properties[static_cast<std::size_t>(element.property)];
      if (!inside) {
        property.value.end = contentEnd;
        property.whole.end = end;
      } else if (element.space == kRdf && element.local == "li") {
        for (Property::Item& item : property.items) {
          // The start of the content tells which item this is, also when lists are nested.
          if (item.text.begin == element.content) item.text.end = contentEnd;
        }
      }
    }
    if (element.space == kRdf && element.local == "RDF") end_ = contentEnd;
    // Declarations hold only within their element, so the list goes back to its length before it.
    prefixes_.resize(element.names);
    elements_.pop_back();
  }

  std::string_view text_;
  std::size_t at_ = 0, end_ = 0;
  std::string rdf_;
  std::vector<Element> elements_;
  std::vector<std::pair<std::string_view, std::string_view>> prefixes_;
};

// The stream's text in UTF-8, and the way back to how it is encoded.
class Packet {
 public:
  explicit Packet(DKDoc* doc) : stream_(dkDictGet(doc->catalog, DKN.Metadata).asStream()) {
    DKStreamData data;
    // `text` stays empty when there is no stream or it cannot be decoded whole, and callers take
    // that for no metadata.
    if (!stream_ || dkStreamDecode(stream_, data) != 0 || data.damaged) return;
    text = std::move(data.bytes);
    // UTF-16 shows by a byte order mark or by a zero byte beside the first "<": 00 3C is
    // big-endian, 3C 00 little-endian.
    const std::string_view start = std::string_view(text).substr(0, 2);
    wide_ = start == "\xFE\xFF" || start == "\xFF\xFE" || start == std::string_view("\0<", 2) ||
            start == std::string_view("<\0", 2);
    little_ = start == "\xFF\xFE" || start == std::string_view("<\0", 2);
    if (wide_) text = istrtoUTF8(unitsOf(text));
    compressed_ = dkDictFind(stream_->dict, DKN.Filter) != nullptr;
  }

  void Store() {
    std::string bytes = text;
    if (wide_) {
      bytes.clear();
      for (const ichar unit : utf8toistr(text)) {
        const char high = static_cast<char>(unit >> 8), low = static_cast<char>(unit);
        bytes += little_ ? low : high;
        bytes += little_ ? high : low;
      }
    }
    dkStreamSetContent(stream_, bytes, compressed_);
  }

  std::string text;

 private:
  istr unitsOf(std::string_view bytes) const {
    istr units;
    for (std::size_t at = 0; at + 1 < bytes.size(); at += 2) {
      const auto a = static_cast<unsigned char>(bytes[at]), b = static_cast<unsigned char>(bytes[at + 1]);
      units += static_cast<ichar>(little_ ? b << 8 | a : a << 8 | b);
    }
    return units;
  }

  DKStream* stream_;
  bool wide_ = false, little_ = false, compressed_ = false;
};

// Replacements in a text, from its end on, so that places stay what they are.
void change(std::string& text, std::vector<std::pair<Range, std::string>> changes) {
  // The ranges must not overlap. An empty range inserts, which is how new descriptions come in.
  std::ranges::sort(changes, [](const auto& a, const auto& b) { return a.first.begin > b.first.begin; });
  for (const auto& [range, by] : changes) text.replace(range.begin, range.end - range.begin, by);
}

// ---- Values

std::string plainText(std::string_view markup) {
  // The parser wants a single root element, hence the wrapping. It also resolves entities, so
  // callers get the characters themselves.
  return ezxml_parse_str("<a>" + std::string(markup) + "</a>")->text;
}

std::string_view trimmed(std::string_view text) {
  // The length is given because the zero byte would end the literal early. For three blanks the
  // count below is 0 - 3, which wraps to a huge number, and substr cuts that to nothing.
  constexpr std::string_view kBlank(" \0\t\r\n", 5);
  const std::size_t begin = std::min(text.find_first_not_of(kBlank), text.size());
  return text.substr(begin, text.find_last_not_of(kBlank) + 1 - begin);
}

// "2026-12-24T10:00:00+01:00" from a date of the document information; empty for what is none.
std::string isoDate(std::string_view date) {
  std::int64_t seconds = 0;
  if (!pdDateParse(date, seconds)) return {};
  // The offset comes from reading the date twice. For 10:00 at +01'00' the full date means 09:00
  // and the part before the sign reads as 10:00, so the difference is 60 minutes. Without a sign
  // it stays 0.
  const std::size_t zone = date.find_first_of("+-");
  std::int64_t offset = 0;
  if (zone != date.npos) {  // what the date says less what it means
    std::int64_t local = 0;
    pdDateParse(date.substr(0, zone), local);
    offset = (local - seconds) / 60;
  }
  // With the offset added, gmtime_r gives the clock time that the date itself shows, whatever the
  // time zone of the computer.
  const std::time_t local = seconds + offset * 60;
  std::tm parts{};
  gmtime_r(&local, &parts);
  char text[64];
  const int minutes = static_cast<int>(std::abs(offset));
  std::snprintf(text, sizeof text, "%04d-%02d-%02dT%02d:%02d:%02d%c%02d:%02d", parts.tm_year + 1900, parts.tm_mon + 1,
                parts.tm_mday, parts.tm_hour, parts.tm_min, parts.tm_sec, offset < 0 ? '-' : '+', minutes / 60 % 100,
                minutes % 60);
  return text;
}

// The same moment as the document information has it.
std::string pdfDate(std::string_view iso) {
  std::string date = "D:";
  // Digits up to the seconds, then the zone from its fixed places: 2026-12-24T10:00:00+01:00
  // becomes D:20261224100000+01'00'.
  for (const char c : iso.substr(0, 19)) {
    if (vnkIsDigit(c)) date += c;
  }
  if (iso.size() >= 25) date.append(iso, 19, 3).append("'").append(iso, 23, 2).append("'");
  return date;
}

bool sameDate(std::string_view iso, std::string_view wanted) {
  // Moments are compared and not spellings, so 10:00+01:00 agrees with 09:00Z.
  std::string date;
  for (const char c : iso) {
    if (c == 'Z') break;
    // A minus starts the zone only after ten digits; before that it separates year, month and day.
    if (c == '+' || (c == '-' && date.size() >= 10)) {
      date += c;
    } else if (vnkIsDigit(c)) {
      date += c;
    } else if (c == '.') {  // parts of seconds
      break;
    }
  }
  // The loop stopped at the fraction, so the zone behind it is fetched here:
  // 2026-12-24T10:00:00.5-03:00 becomes 20261224100000-0300. A place above 10 keeps out the
  // hyphens of the date.
  const std::size_t zone = iso.find_last_of("+-");
  if (iso.find('.') != iso.npos && zone != iso.npos && zone > 10) {
    for (const char c : iso.substr(zone)) {
      if (c != ':') date += c;
    }
  }
  std::int64_t a = 0, b = 0;
  return pdDateParse(date, a) && pdDateParse(pdfDate(wanted), b) && a == b;
}

std::string markupOf(Form form, const std::string& rdf, const std::string& value) {
  // The prefix comes from the caller, as a packet may bind the RDF namespace to another one than
  // rdf.
  const std::string text = xmlText(value);
  if (form == Form::Languages)
    return "<" + rdf + ":Alt><" + rdf + ":li xml:lang=\"x-default\">" + text + "</" + rdf + ":li></" + rdf + ":Alt>";
  if (form == Form::List) return "<" + rdf + ":Seq><" + rdf + ":li>" + text + "</" + rdf + ":li></" + rdf + ":Seq>";
  return text;
}

// The value of the document information as the metadata have it; none when it has none.
std::optional<std::string> wantedValue(DKDoc* doc, const Entry& entry) {
  const DKObj value = dkDictGet(dkDocGetInfoDict(doc, false), dkNameCreate(entry.key));
  // None and an empty text differ: an empty one still overwrites a property that is there, but
  // dkDocUpdateMetadata adds no new property for it.
  if (value.type != DKType::String) return {};
  if (entry.form != Form::Date) return std::string(trimmed(istrtoUTF8(dkString2ichar(value.asString()))));
  const std::string date = isoDate(istrtoUTF8(dkString2ichar(value.asString())));
  return date.empty() ? std::optional<std::string>() : date;
}

bool agrees(const std::string& text, const Property& property, const Entry& entry, const std::string& wanted) {
  std::string value;
  if (property.items.empty()) {
    // Where a list belongs but no items stand, only empty agrees with empty. Text that stands
    // there directly is replaced by a list.
    if (entry.form == Form::Languages || entry.form == Form::List)
      return wanted.empty() && trimmed(cut(text, property.value)).empty();
    value = plainText(cut(text, property.value));
  } else {
    // The default language decides. Without it a single item counts, but several leave open which
    // one is meant, so they are replaced.
    const auto byDefault = std::ranges::find(property.items, "x-default", &Property::Item::language);
    if (byDefault == property.items.end() && property.items.size() > 1) return false;
    value = plainText(cut(text, byDefault == property.items.end() ? property.items[0].text : byDefault->text));
  }
  return entry.form == Form::Date ? sameDate(trimmed(value), wanted) : trimmed(value) == wanted;
}

}  // namespace

void dkDocUpdateMetadata(DKDoc* doc) {
  if (!dkDocGetInfoDict(doc, false)) return;
  Packet packet(doc);
  PacketReader reader(packet.text);
  // Missing metadata are not created here, and a packet that cannot be read to its end stays as it
  // is.
  if (packet.text.empty() || !reader.Run()) return;
  std::vector<std::pair<Range, std::string>> changes;
  std::string added;
  for (const Entry& entry : kEntries) {
    const std::optional<std::string> wanted = wantedValue(doc, entry);
    // An entry that is merely absent leaves the metadata alone. Only one that was removed from the
    // document information takes its property along.
    const bool removed = !wanted && dkDocGetRemovedInfo(doc).contains(entry.key);
    if (!wanted && !removed) continue;
    bool found = false;
    for (const Property& property : reader.properties) {
      if (property.space != entry.space || property.name != entry.name) continue;
      const bool isList = entry.form == Form::Languages || entry.form == Form::List;
      // An attribute cannot hold a list. It goes without setting `found`, so the property is added
      // below as an element.
      if (removed || (property.attribute && isList)) {
        changes.push_back({property.whole, ""});
        continue;
      }
      found = true;
      if (agrees(packet.text, property, entry, *wanted)) continue;
      const std::string markup = markupOf(entry.form, reader.rdf(), *wanted);
      // Such an element has no content to replace, so it is written again as a pair of tags, under
      // the name and prefix it had.
      if (property.closed) {
        const std::string name =
            packet.text.substr(property.whole.begin + 1,
                               packet.text.find_first_of(" \t\r\n/>", property.whole.begin) - property.whole.begin - 1);
        changes.push_back({property.whole, "<" + name + ">" + markup + "</" + name + ">"});
      } else {
        changes.push_back({property.value, markup});
      }
    }
    if (found || removed || wanted->empty()) continue;
    const std::string name = prefixOf(entry.space) + ":" + entry.name;
    // The new description declares its prefix itself and so does not depend on what the packet
    // declares elsewhere.
    added += "<" + reader.rdf() + ":Description " + reader.rdf() + ":about=\"\" xmlns:" + prefixOf(entry.space) +
             "=\"" + std::string(entry.space) + "\"><" + name + ">" + markupOf(entry.form, reader.rdf(), *wanted) +
             "</" + name + "></" + reader.rdf() + ":Description>\n";
  }
  if (!added.empty()) changes.push_back({{reader.end(), reader.end()}, added});
  if (changes.empty()) return;
  change(packet.text, std::move(changes));
  packet.Store();
}

std::set<std::string> dkDocGetMetadataTexts(DKDoc* doc) {
  constexpr std::string_view kHistory = "http://ns.adobe.com/xap/1.0/mm/";
  constexpr std::ptrdiff_t kFacts = 4;  // the first entries, which people read
  const Packet packet(doc);
  PacketReader reader(packet.text);
  // The result is not asked for: what was found before a malformed tag is still used.
  reader.Run();
  std::set<std::string> texts;
  std::string facts[kFacts];
  for (const Property& property : reader.properties) {
    const std::string& space = property.space;
    const auto* entry = std::ranges::find_if(
        kEntries, [&](const Entry& each) { return space == each.space && property.name == each.name; });
    // A property without an entry gives the end of the table, index 8, and goes to the other
    // branch. Entries from the fifth on go there too and are left out by their namespace.
    if (entry - kEntries < kFacts) {
      std::string& text = facts[entry - kEntries];
      if (property.items.empty()) text += trimmed(plainText(cut(packet.text, property.value)));
      for (const Property::Item& item : property.items) text += trimmed(plainText(cut(packet.text, item.text)));
    } else if (space != kDublinCore && space != kPdf && space != kBasic && space != kHistory) {
      texts.insert(space + property.name + ' ' + std::string(trimmed(plainText(cut(packet.text, property.value)))));
    }
  }
  // The inner brackets matter: key + ' ' alone would move the pointer by 32 instead of joining
  // texts.
  for (std::ptrdiff_t i = 0; i < kFacts; ++i)
    if (!facts[i].empty()) texts.insert(kEntries[i].key + (' ' + facts[i]));
  return texts;
}

DKArchiveClaim dkDocGetArchiveClaim(DKDoc* doc) {
  DKArchiveClaim claim;
  const Packet packet(doc);
  if (packet.text.find(kClaim) == std::string::npos) return claim;
  PacketReader reader(packet.text);
  reader.Run();
  for (const Property& property : reader.properties) {
    if (property.space != kClaim) continue;
    // `trimmed` gives a view, so the string it looks into needs a name that outlives it.
    const std::string value = plainText(cut(packet.text, property.value));
    const std::string_view text = trimmed(value);
    // A part is exactly one digit. Of the conformance only the first letter counts, in upper case:
    // "b" gives B. Other values leave the claim at its defaults.
    if (property.name == "part" && text.size() == 1 && vnkIsDigit(text[0])) claim.part = text[0] - '0';
    if (property.name == "conformance" && !text.empty()) claim.conformance = vnkToUpper(text[0]);
  }
  return claim;
}

void dkDocDropArchiveClaim(DKDoc* doc) {
  Packet packet(doc);
  if (packet.text.find(kClaim) == std::string::npos) return;
  PacketReader reader(packet.text);
  reader.Run();
  std::vector<std::pair<Range, std::string>> changes;
  for (const Property& property : reader.properties) {
    // Only the properties go; the description around them stays, even if nothing is left in it.
    if (property.space == kClaim) changes.push_back({property.whole, ""});
  }
  if (changes.empty()) return;
  change(packet.text, std::move(changes));
  packet.Store();
}

// ---- New metadata for an archive

namespace {

constexpr std::string_view kRights = "http://ns.adobe.com/xap/1.0/rights/";

// What else the standard knows, with the kind of list that it wants; "" for a text.
struct Kept {
  std::string_view space;
  const char* name;
  const char* list;
};
// Title, creator and description do not stand here, since they are written from the document
// information and would otherwise come twice.
constexpr Kept kKept[] = {
    {kDublinCore, "contributor", "Bag"}, {kDublinCore, "coverage", ""},     {kDublinCore, "identifier", ""},
    {kDublinCore, "language", "Bag"},    {kDublinCore, "publisher", "Bag"}, {kDublinCore, "relation", "Bag"},
    {kDublinCore, "rights", "Alt"},      {kDublinCore, "source", ""},       {kDublinCore, "subject", "Bag"},
    {kDublinCore, "type", "Bag"},        {kRights, "Certificate", ""},      {kRights, "Marked", ""},
    {kRights, "Owner", "Bag"},           {kRights, "UsageTerms", "Alt"},    {kRights, "WebStatement", ""}};

// The properties of one schema that the old metadata have and the document information hasn't.
std::string keptProperties(const std::string& old, const std::vector<Property>& properties, std::string_view space,
                           const std::string& prefix) {
  std::string out;
  for (const Kept& kept : kKept) {
    if (kept.space != space) continue;
    const auto found = std::ranges::find_if(properties, [&kept](const Property& each) {
      // The form has to fit the table: a list needs items and a text must have none. A property in
      // the other form is not kept.
      return each.space == kept.space && each.name == kept.name && each.items.empty() == !*kept.list;
    });
    if (found == properties.end()) continue;
    std::string value;
    for (const Property::Item& item : found->items) {
      const bool named = std::string_view(kept.list) == "Alt";
      value +=
          named ? "<rdf:li xml:lang=\"" + (item.language.empty() ? "x-default" : item.language) + "\">" : "<rdf:li>";
      // Entities are resolved and the text is escaped anew, so that an ampersand is not escaped
      // twice.
      value += xmlText(plainText(cut(old, item.text))) + "</rdf:li>";
    }
    if (found->items.empty())
      value = xmlText(plainText(cut(old, found->value)));
    else
      value = std::string("<rdf:") + kept.list + ">" + value + "</rdf:" + kept.list + ">";
    const std::string name = prefix + ":" + kept.name;
    out += "         <" + name + ">" + value + "</" + name + ">\n";
  }
  return out;
}

// Texts lose characters that no metadata can hold, dates get a form that every validator reads. A date of creation that
// says nothing goes.
void mendInfo(DKDoc* doc) {
  DKDict* info = dkDocGetInfoDict(doc, false);
  for (const Entry& entry : kEntries) {
    const DKName key = dkNameCreate(entry.key);
    const DKObj value = dkDictGet(info, key);
    if (value.isNull()) continue;
    if (entry.form == Form::Date) {
      const std::optional<std::string> date = wantedValue(doc, entry);
      const bool last = std::string_view(entry.key) == "ModDate";
      // A date of change that cannot be read becomes the present time.
      const std::string text = date ? pdfDate(*date) : last ? pdDateNow() : "";
      if (text.empty())
        dkDictRemove(info, key);
      else if (value.asString() != text)
        dkDictPut(info, key, DKObj(dkStringCreate(doc->pool, text)));
      continue;
    }
    istr text;
    for (const ichar c : dkString2ichar(value.asString())) {
      // This takes out tabs and line breaks too, without a blank in their place, and 0xFFFE and
      // 0xFFFF at the upper end.
      if (c >= 32 && c != 137 && c != 138 && c != 157 && c != 159 && c < 0xFFFE) text += c;
    }
    const std::string cleaned(trimmed(istrtoUTF8(text)));
    if (cleaned.empty())
      dkDictRemove(info, key);
    else if (utf8toistr(cleaned) != dkString2ichar(value.asString()))
      dkDictPut(info, key, DKObj(dkStringCreateText(doc->pool, utf8toistr(cleaned))));
  }
}

}  // namespace

// False when there is none of this part.
static bool changeConformance(DKDoc* doc, const DKArchiveClaim& claim) {
  if (dkDocGetArchiveClaim(doc).part != claim.part) return false;
  Packet packet(doc);
  PacketReader reader(packet.text);
  if (!reader.Run()) return false;
  std::vector<std::pair<Range, std::string>> changes;
  for (const Property& property : reader.properties) {
    // The text is compared as it stands, so the right letter with blanks around it is replaced as
    // well.
    if (property.space == kClaim && property.name == "conformance" &&
        cut(packet.text, property.value) != std::string(1, claim.conformance))
      changes.push_back({property.value, std::string(1, claim.conformance)});
  }
  if (changes.empty()) return true;
  change(packet.text, std::move(changes));
  packet.Store();
  return true;
}

void dkDocMakeArchiveMetadata(DKDoc* doc, const DKArchiveClaim& claim, bool keep) {
  // Has to come first, because both ways below write metadata from the document information.
  mendInfo(doc);
  // changeConformance stores its packet before dkDocUpdateMetadata decodes the stream again, so
  // the second change builds on the first.
  if (keep && changeConformance(doc, claim)) return dkDocUpdateMetadata(doc);
  // A copy that outlives the temporary Packet, since the reader keeps views into the text.
  const std::string old = Packet(doc).text;
  PacketReader reader(old);
  const bool known = reader.Run();
  // When the old packet could not be read to its end, none of its properties are taken over, not
  // even those found before that point.
  const std::vector<Property> none;
  const std::vector<Property>& properties = known ? reader.properties : none;

  std::string text =
      "<?xpacket begin=\"\xEF\xBB\xBF\" id=\"W5M0MpCehiHzreSzNTczkc9d\"?>\n"
      "<x:xmpmeta xmlns:x=\"adobe:ns:meta/\" x:xmptk=\"Adobe XMP Core 4.2.1-c041 52.342996, "
      "2008/05/07-20:48:00        \">\n"
      "   <rdf:RDF xmlns:rdf=\"" +
      std::string(kRdf) + "\">\n";
  const auto describe = [&](std::string_view space, const std::string& prefix, const std::string& content) {
    if (content.empty()) return;
    text += "      <rdf:Description rdf:about=\"\"\n            xmlns:" + prefix + "=\"" + std::string(space) +
            "\">\n" + content + "      </rdf:Description>\n";
  };
  const auto entriesOf = [&](std::string_view space) {
    std::string content;
    for (const Entry& entry : kEntries) {
      const std::optional<std::string> value = entry.space == space ? wantedValue(doc, entry) : std::nullopt;
      if (!value) continue;
      const std::string name = prefixOf(space) + ":" + entry.name;
      content += "         <" + name + ">" + markupOf(entry.form, "rdf", *value) + "</" + name + ">\n";
    }
    return content;
  };
  // The format is written in any case, so this description is never empty; the others are left out
  // when they have no content.
  describe(kDublinCore, "dc",
           "         <dc:format>application/pdf</dc:format>\n" + entriesOf(kDublinCore) +
               keptProperties(old, properties, kDublinCore, "dc"));
  describe(kBasic, "xmp", entriesOf(kBasic));
  describe(kPdf, "pdf", entriesOf(kPdf));
  describe(kRights, "xmpRights", keptProperties(old, properties, kRights, "xmpRights"));
  describe(kClaim, "pdfaid",
           "         <pdfaid:part>" + std::to_string(claim.part) + "</pdfaid:part>\n" +
               "         <pdfaid:conformance>" + claim.conformance + "</pdfaid:conformance>\n");
  text += "   </rdf:RDF>\n</x:xmpmeta>\n<?xpacket end=\"w\"?>";

  DKDict* dict = dkDictCreate(doc, doc->pool);
  dkDictPut(dict, DKN.Type, DKObj(DKN.Metadata));
  dkDictPut(dict, DKN.Subtype, DKObj(dkNameCreate("XML")));
  const DKRef ref = dkDocAddObj(doc, DKObj(dkStreamCreate(doc, doc->pool, dict, text, false)));
  // The catalog refers to the new stream from here on, so a later Packet reads this one.
  dkDictPut(doc->catalog, DKN.Metadata, DKObj::Ref(ref));
}
