// Commands for paragraphs.
#pragma once

#include "editor/text/paratarget.h"
#include "editor/text/textruler.h"
#include "editor/text/textspacing.h"
#include "platform/command.h"

class CMainFrame;

class ParaCommands : public CCmdTarget {
 public:
  ParaCommands(CMainFrame& frame, const TextEditors& editors);

 private:
  void OnAlign(int id);
  void OnList(int id);
  void OnIndent(int id);
  void OnLeading(int id);
  void OnLineSpacing(int id);
  void OnUpdateLineSpacing(CCmdUI& ui);
  void OnHyphenate();
  void OnUpdateHyphenate(CCmdUI& ui);
  void OnLineWidth(int id);
  void OnUpdateLineWidth(CCmdUI& ui);
  void OnLineWidthHelp();
  void OnSpacing();
  // Serves the commands that show no check mark; OnUpdateLineWidth ends with it too.
  void OnUpdate(CCmdUI& ui);
  void OnUpdateAlign(CCmdUI& ui);
  void OnUpdateList(CCmdUI& ui);

  // Has to stand before spacing_: members are made in the order of their declaration, and spacing_
  // is given target_ when it is made.
  ParaTarget target_;
  TextSpacingDlg spacing_;
  TextRuler ruler_;
};
