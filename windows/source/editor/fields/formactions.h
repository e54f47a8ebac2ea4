// What push buttons of a form do, and the data of the form as files: links, reset, show and hide, import, sending.
//
// Scripts are kept and not run.
#pragma once

#include "platform/command.h"

class CMainFrame;
struct DKDict;

/// Does what a button is for. Messages say what cannot be done.
void PerformButtonAction(CMainFrame& frame, DKDict* widget);

/// Sends the form as the button says: to a web server, or with the mail program. Returns 0 when it was sent, or an
/// error code.
int submitForm(CMainFrame& frame, const DKDict* widget);

class FormDataCommands : public CCmdTarget {
 public:
  explicit FormDataCommands(CMainFrame& frame);

 private:
  void OnExport();
  void OnImport();
  void OnReset();
  void OnUpdateFlatten(CCmdUI& ui);
  void OnFlatten();
  void OnUpdateExport(CCmdUI& ui);
  void OnUpdateFill(CCmdUI& ui);

  CMainFrame& frame_;
};
