// Commands that read and fill in forms.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <string>

#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldadd.h"
#include "dkd/form/dkformaction.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dktypingbox.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"
#include "tests/driver/commands.h"

namespace {

// The order must be that of DKFieldKind. fields uses the kind as an index here, and field turns
// the position of a word back into a kind: "text" is at 4, so it becomes the kind with value 4.
constexpr const char* kKinds[] = {"none", "button", "check", "radio", "text", "combo", "list", "signature"};
// Used wherever widgets are listed or looked up by name. fillAllTexts passes a default selection
// instead.
const DKFormSelection kAllFields{nullptr, false, true};

int fields(DKDoc* doc, const Options&, const Words&) {
  dkFormForEachWidget(doc, kAllFields, [&](int page, const DKDict* widget) {
    Rect rect;
    dkAnnotGetRect(widget, rect);
    const DKFieldKind kind = dkAcroFormGetKind(widget);
    std::string value = istrtoUTF8(dkAcroFormGetValue(widget));
    // Boxes show the name of their on state and whether they are on, such as "Yes off", in place
    // of the value. That name is what a state is set by in `fill`.
    if (dkFieldIsBox(kind))
      value = std::string(dkAcroFormGetOnState(doc, widget)->view()) + (dkAcroFormIsOn(doc, widget) ? " on" : " off");
    std::printf("%d\t%s\t%s\t%s\t%lld\t%s %s %s %s\n", page + 1, kKinds[static_cast<int>(kind)],
                oneLine(istrtoUTF8(dkFieldGetName(widget))).c_str(), oneLine(value).c_str(),
                static_cast<long long>(dkFieldGetFlags(widget)), vnkFtoa(rect.left, 2).c_str(),
                vnkFtoa(rect.bottom, 2).c_str(), vnkFtoa(rect.right, 2).c_str(), vnkFtoa(rect.top, 2).c_str());
  });
  return 0;
}

// What people would fill in if the document had no text fields: it mostly lies where those do.
int typingBox(DKDoc* doc, const Options&, const Words&) {
  dkFormForEachWidget(doc, kAllFields, [&](int index, const DKDict* widget) {
    // Other kinds are skipped, because the typing box found is to be compared with the place of a
    // real text field.
    if (dkAcroFormGetKind(widget) != DKFieldKind::Text) return;
    Rect field;
    dkAnnotGetRect(widget, field);
    // The search starts from the middle of the field: one from 100 to 200 across and 40 to 60 up
    // is probed at 150, 50.
    const Point middle{(field.left + field.right) / 2, (field.bottom + field.top) / 2};
    const std::optional<DKTypingBox> found = dkPageFindTypingBox(dkDocGetPage(doc, index), middle, 0);
    const auto write = [](const Rect& rect) {
      return vnkFtoa(rect.left, 1) + " " + vnkFtoa(rect.bottom, 1) + " " + vnkFtoa(rect.right, 1) + " " +
             vnkFtoa(rect.top, 1);
    };
    // Field and found box stand side by side in the same order of sides. A box that has both cross
    // and rule set is shown as "cross"; when nothing is found, the last two columns are empty.
    std::printf("%d\t%s\t%s\t%s\t%s\n", index + 1, oneLine(istrtoUTF8(dkFieldGetName(widget))).c_str(),
                write(field).c_str(),
                !found         ? ""
                : found->cross ? "cross"
                : found->rule  ? "rule"
                               : "box",
                found ? write(found->box).c_str() : "");
  });
  return 0;
}

// By its whole name; nullptr, with an error, when there is none.
DKDict* findField(DKDoc* doc, const std::string& name) {
  // Several widgets can have the same name; the first one met is kept. The walk isn't stopped
  // then, the rest is just passed over.
  DKDict* found = nullptr;
  dkFormForEachWidget(doc, kAllFields, [&](int, DKDict* widget) {
    if (!found && istrtoUTF8(dkFieldGetName(widget)) == name) found = widget;
  });
  // The message is set here, so callers need only return VNK_NO_SUCH_OBJECT.
  if (!found) vnkErrorSet(VNK_NO_SUCH_OBJECT, "There is no field %s", name.c_str());
  return found;
}

// A text field takes no more letters than its form allows, as where people type.
istr fitting(const DKDict* widget, const istr& value) {
  // A length of 0 means no limit. With a limit of 5, "1234567" becomes "12345".
  const auto most = static_cast<std::size_t>(dkAcroFormGetMaxLen(widget));
  return most ? value.substr(0, most) : value;
}

// Passes over fields that can't be written to, and cuts the value for each field by its own limit.
// After the first error the remaining widgets are left alone, and that error is returned.
int fillAllTexts(DKDoc* doc, const istr& value) {
  int error = 0;
  dkFormForEachWidget(doc, {}, [&](int, DKDict* widget) {
    if (!error && dkAcroFormGetKind(widget) == DKFieldKind::Text && !(dkFieldGetFlags(widget) & DK_FIELD_READ_ONLY))
      error = dkAcroFormSetValue(doc, widget, fitting(widget, value));
  });
  return error;
}

int fillField(DKDoc* doc, const std::string& name, const std::string& value) {
  // The star is taken before names are looked up, so a field that is itself called "*" can't be
  // filled in by name.
  if (name == "*") return fillAllTexts(doc, utf8toistr(value));
  DKDict* widget = findField(doc, name);
  if (!widget) return VNK_NO_SUCH_OBJECT;
  // A field asked for by name gives an error when it is read-only, unlike with "*", where it is
  // silently skipped.
  if (dkFieldGetFlags(widget) & DK_FIELD_READ_ONLY)
    return vnkErrorSet(VNK_NOT_AVAILABLE, "Nobody can fill in %s", name.c_str());
  // For boxes the value is the name of a state, not text, so the limit on letters below doesn't
  // concern them.
  if (dkFieldIsBox(dkAcroFormGetKind(widget))) return dkAcroFormSetState(doc, widget, dkNameCreate(value));
  const istr text = utf8toistr(value), fits = fitting(widget, text);
  // A text that is cut is still filled in: the note goes to stderr and the command carries on.
  if (fits.size() < text.size()) std::fprintf(stderr, "%s takes no more than %zu letters\n", name.c_str(), fits.size());
  return dkAcroFormSetValue(doc, widget, fits);
}

int fill(DKDoc* doc, const Options&, const Words& words) {
  for (std::size_t i = 2; i < words.size(); ++i) {
    // Splits at the first "=", so the value may have more of them: "sum=a=b" fills "a=b" into sum.
    // A name that contains "=" can't be given.
    const std::size_t end = words[i].find('=');
    if (end == std::string::npos) return usage();
    // Fields are filled in the order of the words. An error at one of them returns before saving,
    // so the output isn't written.
    if (const int error = fillField(doc, words[i].substr(0, end), words[i].substr(end + 1))) return error;
  }
  return dkDocSave(doc, words[1]);
}

int formData(DKDoc* doc, const Options&, const Words& words) {
  const std::string& path = words[1];
  // The ending picks the format and must be in small letters; any other ending, even ".XML", gives
  // FDF.
  return dkDocExtractFormToFile(doc, path,
                                path.ends_with(".xml")   ? DKFormFormat::XML
                                : path.ends_with(".txt") ? DKFormFormat::Query
                                                         : DKFormFormat::FDF);
}

int formDataIn(DKDoc* doc, const Options&, const Words& words) {
  int filled = 0;
  std::vector<istr> refused;
  // Here the data are the second word and the output is the third, unlike in the commands that
  // have IN OUT first.
  if (const int error = dkDocImportForm(doc, words[1], filled, refused)) return error;
  for (const istr& each : refused) std::printf("refused: %s\n", istrtoUTF8(each).c_str());
  // Refused fields are merely listed, but data that filled nothing at all count as an error, and
  // then no output is written.
  if (filled == 0) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "The data name no field of the form");
  return dkDocSave(doc, words[2]);
}

