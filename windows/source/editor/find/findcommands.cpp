// What the frame gets to find text and to redact it.
#include "commandnames.h"
#include "editor/find/finddlg.h"
#include "editor/find/findfilesdlg.h"
#include "editor/find/findotherdlg.h"
#include "editor/find/findresults.h"
#include "editor/find/redactdlg.h"
#include "editor/find/redacttool.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"

void AddFind(CMainFrame& frame) {
  // The pane has to be made first: the text, files and other find dialogs keep or use this one
  // object, so they share a single list of results. The redact dialog does without it.
  auto* results = new FindResults(frame);
  frame.AddPane(results, Cmd::FindResults);
  frame.AddCommands(std::make_unique<CFindDialog>(frame, *results));
  frame.AddCommands(std::make_unique<CFindFilesDialog>(frame, *results));
  frame.AddCommands(std::make_unique<CFindRedactDialog>(frame));
  // Comments, bookmarks and links share one dialog class and differ only in source and command.
  const auto add = [&frame, results](std::unique_ptr<FindSource> source, int command) {
    frame.AddCommands(std::make_unique<CFindOtherDialog>(frame, *results, std::move(source), command));
  };
  add(MakeCommentSource(), Cmd::FindInComments);
  add(MakeBookmarkSource(), Cmd::FindReplace);
  add(MakeLinkSource(), Cmd::FindHyperlinks);
  // Both commands lead to the same tool number, and so to one tool.
  frame.AddTool({{Cmd::RedactArea, RedactTool::kNumber}, {Cmd::ImageTool, RedactTool::kNumber}},
                std::make_unique<RedactTool>(frame));
}
