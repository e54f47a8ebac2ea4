// Translation of the open document, by a machine or by people.
#pragma once

#include "platform/command.h"

class CMainFrame;
struct DKTLStory;
struct TransHow;

class TranslateCommands : public CCmdTarget {
 public:
  explicit TranslateCommands(CMainFrame& frame);

 private:
  void OnAutoTranslate();
  void OnTranslateDocument();
  void OnExport();
  void OnImport();
  void OnRefreshStory();
  void OnUpdateAutoTranslate(CCmdUI& ui);
  void OnUpdateRefresh(CCmdUI& ui);

  /// The story that has the caret; nullptr without one.
  DKTLStory* currentStory() const;
  void importFrom(const QString& file, const TransHow& how);
  QString describe(const QString& file, const TransHow& how) const;

  CMainFrame& frame_;
};
