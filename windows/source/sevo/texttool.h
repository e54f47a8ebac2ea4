// The text tool: a click on a line of text opens it for typing, in its place. Return or a click elsewhere takes the new
// text over, Escape leaves the old one.
#pragma once

#include <QPointer>

#include "sevo/viewtool.h"

class CMainFrame;
class QLineEdit;
struct DKText;

class TextTool : public ViewTool {
 public:
  explicit TextTool(CMainFrame& frame) : frame_(frame) {}

  bool OnMouse(QMouseEvent& event) override;
  Qt::CursorShape GetCursor() const override { return Qt::IBeamCursor; }
  bool EndPendingEdit() override { return close(true); }
  void Leave() override {
    if (!close(true)) close(false);
  }
  int GetKeptPage() const override { return page_; }

 private:
  void open(int page, DKText* text);
  /// False when the text cannot be shown there; then it stays open.
  bool close(bool keep);

  CMainFrame& frame_;
  QPointer<QLineEdit> editor_;
  int page_ = -1;
  DKText* text_ = nullptr;
};
