// Commands that make, tell and fill in named fields of the text.
#include <algorithm>
#include <charconv>
#include <cstdio>
#include <map>
#include <string>
#include <vector>

#include "corvan2/doc/replace/filltemplate.h"
#include "corvan2/doc/replace/textfields.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "dkd/edit/dkfieldpages.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "tests/driver/commands.h"

namespace {

// Page, number, text, and what the field says of itself.
int textFields(DKDoc* doc, const Options&, const Words&) {
  for (int i = 0; i < dkDocGetPageCount(doc); ++i) {
    // Pages that list no field are passed over here, before the costlier step of opening their
    // text for editing.
    if (dkPageGetFieldIDs(doc, i).empty()) continue;
    DKPage* page = dkDocGetPage(doc, i);
    std::vector<DKTLStory*> stories;
    if (const int error = vnkPageBeginEdit(page, stories)) return error;
    for (const DKTLStory* story : stories) {
      for (const DKTLFieldRun& run : dkTLFindFields(*story)) {
        // A story can run over several pages and turns up on each of them. A field counts for the
        // page whose galley holds the line where its run begins, so one that starts on page 1 and
        // ends on page 2 is told once.
        if (story->galleys[story->lines[dkTLLineOf(*story, {run.first})].galley].page != page) continue;
        std::printf("%d\t%u\t%s\t", i + 1, run.id, istrtoUTF8(dkTLGetStr(*story, run.first, run.end)).c_str());
        if (const DKDict* field = dkDocFindField(doc, run.id)) {
          for (const DKDictEntry& entry : *field)
            std::printf("%s=%s ", std::string(entry.key->view()).c_str(), dkObjToString(entry.value).c_str());
        }
        std::printf("\n");
      }
    }
    dkPageRelease(doc, i);
  }
  return 0;
}

// Finds the words on the page, makes a field from the arguments from the fifth on, and ties both
// together by the field's ID. Nothing is written before the save at the end, so an argument
// without "=" leaves no OUT behind.
int textField(DKDoc* doc, const Options&, const Words& words) {
  DKTLSelection range;
  if (const int error = selectWords(doc, words, range)) return error;
  DKDict* field = dkTLFieldCreate(doc, words[4]);
  for (std::size_t i = 5; i < words.size(); ++i) {
    const auto [key, value] = readKeyValue(words[i]);
    if (key.empty()) return usage();
    int number = 0;
    // A value that begins with an integer is stored as that number, others as a name: Align=2
    // gives the number 2, Align=Left the name Left.
    const bool isNumber = std::from_chars(value.data(), value.data() + value.size(), number).ec == std::errc();
    dkDictPut(field, dkNameCreate(key), isNumber ? DKObj(number) : DKObj(dkNameCreate(value)));
  }
  const auto id = static_cast<std::uint32_t>(dkDictGetInt(field, DKN.ID));
  // The story that comes in is not needed, as the selection already carries its own.
  const auto set = [&](DKTLStory&) { return dkTLSelectSetField(range, id); };
  if (const int error = vnkChangeStory(*range.story, set)) return error;
  return dkDocSave(doc, words[1]);
}

int fillField(DKDoc* doc, const Options&, const Words& words) {
  int count = 0;
  // An empty optional stands for a field of another name. Fields that share the name get the same
  // text.
  const auto textOf = [&](const DKDict* field, const DKPage*) -> std::optional<istr> {
    if (dkFieldGetAttribs(field).name != words[2]) return {};
    return utf8toistr(words[3]);
  };
  if (const int error = vnkDocReplaceFields(doc, textOf, count)) return error;
  std::printf("%d filled in\n", count);
  return dkDocSave(doc, words[1]);
}

// Lines of VALUES: "[place]" or the name of a picture, a tab, and the text or the path that comes there.
int fillTemplate(DKDoc* doc, const Options&, const Words& words) {
  std::string lines;
  if (const int error = vnkReadFile(words[1], lines)) return error;
  std::map<std::string, std::string> known;
  for (std::size_t at = 0; at < lines.size();) {
    // The last line may lack its newline: find then gives npos and min cuts that to the length.
    // With 22 characters and a last line from 11 on, end is 22, at becomes 23 and the loop is
    // over.
    const std::size_t end = std::min(lines.find('\n', at), lines.size()), tab = lines.find('\t', at);
    // Without a tab of its own a line is skipped, since the tab found is npos or lies in a later
    // line. Further tabs stay in the value, and a name given twice keeps the later value.
    if (tab < end) known[lines.substr(at, tab - at)] = lines.substr(tab + 1, end - tab - 1);
    at = end + 1;
  }
  const auto valueOf = [&known](const std::string& name) {
    const auto found = known.find(name);
    return found == known.end() ? std::optional<std::string>() : found->second;
  };
  const auto textOf = [&](istrview place) -> std::optional<istr> {
    const std::optional<std::string> value = valueOf(istrtoUTF8(place));
    return value ? std::optional(utf8toistr(*value)) : std::nullopt;
  };
  VNKTemplateDone done;
  if (const int error = vnkDocFillTemplate(doc, {textOf, valueOf}, done)) return error;
  std::printf("%d texts, %d pictures\n", done.texts, done.pictures);
  return dkDocSave(doc, words[2]);
}

// The numbers are the least and the most words after the command's name, the file that is opened
// included: IN, VALUES and OUT make 3.
const DriverCommand kFillTemplate("fill-template IN VALUES OUT", 3, 3, fillTemplate);
const DriverCommand kTextFields("text-fields FILE", 1, 1, textFields);
const DriverCommand kTextField(
    "text-field IN OUT PAGE WORDS NAME KEY=VALUE ...\n"
    "         ReflowMode Align Case Control EditType LetterSpace Repeatable",
    5, 99, textField);
const DriverCommand kFillField("fill-text-field IN OUT NAME TEXT", 4, 4, fillField);

}  // namespace
