// What an edition lets people note about pages and marked areas: its product configuration says which attributes there
// are ("Attributes"), and dkdictattributes.h where they are kept.
#pragma once

#include "dkd/document/dkdictattributes.h"
#include "platform/dialog.h"

class QRegularExpressionValidator;

class DictAttributesDlg : public CDialog {
 public:
  /// `section` is that of the configuration; `ownName` how the object is called.
  DictAttributesDlg(const char* title, const char* section, const DKDict* owner, QWidget* parent,
                    const QString& ownName = {});

  /// Whether the edition has any for this kind of object.
  static bool HasAttributes(const char* section);

  /// Asks, and tells the reason when there is nothing to ask for. False when nothing was chosen.
  bool Ask();
  /// Gives what was chosen to the object. Returns 0 or an error code.
  int Apply(DKDict* owner) const;

 private:
  void addRows();
  void changeType();
  void showAll();
  void showRow();
  void takeValue();
  QString shownValue(const DKDictAttrib& attribute) const;

  const char* section_;
  const DKDict* owner_;
  const std::string ownName_;
  std::size_t type_ = 0;
  std::vector<std::string> types_;
  std::vector<DKDictAttrib> attributes_;
  std::size_t row_ = 0;
  QRegularExpressionValidator* typing_;
};
