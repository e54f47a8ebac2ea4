// What to do with files that were dropped on the window. Features bring the choices, see CMainFrame::TakeDropped.
#pragma once

#include <functional>

#include "platform/dialog.h"

struct DroppedFiles {
  QStringList paths;
  QPoint place;  ///< in the window of the page view; (-1, -1) when they came another way
  /// PDF files, or pictures that can be opened as such.
  bool IsOneDocument() const { return paths.size() == 1 && AreDocuments(); }
  bool AreSeveralDocuments() const { return paths.size() > 1 && AreDocuments(); }
  bool AreDocuments() const;
};

struct DropChoice {
  const char* name;  ///< of its button, or nullptr
  std::function<bool(const DroppedFiles&)> accepts;
  std::function<void(const DroppedFiles&)> run;
};

class DropFileDialog : public CDialog {
 public:
  /// Shows these choices only, and begins with what was chosen last.
  DropFileDialog(bool single, const std::vector<const DropChoice*>& choices, QWidget* parent);
  const DropChoice& GetChoice() const;

 protected:
  void OnOK() override;

 private:
  QString key_;  ///< of the last choice
  std::vector<const DropChoice*> choices_;
};
