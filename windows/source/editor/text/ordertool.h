// Gives text boxes an order, in which translators get them: while this tool is chosen, each click gives a box the next
// number.
#pragma once

#include <map>

#include "corvan2/doc/exportmarks.h"
#include "platform/command.h"
#include "sevo/view/viewtool.h"

class CMainFrame;

class OrderTool : public ViewTool, public CCmdTarget {
 public:
  static constexpr int kNumber = 41;
  explicit OrderTool(CMainFrame& frame);

  bool OnMouse(QMouseEvent& event) override;
  QCursor GetCursor(QPoint, Qt::KeyboardModifiers) const override { return Qt::PointingHandCursor; }
  const char* GetHint(int tool) const override;
  int GetPermission(int tool) const override;
  void Paint(QPainter& painter, int page) override;

 private:
  void OnOrder();
  void OnUpdateOrder(CCmdUI& ui);
  bool isChosen() const;
  const std::vector<VNKMarkedBox>& marksOf(int page);

  CMainFrame& frame_;
  int before_ = 0;  ///< the tool that comes back
  struct Known {
    std::uint32_t changes = 0;
    std::vector<VNKMarkedBox> marks;
  };
  std::map<int, Known> pages_;  ///< that were looked at since the order began
};
