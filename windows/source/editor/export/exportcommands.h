// The commands that take pages, or a part of one, out of the document for other programs.
#pragma once

#include "platform/command.h"

class CMainFrame;
class QRectF;

class ExportCommands : public CCmdTarget {
 public:
  explicit ExportCommands(CMainFrame& frame);

 private:
  void OnExportAs();
  void OnUpdateExtract(CCmdUI& ui);
  void takeSnapshot(int page, const QRectF& area);
  void obscure(int page, const QRectF& area);

  CMainFrame& frame_;
};
