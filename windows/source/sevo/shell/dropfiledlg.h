// What to do with a file that was dropped on the window while a document is open.
#pragma once

#include "platform/dialog.h"

class DropFileDialog : public CDialog {
 public:
  enum Action { Open, NewWindow, Insert };

  /// Begins with what was chosen last.
  DropFileDialog(bool mayInsert, QWidget* parent);
  Action GetAction() const { return static_cast<Action>(action_); }

 protected:
  void OnInitDialog() override;

 private:
  bool mayInsert_;
  int action_ = Open;
};
