/*
 * Shows page numbers from one, while callers pass and get indexes from zero.
 */
#include "sevo/shell/gotopagedlg.h"

#include "utils/pagecontrols.h"

GoToPageDialog::GoToPageDialog(int pageCount, int currentPage, QWidget* parent)
    : CDialog("GoToPage", parent), page_(currentPage + 1) {
  Bind("page", page_);
  limitPageNumber(*this, "page", "count", pageCount);
}
