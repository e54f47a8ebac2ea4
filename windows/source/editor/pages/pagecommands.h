// The commands of the Document and Pages menus: they ask, act on the document, and show the result.
#pragma once

#include <vector>

#include "platform/command.h"

/// Puts pages before the page that now is `target`.
void MovePagesTo(const std::vector<int>& pages, int target);

class PageCommands : public CCmdTarget {
 public:
  PageCommands();

 private:
  void OnInsertNewPage();
  void OnInsertPages();
  void OnExtractPages();
  void OnDeletePages();
  void OnReplacePages();
  void OnRotatePages(int id);
  void OnResizePages();
  void OnReorderPages();
  void OnCropExact();
  void OnMargins();
  void OnAutoCrop();
  void OnRemoveCrop();
  void OnSplitDocument();
  void OnJoinFiles();
  void OnPageLabels();
  void OnDocProperties();
  void OnSecurity();
  void OnViewChangeLog();
  void OnDocFonts();
  void OnUserConfig();
  void OnUpdateUserConfig(CCmdUI& ui);
  void OnWordCount();
  void OnAddResourcePage();
  void OnExtractResourcePage();
  void OnRemoveResourcePage();

  void OnUpdateAssemble(CCmdUI& ui);
  void OnUpdateSeveralPages(CCmdUI& ui);
  void OnUpdateOpen(CCmdUI& ui);
  void OnUpdateExtract(CCmdUI& ui);
  void OnUpdateSplit(CCmdUI& ui);
  void OnUpdateResourcePage(CCmdUI& ui);
};
