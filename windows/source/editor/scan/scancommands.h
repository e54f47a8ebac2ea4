// Scans: pages that come from paper, and text that is recognised on them.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/command.h"

class CMainFrame;
class RecogniseControls;
class ScannerDialog;
struct VNKRecognition;

class ScanCommands : public CCmdTarget {
 public:
  explicit ScanCommands(CMainFrame& frame);

 private:
  void OnRecogniseText();
  void OnRecogniseInCopy();
  void OnCreateFromScanner();
  void OnInsertFromScanner();
  void OnUpdateInsertFromScanner(CCmdUI& ui);

  void OnStartCorrections();
  void OnFinishCorrections();
  void OnUpdateCorrections(CCmdUI& ui);
  void OnHideAllText();

  void recognise(std::vector<int> pages, const RecogniseControls& options);
  void tell(const VNKRecognition& recognition);
  /// Scans one stack after the other. Without an index the first page begins a new document.
  void scan(const ScannerDialog& dialog, std::optional<int> index);
  struct ScannedPages {
    std::optional<int> index;  ///< of the next page
    int count = 0;
    bool stepBegun = false;  ///< all that are put into a document are one step for Undo
  };
  int scanStack(const ScannerDialog& dialog, ScannedPages& pages);
  int takePage(const std::string& path, ScannedPages& pages);

  CMainFrame& frame_;
  int notice_ = 0;  ///< that tells what was recognised
};
