// Tab and Return in tables that lines part: from cell to cell, and a row more, as in word processors.
#pragma once

#include <functional>

#include "corvan2/flow/begunline.h"
#include "corvan2/flow/newrows.h"

class CMainFrame;
class TextEditor;

class TableKeys {
 public:
  TableKeys(CMainFrame& frame, TextEditor& editor) : frame_(frame), editor_(editor) {}

  /// Where text begins that is typed at a place of the row that was just made; none where it has some, and elsewhere.
  std::optional<VNKEmptyCell> FindNewCell(DKPage* page, Point at) const;
  /// Tab: the caret goes on to the next cell, or back to the one before. Behind the last one it begins a row. False
  /// outside of tables.
  bool GoOn(bool back);
  /// Return: behind a row the next one begins, see vnkEndsTableRow. False elsewhere.
  bool EndRow();
  /// Return in an empty cell: behind the last one of a row the next row begins, the others stay as they are. False
  /// outside of tables.
  bool EndEmptyCell();
  /// Backspace or Delete in a row that was just made, or has lost all its texts: it goes. False elsewhere.
  bool TakeEmptyRow();
  /// Whether the caret is in a cell of a table, or in a row that was just made, `filled`: and has got some text. Asked
  /// with each idle pass.
  bool HasRow(bool filled) const;
  /// Another row comes below that one, and the caret goes there.
  void InsertRow();
  /// That one goes, with all that is in it.
  void DeleteRow();
  /// Return has begun a line more of a text. Tab behind its words makes them a row.
  void BeginLine();

 private:
  bool takeNumberAgain(const DKTLSelection& caret);
  bool makeRowOfLine();
  bool edit(const std::function<int()>& change);
  void addBelow(DKPage* page, Point at);
  bool enter(const VNKCellArea& cell);

  CMainFrame& frame_;
  TextEditor& editor_;
  VNKNewRow made_;
  VNKBegunLine line_;
};
