// Scans: pages that come from paper, and text that is recognised on them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/command.h"

class CMainFrame;
class ScannerDialog;

class ScanCommands : public CCmdTarget {
 public:
  explicit ScanCommands(CMainFrame& frame);

 private:
  void OnRecogniseText();
  void OnUpdateRecogniseText(CCmdUI& ui);
  void OnCreateFromScanner();
  void OnInsertFromScanner();
  void OnUpdateInsertFromScanner(CCmdUI& ui);

  void recognise(std::vector<int> pages, const std::string& codes);
  /// Scans one stack after the other. Without an index the first page begins a new document.
  void scan(const ScannerDialog& dialog, std::optional<int> index);
  int scanStack(const ScannerDialog& dialog, std::optional<int>& index, int& count);
  int takePage(const std::string& path, std::optional<int>& index);

  CMainFrame& frame_;
};
