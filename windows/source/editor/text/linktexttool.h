// The tool that lets text flow on from box to box: one is clicked after the other. A click on one that is linked takes
// it out again; dragging over an empty place makes a new one for text that has no room.
#pragma once

#include <QRectF>
#include <QTimer>
#include <map>
#include <utility>
#include <vector>

#include "dkd/layout/dktlstory.h"
#include "platform/command.h"
#include "sevo/view/viewtool.h"

class CMainFrame;

class LinkTextTool : public ViewTool, public CCmdTarget {
 public:
  explicit LinkTextTool(CMainFrame& frame);

  bool OnMouse(QMouseEvent& event) override;
  bool OnKey(QKeyEvent& event) override;
  bool TakesArea() const override { return HasSelection(); }
  void OnArea(const QRect& document) override;
  void Paint(QPainter& painter, int page) override;
  void Leave() override;
  QCursor GetCursor(QPoint client, Qt::KeyboardModifiers keys) const override;
  const char* GetHint(int tool) const override;
  int GetPermission(int tool) const override;
  CCmdTarget* GetCommands() override { return this; }
  const char* GetContextMenu(int, QPoint) override { return HasSelection() ? "textConnect" : nullptr; }

  bool HasSelection() const { return selected_.page >= 0; }
  /// An empty box that was drawn just before this tool is chosen: text can flow on into it. `box` is one of the page as
  /// it is shown.
  void OfferBox(int page, const QRectF& box) { empty_ = {page, box}; }

 private:
  /// A frame, whatever becomes of its story.
  struct Place {
    int page = -1;
    Point middle;  ///< in page space
  };
  struct Outline {
    Quad quad;       ///< on the page as it is shown
    int number = 0;  ///< in the selected text; 0: belongs to another one
    bool overset = false;
  };
  struct Found {
    DKTLStory* story = nullptr;
    std::uint32_t galley = 0;
  };

  Place placeAt(QPoint client) const;
  Found find(const Place& place) const;
  void refresh();
  bool edit(const char* name, const std::function<int(DKTLStory& story)>& change);
  void click(const Place& place);
  bool isEmptyBox(QPoint client) const;
  void flowInto(int page, const QRectF& box);
  void unlink(const Place& place);

  void OnUnlink();
  void OnSelectNone();
  void OnSplit(int id);
  void OnUpdate(CCmdUI& ui);
  void OnUpdateSelected(CCmdUI& ui);

  CMainFrame& frame_;
  Place selected_;                                ///< the frame that was clicked last
  std::pair<int, QRectF> empty_{-1, {}};          ///< see OfferBox
  std::map<int, std::vector<Outline>> outlines_;  ///< by page; found when the window rests
  QTimer refresh_;
};
