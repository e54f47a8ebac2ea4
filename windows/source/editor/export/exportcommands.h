// The commands that take pages, or a part of one, out of the document for other programs.
#pragma once

#include <vector>

#include "platform/command.h"

class CMainFrame;
class QRectF;
class QString;
struct DKDict;
struct ExportKind;

class ExportCommands : public CCmdTarget {
 public:
  explicit ExportCommands(CMainFrame& frame);

 private:
  void OnExportAs();
  void OnExportArticles();
  void exportDocument(const std::vector<int>& pages, const ExportKind& kind, bool eachPage);
  /// Proposes a file beside the document, under its name, with the numbers of these pages when they are not all of it.
  /// Empty when the user gave up.
  QString askTarget(const QString& title, const ExportKind& kind, const std::vector<int>& pages = {});
  /// Says what went wrong, and whether something did.
  bool tell(int error, const char* text);
  bool mayExport();
  void OnUpdateExtract(CCmdUI& ui);
  /// `marked` is an image box that keeps the settings, or nullptr.
  void takeSnapshot(int page, const QRectF& area, DKDict* marked = nullptr);
  void exportTable(const DKDict* box);
  void obscure(int page, const QRectF& area);

  CMainFrame& frame_;
};
