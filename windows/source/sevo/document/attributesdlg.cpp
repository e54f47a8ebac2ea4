/*
 * Lets people fill in the attributes that the edition's configuration defines for a kind of
 * object. The constructor reads types and values from the owner into attributes_, the list shows
 * them, and one row at a time is edited in a text field or a box of choices. Edits stay in
 * attributes_ until Apply writes them to a dictionary. Ask must come first, since it is what opens
 * the dialog.
 */
#include "sevo/document/attributesdlg.h"

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QRegularExpressionValidator>
#include <QTreeWidget>
#include <algorithm>

#include "global/ezxml.h"
#include "platform/resource.h"
#include "sevo/document/restrictions.h"
#include "utils/msgbox.h"

namespace {

// What can be typed, so that no number has to be refused.
const char* patternOf(DKType type) {
  // An integer may have up to 15 digits, which fits in 64 bits. "-12" and an empty text pass,
  // "1.5" does not. A real may also be ".5" or "5.", so that typing isn't blocked halfway.
  return type == DKType::Int ? "[+-]?\\d{0,15}" : type == DKType::Real ? "[+-]?\\d*\\.?\\d*" : ".*";
}

}  // namespace

// type_ is declared before types_ and so is initialised first. dkDictAttribsGetTypes then sets it
// by reference; in the other order its answer would be overwritten with 0.
DictAttributesDlg::DictAttributesDlg(const char* title, const char* section, const DKDict* owner, QWidget* parent,
                                     const QString& ownName)
    : CDialog("DictAttributes", parent),
      section_(section),
      owner_(owner),
      ownName_(ownName.toStdString()),
      types_(dkDictAttribsGetTypes(owner, GetRestrictions().GetAttributesDefinition(), section, type_)),
      typing_(new QRegularExpressionValidator(this)) {
  setWindowTitle(translated(title));
  auto* type = Item<QComboBox>("type");
  for (const std::string& each : types_) {
    if (types_.size() > 1) type->addItem(translated(each.c_str()));
  }
  type->setCurrentIndex(static_cast<int>(type_));
  for (const char* control : {"type", "typeLabel"}) item(control)->setVisible(types_.size() > 1);
  OnUser("type", [this] { changeType(); });
  auto* list = Item<QTreeWidget>("attributes");
  connect(list, &QTreeWidget::currentItemChanged, this, [this, list](QTreeWidgetItem* row) {
    // Clearing the list reports a null row, whose index is -1. The maximum turns that into 0, and
    // showRow is skipped because there is nothing to show.
    row_ = static_cast<std::size_t>(std::max(list->indexOfTopLevelItem(row), 0));
    if (row) showRow();
  });
  Item<QLineEdit>("value")->setValidator(typing_);
  OnUser("value", [this] { takeValue(); });
  OnUser("choice", [this] { takeValue(); });
  addRows();
  showAll();
}

void DictAttributesDlg::addRows() {
  // The name of the type is passed only when there are several to choose from. Apply follows the
  // same rule, and the two must agree.
  const std::string type = types_.size() > 1 ? types_[type_] : std::string();
  attributes_ = dkDictGetAttribsArray(owner_, GetRestrictions().GetAttributesDefinition(), section_, type, ownName_);
  for (DKDictAttrib& each : attributes_) {
    // A truth value without choices of its own gets these two, so showRow offers the box and not
    // free text.
    if (each.type == DKType::Bool && each.choices.empty()) each.choices = {{"True", "True"}, {"False", "False"}};
  }
}

// What both types have keeps the value that it has now.
void DictAttributesDlg::changeType() {
  // The old attributes are moved out before addRows fills the member anew. A value is carried over
  // only when key and type both match, as text valid for one type may not be for another.
  const std::vector<DKDictAttrib> before = std::move(attributes_);
  type_ = static_cast<std::size_t>(Item<QComboBox>("type")->currentIndex());
  addRows();
  for (DKDictAttrib& each : attributes_) {
    const auto same = std::ranges::find_if(
        before, [&](const DKDictAttrib& old) { return old.key == each.key && old.type == each.type; });
    if (same != before.end()) each.value = same->value;
  }
  showAll();
}

void DictAttributesDlg::showAll() {
  auto* list = Item<QTreeWidget>("attributes");
  list->clear();
  for (const DKDictAttrib& each : attributes_)
    new QTreeWidgetItem(list, {translated(each.label.c_str()), shownValue(each)});
  list->resizeColumnToContents(0);
  // Making the first row current fires the signal connected in the constructor, which fills the
  // fields below the list.
  list->setCurrentItem(list->topLevelItem(0));
}

bool DictAttributesDlg::HasAttributes(const char* section) {
  return ezxml_child(GetRestrictions().GetAttributesDefinition(), section) != nullptr;
}

bool DictAttributesDlg::Ask() {
  // With no attributes the dialog doesn't open at all; the user gets the reason and the caller
  // false.
  if (!attributes_.empty()) return DoModal() == Accepted;
  showErrorMessage(translated("Unable to create attributes dict"));
  return false;
}

int DictAttributesDlg::Apply(DKDict* owner) const {
  return dkDictAttribsApply(owner, section_, attributes_, types_.size() > 1 ? types_[type_] : std::string());
}

QString DictAttributesDlg::shownValue(const DKDictAttrib& attribute) const {
  const auto choice = std::ranges::find(attribute.choices, attribute.value, &DKDictAttrib::Choice::value);
  // A value that is none of the choices is shown as it stands.
  return choice == attribute.choices.end() ? QString::fromStdString(attribute.value)
                                           : translated(choice->label.c_str());
}

void DictAttributesDlg::showRow() {
  const DKDictAttrib& attribute = attributes_[row_];
  auto* text = Item<QLineEdit>("value");
  auto* choices = Item<QComboBox>("choice");
  Item<QLabel>("name")->setText(translated(attribute.label.c_str()));
  text->setVisible(attribute.choices.empty());
  choices->setVisible(!attribute.choices.empty());
  // The pattern is changed before the text is set, so that the field already follows the rule of
  // the new row.
  typing_->setRegularExpression(QRegularExpression(patternOf(attribute.type)));
  text->setText(QString::fromStdString(attribute.value));
  choices->clear();
  for (const DKDictAttrib::Choice& each : attribute.choices)
    choices->addItem(translated(each.label.c_str()), QString::fromStdString(each.value));
  // findData gives -1 for a value that is none of the choices, and the box then shows no
  // selection.
  choices->setCurrentIndex(choices->findData(QString::fromStdString(attribute.value)));
}

void DictAttributesDlg::takeValue() {
  DKDictAttrib& attribute = attributes_[row_];
  // Takes the data of the choice and not its label, which is translated and would differ between
  // languages.
  const QString chosen = attribute.choices.empty() ? Item<QLineEdit>("value")->text()
                                                   : Item<QComboBox>("choice")->currentData().toString();
  attribute.value = chosen.toStdString();
  Item<QTreeWidget>("attributes")->topLevelItem(static_cast<int>(row_))->setText(1, shownValue(attribute));
}
