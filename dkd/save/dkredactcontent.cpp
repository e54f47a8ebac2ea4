/*
 * Takes redacted words out of data that is never drawn: names, property dictionaries and comments
 * in page content, and notes in JPEG and JPEG 2000 pictures. Page content is walked once from
 * front to back by UnseenTokens, and ContentRedactor builds a new string from the untouched bytes
 * and the replacements. Pictures are edited in place instead: JPEG segments are cut out, JPEG 2000
 * notes are blanked at the same length. The redacting functions return whether anything changed,
 * while dkContentGetSeenLength uses the same walk to measure how far content could be understood.
 */
#include "dkd/save/dkredactcontent.h"

#include <algorithm>

#include "dkd/file/dkscan.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/save/dkredact.h"
#include "global/vnkutils.h"

namespace {

// The tokens of page content that nobody sees: names, properties and comments.
class UnseenTokens {
 public:
  explicit UnseenTokens(std::string_view content) : content_(content) {}

  /// Moves on to the next one. False at the end, or where a text or dictionary begins that nothing closes.
  bool Next() {
    // Each round starts where the last token ended. On failure at_ stays at the unclosed opener,
    // otherwise it ends at the content's size, which is what begin() then reports.
    for (at_ = end_; at_ < content_.size(); at_ = end_) {
      switch (content_[at_]) {
        case '(':
          end_ = behindText();
          if (end_ == at_) return false;
          break;
        case '<':
          if (content_.substr(at_, 2) == "<<") return (end_ = behindProperties()) != at_;
          // A hex string without '>' runs to the end: find gives npos, and taking the minimum
          // before adding 1 keeps that from wrapping to 0.
          end_ = std::min(content_.find('>', at_), content_.size() - 1) + 1;
          break;
        case '%':
          // The line break stays outside the token, so a replaced comment still ends before the
          // operators on the next line.
          end_ = std::min(content_.find_first_of("\r\n", at_), content_.size());
          return true;
        case '/':
          end_ = behindWord(at_ + 1);
          return true;
        default:
          // Spaces and brackets aren't regular characters, so behindWord doesn't move for them;
          // the maximum steps over one byte and keeps the loop going.
          end_ = std::max(behindWord(at_), at_ + 1);
          if (content_.substr(at_, end_ - at_) == "ID") end_ = behindPicture();
      }
    }
    return false;
  }

  std::size_t begin() const { return at_; }  ///< at the end, so much was understood
  std::size_t end() const { return end_; }

 private:
  std::size_t behindWord(std::size_t at) const {
    while (at < content_.size() && dkIsRegular(static_cast<unsigned char>(content_[at]))) ++at;
    return at;
  }

  // Parentheses nest, and a backslash takes the next byte out of the count. In "(a(b)\))" the
  // depth goes 1, 2, 1, skips the escaped one and reaches 0 at the last byte, giving 8. Returns
  // at_ when nothing closes the text.
  std::size_t behindText() const {
    int open = 0;
    for (std::size_t at = at_; at < content_.size(); ++at) {
      if (content_[at] == '\\')
        ++at;
      else if (content_[at] == '(')
        ++open;
      else if (content_[at] == ')' && --open == 0)
        return at + 1;
    }
    return at_;
  }

  std::size_t behindProperties() const {
    DKScanner scanner(content_.substr(at_));
    DKObj value;
    return scanner.Value(value, false) && !scanner.cutShort() ? at_ + scanner.position() : at_;
  }

  // The data of a picture can look like anything.
  std::size_t behindPicture() {
    // The end of the content counts as space, so an "EI" in the last two bytes still closes a
    // picture.
    const auto isSpace = [&](std::size_t at) {
      return at >= content_.size() || dkIsSpace(static_cast<unsigned char>(content_[at]));
    };
    if (noMorePictures_) return end_;
    for (std::size_t mark = content_.find("EI", end_); mark != std::string_view::npos;
         mark = content_.find("EI", mark + 1)) {
      // "EI" must stand alone: in "ID xEIy EI Q" the first is refused because of the x before it,
      // and the second ends the picture. Without any, reading goes on right behind "ID".
      if (isSpace(mark - 1) && isSpace(mark + 2)) return mark + 2;
    }
    noMorePictures_ = true;
    return end_;
  }

  std::string_view content_;
  std::size_t at_ = 0, end_ = 0;
  bool noMorePictures_ = false;  ///< none ends behind this place: it isn't searched for again
};

class ContentRedactor {
 public:
  ContentRedactor(DKDoc* doc, std::string_view content, const std::function<DKName(DKName)>& rename)
      : doc_(doc), content_(content), tokens_(content), rename_(rename) {}

