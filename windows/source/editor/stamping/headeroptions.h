// What headers and footers have besides their texts: pages, margins, font and colours, and how numbers and dates are
// written. Each dialog keeps its values from one run to the next.
#pragma once

#include "dkd/form/dkheaderfooter.h"
#include "platform/dialog.h"
#include "utils/pagecontrols.h"

/// Which pages of files whose pages nobody has counted.
class CPageRangeFile : public CDialog {
 public:
  explicit CPageRangeFile(QWidget* parent);
  void PutInto(HeaderFooterRun& run) const;
  QString GetText() const;  ///< "Pages 2 - 5, odd pages only"

 private:
  int range_ = 0, from_ = 1, to_ = 1, restriction_ = 0;
};

class HeaderMargin : public CDialog {
 public:
  explicit HeaderMargin(QWidget* parent);
  void PutInto(HeaderFooterItem& item) const;
  QString GetText() const;

 protected:
  void OnOK() override;

 private:
  PageSidesControls sides_;
};

class HeaderFontColour : public CDialog {
 public:
  explicit HeaderFontColour(QWidget* parent);
  void PutInto(HeaderFooterItem& item) const;
  QString GetText() const;

 protected:
  void OnInitDialog() override { update(); }
  void OnOK() override;

 private:
  void update();
  double size() const;  ///< 0 when that is no size

  QString font_ = "Arial", size_ = "12";
  bool fill_ = true, stroke_ = false;
  double strokeWidth_ = 0;
};

class CBatesOptions : public CDialog {
 public:
  explicit CBatesOptions(QWidget* parent);
  void PutInto(HeaderFooterRun& run) const;

 private:
  int digits_ = 6;
  double start_ = 1;  ///< whole, and longer than an integer control holds
};

class CPageNumDateFormat : public CDialog {
 public:
  explicit CPageNumDateFormat(QWidget* parent);
  void PutInto(HeaderFooterRun& run) const;

 private:
  int format_ = 0, start_ = 1;
};

class CPageDateFormat : public CDialog {
 public:
  explicit CPageDateFormat(QWidget* parent);
  void PutInto(HeaderFooterRun& run) const;

 private:
  int format_ = 0;
};
