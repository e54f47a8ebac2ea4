// Only texts that stand in the brackets of such a call are names: elsewhere the same word may be what somebody types.
#include "dkd/form/dkscriptnames.h"

#include <algorithm>
#include <vector>

#include "global/vnkutils.h"

namespace {

struct Taker {
  istrview name;
  int others = 0;  // arguments ahead of the names
};
// In AFSimple_Calculate("SUM", "A, B") the first argument tells how to calculate and must not be
// renamed, hence the 1.
constexpr Taker kTakers[] = {{u"getField"}, {u"resetForm"}, {u"AFSimple_Calculate", 1}};

// Goes through the script once, from front to back: each step copies a piece or puts a new name in
// its place, and moves `at_` past it. An object is good for one run, which gives its output away.
class Renamer {
 public:
  Renamer(istrview script, const std::function<istr(istrview)>& renamed, const std::function<istr()>& all)
      : script_(script), renamed_(renamed), all_(all) {}

  istr Run() {
    // A comment that doesn't end is copied to the end of the script: the smaller value is then the
    // size less 2, where adding 2 to npos would wrap around.
    while (at_ < script_.size()) {
      const char16_t c = script_[at_];
      if (script_.substr(at_, 2) == u"//")
        CopyTo(script_.find_first_of(u"\r\n", at_));
      else if (script_.substr(at_, 2) == u"/*")
        CopyTo(std::min(script_.find(u"*/", at_ + 2), script_.size() - 2) + 2);
      else if (c == u'"' || c == u'\'')
        Text(c);
      else if (c == u'(')
        Open();
      else
        Other(c);
    }
    return std::move(out_);
  }

 private:
  // One open round bracket. `taker` is null where no names are expected; `arguments` counts the
  // commas passed so far.
  struct Call {
    const Taker* taker;
    int arguments = 0;
  };

  void CopyTo(std::size_t end) {
    end = std::min(end, script_.size());
    out_ += script_.substr(at_, end - at_);
    at_ = end;
  }

  void Other(char16_t c) {
    if (c == u')' && !calls_.empty()) calls_.pop_back();
    if (c == u',' && !calls_.empty()) ++calls_.back().arguments;
    CopyTo(at_ + 1);
  }

  void Open() {
    const auto isLetter = [](char16_t c) { return c == u'_' || c == u'$' || (c < 128 && std::isalnum(c)) || c >= 128; };
    // The word ahead of the bracket is read backwards, so `this.getField (` gives "getField".
    std::size_t end = at_, start;
    while (end > 0 && script_[end - 1] == u' ') --end;
    for (start = end; start > 0 && isLetter(script_[start - 1]);) --start;
    const istrview name = script_.substr(start, end - start);
    const Taker* taker = std::ranges::find(kTakers, name, &Taker::name);
    // A plain bracket or an Array within an argument that takes names takes them, too, and from
    // its first item on: hence the entry for getField, which has no arguments ahead.
    if (taker == std::end(kTakers)) taker = nullptr;
    // new Array("A", "B")
    if (!taker && (name.empty() || name == u"Array") && !calls_.empty() && TakesNames()) taker = &kTakers[0];
    calls_.push_back({taker});
    CopyTo(at_ + 1);
    const std::size_t next = script_.find_first_not_of(u" \t\r\n", at_);
    // Just the names are put in; the closing bracket is copied by the next round.
    if (name == u"resetForm" && next != script_.npos && script_[next] == u')') out_ += all_();
  }

  bool TakesNames() const {
    return !calls_.empty() && calls_.back().taker && calls_.back().arguments >= calls_.back().taker->others;
  }

  void Text(char16_t quote) {
    const std::size_t start = at_ + 1;
    istr text;
    std::size_t end = start;
    for (; end < script_.size() && script_[end] != quote && script_[end] != u'\n'; ++end) {
      // The letter behind a backslash is taken without it, so a quote written that way doesn't end
      // the text.
      if (script_[end] == u'\\' && end + 1 < script_.size()) ++end;
      text += script_[end];
    }
    const istr name = TakesNames() ? Renamed(text) : istr();
    // A text that stays is copied from the script, with its own backslashes.
    if (name.empty()) return CopyTo(end + 1);
    out_ += dkScriptQuote(name, quote);
    at_ = std::min(end + 1, script_.size());
  }

  // One name, or several with commas between.
  istr Renamed(istrview text) {
    // The whole text is asked for first, as a name could hold a comma itself.
    if (istr whole = renamed_(text); !whole.empty()) return whole;
    if (text.find(u',') == text.npos) return {};
    istr list;
    bool changed = false;
    // The end is included, so that an empty last item, as in "A,", keeps its comma.
    for (std::size_t at = 0; at <= text.size();) {
      const std::size_t end = std::min(text.find(u',', at), text.size());
      const std::size_t start = std::min(text.find_first_not_of(u' ', at), end);
      const istrview old = text.substr(start, end - start);
      const istr name = renamed_(old);
      changed |= !name.empty();
      if (at > 0) list += u", ";
      list += name.empty() ? istr(old) : name;
      at = end + 1;
    }
    return changed ? list : istr();
  }

  istrview script_;
  const std::function<istr(istrview)>& renamed_;
  const std::function<istr()>& all_;
  std::size_t at_ = 0;
  std::vector<Call> calls_;
  istr out_;
};

}  // namespace

istr dkScriptRenameFields(istrview script, const std::function<istr(istrview name)>& renamed,
                          const std::function<istr()>& all) {
  return Renamer(script, renamed, all).Run();
}

istr dkScriptQuote(istrview text, char16_t quote) {
  istr quoted(1, quote);
  for (const char16_t c : text) {
    // Gives back the backslashes that Text() took off: O'Neil in single quotes becomes 'O\'Neil'.
    if (c == quote || c == u'\\') quoted += u'\\';
    quoted += c;
  }
  return quoted + quote;
}
