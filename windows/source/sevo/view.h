// The pages of the document in one column.
#pragma once

#include <QAbstractScrollArea>
#include <QHash>
#include <QImage>
#include <QVector>

#include "platform/command.h"

class CTalvekSevoDoc;
struct DKPage;

class CTalvekSevoView : public QAbstractScrollArea, public CCmdTarget {
  Q_OBJECT
 public:
  enum FitMode { ActualSize = 0, FitPage = 1, FitWidth = 2, Custom = 3, FitVisible = 4 };

  CTalvekSevoView(CTalvekSevoDoc& document, QWidget* parent);

  // ---- The document comes and goes
  void SetUpDocument(int page, int tool);  ///< after each open and save; page -1: the first
  void FreePageState();                    ///< lets go of the engine's document
  void RecalcLayout();                     ///< pages were added, removed, turned or resized
  void Redraw();
  bool LeaveEditingState() { return true; }

  // ---- Pages, counted from 0; -1: none
  int GetCurrentPage() const { return current_; }
  DKPage* GetCurrentDKPage() const;
  void GoToPageIndex(int page);

  // ---- Zoom, in pixels of the screen a point; 1.0 of GetZoomScale is 100 %
  void GetZoom(double* zoom, int* mode) const;
  void SetZoom(double zoom, int mode);  ///< the zoom counts in mode Custom only
  double GetZoomScale() const;
  void ZoomIn() { SetZoom(zoom_ * 1.5, Custom); }
  void ZoomOut() { SetZoom(zoom_ / 1.5, Custom); }

  QPoint GetScrollPosition() const;
  void SetScrollPosition(QPoint position);

  int GetToolMode() const { return tool_; }
  void SetToolMode(int tool) { tool_ = tool; }
  bool HasTool(int tool) const { return tool == 0; }  ///< whether it can be used at all

 Q_SIGNALS:
  void PositionChanged();  ///< another page or zoom

 protected:
  void paintEvent(QPaintEvent* event) override;
  void resizeEvent(QResizeEvent* event) override;
  void scrollContentsBy(int dx, int dy) override;

 private:
  double fitZoom(int mode) const;
  QImage image(int page, const QRect& part);

  CTalvekSevoDoc& document_;
  QVector<QRect> pages_;
  struct Picture {
    QRect part;
    QImage image;
  };
  QHash<int, Picture> pictures_;
  QSize size_;
  int current_ = -1, mode_ = FitPage, tool_ = 0;
  double zoom_ = 1;
};
