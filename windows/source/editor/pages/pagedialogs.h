// The dialogs of the Pages menu. They ask; the page commands act on the answers.
#pragma once

#include "dkd/document/dkpageresize.h"
#include "utils/pagecontrols.h"

struct DKDoc;

class DeletePageDialog : public PageRangeDialog {
 public:
  DeletePageDialog(int pageCount, const PageSelection& selection, QWidget* parent)
      : PageRangeDialog("DeletePages", pageCount, selection, parent), pageCount_(pageCount) {}

 protected:
  void OnOK() override;

 private:
  int pageCount_;
};

class ExtractPageDialog : public PageRangeDialog {
 public:
  ExtractPageDialog(int pageCount, const PageSelection& selection, QWidget* parent);
  bool separate = false;  ///< each page into a file of its own
};

class RotatePageDialog : public PageRangeDialog {
 public:
  enum Direction { Clockwise, AntiClockwise, Half };
  RotatePageDialog(const DKDoc* doc, const PageSelection& selection, int currentRotation, Direction direction,
                   QWidget* parent);
  /// Quarter turns clockwise.
  int GetQuadrants() const { return direction_ == Clockwise ? 1 : direction_ == Half ? 2 : 3; }

 private:
  int direction_;
};

/// How far from the sides of the pages something ends: what "CropPages" leaves of them, or the "PageMargins".
class PageSidesDialog : public PageRangeDialog {
 public:
  /// `now` holds how it is on the current page now, in points. Numbers are mostly for the whole document, but not those
  /// of a frame that was `drawn` on one page.
  PageSidesDialog(const QString& form, int pageCount, const PageSelection& selection, const QMarginsF& now, bool drawn,
                  QWidget* parent)
      : PageRangeDialog(form, pageCount, selection, parent), sides_(*this, now) {
    if (!drawn && selection.pages.size() < 2) range_.ChooseAll();
  }
  QMarginsF GetSides() const { return sides_.GetSides(); }

 private:
  PageSidesControls sides_;
};

class AutoCropDialog : public PageRangeDialog {
 public:
  AutoCropDialog(int pageCount, const PageSelection& selection, QWidget* parent)
      : PageRangeDialog("AutoCrop", pageCount, selection, parent) {
    Bind("mediaBox", mediaBox, "mediaBox");
  }
  bool mediaBox = false;  ///< it becomes as small, too
};

class CSplitDoc : public CDialog {
 public:
  CSplitDoc(int pageCount, QWidget* parent);
  int pages = kUsual;  ///< of each new file

 protected:
  void OnInitDialog() override;

 private:
  static constexpr int kUsual = 2;
};

class RemoveCropDialog : public PageRangeDialog {
 public:
  RemoveCropDialog(int pageCount, const PageSelection& selection, QWidget* parent)
      : PageRangeDialog("RemoveCrop", pageCount, selection, parent) {}
};

class ResizePageDialog : public PageRangeDialog {
 public:
  /// `now` is the size of the current page as it is shown.
  ResizePageDialog(int pageCount, const PageSelection& selection, QSizeF now, QWidget* parent);
  bool contents = true;  ///< what lies on the pages grows with them
  QSizeF GetSize() const { return size_.GetSize(); }
  /// Among several pages an upright paper size means the paper: those that lie get it lying.
  DKNewSize GetKind() const;

 protected:
  void OnOK() override;

 private:
  PageSizeControls size_;
};

class ReorderPageDialog : public CDialog {
 public:
  ReorderPageDialog(int pageCount, const PageSelection& selection, QWidget* parent);
  std::vector<int> pages;  ///< ascending; never empty after OK
  int GetTarget() const { return place_.GetIndex(); }

 protected:
  void OnOK() override;

 private:
  PageSelection selection_;
  int from_, to_;
  PagePlaceControls place_;
};

/// Pages of another file.
class InsertPagesDialog : public PageRangeDialog {
 public:
  InsertPagesDialog(const QString& file, DKDoc* source, int pageCount, int currentPage, QWidget* parent);
  /// Where they go is known already.
  InsertPagesDialog(const QString& file, DKDoc* source, QWidget* parent);
  int GetIndex() const { return place_.GetIndex(); }

 private:
  PagePlaceControls place_;
};

class InsertNewPageDialog : public CDialog {
 public:
  InsertNewPageDialog(int pageCount, int currentPage, QWidget* parent);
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
  ReplacePageDialog(const QString& file, DKDoc* source, int pageCount, int currentPage, QWidget* parent);
  int GetSource() const { return source_ - 1; }
  int GetTarget() const { return target_ - 1; }

 private:
  int source_ = 1, target_;
};
