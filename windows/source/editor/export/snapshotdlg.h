// Takes a marked part of a page as a picture: into a file, or to the clipboard with its text.
#pragma once

#include <QImage>
#include <QRectF>

#include "dkd/form/dkannotlist.h"
#include "platform/dialog.h"
#include "rip/rip.h"

class SnapshotDlg : public CDialog {
 public:
  /// `area` counts in points of the page as it is shown, from its lower left corner. `marked` is an image box whose
  /// settings it begins with, or nullptr.
  SnapshotDlg(DKPage* page, const QRectF& area, const DKDict* marked, QWidget* parent);

  /// What was chosen, as an image box keeps it.
  DKImageBoxSettings GetSettings() const;

  /// The picture was saved, and nothing of it shall be seen on the page any more.
  bool obscures() const { return saved_ && obscure_; }

 protected:
  void OnInitDialog() override;
  void OnOK() override;

 private:
  void allowWhatFits();
  RipParams params() const;
  int save(const QString& path);
  QImage picture() const;
  void copy();

  DKPage* page_;
  DKImageBoxSettings kept_;
  QRectF area_;
  int resolution_ = 2, format_ = 0, depth_ = 3;
  bool transparent_ = false, obscure_ = false, saved_ = false;
};

/// The text in a part of a page.
QString textInArea(DKPage* page, const QRectF& area);
