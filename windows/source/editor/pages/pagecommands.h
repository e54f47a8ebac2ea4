// The commands of the Document and Pages menus: they ask, act on the document, and show the result.
#pragma once

#include "editor/pages/pagedialogs.h"
#include "platform/command.h"

/// Asks which pages of a file go where in the open document.
void InsertDocument(const QString& path);

/// Asks whether and which pages to crop to a rectangle that was drawn on one, in points of the page as it is shown.
void CropToArea(int page, const QRectF& area);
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
  void OnExportAs();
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
