// Which scanner, and what becomes of its pages. The dialog is there at once, and scanners come as they are found.
#pragma once

#include <QTimer>
#include <optional>

#include "editor/scan/recognisedlg.h"
#include "global/vnkscanner.h"

class ScannerDialog : public CDialog {
 public:
  std::string GetDevice() const;
  VNKScanSource GetSource() const { return static_cast<VNKScanSource>(source_); }
  /// How to recognise text; nullptr when there is to be none.
  const RecogniseControls* GetOptions() const { return recognise_ ? &options_ : nullptr; }

 protected:
  ScannerDialog(const QString& form, QWidget* parent);
  void OnOK() override;

 private:
  void search();
  void showDevices();
  void update();

  VNKScannerSearch devices_;
  QTimer look_;
  int source_ = 0;
  bool recognise_ = true, searching_ = false, ready_ = true;
  RecogniseControls options_;
};

class CCreateFromScannerDlg : public ScannerDialog {
 public:
  explicit CCreateFromScannerDlg(QWidget* parent) : ScannerDialog("CreateFromScanner", parent) {}
};

class CInsertFromScannerDlg : public ScannerDialog {
 public:
  CInsertFromScannerDlg(int pageCount, int currentPage, QWidget* parent)
      : ScannerDialog("InsertFromScanner", parent), place_(*this, pageCount, currentPage) {}

  int GetIndex() const { return place_.GetIndex(); }  ///< of the first new page

 private:
  PagePlaceControls place_;
};
