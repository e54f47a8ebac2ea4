#include "sevo/shell/gotopagedlg.h"

#include "platform/resource.h"
#include "utils/msgbox.h"
#include "utils/pagecontrols.h"
#include "utils/pagenumber.h"

GoToPageDialog::GoToPageDialog(int pageCount, int currentPage, QWidget* parent)
    : CDialog("GoToPage", parent), page_(currentPage + 1) {
  Bind("page", page_);
  limitPageNumber(*this, "page", "count", pageCount);
}

void GoToPageDialog::OnOK() {
  const QString missing = Item<PageNumberBox>("page")->TakeMissing();
  if (missing.isEmpty()) return CDialog::OnOK();
  showMessage(translated("There is no page %1.").arg(missing));
}
