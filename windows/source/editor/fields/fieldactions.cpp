/*
 * Lets the user choose what a form field's widget does: submit the form, import data, reset fields
 * or nothing. CWidgetPrefsAction loads the present action into its members, askProperties changes
 * them through SubmitOptions, ResetOptions or a file dialog, and Apply writes them to the widget.
 * Throughout, an empty list of field names stands for all fields, so a selection of everything is
 * turned into an empty list on the way in and out.
 */
#include "editor/fields/fieldactions.h"

#include <QComboBox>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <algorithm>
#include <set>

#include "global/vnkutils.h"
#include "platform/resource.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"

namespace {

// Gathers names in a set, so a field with several widgets is listed once and the names come out
// sorted. Widgets without a name are passed over.
std::set<istr> namesOf(DKDoc* doc, DKFormSelection selection, bool buttons) {
  std::set<istr> names;
  selection.buttons = buttons;
  dkFormForEachWidget(doc, selection, [&](int, const DKDict* widget) {
    if (const istr name = dkFieldGetName(widget); !name.empty()) names.insert(name);
  });
  return names;
}

// The fields that an action names now; none when these are all.
FieldNames chosenBy(DKDoc* doc, const DKFormSelection& selection, bool buttons) {
  // No list at all, or a list of exclusions with nothing in it, leaves no field out and so becomes
  // the empty list. Other selections, including those that exclude fields, are turned into the
  // names they reach.
  if (!selection.fields || (selection.exclude && !selection.fields->count)) return {};
  const std::set<istr> names = namesOf(doc, selection, buttons);
  return {names.begin(), names.end()};
}

/// Ticks fields of the form. All and none mean the same: every field.
class ResetOptions : public CDialog {
 public:
  ResetOptions(DKDoc* doc, const FieldNames& chosen, bool submits, QWidget* parent) : CDialog("ResetOptions", parent) {
    if (submits) {
      setWindowTitle(translated("Field Selection"));
      Item<QLabel>("says")->setText(translated("Select the fields to submit"));
    }
    for (const istr& name : namesOf(doc, {}, submits)) {
      auto* row = new QListWidgetItem(QString::fromStdU16String(name), Item<QListWidget>("fields"));
      // An empty choice means all fields, so it ticks each row.
      const bool on = chosen.empty() || std::ranges::find(chosen, name) != chosen.end();
      row->setCheckState(on ? Qt::Checked : Qt::Unchecked);
    }
  }
  FieldNames GetResetOptions() const {
    const auto* list = Item<QListWidget>("fields");
    FieldNames names;
    for (int i = 0; i < list->count(); ++i) {
      if (list->item(i)->checkState() == Qt::Checked) names.push_back(list->item(i)->text().toStdU16String());
    }
    // With 5 fields, 2 ticks return two names, while 5 ticks or none return an empty list.
    return static_cast<int>(names.size()) == list->count() ? FieldNames() : names;
  }
};

// Asks where, in which format and with which fields a form is sent. The caller reads format, url
// and names after the dialog was accepted; only_ is 0 for all fields and 1 for the chosen ones.
class SubmitOptions : public CDialog {
 public:
  SubmitOptions(DKDoc* doc, int format, const QString& url, const FieldNames& chosen, QWidget* parent)
      : CDialog("SubmitOptions", parent), format(format), url(url), names(chosen), only_(!chosen.empty()) {
    // The parameters url and format hide the members of the same name. Without "this->" the
    // controls would be bound to parameters that are gone once the constructor returns.
    Bind("url", this->url);
    Bind("format", this->format);
    Bind("fields", only_);
    OnUser("format", [this] { update(); });
    OnUser("fields", [this] { update(); });
    OnUser("choose", [this, doc] {
      ResetOptions dialog(doc, names, true, this);
      if (dialog.DoModal() == Accepted) names = dialog.GetResetOptions();
    });
  }
  int format;
  QString url;
  FieldNames names;

 protected:
  void OnInitDialog() override { update(); }
  void OnOK() override {
    url = url.trimmed();
    // An address of nothing but spaces keeps the dialog open and puts the cursor into its field.
    if (url.isEmpty()) return Item<QLineEdit>("url")->setFocus();
    url = QString::fromStdString(vnkCompleteAddress(url.toStdString()));
    // Names are dropped only here, so switching to all fields and back in the open dialog doesn't
    // lose them.
    if (!only_) names.clear();
    End(Accepted);
  }

