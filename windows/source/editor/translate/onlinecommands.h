// The online translation service: documents go there, and translations come back as XLIFF and as PDF files.
#pragma once

#include <memory>

#include "platform/command.h"

class CMainFrame;
class OnlineService;

class OnlineCommands : public CCmdTarget {
 public:
  explicit OnlineCommands(CMainFrame& frame);
  ~OnlineCommands() override;
  /// A translated file, which was dropped on the window or chosen.
  void ImportXliff(const QString& file);

 private:
  void OnExportXliff();
  void OnImportXliff();
  void OnDownloadFinal();
  void OnGotoAccount();
  void OnFontIssues();
  void OnUpdateExport(CCmdUI& ui);
  void OnUpdateOnline(CCmdUI& ui);
  void OnUpdateFinal(CCmdUI& ui);
  void OnUpdateFontIssues(CCmdUI& ui);

  /// Asks for the account unless there is a session at this server; none: the usual one.
  bool ensureLogin(const QString& server = {});
  bool askAboutProblem();
  void downloadPdf(bool final);
  void askForOriginal();
  /// Which one the open document is, else that which was last worked on; -1 for none.
  int findTranslation() const;

  CMainFrame& frame_;
  std::unique_ptr<OnlineService> service_;
  bool hasAsked_ = false;  // for the account, since the program began
  bool isOthers_ = false;  // the server was named by a file, and is not the user's own
};
