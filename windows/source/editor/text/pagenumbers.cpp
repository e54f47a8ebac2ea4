/*
 * Asks in a dialog for a style and an offset and, once accepted, hands both to vnkInsertPageNumber
 * as a change made by the text editor. When the dialog is left otherwise, the text stays
 * untouched.
 */
#include "editor/text/pagenumbers.h"

#include "commandnames.h"
#include "corvan2/doc/replace/pagenumbers.h"
#include "editor/text/texteditor.h"
#include "platform/dialog.h"
#include "sevo/shell/mainframe.h"

namespace {

class InsertPageNumField : public CDialog {
 public:
  explicit InsertPageNumField(QWidget* parent) : CDialog("InsertPageNumber", parent) {
    Bind("style", style);
    Bind("offset", offset);
  }
  int style = 0, offset = 0;
};

}  // namespace

PageNumberCommands::PageNumberCommands(CMainFrame& frame, TextEditor& editor) : frame_(frame), editor_(editor) {
  using Me = PageNumberCommands;
  Command(Cmd::InsertPageNumber, &Me::OnInsert, &Me::OnUpdateInsert);
}

void PageNumberCommands::OnUpdateInsert(CCmdUI& ui) {
  ui.Enable(editor_.CanChange());
}

void PageNumberCommands::OnInsert() {
  InsertPageNumField dialog(&frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  editor_.Change("Insert Page Number Field", [&](DKTLSelection& range) {
    // The style is cast as it comes, so the dialog's numbers have to match the values of
    // VNKNumberStyle.
    return vnkInsertPageNumber(range, static_cast<VNKNumberStyle>(dialog.style), dialog.offset);
  });
}
