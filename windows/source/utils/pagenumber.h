// Page numbers as people read and type them. Documents print their own numbers on pages, so that two are in use: "33
// (39)" is the page with 33 on it, the 39th in the file.
#pragma once

#include <QDoubleSpinBox>
#include <QString>
#include <utility>

struct DKDoc;

/// The name of a page everywhere in the window; the place alone where it is also the printed number.
QString GetPageName(DKDoc* doc, int page);
/// The page that somebody means who typed this: what is printed on it comes first, then its place. -1 when there is
/// none.
int FindPage(DKDoc* doc, const QString& typed);

/// The control `page` of forms: its value is the place of the page, counted from 1.
class PageNumberBox : public QDoubleSpinBox {
 public:
  PageNumberBox();
  /// Whose pages it names; those of the open document until then.
  void SetDocument(DKDoc* doc);

  /// What was typed last, if there is no such page; the last one, or the first one, stands there instead.
  QString TakeMissing() { return std::exchange(missing_, {}); }

  static void Register();

 protected:
  QString textFromValue(double value) const override;
  double valueFromText(const QString& text) const override;
  QValidator::State validate(QString& text, int& position) const override;
  void fixup(QString& text) const override;

 private:
  DKDoc* doc_ = nullptr;
  mutable QString missing_;
};
