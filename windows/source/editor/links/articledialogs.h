// What an article says about itself, and which of its parts go. Both dialogs ask first; Apply then changes the document
// and returns 0 or an error code.
#pragma once

#include "dkd/form/dkthread.h"
#include "platform/dialog.h"

class CTalArticlePrefs : public CDialog {
 public:
  CTalArticlePrefs(DKDoc* doc, const DKBeadPlace& bead, QWidget* parent);

  /// That the part is repeated on; its own when it isn't.
  int GetLastPage() const { return duplicate_ ? lastPage_ - 1 : bead_.page; }
  int Apply() const;

 private:
  DKDoc* doc_;
  DKBeadPlace bead_;
  QString title_, subject_, author_, keywords_;
  bool duplicate_ = false;
  int lastPage_;
};

class CArticleDeleteDialog : public CDialog {
 public:
  CArticleDeleteDialog(DKDoc* doc, const DKBeadPlace& bead, QWidget* parent);

  int Apply() const;

 protected:
  void OnOK() override;

 private:
  enum Scope { ThisBead, Beads, Pages, Thread };

  DKDoc* doc_;
  DKBeadPlace bead_;
  int count_;  ///< of all parts
  int scope_, firstBead_, lastBead_, firstPage_, lastPage_;
};
