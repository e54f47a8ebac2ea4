// Signs the document: a rectangle on a page takes the signature, a dialog asks who signs, and the document is saved.
#pragma once

#include "sevo/view/trackers.h"
#include "sevo/view/viewtool.h"

class CMainFrame;
class SignDialog;
struct DKPage;

class SignatureTool : public ViewTool {
 public:
  explicit SignatureTool(CMainFrame& frame);

  bool OnMouse(QMouseEvent& event) override;
  bool OnKey(QKeyEvent& event) override;
  QCursor GetCursor(QPoint, Qt::KeyboardModifiers) const override { return Qt::CrossCursor; }
  const char* GetHint(int) const override;
  int GetPermission(int) const override;
  void Paint(QPainter& painter, int page) override;
  void Leave() override;
  QRect GetSubject() const override;

 private:
  bool isFree(DKPage* page, const Rect& place) const;
  bool isApart(int page, const Rect& place, const SignDialog& dialog) const;
  void sign();

  CMainFrame& frame_;
  RectTracker tracker_;
  int notice_ = -1;
};
