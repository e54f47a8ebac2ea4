// What to do with files that were dropped on the window.
#pragma once

#include "platform/dialog.h"

/// With one, while a document is open.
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

/// With several.
class DropFileMultiDialog : public CDialog {
 public:
  enum Action { Join, Portfolio };

  explicit DropFileMultiDialog(QWidget* parent);
  /// Whether the product allows any of it.
  bool HasChoice() const { return mayJoin_ || mayCreate_; }
  Action GetAction() const { return static_cast<Action>(action_); }

 protected:
  void OnInitDialog() override;

 private:
  bool mayJoin_, mayCreate_;
  int action_ = Join;
};
