// Dialogs and property sheets: windows laid out by a form. A dialog binds its controls to members in its constructor
// and says what happens on OK; everything else is here.
#pragma once

#include <QDialog>

#include "platform/form.h"

class QListWidget;
class QStackedWidget;

class CDialog : public QDialog, public Form {
 public:
  explicit CDialog(const QString& form, QWidget* parent = nullptr);

  /// Shows the dialog and waits for its end; QDialog::Accepted when the user chose OK.
  int DoModal();

  /// What people are working on, as a part of the screen: dialogs open beside it. Nothing for an empty rectangle.
  static void SetSubject(std::function<QRect()> find);

  /// What shows the help topics of forms. Dialogs that have one get a button for it, and the key F1.
  static void SetHelp(std::function<void(const QString& topic)> show);

  void accept() final;
  void done(int result) override;
  void reject() final { OnCancel(); }

 protected:
  bool event(QEvent* event) override;
  void showEvent(QShowEvent* event) override;
  /// The members are shown, the window is not yet.
  virtual void OnInitDialog() {}
  /// The members are read. Return without End to stay open.
  virtual void OnOK() { End(Accepted); }
  virtual void OnCancel() { End(Rejected); }

  /// Closes the dialog; remembers its place, and on Accepted the bound members that have a key.
  void End(int result);

 private:
  void begin();
  bool begun_ = false;
};

/// A page of a property sheet.
class CPropertyPage : public QWidget, public Form {
 public:
  explicit CPropertyPage(const QString& form);
  virtual void OnInitDialog() {}
  /// The members are read. False keeps the sheet open on this page, and nothing of any page counts yet.
  virtual bool OnOK() { return true; }
  /// All pages have agreed: what isn't a bound member is done here.
  virtual void OnApply() {}
};

/// Pages beside a list of their titles. OK reaches only the pages that were shown.
class CPropertySheet : public QDialog {
 public:
  /// `key` is the section of the profile that remembers place and page.
  CPropertySheet(const QString& title, const QString& key, QWidget* parent);
  void AddPage(CPropertyPage* page);  ///< the sheet takes the page over
  /// Begins with the page of this form, else with the one that was shown last.
  int DoModal(const QString& first = {});
  void accept() override;

 protected:
  void showEvent(QShowEvent* event) override;

 private:
  void addButtons();
  CPropertyPage* page(int index) const;
  void showPage(int index);

  QListWidget* titles_;
  QStackedWidget* pages_;
  QString key_;
  QVector<bool> shown_;
};
