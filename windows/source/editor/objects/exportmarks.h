// Marks text boxes for exports: while that is on, a click with the object tool marks one, and marked ones show their
// number.
#pragma once

#include <QPoint>

#include "platform/command.h"

class CMainFrame;
class ObjectTool;
class QPainter;

class ExportMarks : public CCmdTarget {
 public:
  ExportMarks(CMainFrame& frame, ObjectTool& tool);

 private:
  void OnMark();
  void OnUpdateMark(CCmdUI& ui);
  void OnUnmarkAll();
  bool click(QPoint client);
  void paint(QPainter& painter, int page) const;

  CMainFrame& frame_;
  bool on_ = false;
};