 private:
  // A whole document has all of its fields.
  void update() {
    Read();
    const bool whole = format == static_cast<int>(DKFormFormat::PDF);
    // Has to stand between Read and Show: earlier it would be overwritten by the control, later it
    // would not be seen.
    if (whole) only_ = 0;
    Show();
    Enable({"fields.1"}, !whole);
    Enable({"choose"}, only_ == 1);
  }
  int only_;
};

}  // namespace

CWidgetPrefsAction::CWidgetPrefsAction(DKDict* widget) : FieldPage("FieldAction", widget) {
  switch (dkAcroFormGetActionKind(widget)) {
    case DKFormAction::None:
      break;
    case DKFormAction::Submit:
      before_ = Submit;
      format_ = static_cast<int>(dkAcroFormGetSubmitFormat(widget));
      url_ = QString::fromStdString(dkAcroFormGetSubmitURL(widget));
      submitted_ = chosenBy(doc(), dkAcroFormGetActionFields(widget), true);
      break;
    case DKFormAction::Import:
      before_ = Import;
      file_ = QString::fromStdString(dkAcroFormGetImportFile(widget));
      break;
    case DKFormAction::Reset:
      before_ = Reset;
      reset_ = chosenBy(doc(), dkAcroFormGetActionFields(widget), false);
      break;
    default:
      // The additional entry is offered only to a widget whose action is none of the kinds above.
      // While it stays selected, Apply leaves that action as it is.
      before_ = Unchanged;
      Item<QComboBox>("action")->addItem(translated("Unchanged"));
  }
  action_ = before_;
  Bind("action", action_);
  OnUser("action", [this] { update(); });
  OnUser("properties", [this] { askProperties(); });
}

void CWidgetPrefsAction::update() {
  Read();
  const bool asks = action_ == Submit || action_ == Import || action_ == Reset;
  Enable({"properties"}, asks);
  Item<QLabel>("says")->setText(action_ == Submit   ? url_
                                : action_ == Import ? file_
                                : action_ == Reset  ? translated(reset_.empty() ? "All fields" : "Some fields")
                                                    : QString());
}

// Returns false when the user cancels, and the members then keep their old values.
bool CWidgetPrefsAction::askProperties() {
  if (action_ == Submit) {
    SubmitOptions dialog(doc(), format_, url_, submitted_, this);
    if (dialog.DoModal() != QDialog::Accepted) return false;
    format_ = dialog.format;
    url_ = dialog.url;
    submitted_ = dialog.names;
  } else if (action_ == Import) {
    const QString file = askOpenFile(this, translated("Select FDF file to import"), translated("Form data (*.fdf)"));
    if (file.isEmpty()) return false;
    file_ = QFileInfo(file).fileName();  // it is looked for beside the document
  } else {
    ResetOptions dialog(doc(), reset_, false, this);
    if (dialog.DoModal() != QDialog::Accepted) return false;
    reset_ = dialog.GetResetOptions();
  }
  // Needed because the kind of action may stay the same while its address, file or fields differ.
  // Apply would otherwise skip the change.
  changed_ = true;
  update();
  return true;
}

// Nobody can send a form nowhere.
bool CWidgetPrefsAction::OnOK() {
  // Reset is not asked about, since its empty list already means all fields.
  const bool unsaid = (action_ == Submit && url_.isEmpty()) || (action_ == Import && file_.isEmpty());
  // If something is missing, the properties are asked for first; cancelling them returns false
  // without reaching FieldPage::OnOK.
  return (!unsaid || askProperties()) && FieldPage::OnOK();
}

// Writes nothing if the kind is as before and no properties were accepted. Otherwise it returns
// what the call that adds the action returns, or 0 after removing one.
int CWidgetPrefsAction::Apply() {
  if (action_ == before_ && !changed_) return 0;
  switch (action_) {
    case None:
      dkAcroFormRemoveAction(doc(), widget());
      return 0;
    case Submit:
      return dkAcroFormAddSubmitAction(doc(), widget(), static_cast<DKFormFormat>(format_), url_.toStdString(),
                                       submitted_);
    case Import:
      return dkAcroFormAddImportAction(doc(), widget(), file_.toStdString());
    case Reset:
      return dkAcroFormAddResetAction(doc(), widget(), reset_);
    default:
      return 0;
  }
}
