// The macros of styles, file names and settings: "[FONTSIZE rtf]" in a text stands for what the macro of that name
// gives.
//
//   [NAME argument 'one argument' [OTHER 1]]      arguments are expanded first, the innermost before those around
//   [[                                            a "["
//
// Only the text of a style is expanded, never what a macro gives: that may come from a document.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

class Srep {
 public:
  using Arguments = std::vector<std::string>;
  /// Appends what the macro stands for. Returns 0 or an error code.
  using Generate = std::function<int(const Arguments& arguments, std::string& out)>;

  /// The first one of a name counts.
  void Push(std::string name, Generate generate);
  /// Appends a text (UTF-8) with its macros replaced. Returns 0 or an error code.
  int Expand(std::string_view text, std::string& out) const { return expand(text, out, 0); }

 private:
  int expand(std::string_view text, std::string& out, int depth) const;
  int call(std::string_view text, std::size_t& at, std::string& out, int depth) const;

  std::map<std::string, Generate, std::less<>> macros_;
};

/// Days in a form that people can ask for: "[TODAY]", "[TOMORROW %A]", "[YESTERDAY]". `append` knows how texts are
/// written.
void srepAddDates(Srep& macros, const std::function<void(const std::string& utf8, std::string& out)>& append);
