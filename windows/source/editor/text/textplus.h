// Fills in forms that have no fields: text is typed into the drawn box, cell, rule or row of underscores under the
// pointer, and a small square gets a cross. The right to fill in forms is enough. Elsewhere text begins in the white.
#pragma once

#include <optional>

#include "dkd/visual/dktypingbox.h"
#include "editor/text/texteditor.h"
#include "editor/text/textselection.h"
#include "sevo/view/viewtool.h"

class TextPlusTool : public ViewTool, public CCmdTarget {
 public:
  explicit TextPlusTool(CMainFrame& frame);
  TextEditor& GetEditor() { return editor_; }

  bool OnMouse(QMouseEvent& event) override;
  bool OnKey(QKeyEvent& event) override;
  void Paint(QPainter& painter, int page) override;
  void Leave() override;
  bool EndPendingEdit() override;
  QCursor GetCursor(QPoint client, Qt::KeyboardModifiers keys) const override;
  const char* GetHint(int tool) const override;
  int GetPermission(int tool) const override;
  CCmdTarget* GetCommands() override { return editor_.IsOpen() ? static_cast<CCmdTarget*>(&editor_) : this; }
  bool FillsFields() const override { return true; }
  int GetKeptPage() const override { return editor_.GetPage(); }
  bool KeepsPage(int page) const override { return page == GetKeptPage() || editor_.KeepsPage(page); }

 private:
  struct Place {
    int page = -1;
    QRectF box;    ///< on the page as it is shown
    QRectF typed;  ///< what was filled in there
    bool rule = false, cross = false;
  };
  double size() const;
  QRectF roomOf(const Place& place, double size) const;
  void flowOn();
  Place placeOf(int page, const DKTypingBox& found) const;
  std::optional<Place> placeAt(QPoint client) const;
  void follow(QPoint client);
  void click(QPoint client);
  void beginText(QPoint client);
  void open(const Place& place, QPoint client);
  Point beginOfTyped();
  bool goOn(bool forward);
  void check(const Place& place);
  void toggle();

  CMainFrame& frame_;
  TextEditor editor_;
  TextSelection texts_;           ///< of the pages, where new text is to have room
  std::optional<Place> offered_;  ///< under the pointer
};
