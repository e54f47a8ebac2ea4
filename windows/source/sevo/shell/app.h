// The application: start and end of the program, and the commands of the File menu.
#pragma once

#include <QString>
#include <memory>

#include "platform/command.h"
#include "utils/appservices.h"

class CMainFrame;
struct CSevoCommandLineInfo;

class CTalvekSevoApp : public CCmdTarget {
 public:
  /// `product` is the name of the edition.
  explicit CTalvekSevoApp(const QString& product = QString::fromLatin1(kProductName));
  ~CTalvekSevoApp() override;

  /// Brings up everything and opens the first document. False: the program ends, and the user knows why.
  bool InitInstance(const CSevoCommandLineInfo& commandLine);
  void ExitInstance();

 private:
  void openFirstDocument(const CSevoCommandLineInfo& commandLine);
  void openSeveral(const QStringList& files);  ///< those that are there; says which aren't

  void OnFileNew();
  void OnFileOpen();
  void OnOpenInNewWindow();
  void OnRecentFile(int id);
  void OnUpdateRecentFile(CCmdUI& ui);
  void OnFileSave();
  void OnUpdateFileSave(CCmdUI& ui);
  void OnFileSaveAs();
  void OnSaveFinal();
  void OnAttachToEmail();
  void OnFileClose();
  void OnRevert();
  void OnUpdateRevert(CCmdUI& ui);
  void OnFilePrint();
  void OnAppExit();
  void OnPreferences();
  void OnQuickStart();
  void OnUserManual();
  void OnServicePage(int id);
  void OnUpdateServicePage(CCmdUI& ui);
  void OnAppAbout();
  void OnUpdateAppAbout(CCmdUI& ui);
  void OnEditUndo();
  void OnUpdateEditUndo(CCmdUI& ui);
  void OnEditRedo();
  void OnUpdateEditRedo(CCmdUI& ui);
  void OnUpdateOpen(CCmdUI& ui);

  void showLeftCopies();

  std::unique_ptr<CMainFrame> frame_;
};

/// Starts the program once more, with its window a little beside this one.
void LaunchNewWindow(const QString& path);
void LaunchNewWindow(double width, double height, int pages);
