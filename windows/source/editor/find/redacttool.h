// The redaction tool: whatever lies below the rectangle that is drawn goes, and a box stands in its place.
#pragma once

#include "sevo/document/docedit.h"
#include "sevo/view/viewtool.h"

class CMainFrame;

/// What every redaction can change: fields and bookmarks have the words too.
constexpr int kRedactChanges =
    DocChange::Look | DocChange::Text | DocChange::Annots | DocChange::Values | DocChange::Bookmarks;

class RedactTool : public ViewTool {
 public:
  static constexpr int kNumber = 37;

  explicit RedactTool(CMainFrame& frame) : frame_(frame) {}

  bool TakesArea() const override { return true; }
  void OnArea(const QRect& document) override;
  QCursor GetCursor(QPoint, Qt::KeyboardModifiers) const override { return Qt::CrossCursor; }
  const char* GetHint(int) const override;
  int GetPermission(int) const override;

 private:
  CMainFrame& frame_;
};
