// The tools that come with the view, hand and lens, and one that marks an area for somebody else.
#pragma once

#include <QPoint>
#include <functional>

#include "sevo/view/viewtool.h"

class CTalvekSevoView;

/// Drags the pages, and uses what lies on them.
class CHandTool : public ViewTool {
 public:
  explicit CHandTool(CTalvekSevoView& view) : view_(view) {}

  /// A tool that selects what lies on pages has the mouse and the keys first while the hand is chosen, too. Where it
  /// has no pointer of its own it gives the arrow.
  void SetSelector(ViewTool* selector) { selector_ = selector; }

  bool OnMouse(QMouseEvent& event) override;
  QCursor GetCursor(QPoint client, Qt::KeyboardModifiers keys) const override;
  const char* GetHint(int) const override;
  const char* GetContextMenu(int tool, QPoint client) override;
  bool FillsFields() const override { return true; }
  bool OnKey(QKeyEvent& event) override { return selector_ && selector_->OnKey(event); }
  CCmdTarget* GetCommands() override { return selector_ ? selector_->GetCommands() : nullptr; }
  void Paint(QPainter& painter, int page) override {
    if (selector_) selector_->Paint(painter, page);
  }
  QRect GetSubject() const override { return selector_ ? selector_->GetSubject() : QRect(); }
  void Leave() override {
    if (selector_) selector_->Leave();
  }

 private:
  CTalvekSevoView& view_;
  ViewTool* selector_ = nullptr;
  bool pressed_ = false, given_ = false;  ///< to what lies on the page
  QPoint scroll_;                         ///< what was shown when the mouse went down
};

/// Zooms about the place of a click, or to what is marked.
class CZoomTool : public ViewTool {
 public:
  explicit CZoomTool(CTalvekSevoView& view) : view_(view) {}

  bool OnMouse(QMouseEvent& event) override;
  QCursor GetCursor(QPoint client, Qt::KeyboardModifiers keys) const override;
  const char* GetHint(int) const override;
  bool TakesArea() const override { return true; }
  void OnArea(const QRect& document) override;

 private:
  CTalvekSevoView& view_;
  QPoint pressed_;
};

/// Marks a part of a page.
class AreaTool : public ViewTool {
 public:
  /// What becomes of the part, which is given in points of the page as it is shown.
  using Use = std::function<void(int page, const QRectF& part)>;
  AreaTool(const CTalvekSevoView& view, const char* hint, int permission, Use use)
      : view_(view), hint_(hint), permission_(permission), use_(std::move(use)) {}

  QCursor GetCursor(QPoint, Qt::KeyboardModifiers) const override { return Qt::CrossCursor; }
  const char* GetHint(int) const override { return hint_; }
  int GetPermission(int) const override { return permission_; }
  bool TakesArea() const override { return true; }
  void OnArea(const QRect& document) override;

 private:
  const CTalvekSevoView& view_;
  const char* hint_;
  int permission_;
  Use use_;
};
