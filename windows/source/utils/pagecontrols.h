// What dialogs about pages share: which pages, how large, and where to.
//
// Each group of controls is a member of its dialog, whose form includes the form of the same name, and binds the
// controls to itself.
#pragma once

#include <QMarginsF>
#include <QSizeF>
#include <algorithm>
#include <vector>

#include "platform/dialog.h"

/// Where a dialog begins: the current page, and those that are selected as thumbnails.
struct PageSelection {
  int current;
  std::vector<int> pages = {};  ///< ascending

  int GetFirst() const { return pages.empty() ? current : pages.front(); }
  int GetLast() const { return pages.empty() ? current : pages.back(); }
  /// Whether there are other pages between them.
  bool IsParted() const { return GetLast() - GetFirst() >= static_cast<int>(std::max(pages.size(), std::size_t{1})); }
  /// "Selected Pages: 2, 5"
  QString GetText() const;
};

class PageRangeControls {
 public:
  enum Choice { Current, All, Range, Selected };

  PageRangeControls(CDialog& dialog, int pageCount, const PageSelection& selection);

  /// Begins with all pages, and with a range that leads from the current one to the last.
  void ChooseAll();
  /// The same, but with what was chosen in this dialog last. That counts less than pages that are selected now.
  void ChooseLast();

  /// The chosen pages, ascending. Empty after a message when the choice holds none.
  std::vector<int> GetPages() const;

 private:
  CDialog& dialog_;
  int pageCount_;
  PageSelection selection_;
  int choice_ = Current, from_, to_, restriction_ = 0;
};

/// Asks for pages, and for more in the dialogs that are made of it.
class PageRangeDialog : public CDialog {
 public:
  std::vector<int> pages;  ///< ascending; never empty after OK

 protected:
  PageRangeDialog(const QString& form, int pageCount, const PageSelection& selection, QWidget* parent);
  void OnOK() override;

  PageRangeControls range_;
};

struct PageSizeEntry {
  const char* name;
  double width, height;  ///< in points, upright
};
extern const PageSizeEntry kPageSizes[7];

class PageSizeControls {
 public:
  enum Choice { CurrentSize, Standard, Custom };

  /// For new pages, which can have the size of the current one; or for pages that have the size `now` and can get a
  /// part of it, with their sides tied together. Their dialog has a box "tied".
  explicit PageSizeControls(CDialog& dialog, QSizeF now = {});

  /// For dialogs without a page whose size could be taken.
  void HideCurrent();

  /// In points; empty for the current size. In percent it is a factor.
  QSizeF GetSize() const;
  bool IsFactor() const { return choice_ == Custom && resizes() && units_ == 0; }
  bool IsUprightPaper() const { return choice_ == Standard && orientation_ == 0; }
  /// Keeps the choices for the next pages that are resized.
  void Remember() const;

 private:
  bool resizes() const { return !now_.isEmpty(); }
  QSizeF unit() const;
  void beginResizing();
  void rememberIn(int units);
  void chooseStandard();
  void changeUnit();
  void enterSide(const char* side);
  void tie();
  void limit();

  CDialog& dialog_;
  const QSizeF now_;
  int choice_, standard_, orientation_ = 0, units_;
  QSizeF shownUnit_;
  double width_ = 0, height_ = 0, ratio_ = 1;
  bool tied_ = false;
};

class PagePlaceControls {
 public:
  PagePlaceControls(CDialog& dialog, int pageCount, int currentPage);

  /// The index before which the pages go, from 0 to the page count.
  int GetIndex() const;

 private:
  int pageCount_;
  int placement_ = 0, position_ = 2, page_;
};

/// How far from the sides of a page something ends, in the user's unit.
class PageSidesControls {
 public:
  /// `now` is in points.
  PageSidesControls(CDialog& dialog, const QMarginsF& now);
  QMarginsF GetSides() const;

 private:
  void tie(double value);

  CDialog& dialog_;
  double top_, left_, bottom_, right_;
  bool tied_;
};

/// "of 12" behind a page number, whose control cannot leave the document.
void limitPageNumber(Form& form, const char* number, const char* count, int pageCount);
