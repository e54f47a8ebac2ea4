// Commands that read and fill in forms.
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfieldadd.h"
#include "dkd/form/dkformaction.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"
#include "tests/driver/commands.h"

namespace {

constexpr const char* kKinds[] = {"none", "button", "check", "radio", "text", "combo", "list", "signature"};

// Calls `each(page, widget)` for all fields, until it returns an error.
template <class Each>
int forEachField(DKDoc* doc, const Each& each) {
  for (int i = 0; i < dkDocGetPageCount(doc); ++i) {
    for (DKDict* widget : dkPageGetWidgets(dkDocGetPage(doc, i))) {
      if (const int error = each(i, widget)) return error;
    }
  }
  return 0;
}

std::string oneLine(std::string text) {
  std::ranges::replace_if(
      text, [](char c) { return c == '\n' || c == '\r' || c == '\t'; }, ' ');
  return text;
}

int fields(const Options& options, const Words& words) {
  if (words.size() != 1) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  return forEachField(doc.get(), [&](int page, const DKDict* widget) {
    Rect rect;
    dkAnnotGetRect(widget, rect);
    const auto kind = dkAcroFormGetKind(widget);
    std::string value = istrtoUTF8(dkAcroFormGetValue(widget));
    if (kind == DKFieldKind::CheckBox || kind == DKFieldKind::Radio)
      value = std::string(dkAcroFormGetOnState(doc.get(), widget)->view()) +
              (dkAcroFormIsOn(doc.get(), widget) ? " on" : " off");
    std::printf("%d\t%s\t%s\t%s\t%lld\t%s %s %s %s\n", page + 1, kKinds[static_cast<int>(kind)],
                oneLine(istrtoUTF8(dkFieldGetName(widget))).c_str(), oneLine(value).c_str(),
                static_cast<long long>(dkFieldGetFlags(widget)), vnkFtoa(rect.left, 2).c_str(),
                vnkFtoa(rect.bottom, 2).c_str(), vnkFtoa(rect.right, 2).c_str(), vnkFtoa(rect.top, 2).c_str());
    return 0;
  });
}

int setValue(DKDoc* doc, DKDict* widget, const std::string& value) {
  const DKFieldKind kind = dkAcroFormGetKind(widget);
  if (kind == DKFieldKind::CheckBox || kind == DKFieldKind::Radio)
    return dkAcroFormSetState(doc, widget, dkNameCreate(value));
  return dkAcroFormSetValue(doc, widget, utf8toistr(value));
}

int fill(const Options& options, const Words& words) {
  if (words.size() < 3) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  for (std::size_t i = 2; i < words.size(); ++i) {
    const std::size_t end = words[i].find('=');
    if (end == std::string::npos) return usage();
    const std::string name = words[i].substr(0, end), value = words[i].substr(end + 1);
    bool found = false;
    const int error = forEachField(doc.get(), [&](int, DKDict* widget) {
      const bool every = name == "*" && dkAcroFormGetKind(widget) == DKFieldKind::Text &&
                         !(dkFieldGetFlags(widget) & DK_FIELD_READ_ONLY);
      if (!every && (found || istrtoUTF8(dkFieldGetName(widget)) != name)) return 0;
      found = true;
      return setValue(doc.get(), widget, value);
    });
    if (error) return error;
    if (!found && name != "*") return vnkErrorSet(VNK_NO_SUCH_OBJECT, "There is no field %s", name.c_str());
  }
  return dkDocSave(doc.get(), words[1]);
}

int formData(const Options& options, const Words& words) {
  if (words.size() != 2) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  const std::string& path = words[1];
  return dkDocExtractFormToFile(doc.get(), path,
                                path.ends_with(".xml")   ? DKFormFormat::XML
                                : path.ends_with(".txt") ? DKFormFormat::Query
                                                         : DKFormFormat::FDF);
}

int formDataIn(const Options& options, const Words& words) {
  if (words.size() != 3) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  bool changed = false;
  if (const int error = dkDocImportForm(doc.get(), words[1], changed)) return error;
  if (!changed) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "The data name no field of the form");
  return dkDocSave(doc.get(), words[2]);
}

const DriverCommand kFormData("formdata FILE OUT.fdf|.xml|.txt", formData);
const DriverCommand kFormDataIn("formdata-in IN DATA.fdf OUT", formDataIn);
int press(const Options& options, const Words& words) {
  if (words.size() != 3) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  bool found = false;
  const int error = forEachField(doc.get(), [&](int, DKDict* widget) {
    if (found || istrtoUTF8(dkFieldGetName(widget)) != words[2]) return 0;
    found = true;
    return dkAcroFormExecuteActions(doc.get(), widget);
  });
  if (error) return error;
  if (!found) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "There is no field %s", words[2].c_str());
  return dkDocSave(doc.get(), words[1]);
}

const DriverCommand kPress("press IN OUT NAME", press);
int field(const Options& options, const Words& words) {
  if (words.size() != 8) return usage();
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpen(words[0], options.password, doc)) return error;
  DKPage* page = dkDocGetPage(doc.get(), std::atoi(words[2].c_str()) - 1);
  const auto* kind = std::ranges::find(kKinds, words[3]);
  if (!page || kind == std::end(kKinds)) return usage();
  const auto number = [&](std::size_t at) { return std::atof(words[at].c_str()); };
  if (!dkPageAddWidget(page, {}, static_cast<DKFieldKind>(kind - kKinds), {number(7), number(4), number(5), number(6)}))
    return vnkErrorOr(VNK_INVALID_ARGUMENT);
  return dkDocSave(doc.get(), words[1]);
}

const DriverCommand kField("field IN OUT PAGE KIND LEFT BOTTOM RIGHT TOP", field);
const DriverCommand kFields("fields FILE", fields);
const DriverCommand kFill("fill IN OUT NAME=VALUE ...\n  fill IN OUT *=VALUE   for each text that can be filled in",
                          fill);

}  // namespace
