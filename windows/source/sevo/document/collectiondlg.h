// Which files of a portfolio are meant: those whose changes are to be saved, or those that are to be exported.
#pragma once

#include "platform/dialog.h"

struct DKDoc;
class QListWidget;

class CollectionDlg : public CDialog {
 public:
  enum Purpose { Save, Export };

  /// Offers the changed files, or all of them.
  CollectionDlg(DKDoc* portfolio, Purpose purpose, QWidget* parent);

 protected:
  /// Marks the chosen files as selected, and no others.
  void OnOK() override;

 private:
  void update();

  DKDoc* portfolio_;
  QListWidget* list_;
};
