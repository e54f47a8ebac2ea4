// Asks what to give to a translator, and how to take in what comes back.
#pragma once

#include "dkd/layout/dkautofit.h"
#include "platform/dialog.h"
#include "talvek3/translate/transtext.h"

class CMainFrame;

class TransExportDlg : public CDialog {
 public:
  /// `story`: there is a caret in one.
  TransExportDlg(CMainFrame& frame, bool story);

  // After OK
  bool wholeStory = false, markedOnly = false, isXML = true;
  int first = 0, last = 0;  ///< pages

 protected:
  void OnOK() override;

 private:
  enum Include { Story, Current, All, Pages };
  const int current_, pageCount_;
  int include_, format_ = 1, from_, to_;
};

class CTransImport : public CDialog {
 public:
  /// `describe` tells what a file holds, in a sentence for people.
  CTransImport(CMainFrame& frame, const QString& title, std::function<QString(const QString& file)> describe);

  QString file;
  bool fit = true, resetSpacing = true;
  DKTLAutofitSettings fitting = kTransFitting;

 protected:
  void OnInitDialog() override;
  void OnOK() override;

 private:
  void browse();
  void describe();

  std::function<QString(const QString& file)> describe_;
};
