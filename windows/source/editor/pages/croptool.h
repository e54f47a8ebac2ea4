// The crop tool: what is drawn stays as a frame that can be moved and resized, until Return crops to it.
#pragma once

#include <QObject>
#include <functional>

#include "sevo/view/selectrect.h"
#include "sevo/view/viewtool.h"

class CTalvekSevoDoc;

class CropTool : public ViewTool {
 public:
  /// Asks about a part of a page, in points of the page as it is shown.
  using Crop = std::function<void(int page, const QRectF& part)>;
  CropTool(CTalvekSevoView& view, CTalvekSevoDoc& document, Crop crop);

  bool OnMouse(QMouseEvent& event) override;
  bool OnKey(QKeyEvent& event) override;
  QCursor GetCursor(QPoint client, Qt::KeyboardModifiers keys) const override;
  const char* GetHint(int tool) const override;
  int GetPermission(int tool) const override;
  bool TakesArea() const override { return true; }
  void OnArea(const QRect& document) override;
  QRect GetSubject() const override;
  void Paint(QPainter& painter, int page) override;
  void Leave() override { show(-1, {}); }

 private:
  void show(int page, QRectF frame);
  CSevoSelectRect around() const;
  QRectF dragged() const;
  void crop();

  CTalvekSevoView& view_;
  Crop crop_;
  QObject connections_;  ///< to the document
  int page_ = -1;        ///< that has the frame
  QRectF frame_;         ///< in points of the page as it is shown
  bool dragging_ = false;
  CSevoSelectRect rect_;  ///< as it lay when the drag began
  QPoint now_;
  Qt::KeyboardModifiers keys_;
};
