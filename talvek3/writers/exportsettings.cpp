/*
 * Maps the names that preferences use for settings onto members of ExportSettings, and changes a
 * setting from its name and a text. One table pairs each name with a pointer to a member; the type
 * of that pointer, held in a variant, decides how the text is read. Callers can walk the same
 * table through exportGetKeys, so a new row serves both listing and setting.
 */
#include "talvek3/writers/exportsettings.h"

#include <algorithm>
#include <charconv>

#include "global/icharencode.h"

namespace {

using E = ExportSettings;

// Names are compared exactly, case and punctuation included, so respelling one makes the old name
// unknown. The file paths at the end of ExportSettings and its frame have no row and can't be set
// by name.
constexpr ExportKey kKeys[] = {
    {"JPEG Quality", &E::jpegQuality},
    {"Output Text", &E::outputText},
    {"Output Format", &E::outputFormat},
    {"Right2Left Reading", &E::rightToLeft},
    {"Output Images", &E::outputImages},
    {"Image Format", &E::imageFormat},
    {"RenderPage", &E::renderPage},
    {"ImageSubfolder", &E::imageSubfolder},
    {"Subfolder", &E::subfolder},
    {"Include Captions", &E::includeCaptions},
    {"Retain Layout", &E::retainLayout},
    {"Ignore Text", &E::ignoreText},
    {"Interpret as a book", &E::interpretAsBook},
    {"Preserve Line Breaks", &E::preserveLineBreaks},
    {"Dehyphenation", &E::dehyphenation},
    {"File Per Page", &E::filePerPage},
    {"Hyperlinks", &E::hyperlinks},
    {"Bookmarks", &E::bookmarks},
    {"Page Breaks", &E::pageBreaks},
    {"PageBreakText", &E::pageBreakText},
    {"Character Encoding", &E::characterEncoding},
    {"Complex", &E::complexLayout},
    {"Font Size Limit", &E::fontSizeLimit},
    {"Use Threads if Found", &E::useThreads},
    {"Tab Table", &E::tabTable},
    {"Illustrations", &E::illustrations},
    {"OPI Names", &E::opiNames},
    {"Render Rez", &E::renderResolution},
    {"Scale Mode", &E::scaleMode},
    {"XScale", &E::scaleX},
    {"YScale", &E::scaleY},
    {"Render Depth", &E::renderDepth},
    {"HTML 4.0 Tab.", &E::html4Tables},
    {"Page Header", &E::pageHeader},
    {"Page Footer", &E::pageFooter},
    {"Page Header File", &E::pageHeaderFile},
    {"Page Footer File", &E::pageFooterFile},
    {"Add Page links", &E::pageLinks},
    {"Link text for previous", &E::linkPrevious},
    {"Link text for first", &E::linkFirst},
    {"Link text for next", &E::linkNext},
    {"Image borders in HTML", &E::imageBorders},
    {"Background color in HTML", &E::backgroundColour},
    {"Background image in HTML", &E::backgroundImage},
    {"Use Frames", &E::useFrames},
};

// The whole text has to be the number: "85" passes, while "", " 85", "+85" and "85%" fail, as does
// what an int can't hold.
bool readInt(std::string_view text, int& value) {
  const auto [end, failed] = std::from_chars(text.data(), text.data() + text.size(), value);
  return failed == std::errc() && end == text.data() + text.size();
}

}  // namespace

std::span<const ExportKey> exportGetKeys() {
  return kKeys;
}

bool exportSetSetting(ExportSettings& settings, std::string_view key, std::string_view value) {
  const auto* found = std::ranges::find(kKeys, key, &ExportKey::name);
  if (found == std::end(kKeys)) return false;
  int number = 0;
  if (const auto* flag = std::get_if<bool E::*>(&found->field)) {
    if (!readInt(value, number)) return false;
    // Flags are written as numbers too: "0" is false, "1" and "-1" are true, and the word "true"
    // has been refused above.
    settings.** flag = number != 0;
  } else if (const auto* count = std::get_if<int E::*>(&found->field)) {
    return readInt(value, settings.**count);
  } else if (const auto* text = std::get_if<std::string E::*>(&found->field)) {
    settings.** text = value;
  } else {
    settings.*std::get<istr E::*>(found->field) = utf8toistr(std::string(value));
  }
  return true;
}
