/*
 * Ties the selected text to a field that other text can later be put into, and asks for the
 * field's attributes in a dialog. EditTextTag fills the dialog from the field at the selection, or
 * from a proposal made out of the text itself, and writes the answer back through the editor. The
 * dialog reads its controls into members, from which the list of alignments and the enabled items
 * follow, and OnOK turns them into attributes. Spacing can be tried on the text while the dialog
 * is open, so the command keeps track of whether its undo step has begun.
 */
#include "editor/text/texttag.h"

#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>
#include <cmath>

#include "dkd/document/dkdoc.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/object/dknames.h"
#include "editor/text/texteditor.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "utils/appservices.h"

namespace {

constexpr int kLongestName = 25;  // that is proposed
constexpr int kWide = 50;         // thousandths of the size, from which on letters are set wide on purpose

int spacingOf(const DKTLSelection& range) {
  return static_cast<int>(std::lround(1000 * dkTLSelectGetFormat(range).letterSpace.value_or(0)));
}

// What a new field is to be like, by the text that it gets.
DKFieldAttribs proposed(const DKTLSelection& range) {
  DKFieldAttribs attribs;
  const istr text = dkTLSelectionGetText(range);
  // Trimmed after the cut, so that a cut behind a space leaves no blank at the end. Text of
  // nothing but blanks gives an empty name, and enable() then keeps OK off.
  attribs.name = QString::fromStdU16String(text).left(kLongestName).trimmed().toStdString();
  const DKTLStory& story = *range.story;
  attribs.multiLine = dkTLLineOf(story, {range.begin()}) != dkTLLineOf(story, {range.end(), true});
  attribs.align = DKTLAlign::Left;
  attribs.letterSpace = spacingOf(range);
  // 50 becomes 0 and 51 stays. Letters that are set closer fall under the limit too, so -30 also
  // becomes 0.
  if (*attribs.letterSpace <= kWide) attribs.letterSpace = 0;
  return attribs;
}

}  // namespace

// ---- The dialog

CTextAttribsDlg::CTextAttribsDlg(const DKFieldAttribs& attribs, bool isNew, std::function<void(int)> setSpacing,
                                 QWidget* parent)
    : CDialog("TextAttribs", parent),
      attribs_(attribs),
      isNew_(isNew),
      setSpacing_(std::move(setSpacing)),
      name_(QString::fromStdString(attribs.name)),
      reflow_(static_cast<int>(attribs.reflow.value_or(DKReflowMode::Para))),
      spacing_(attribs.letterSpace.value_or(0) != 0),
      letterSpace_(attribs.letterSpace.value_or(0)),
      control_(attribs.deletePara),
      type_(attribs.multiLine),
      case_(static_cast<int>(attribs.textCase)) {
  Bind("name", name_);
  Bind("reflow", reflow_);
  Bind("spacing", spacing_);
  Bind("letterSpace", letterSpace_);
  Bind("control", control_);
  Bind("type", type_);
  Bind("case", case_);
  // Bound straight to the attributes, so OnOK has nothing to copy for it.
  Bind("repeatable", attribs_.repeatable);
  OnUser("name", [this] { enable(); });
  OnUser("spacing", [this] { enable(); });
  OnUser("reflow", [this] {
    showAlignments();
    enable();
  });
  OnUser("apply", [this] {
    // Without this, letterSpace_ would still hold the number from the last Read().
    Read();
    setSpacing_(letterSpace_);
  });
  OnUser("remove", [this] { End(Removed); });
}

void CTextAttribsDlg::OnInitDialog() {
  showAlignments();
  enable();
}

