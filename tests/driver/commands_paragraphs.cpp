// Commands for the formats of paragraphs, told as "align=centre start=18 first=-18 tab=L72,R400. list=bullets".
#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "dkd/edit/dkparaformat.h"
#include "dkd/layout/dklists.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"
#include "tests/driver/commands.h"

namespace {

constexpr const char* kAligns[] = {"left", "centre", "right", "justify"};
constexpr const char* kLists[] = {"none", "numbers", "bullets"};
constexpr std::string_view kTabKinds = "LRCD";

// A kind, a place and what leads there: "R400."
std::string writeTabs(const std::vector<DKTLTab>& tabs) {
  std::string text;
  for (const DKTLTab& tab : tabs) {
    if (!text.empty()) text += ',';
    text += kTabKinds[static_cast<std::size_t>(tab.kind)] + vnkFtoa(tab.at, 1);
    if (tab.leader) text += static_cast<char>(tab.leader);
  }
  return text;
}

bool readTabs(const std::string& text, std::vector<DKTLTab>& tabs) {
  for (const char* at = text.c_str(); *at;) {
    const std::size_t kind = kTabKinds.find(*at);
    if (kind == std::string_view::npos) return false;
    char* end = nullptr;
    DKTLTab tab{std::strtod(at + 1, &end), static_cast<DKTLTabKind>(kind)};
    if (end == at + 1) return false;
    if (end[-1] == '.') --end;  // it leads there
    if (*end && *end != ',') tab.leader = static_cast<unsigned char>(*end++);
    tabs.push_back(tab);
    at = *end == ',' ? end + 1 : end;
  }
  return true;
}

template <class Enum, std::size_t N>
bool readName(const char* const (&names)[N], const std::string& name, std::optional<Enum>& value) {
  const auto found = std::find(std::begin(names), std::end(names), name);
  if (found == std::end(names)) return false;
  value = static_cast<Enum>(found - std::begin(names));
  return true;
}

std::string writeParaFormat(const DKTLParaProps& props) {
  std::string text = std::string("align=") + kAligns[static_cast<int>(props.align)];
  const struct {
    const char* key;
    double value;
  } numbers[] = {{"start", props.start},
                 {"first", props.first - props.start},
                 {"end", props.end},
                 {"leading", props.leading},
                 {"after", props.spaceAfter}};
  for (const auto& each : numbers) text += ' ' + std::string(each.key) + '=' + vnkFtoa(each.value, 1);
  if (props.tabs) text += " tab=" + writeTabs(*props.tabs);
  if (props.list != DKTLList::None)
    text += std::string(" list=") + kLists[static_cast<int>(props.list)] + " level=" + std::to_string(props.level);
  return text;
}

// Takes one word. False when it is none for paragraphs.
bool readParaFormat(const std::string& word, DKTLParaFormat& format) {
  const auto [key, value] = readKeyValue(word);
  const struct {
    const char* key;
    std::optional<double>* value;
  } numbers[] = {{"start", &format.start},
                 {"first", &format.first},
                 {"end", &format.end},
                 {"leading", &format.leading},
                 {"after", &format.spaceAfter}};
  for (const auto& each : numbers) {
    if (key != each.key) continue;
    *each.value = std::atof(value.c_str());
    return true;
  }
  if (key == "align") return readName(kAligns, value, format.align);
  if (key == "list") return readName(kLists, value, format.list);
  if (key == "level") return format.level = std::atoi(value.c_str()), true;
  if (key == "hyphenate") return format.hyphenate = value != "0", true;
  return key == "tab" && readTabs(value, format.tabs.emplace());
}

int paraFormats(DKDoc* doc, const Options&, const Words& words) {
  return forEachPage(doc, words, 1, [](DKPage* page, int i) {
    std::vector<DKTLStory*> stories;
    if (const int error = vnkPageBeginEdit(page, stories)) return error;
    for (const DKTLStory* story : stories) {
      for (std::uint32_t para = 0; para < story->paras.size(); ++para) {
        const std::uint32_t first = dkTLParaStart(*story, para);
        if (story->galleys[story->lines[dkTLLineOf(*story, {first, false})].galley].page != page) continue;
        std::printf("%d\t%s\t%s\n", i + 1, writeParaFormat(story->paras[para].props).c_str(),
                    istrtoUTF8(dkTLGetStr(*story, first, story->paras[para].end - 1)).c_str());
      }
    }
    return 0;
  });
}

int paraFormat(DKDoc* doc, const Options&, const Words& words) {
  DKTLParaFormat format;
  for (std::size_t i = 4; i < words.size(); ++i)
    if (!readParaFormat(words[i], format)) return usage();
  DKTLSelection range;
  if (const int error = selectWords(doc, words, range)) return error;
  const auto set = [&](DKTLStory&) { return dkTLSelectSetParaFormat(range, format); };
  if (const int error = vnkChangeStory(*range.story, set)) return error;
  return dkDocSave(doc, words[1]);
}

const DriverCommand kParaFormats("para-formats FILE [FIRST [LAST]]", 1, 3, paraFormats);
const DriverCommand kParaFormat(
    "para-format IN OUT PAGE WORDS KEY=VALUE ...\n"
    "         align start first end leading after hyphenate tab list level; tab=L72,R400. is two stops, dots lead "
    "there",
    5, 15, paraFormat);

}  // namespace
