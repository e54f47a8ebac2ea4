// Styles of exports: which markup stands around what. They are texts in the format of settings files.
//
//   [PARA]                       what stands around a paragraph; its macros are expanded for each
//   Start =<P>;
//   End =</P>\n;
//   [BASE]                       the style that this one changes
//   Style =html;
//   [PIC +images -captions]      counts only with some settings and without others, and then in place of [PIC]
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct VNKMarkup {
  std::string start, end;
  int nesting = 0;      ///< markup of a higher level stands within that of a lower one
  bool forced = false;  ///< written also where the style has turned off that of sections
};

class VNKStyle {
 public:
  /// Reads a style. `isOn` tells whether a setting that a section names is on. Returns 0 or an error code.
  int Load(std::string_view text, const std::function<bool(std::string_view)>& isOn);

  /// Empty when the style has none.
  const VNKMarkup& GetMarkup(std::string_view section) const;
  /// Another value, empty when absent.
  const std::string& GetText(std::string_view section, std::string_view key) const;
  /// A switch of a section: a number, or a text with "true" in it. `otherwise`: when it is absent.
  bool IsOn(std::string_view section, std::string_view key, bool otherwise) const;
  /// All keys of a section, with their values.
  std::vector<std::pair<std::string, std::string>> GetEntries(std::string_view section) const;

 private:
  std::map<std::string, VNKMarkup, std::less<>> markups_;
  std::map<std::string, std::string, std::less<>> texts_;  ///< by "SECTION/key"
};

/// The text of a style by its name, empty for an unknown one: a file "NAME.cfg" in the folder for styles, which people
/// may have changed, else what came with the program.
std::string vnkStyleFind(std::string_view name);
/// Called once, before anything is exported. Without it only the program's own styles are known.
void vnkStyleSetFolder(const std::string& folder);
