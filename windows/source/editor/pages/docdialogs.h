// Dialogs about the document as a whole: its properties, its page labels, who changed it.
#pragma once

#include <functional>

#include "platform/dialog.h"

class CTalvekSevoDoc;
struct DKDoc;
class QTreeWidget;

class DocPropsDialog : public CDialog {
 public:
  /// Of the shown document, or of the portfolio that it is in.
  DocPropsDialog(DKDoc* doc, QWidget* parent);

 protected:
  void OnOK() override;

 private:
  void showLinks();

  DKDoc* doc_;
  QString name_, title_, subject_, author_, keywords_, creator_, producer_;
};

/// Changes go into the document at once.
class CPageLabels : public CDialog {
 public:
  CPageLabels(DKDoc* doc, int currentPage, QWidget* parent);

 private:
  void fillList(int selectedStart);
  void selectRow();
  void edit(const std::function<void()>& change);
  void add();
  void remove();

  DKDoc* doc_;
  QTreeWidget* list_;
  int page_, style_ = 0, start_ = 1;
  QString prefix_;
};

class CChangeLog : public CDialog {
 public:
  CChangeLog(DKDoc* doc, QWidget* parent);
};

/// What the document asks of whoever edits it; see sevo/document/docrestrictions.h.
class UserConfigDialog : public CDialog {
 public:
  UserConfigDialog(DKDoc* doc, QWidget* parent);

 protected:
  void OnOK() override;

 private:
  DKDoc* doc_;
};

/// The text of the security level that the document will be saved with.
QString securityText(const DKDoc* doc);
