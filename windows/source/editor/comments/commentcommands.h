// Commands about comments that belong to no tool: the stamps, and what marked text can become.
#pragma once

#include <map>
#include <string>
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
  /// The comments of this kind that lie on the marked text.
  std::vector<Comment> getMarks(const char* subtype, const std::map<int, std::vector<Quad>>& places) const;
  std::vector<Comment> getMarks(const char* subtype) const;
  std::vector<Comment> getHighlights() const;
  void OnMark(int id);
  void OnRemoveHighlights();
  void OnHighlightOptions();
  void OnHighlightNotes();
  void OnUpdateMark(CCmdUI& ui);
  void OnUpdateHighlights(CCmdUI& ui);

  void OnStamp(int id);
  void OnUpdateStamp(CCmdUI& ui);
  void OnStampFolder();
  void OnUpdateStampFolder(CCmdUI& ui);
  void takeStamp(std::string_view name);
  /// The selected one, else the one that is placed next.
  std::string currentStamp() const;
  void addUserStamps(QMenu& menu);

  CMainFrame& frame_;
  CAnnotMaster& master_;
};
