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
  return type == DKType::Int ? "[+-]?\\d{0,15}" : type == DKType::Real ? "[+-]?\\d*\\.?\\d*" : ".*";
}

}  // namespace

DictAttributesDlg::DictAttributesDlg(const char* title, const char* section, const DKDict* owner, QWidget* parent)
    : CDialog("DictAttributes", parent),
      section_(section),
      attributes_(dkDictGetAttribsArray(owner, GetRestrictions().GetAttributesDefinition(), section)),
      typing_(new QRegularExpressionValidator(this)) {
  setWindowTitle(translated(title));
  for (DKDictAttrib& each : attributes_) {
    if (each.type == DKType::Bool && each.choices.empty())
      each.choices = {{"True", translated("True").toStdString()}, {"False", translated("False").toStdString()}};
  }
  auto* list = Item<QTreeWidget>("attributes");
  for (const DKDictAttrib& each : attributes_)
    new QTreeWidgetItem(list, {QString::fromStdString(each.label), shownValue(each)});
  connect(list, &QTreeWidget::currentItemChanged, this, [this, list](QTreeWidgetItem* row) {
    row_ = static_cast<std::size_t>(std::max(list->indexOfTopLevelItem(row), 0));
    showRow();
  });
  Item<QLineEdit>("value")->setValidator(typing_);
  OnUser("value", [this] { takeValue(); });
  OnUser("choice", [this] { takeValue(); });
  list->resizeColumnToContents(0);
  list->setCurrentItem(list->topLevelItem(0));
}

bool DictAttributesDlg::HasAttributes(const char* section) {
  return ezxml_child(GetRestrictions().GetAttributesDefinition(), section) != nullptr;
}

bool DictAttributesDlg::Ask() {
  if (!attributes_.empty()) return DoModal() == Accepted;
  showErrorMessage(translated("Unable to create attributes dict"));
  return false;
}

int DictAttributesDlg::Apply(DKDict* owner) const {
  return dkDictAttribsApply(owner, section_, attributes_);
}

QString DictAttributesDlg::shownValue(const DKDictAttrib& attribute) const {
  const auto choice = std::ranges::find(attribute.choices, attribute.value, &DKDictAttrib::Choice::value);
  return QString::fromStdString(choice == attribute.choices.end() ? attribute.value : choice->label);
}

void DictAttributesDlg::showRow() {
  const DKDictAttrib& attribute = attributes_[row_];
  auto* text = Item<QLineEdit>("value");
  auto* choices = Item<QComboBox>("choice");
  Item<QLabel>("name")->setText(QString::fromStdString(attribute.label));
  text->setVisible(attribute.choices.empty());
  choices->setVisible(!attribute.choices.empty());
  typing_->setRegularExpression(QRegularExpression(patternOf(attribute.type)));
  text->setText(QString::fromStdString(attribute.value));
  choices->clear();
  for (const DKDictAttrib::Choice& each : attribute.choices)
    choices->addItem(QString::fromStdString(each.label), QString::fromStdString(each.value));
  choices->setCurrentIndex(choices->findData(QString::fromStdString(attribute.value)));
}

void DictAttributesDlg::takeValue() {
  DKDictAttrib& attribute = attributes_[row_];
  const QString chosen = attribute.choices.empty() ? Item<QLineEdit>("value")->text()
                                                   : Item<QComboBox>("choice")->currentData().toString();
  attribute.value = chosen.toStdString();
  Item<QTreeWidget>("attributes")->topLevelItem(static_cast<int>(row_))->setText(1, shownValue(attribute));
}