// New text stands in the place of the old one, or its line in the column. A paragraph keeps its own alignment.
void CTextAttribsDlg::showAlignments() {
  Read();
  auto* list = Item<QComboBox>("align");
  // Has to be asked before clear(). On the first call the list is empty and the attributes decide,
  // with -1 for no alignment; later it is what the user chose.
  const int before = list->count()    ? list->currentData().toInt()
                     : attribs_.align ? static_cast<int>(*attribs_.align)
                                      : -1;
  list->clear();
  const auto add = [list](const char* text, int align) { list->addItem(translated(text), align); };
  if (reflow_ != static_cast<int>(DKReflowMode::Text)) add("Auto", -1);
  add("Left", static_cast<int>(DKTLAlign::Left));
  add("Centre", static_cast<int>(DKTLAlign::Centre));
  add("Right", static_cast<int>(DKTLAlign::Right));
  if (reflow_ != static_cast<int>(DKReflowMode::Text)) add("Full", static_cast<int>(DKTLAlign::Justify));
  const bool keeps = reflow_ != static_cast<int>(DKReflowMode::Para);
  // A choice that the new list lacks is found at -1 and becomes the first entry: Full, then a
  // change to Text, gives Left. For Para the first entry is Auto.
  list->setCurrentIndex(std::max(keeps ? list->findData(before) : 0, 0));
}

void CTextAttribsDlg::enable() {
  Read();
  Enable({"align"}, reflow_ != static_cast<int>(DKReflowMode::Para));
  Enable({"letterSpace", "apply"}, spacing_ != 0);
  Enable({"remove"}, !isNew_);
  buttons()->button(QDialogButtonBox::Ok)->setEnabled(!name_.isEmpty());
}

void CTextAttribsDlg::OnOK() {
  attribs_.name = name_.toStdString();
  attribs_.reflow = static_cast<DKReflowMode>(reflow_);
  const int align = Item<QComboBox>("align")->currentData().toInt();
  attribs_.align = align < 0 ? std::nullopt : std::optional(static_cast<DKTLAlign>(align));
  attribs_.letterSpace = spacing_ ? letterSpace_ : 0;
  attribs_.deletePara = control_ != 0;
  attribs_.multiLine = type_ != 0;
  attribs_.textCase = static_cast<DKFieldCase>(case_);
  End(Accepted);
}

// ---- The command

void EditTextTag(CMainFrame& frame, TextEditor& editor) {
  constexpr char kStep[] = "Text Tag";
  DKTLSelection range = *editor.GetSelection();
  // With a mere caret the whole run of its field is taken, and shown as selected while the dialog
  // is open.
  if (range.empty()) {
    dkTLSelectFieldRun(range);
    editor.Select(range);
  }
  const std::uint32_t id = dkTLSelectGetField(range);
  const DKDict* known = dkDocFindField(GetActiveDKDoc(), id);
  editor.EndRun();
  bool applied = false;  // the spacing, which is a part of the same step
  const auto setSpacing = [&](int thousandths) {
    const DKTLFormat format{.letterSpace = thousandths / 1000.0};
    const std::uint64_t before = GetActiveDKDoc()->changes;
    editor.Drag(kStep, applied, [&](DKTLSelection& at) { return dkTLSelectSetFormat(at, format); });
    applied |= GetActiveDKDoc()->changes != before;  // there is no step for what the text had already
  };
  CTextAttribsDlg dialog(known ? dkFieldGetAttribs(known) : proposed(range), id == 0, setSpacing, &frame);
  const int answer = dialog.DoModal();
  // The step is dropped only if a spacing made one; otherwise the last step would be that of an
  // earlier edit.
  if (answer == QDialog::Rejected) {
    editor.EndRun();
    if (applied) frame.GetActiveDocument().ForgetUndoStep();
    return;
  }
  const DKFieldAttribs& attribs = dialog.GetAttribs();
  // OnOK has set letterSpace, if only to 0, so it can be dereferenced; an empty optional would
  // also count as different from 0.
  if (answer == QDialog::Accepted && attribs.letterSpace != 0) setSpacing(*attribs.letterSpace);
  editor.Drag(kStep, applied, [&](DKTLSelection& at) {
    if (answer == CTextAttribsDlg::Removed) return dkTLSelectSetField(at, 0);
    // Looked up by its number once more, since `known` is from before the dialog. Number 0 stands
    // for no field, so a new one is made, and its own number is then read from its dictionary.
    DKDict* field = dkDocFindField(GetActiveDKDoc(), id);
    if (!field) field = dkTLFieldCreate(GetActiveDKDoc(), attribs.name);
    dkFieldSetAttribs(field, attribs);
    return dkTLSelectSetField(at, static_cast<std::uint32_t>(dkDictGetInt(field, DKN.ID)));
  });
  editor.EndRun();
}
