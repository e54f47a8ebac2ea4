#include "dkd/save/dkredactcontent.h"

#include <algorithm>

#include "dkd/file/dkscan.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/save/dkredact.h"

namespace {

// The tokens of page content that nobody sees: names, properties and comments.
class UnseenTokens {
 public:
  explicit UnseenTokens(std::string_view content) : content_(content) {}

  /// Moves on to the next one. False at the end, or where a text begins that nothing closes.
  bool Next() {
    for (at_ = end_; at_ < content_.size(); at_ = end_) {
      switch (content_[at_]) {
        case '(':
          end_ = behindText();
          if (end_ == at_) return false;
          break;
        case '<':
          end_ = at_ + 2;
          if (content_.substr(at_, 2) == "<<") return true;
          end_ = std::min(content_.find('>', at_), content_.size() - 1) + 1;
          break;
        case '%':
          end_ = std::min(content_.find_first_of("\r\n", at_), content_.size());
          return true;
        case '/':
          end_ = behindWord(at_ + 1);
          return true;
        default:
          end_ = std::max(behindWord(at_), at_ + 1);
          if (content_.substr(at_, end_ - at_) == "ID") end_ = behindPicture();
      }
    }
    return false;
  }

  std::size_t begin() const { return at_; }  ///< at the end, so much was understood
  std::size_t end() const { return end_; }
  /// Of a dictionary, the end is known to who reads it.
  void GoOn(std::size_t end) { end_ = end; }

 private:
  std::size_t behindWord(std::size_t at) const {
    while (at < content_.size() && dkIsRegular(static_cast<unsigned char>(content_[at]))) ++at;
    return at;
  }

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

  // The data of a picture can look like anything.
  std::size_t behindPicture() const {
    const auto isSpace = [&](std::size_t at) {
      return at >= content_.size() || dkIsSpace(static_cast<unsigned char>(content_[at]));
    };
    for (std::size_t mark = content_.find("EI", end_); mark != std::string_view::npos;
         mark = content_.find("EI", mark + 1)) {
      if (isSpace(mark - 1) && isSpace(mark + 2)) return mark + 2;
    }
    return end_;
  }

  std::string_view content_;
  std::size_t at_ = 0, end_ = 0;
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
    if (done_ == 0) return false;
    changed = out_.append(content_, done_);
    return true;
  }

 private:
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
    if (!scanner.Value(value, false) || scanner.cutShort()) return;
    tokens_.GoOn(tokens_.begin() + scanner.position());
    bool found = false;
    DKValueWriter writer;
    writer.changeText = [&](DKName key, std::string& bytes) { found |= dkStringRedact(doc_, key, bytes); };
    std::string text;
    writer.Append(text, value);
    if (found) replace(text);
  }

  void changeName() {
    VNKChain scratch;
    DKScanner scanner(content_.substr(tokens_.begin()));
    scanner.SetTarget(nullptr, scratch);
    DKObj value;
    scanner.Value(value, false);
    const DKName renamed = rename_(value.asName());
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
  return tokens.begin();
}

bool dkJPEGRedactNotes(DKDoc* doc, std::string& jpeg) {
  const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(jpeg[at]); };
  constexpr unsigned char kMark = 0xFF, kFirstNote = 0xE1, kLastNote = 0xEF, kColours = 0xEE, kComment = 0xFE,
                          kScan = 0xDA;
  bool found = false;
  for (std::size_t at = 2; at + 4 <= jpeg.size() && byte(at) == kMark && byte(at + 1) != kScan;) {
    const std::size_t length = 2u + byte(at + 2) * 256u + byte(at + 3);
    const unsigned char kind = byte(at + 1);
    const bool note = (kind >= kFirstNote && kind <= kLastNote && kind != kColours) || kind == kComment;
    if (note && dkBytesHaveRedacted(doc, std::string_view(jpeg).substr(at, length))) {
      jpeg.erase(at, length);
      found = true;
    } else {
      at += length;
    }
  }
  return found;
}