  bool Run(std::string& changed) {
    while (tokens_.Next()) {
      const char kind = content_[tokens_.begin()];
      kind == '/' ? changeName() : kind == '%' ? changeComment() : changeProperties();
    }
    // A replacement always moves done_ behind a token, so 0 means that there was none.
    if (done_ == 0) return false;
    // The caller passes the string that content_ looks into, so the rest must be copied before the
    // assignment overwrites it. The views can't be used after this.
    changed = out_.append(content_, done_);
    return true;
  }

 private:
  // Relies on tokens coming in ascending order: copies what lies between the last replacement and
  // this token, then skips the token itself.
  void replace(std::string_view by) {
    out_.append(content_, done_, tokens_.begin() - done_).append(by);
    done_ = tokens_.end();
  }

  void changeComment() {
    std::string text(content_.substr(tokens_.begin(), tokens_.end() - tokens_.begin()));
    if (dkUTF8Redact(doc_, text)) replace(text);
  }

  void changeProperties() {
    VNKChain scratch;
    DKScanner scanner(content_.substr(tokens_.begin()));
    scanner.SetTarget(nullptr, scratch);
    DKObj value;
    // The result needs no test, as Next() stopped here only after the same call had succeeded.
    scanner.Value(value, false);
    bool found = false;
    DKValueWriter writer;
    writer.changeText = [&](DKName key, std::string& bytes) { found |= dkStringRedact(doc_, key, bytes); };
    std::string text;
    writer.Append(text, value);
    // The rewritten dictionary is used only if a string in it changed; otherwise the original
    // bytes stay as they were.
    if (found) replace(text);
  }

  void changeName() {
    VNKChain scratch;
    DKScanner scanner(content_.substr(tokens_.begin()));
    scanner.SetTarget(nullptr, scratch);
    DKObj value;
    scanner.Value(value, false);
    const DKName renamed = rename_(value.asName());
    // The scanner now stands behind the name, and isGiven reads on from there to the operator.
    // Only the name is replaced, however far that looks ahead.
    if (renamed == value.asName() || !isGiven(scanner)) return;
    std::string text;
    dkAppendName(text, renamed);
    replace(text);
  }

  // Whether what stands before the scanner names a mark, its properties, or an object. Fonts and colours keep theirs.
  static bool isGiven(DKScanner& scanner) {
    const auto accepts = [&](std::initializer_list<const char*> words) {
      return std::any_of(words.begin(), words.end(), [&](const char* word) { return scanner.Accept(word); });
    };
    if (accepts({"Do", "BMC", "MP", "BDC", "DP"})) return true;
    // The name may be the first of two operands, as in "/Tag /Props BDC" or "/Tag <<...>> BDC".
    // For "/F1 12 Tf" the next byte is a digit, so the font name stays. '<' can also begin a hex
    // string, hence the type check below.
    if (scanner.atEnd() || (*scanner.at() != '/' && *scanner.at() != '<')) return false;
    DKObj properties;
    return scanner.Value(properties, false) && (properties.type == DKType::Name || properties.type == DKType::Dict) &&
           accepts({"BDC", "DP"});
  }

  DKDoc* doc_;
  std::string_view content_;
  UnseenTokens tokens_;
  const std::function<DKName(DKName)>& rename_;
  std::string out_;
  std::size_t done_ = 0;  ///< so much is in the output already
};

}  // namespace

bool dkContentRedact(DKDoc* doc, std::string& content, const std::function<DKName(DKName)>& rename) {
  return ContentRedactor(doc, content, rename).Run(content);
}

std::size_t dkContentGetSeenLength(std::string_view content) {
  UnseenTokens tokens(content);
  while (tokens.Next())
    ;
  // For "q (ab" this is 2, the place of the parenthesis that nothing closes.
  return tokens.begin();
}

bool dkJPEGRedactNotes(DKDoc* doc, std::string& jpeg) {
  const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(jpeg[at]); };
  // The segment 0xEE lies within the range of notes but is kept, since decoders may need its
  // colour transform to show the right colours.
  constexpr unsigned char kMark = 0xFF, kFirstNote = 0xE1, kLastNote = 0xEF, kColours = 0xEE, kComment = 0xFE,
                          kScan = 0xDA;
  bool found = false;
  // Starts behind the two-byte start mark and stops at the scan, where compressed data follows
  // that isn't made of such segments.
  for (std::size_t at = 2; at + 4 <= jpeg.size() && byte(at) == kMark && byte(at + 1) != kScan;) {
    const unsigned char kind = byte(at + 1);
    if (kind == kMark) {  // any number of these may stand before a mark
      ++at;
      continue;
    }
    // The stored length counts its own two bytes but not the mark: 01 02 gives 2 + 256 + 2 = 260.
    const std::size_t length = 2u + byte(at + 2) * 256u + byte(at + 3);
    const bool note = (kind >= kFirstNote && kind <= kLastNote && kind != kColours) || kind == kComment;
    if (note && dkBytesHaveRedacted(doc, std::string_view(jpeg).substr(at, length))) {
      // The next segment slides to this place, so at must not move.
      jpeg.erase(at, length);
      found = true;
    } else {
      at += length;
    }
  }
  return found;
}

