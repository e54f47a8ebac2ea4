// Commands about comments that belong to no tool: the stamps, and highlights of marked text.
#pragma once

#include <map>
#include <string_view>
#include <vector>

#include "editor/comments/annotmaster.h"
#include "platform/command.h"

class CMainFrame;
class QMenu;

class CommentCommands : public CCmdTarget {
 public:
  CommentCommands(CMainFrame& frame, CAnnotMaster& master);

 private:
  /// The marked text, by pages.
  std::vector<Comment> getHighlights() const;
  void OnHighlight();
  void OnRemoveHighlights();
  void OnHighlightOptions();
  void OnHighlightNotes();
  void OnUpdateHighlight(CCmdUI& ui);
  void OnUpdateHighlights(CCmdUI& ui);

  void OnStamp(int id);
  void OnUpdateStamp(CCmdUI& ui);
  void OnStampFolder();
  void OnUpdateStampFolder(CCmdUI& ui);
  void takeStamp(std::string_view name);
  void addUserStamps(QMenu& menu);

  CMainFrame& frame_;
  CAnnotMaster& master_;
};
