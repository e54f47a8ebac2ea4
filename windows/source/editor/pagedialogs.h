// The dialogs of the Pages menu. They ask; the page commands act on the answers.
#pragma once

#include <QMarginsF>

#include "editor/pagecontrols.h"

// Each class asks for the details of one page command and hands over the answers in public members
// and getters. A caller passes the present state to the constructor, runs the dialog and reads the
// answers if it was accepted. Lists called `pages` are empty until the user confirms. Where a
// dialog keeps single page numbers, it holds them as the user sees them, from 1, and its getters
// give indices from 0.
struct DKDoc;

class DeletePageDialog : public CDialog {
 public:
  DeletePageDialog(int pageCount, const PageSelection& selection, QWidget* parent);
  // Written by OnOK() at each try, also at one that is refused, so read it after Accepted.
  std::vector<int> pages;

 protected:
  void OnOK() override;

 private:
  // For the check in OnOK() that a page is left.
  int pageCount_;
  PageRangeControls range_;
};

class ExtractPageDialog : public CDialog {
 public:
  ExtractPageDialog(int pageCount, const PageSelection& selection, QWidget* parent);
  std::vector<int> pages;
  bool separate = false;  ///< each page into a file of its own

 protected:
  void OnOK() override;

 private:
  PageRangeControls range_;
};

class RotatePageDialog : public CDialog {
 public:
  // The order matters: direction_ is a plain number shared with a control, and GetQuadrants()
  // compares it with these names. Clockwise is 0, AntiClockwise 1 and Half 2.
  enum Direction { Clockwise, AntiClockwise, Half };
  RotatePageDialog(const DKDoc* doc, const PageSelection& selection, int currentRotation, Direction direction,
                   QWidget* parent);
  std::vector<int> pages;
  /// Quarter turns clockwise.
  int GetQuadrants() const { return direction_ == Clockwise ? 1 : direction_ == Half ? 2 : 3; }

 protected:
  void OnOK() override;

 private:
  // A Direction as a number. 0, 1 and 2 give 1, 3 and 2 quarter turns, as one turn back is the
  // same as three forward.
  int direction_;
  PageRangeControls range_;
};

/// How much is cut off each side of the pages.
class CropPageDialog : public CDialog {
 public:
  /// `cut` holds what is cut off the current page now, in points.
  CropPageDialog(int pageCount, const PageSelection& selection, const QMarginsF& cut, QWidget* parent);
  std::vector<int> pages;
  QMarginsF GetCut() const;

 protected:
  void OnOK() override;

 private:
  void tie(double value);

  double top_, left_, bottom_, right_;
  bool tied_;
  PageRangeControls range_;
};

class AutoCropDialog : public CDialog {
 public:
  AutoCropDialog(int pageCount, const PageSelection& selection, QWidget* parent);
  std::vector<int> pages;

 protected:
  void OnOK() override;

 private:
  PageRangeControls range_;
};

// Here, as in InsertNewPageDialog, `pages` is a number of pages and not a list.
class CSplitDoc : public CDialog {
 public:
  CSplitDoc(int pageCount, QWidget* parent);
  int pages = 2;  ///< of each new file
};

class RemoveCropDialog : public CDialog {
 public:
  RemoveCropDialog(int pageCount, const PageSelection& selection, QWidget* parent);
  std::vector<int> pages;

 protected:
  void OnOK() override;

 private:
  PageRangeControls range_;
};

class ResizePageDialog : public CDialog {
 public:
  ResizePageDialog(int pageCount, const PageSelection& selection, QWidget* parent);
  std::vector<int> pages;
  QSizeF GetSize() const { return size_.GetSize(); }

 protected:
  void OnOK() override;

 private:
  PageRangeControls range_;
  // Gives GetSize() its answer; OnOK() checks the range but not the size.
  PageSizeControls size_;
};

class ReorderPageDialog : public CDialog {
 public:
  ReorderPageDialog(int pageCount, const PageSelection& selection, QWidget* parent);
  // First and last both belong to the range: 3 to 5 on the controls gives 2 and 4.
  int GetFirst() const { return from_ - 1; }
  int GetLast() const { return to_ - 1; }
  // An index in the order before the move, when the moved pages still count. To put pages 2 to 4
  // right behind page index 6, it is 7.
  int GetTarget() const { return place_.GetIndex(); }

 protected:
  void OnOK() override;

 private:
  // Page numbers from 1, bound to the controls.
  int from_, to_;
  PagePlaceControls place_;
};

/// Pages of another file.
class InsertPagesDialog : public CDialog {
 public:
  InsertPagesDialog(const QString& file, int sourceCount, int pageCount, int currentPage, QWidget* parent);
  std::vector<int> pages;  ///< of the source
  // Where the pages go in the open document, while `pages` above counts in the other file.
  int GetIndex() const { return place_.GetIndex(); }

 protected:
  void OnOK() override;

 private:
  PageRangeControls range_;
  PagePlaceControls place_;
};

class InsertNewPageDialog : public CDialog {
 public:
  InsertNewPageDialog(int pageCount, int currentPage, QWidget* parent);
  // One new page unless the user asks for more.
  int pages = 1;
  int GetIndex() const { return place_.GetIndex(); }
  QSizeF GetSize() const { return size_.GetSize(); }  ///< empty: as the current page

 private:
  PagePlaceControls place_;
  PageSizeControls size_;
};

/// One page by one of another file.
class ReplacePageDialog : public CDialog {
 public:
  ReplacePageDialog(const QString& file, int sourceCount, int pageCount, int currentPage, QWidget* parent);
  // Both members hold numbers from 1; the commands get indices.
  int GetSource() const { return source_ - 1; }
  int GetTarget() const { return target_ - 1; }

 private:
  // target_ has no value here because the constructor sets it from the current page.
  int source_ = 1, target_;
};

class GoToPageDialog : public CDialog {
 public:
  GoToPageDialog(int pageCount, int currentPage, QWidget* parent);
  int GetPage() const { return page_ - 1; }

 private:
  // From 1, as on the control; GetPage() takes the 1 off.
  int page_;
};