namespace {

// A picture in JPEG 2000 stands in boxes, which may name places in each other: what goes leaves its room behind.
class JPXNotes {
 public:
  JPXNotes(DKDoc* doc, std::string& jpx) : doc_(doc), jpx_(jpx) {}

  bool Redact() {
    constexpr std::string_view kBareStart("\xFF\x4F\xFF\x51", 4);
    jpx_.starts_with(kBareStart) ? redactPicture(0, jpx_.size()) : redactBoxes(0, jpx_.size(), 0);
    return found_;
  }

 private:
  std::uint32_t mark(std::size_t at) const {
    return vnkReadU16BE(reinterpret_cast<const unsigned char*>(jpx_.data()) + at);
  }
  std::uint32_t number(std::size_t at) const { return mark(at) << 16 | mark(at + 2); }

  void redactBoxes(std::size_t at, std::size_t end, int depth) {
    constexpr std::size_t kHead = 8, kLongHead = 16;
    constexpr int kDeepest = 8;
    while (depth < kDeepest && end - at >= kHead) {
      std::uint64_t length = number(at);
      const bool isLong = length == 1 && end - at >= kLongHead;
      const std::size_t head = isLong ? kLongHead : kHead;
      if (isLong) length = std::uint64_t{number(at + 8)} << 32 | number(at + 12);
      // Clamping keeps at from passing end, so the unsigned end - at in the loop can't wrap.
      if (length == 0 || length > end - at) length = end - at;  // up to the end
      // A box shorter than its own head would give a range that ends before it begins.
      if (length < head) return;
      redactBox(at + 4, at + head, at + length, depth);
      at += length;
    }
  }

  void redactBox(std::size_t kind, std::size_t at, std::size_t end, int depth) {
    const std::string name = jpx_.substr(kind, 4);
    if (name == "jp2c") return redactPicture(at, end);
    if (name == "jp2h" || name == "jpch" || name == "jplh") return redactBoxes(at, end, depth + 1);
    for (const char* note : {"xml ", "uuid", "uinf", "asoc", "lbl ", "jp2i"}) {
      // The lengths stay as they are, and the kind "free" makes readers skip the blanks instead of
      // parsing them.
      if (name == note && clear(at, end)) jpx_.replace(kind, 4, "free");
    }
  }

  // Comments stand before the first tile, and before the data of each.
  void redactPicture(std::size_t at, std::size_t end) {
    constexpr unsigned kComment = 0xFF64, kTile = 0xFF90, kData = 0xFF93;
    constexpr std::size_t kCommentHead = 6;
    std::size_t next = end;  // tile
    // Skips the start mark. The test at < end comes first, because this step can pass the end of a
    // very short box.
    for (at += 2; at < end && end - at >= 4;) {
      const unsigned kind = mark(at);
      if (kind == kData) {
        if (next <= at) return;  // the lengths are wrong, and would lead here again
        at = next;
        continue;
      }
      const std::size_t length = 2u + mark(at + 2);
      if (kind < 0xFF00 || length < 4 || length > end - at) return;
      if (kind == kTile && length >= 12) {
        const std::size_t tile = number(at + 6);
        // A tile's length counts from its own mark: 500 at place 100 leads to 600. Zero or an
        // impossible length means up to the end.
        next = tile > length && tile < end - at ? at + tile : end;
      }
      // The mark, the length and the two bytes that tell the kind of comment stay; only its text
      // is blanked.
      if (kind == kComment && length > kCommentHead) clear(at + kCommentHead, at + length);
      at += length;
    }
  }

  bool clear(std::size_t at, std::size_t end) {
    if (!dkBytesHaveRedacted(doc_, std::string_view(jpx_).substr(at, end - at))) return false;
    std::fill(jpx_.begin() + static_cast<std::ptrdiff_t>(at), jpx_.begin() + static_cast<std::ptrdiff_t>(end), ' ');
    return found_ = true;
  }

  DKDoc* doc_;
  std::string& jpx_;
  bool found_ = false;
};

}  // namespace

bool dkJPXRedactNotes(DKDoc* doc, std::string& jpx) {
  return JPXNotes(doc, jpx).Redact();
}
