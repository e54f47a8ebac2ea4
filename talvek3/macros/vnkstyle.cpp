/*
 * Builds one table of texts and one of markups from a style and the style it is based on. Load
 * goes into the base first and writes its own sections over it, so later values win; the Get
 * methods then just look up. vnkStyleFind supplies the text of the base, and reads from the folder
 * that vnkStyleSetFolder has set before.
 */
#include "talvek3/macros/vnkstyle.h"

#include <algorithm>
#include <charconv>
#include <vector>

#include "global/prefs.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "talvek3/macros/styletexts.h"

namespace {

// "PIC +images -captions": the name, and whether the conditions hold.
bool takeConditions(std::string& name, const std::function<bool(std::string_view)>& isOn) {
  bool holds = true;
  // Conditions are cut off from the right until the last word has no sign, so a name may hold
  // blanks itself. "PIC -captions" holds when isOn gives false for "captions".
  for (std::size_t at = name.find_last_of(' '); at != std::string::npos; at = name.find_last_of(' ')) {
    const std::string_view condition = std::string_view(name).substr(at + 1);
    if (!condition.starts_with('+') && !condition.starts_with('-')) break;
    holds = holds && isOn(condition.substr(1)) == condition.starts_with('+');
    name.resize(at);
  }
  return holds;
}

// A number, or a text with "true" in it.
bool isTrue(const std::string& text) {
  // With a digit in front the number decides: "0" is off, "12" is on. Otherwise "true" may stand
  // anywhere, in capitals or not.
  if (!text.empty() && vnkIsDigit(text[0])) return std::atoi(text.c_str()) != 0;
  return vnkStrLower(text).find("true") != std::string::npos;
}

}  // namespace

int VNKStyle::Load(std::string_view text, const std::function<bool(std::string_view)>& isOn) {
  Prefs prefs;
  if (const int error = prefsParse(prefs, text)) return error;
  // The comparison keeps a style that names itself as its base from loading itself without end.
  if (const std::string base = prefsGetStr(prefs, "BASE", "Style"); !base.empty() && vnkStyleFind(base) != text)
    if (const int error = Load(vnkStyleFind(base), isOn)) return error;
  std::vector<const PrefsSection*> sections;
  for (const PrefsSection& each : prefs.sections) sections.push_back(&each);
  // Those without conditions are the shortest of their name, and the others replace what they say.
  std::ranges::stable_sort(sections, {}, [](const PrefsSection* each) { return each->name().size(); });
  for (const PrefsSection* section : sections) {
    std::string name = section->name();
    if (!takeConditions(name, isOn)) continue;
    // Replaces key by key: what a section with conditions doesn't mention stays as the one without
    // them, or the base, had it.
    for (const PrefsEntry& entry : section->entries()) texts_[name + '/' + entry.key] = istrtoUTF8(entry.value);
    if (!section->Find("Start")) continue;
    VNKMarkup& markup = markups_[name];
    // Start and End go together: a section with a Start but no End gets an empty end, even if the
    // base had one. The level and the force come from the merged texts, so they may be inherited.
    markup = {GetText(name, "Start"), section->Find("End") ? GetText(name, "End") : std::string()};
    const std::string& nesting = GetText(name, "Nesting Level");
    // The level stays 0 when the text is no number.
    std::from_chars(nesting.data(), nesting.data() + nesting.size(), markup.nesting);
    markup.forced = isTrue(GetText(name, "Force Output"));
  }
  return 0;
}

const VNKMarkup& VNKStyle::GetMarkup(std::string_view section) const {
  static const VNKMarkup kNone;
  const auto found = markups_.find(section);
  return found == markups_.end() ? kNone : found->second;
}

const std::string& VNKStyle::GetText(std::string_view section, std::string_view key) const {
  static const std::string kNone;
  const auto found = texts_.find(std::string(section) + '/' + std::string(key));
  return found == texts_.end() ? kNone : found->second;
}

bool VNKStyle::IsOn(std::string_view section, std::string_view key, bool otherwise) const {
  const std::string& text = GetText(section, key);
  return text.empty() ? otherwise : isTrue(text);
}

std::vector<std::pair<std::string, std::string>> VNKStyle::GetEntries(std::string_view section) const {
  const std::string start = std::string(section) + '/';
  std::vector<std::pair<std::string, std::string>> entries;
  // The keys are sorted, so those of a section lie side by side; the "/" in the prefix keeps
  // entries of "PICTURE" out of "PIC".
  for (auto each = texts_.lower_bound(start); each != texts_.end() && each->first.starts_with(start); ++each)
    entries.emplace_back(each->first.substr(start.size()), each->second);
  return entries;
}

static std::string& styleFolder() {
  static std::string folder;
  return folder;
}

std::string vnkStyleFind(std::string_view name) {
  const std::string path = vnkPathJoin(styleFolder(), std::string(name) + ".cfg");
  const VNKErrorGuard guard;
  std::string text;
  // A file that can't be read falls back to the built-in text, as a missing one does.
  if (!styleFolder().empty() && vnkFileExists(path) && vnkReadFile(path, text) == 0) return text;
  const auto styles = vnkStyleTexts();
  const auto found = std::ranges::find(styles, name, &StyleText::name);
  return found == styles.end() ? std::string() : std::string(found->text);
}

void vnkStyleSetFolder(const std::string& folder) {
  styleFolder() = folder;
}
