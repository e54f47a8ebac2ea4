// What a push button is to do, as a page of its properties.
#pragma once

#include "dkd/form/dkformaction.h"
#include "editor/fields/fieldpage.h"

/// Which fields an action is for: none for all of them.
using FieldNames = std::vector<istr>;

class CWidgetPrefsAction : public FieldPage {
 public:
  explicit CWidgetPrefsAction(DKDict* widget);
  void OnInitDialog() override { update(); }
  bool OnOK() override;
  int Apply() override;

 private:
  enum Action { None, Submit, Import, Reset, Unchanged };
  bool askProperties();
  void update();

  int action_ = None, before_ = None;
  int format_ = static_cast<int>(DKFormFormat::FDF);
  QString url_, file_;
  FieldNames submitted_, reset_;
  bool changed_ = false;  ///< the properties of the chosen action
};