int press(DKDoc* doc, const Options&, const Words& words) {
  const DKDict* widget = findField(doc, words[2]);
  if (!widget) return VNK_NO_SUCH_OBJECT;
  // The actions run on the document in memory, with the import paths taken from the widget itself.
  // The result is saved only when they succeed.
  if (const int error = dkAcroFormExecuteActions(doc, widget, dkAcroFormGetImportPaths(doc, widget))) return error;
  return dkDocSave(doc, words[1]);
}

int field(DKDoc* doc, const Options&, const Words& words) {
  DKPage* page = findPage(doc, words[2]);
  if (!page) return VNK_OUT_OF_RANGE;
  // The result is a pointer into kKinds, so its distance from the start, used below, is the number
  // of the kind.
  const auto* kind = std::ranges::find(kKinds, words[3]);
  if (kind == std::end(kKinds)) return usage();
  const auto number = [&](std::size_t at) { return std::atof(words[at].c_str()); };
  // Words 4 to 7 are left, bottom, right and top, but Rect wants top, left, bottom, right, hence
  // the order 7, 4, 5, 6.
  if (!dkPageAddWidget(page, {}, static_cast<DKFieldKind>(kind - kKinds), {number(7), number(4), number(5), number(6)}))
    return vnkErrorOr(VNK_INVALID_ARGUMENT);
  return dkDocSave(doc, words[1]);
}

const DriverCommand kTypingBox("typing-box FILE\n         the place that Text Plus offers at each text field", 1, 1,
                               typingBox);
const DriverCommand kFields("fields FILE", 1, 1, fields);
// The 3 makes sure of at least one NAME=VALUE behind IN and OUT, and there is no real upper limit
// on how many follow.
const DriverCommand kFill("fill IN OUT NAME=VALUE ...\n  fill IN OUT *=VALUE   for each text that can be filled in", 3,
                          std::numeric_limits<std::size_t>::max(), fill);
const DriverCommand kFormData("formdata FILE OUT.fdf|.xml|.txt", 2, 2, formData);
const DriverCommand kFormDataIn("formdata-in IN DATA.fdf OUT", 3, 3, formDataIn);
const DriverCommand kPress("press IN OUT NAME", 3, 3, press);
const DriverCommand kField("field IN OUT PAGE KIND LEFT BOTTOM RIGHT TOP", 8, 8, field);

}  // namespace
