// A window that shows how far a long operation on the main thread is, and lets the user stop it.
//
// It lives as long as the operation. Meanwhile nothing else takes input, and everything still paints. Operations that
// end soon show no window.
#pragma once

#include <QElapsedTimer>

#include "global/vnkprogress.h"
#include "platform/busy.h"
#include "platform/dialog.h"

class CProgressDialog : public CDialog {
 public:
  CProgressDialog(const QString& title, QWidget* parent);

  /// To be handed to the engine.
  VNKProgress& progress() { return progress_; }

  /// Line 0 is the main one and empties the line below it.
  void SetStatusText(int line, const QString& text);
  void SetPercent(int percent);

 protected:
  void OnCancel() override { busy_.Stop(); }

 private:
  bool poll();

  VNKProgress progress_{100};
  CBusyScope busy_;
  QElapsedTimer started_;
};
