/*
 * Replaces bracketed calls in a text by what registered functions append. expand copies plain text
 * and hands a single "[" to call, which lets split cut the call into words, expands the arguments
 * through expand one level deeper, and then runs the function. One position runs through the text,
 * and split moves it behind the closing bracket. Errors return at once, and what was appended
 * before them stays in the output.
 */
#include "talvek3/macros/srep.h"

#include <algorithm>
#include <ctime>
#include <utility>

#include "global/vnkerror.h"

namespace {

constexpr int kTooManyArguments = 7, kMissingQuote = 8, kUnknownMacro = 9;  // error codes
constexpr int kDeepest = 50;
constexpr std::size_t kMostArguments = 9, kLongestName = 100;
constexpr std::string_view kBlanks = " \t\n\v\f\r";

bool isBlank(char c) {
  return kBlanks.find(c) != std::string_view::npos;
}

// Takes a call apart, from behind its "[" to behind its "]". Quotes keep blanks and brackets together and are dropped;
// a backslash stays, and keeps the character behind it from meaning anything.
int split(std::string_view text, std::size_t& at, Srep::Arguments& words) {
  while (at < text.size() && isBlank(text[at])) ++at;
  const std::size_t start = at;
  std::string word;
  int level = 1;
  for (; at < text.size(); ++at) {
    const char c = text[at];
    // A quote opens only behind the first character of the call; at its start it is a character
    // like others.
    if ((c == '\'' || c == '"') && at > start) {
      for (++at; at < text.size() && (text[at] != c || text[at - 1] == '\\'); ++at) word += text[at];
      if (at == text.size()) return vnkErrorSet(kMissingQuote, "Missing quotation mark in macro");
    } else if (c == '\\' && at + 1 < text.size()) {
      word += c;
      word += text[++at];
    } else if (text.substr(at, 2) == "[[") {
      // Stays doubled, since an argument is expanded later, and that makes one "[" of it.
      word += "[[";
      ++at;
    } else if (c == ']' && --level == 0) {
      break;
    } else if (isBlank(c) && level == 1) {
      while (at + 1 < text.size() && isBlank(text[at + 1])) ++at;
      words.push_back(std::move(word));
      word.clear();
      if (words.size() > kMostArguments) return vnkErrorSet(kTooManyArguments, "Too many arguments in macro");
    } else {
      // Inner brackets stay in the word together with their blanks, so "[A [B 1] 2]" gives "A",
      // "[B 1]" and "2".
      level += c == '[';
      word += c;
    }
  }
  if (at == text.size())
    return vnkErrorSet(VNK_BAD_EXPRESSION, "Missing ']' from '%s' macro",
                       words.empty() ? word.c_str() : words[0].c_str());
  ++at;
  // A blank before "]" leaves an empty last word, which is dropped. "[]" still gives one empty
  // word, as call takes the first as the name.
  if (!word.empty() || words.empty()) words.push_back(std::move(word));
  return 0;
}

}  // namespace

void Srep::Push(std::string name, Generate generate) {
  macros_.try_emplace(std::move(name), std::move(generate));
}

int Srep::expand(std::string_view text, std::string& out, int depth) const {
  // The depth grows by one for arguments within arguments; this bounds the recursion through call.
  if (depth > kDeepest) return vnkErrorSet(VNK_LIMIT, "Macros are nested too deeply");
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t open = std::min(text.find('[', at), text.size());
    out += text.substr(at, open - at);
    at = open + 1;
    if (open == text.size()) break;
    if (at < text.size() && text[at] == '[') {
      out += '[';
      ++at;
    } else if (const int error = call(text, at, out, depth)) {
      return error;
    }
  }
  return 0;
}

int Srep::call(std::string_view text, std::size_t& at, std::string& out, int depth) const {
  Arguments words;
  if (const int error = split(text, at, words)) return error;
  const std::string name = std::move(words.front());
  words.erase(words.begin());
  if (name.size() > kLongestName) return vnkErrorSet(VNK_SYNTAX, "Macro too long : '%s'", name.c_str());
  const auto found = macros_.find(name);
  if (found == macros_.end()) return vnkErrorSet(kUnknownMacro, "Unknown macro encountered: %s", name.c_str());
  for (std::string& each : words) {
    std::string value;
    if (const int error = expand(each, value, depth + 1)) return error;
    each = std::move(value);
  }
  return found->second(words, out);
}

void srepAddDates(Srep& macros, const std::function<void(const std::string& utf8, std::string& out)>& append) {
  constexpr std::time_t kDay = 86400;
  for (const auto& [name, days] : {std::pair{"TODAY", 0}, {"TOMORROW", 1}, {"YESTERDAY", -1}}) {
    // append is copied into each function, as these stay in macros after this call has returned.
    macros.Push(name, [append, name = name, days = days](const Srep::Arguments& arguments, std::string& out) {
      if (arguments.size() > 1) return vnkErrorSet(kTooManyArguments, "Too many arguments for macro '%s'", name);
      const std::time_t day = std::time(nullptr) + days * kDay;
      std::tm parts{};
      localtime_r(&day, &parts);
      char text[101];
      const std::string form = arguments.empty() ? "%d/%m/%Y" : arguments[0];
      // strftime gives 0 when the result needs more than the 100 bytes that fit before the final
      // zero; then an empty text is appended.
      append({text, std::strftime(text, sizeof text, form.c_str(), &parts)}, out);
      return 0;
    });
  }
}
