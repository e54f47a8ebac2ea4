// The commands of the Document and Pages menus: they ask, act on the document, and show the result.
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "platform/command.h"

class QString;
class QWidget;
class VNKProgress;
struct DKDoc;

/// Changes the list of pages, or what they are as a whole. `shown` is the page that is to be seen then. What a command
/// did until it failed stays.
void EditPages(const char* name, int shown, const char* failure, const std::function<int()>& change);
/// The same for what takes time.
void EditPagesSlowly(const char* name, int shown, const char* failure,
                     const std::function<int(VNKProgress* progress)>& change);
/// Puts pages before the page that now is `target`.
void MovePagesTo(const std::vector<int>& pages, int target);

/// Another PDF file whose pages are wanted; nullptr after a message when it cannot be opened.
std::unique_ptr<DKDoc> OpenPageSource(const QString& path, QWidget* window);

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
  void OnPageAttributes();
  void OnDocProperties();
  void OnSecurity();
  void OnViewChangeLog();
  void OnUserConfig();
  void OnSaveAsTemplate();
  void OnUpdateUserConfig(CCmdUI& ui);
  void OnWordCount();
  void OnAddResourcePage();
  void OnExtractResourcePage();
  void OnRemoveResourcePage();

  void OnUpdateAssemble(CCmdUI& ui);
  void OnUpdatePageAttributes(CCmdUI& ui);
  void OnUpdateSeveralPages(CCmdUI& ui);
  void OnUpdateOpen(CCmdUI& ui);
  void OnUpdateExtract(CCmdUI& ui);
  void OnUpdateSplit(CCmdUI& ui);
  void OnUpdateResourcePage(CCmdUI& ui);
};
