// Page numbers as people read and type them. Documents print their own numbers on pages, so that two are in use: "33
// (39)" is the page with 33 on it, the 39th in the file.
#pragma once

#include <QDoubleSpinBox>
#include <QString>
#include <vector>

#include "platform/form.h"

struct DKDoc;

/// The name of a page everywhere in the window; the place alone where it is also the printed number.
QString GetPageName(DKDoc* doc, int page);
/// The names of the first ten of some pages.
QString GetPageNames(DKDoc* doc, const std::vector<int>& pages);
/// The page that somebody means who typed this: what is printed on it comes first, then its place. -1 when there is
/// none.
int FindPage(DKDoc* doc, const QString& typed);

/// The control `page` of forms: its value is the place of the page, counted from 1, and 0 for what is no page.
class PageNumberBox : public QDoubleSpinBox, public CheckedControl {
 public:
  PageNumberBox();
  /// Whose pages it names; those of the open document until then.
  void SetDocument(DKDoc* doc);
  void stepBy(int steps) override;
  bool Check() override;

  static void Register();

 protected:
  QString textFromValue(double value) const override;
  double valueFromText(const QString& text) const override;
  QValidator::State validate(QString& text, int& position) const override;

 private:
  DKDoc* doc_ = nullptr;
  mutable QString missing_;  ///< what was typed last that is no page
};
