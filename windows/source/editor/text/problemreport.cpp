#include "editor/text/problemreport.h"

#include <QHeaderView>
#include <QLabel>
#include <QPushButton>
#include <QTreeWidget>
#include <algorithm>

#include "dkd/layout/dkautofit.h"
#include "editor/text/texteditor.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/msgbox.h"
#include "utils/progress.h"

namespace {
constexpr int kFitting = 3267;  // the command
}  // namespace

CFlightCheckResults::CFlightCheckResults(CMainFrame& frame, TextEditor& editor)
    : CResultsBaseDlg("ProblemReport", &frame), frame_(frame), editor_(editor) {
  GetList().header()->setStretchLastSection(false);
  GetList().header()->setSectionResizeMode(1, QHeaderView::Stretch);
  connect(Item<QPushButton>("refresh"), &QPushButton::clicked, this, &CFlightCheckResults::refresh);
  connect(Item<QPushButton>("autoFix"), &QPushButton::clicked, this, &CFlightCheckResults::autoFix);
  connect(Item<QPushButton>("fitting"), &QPushButton::clicked, this, [this] {
    GoToResult(GetRow());
    if (CommandRouter::get().Run(kFitting)) refresh();
  });
  connect(&GetList(), &QTreeWidget::itemSelectionChanged, this, &CFlightCheckResults::updateButtons);
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentLoaded, this, [this](CTalvekSevoDoc::Load how) {
    if (how != CTalvekSevoDoc::Load::Again) hide();
  });
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentClosed, this, &QWidget::hide);
  using Me = CFlightCheckResults;
  Command(3032, "OnFlightCheck", &Me::OnFlightCheck, &Me::OnUpdateFlightCheck);
}

void CFlightCheckResults::OnUpdateFlightCheck(CCmdUI& ui) {
  ui.Enable(frame_.IsDocumentOpen());
}

void CFlightCheckResults::updateButtons() {
  const bool any = GetRow() >= 0;
  Enable({"fitting"}, any);
  Enable({"autoFix"}, any && items_[static_cast<std::size_t>(GetRow())].percent == 0);
}

void CFlightCheckResults::refresh() {
  if (run()) fillResults();
}

// Whatever it takes to be seen.
void CFlightCheckResults::autoFix() {
  GoToResult(GetRow());
  editor_.Change("Text Fitting", [](DKTLSelection& range) {
    const int error = dkTLStorySetAutofitSettings(
        *range.story, {.shrink = true, .shrinkFonts = true, .shrinkLeading = true, .limits = {.minFontSize = 0.3}});
    return error ? error : dkTLAutofit(*range.story);
  });
  refresh();
}

void CFlightCheckResults::OnFlightCheck() {
  if (!run()) return;
  fillResults();
  Open();
  if (!items_.empty()) GoToResult(GetRow());
}

// What was found stays when the search is stopped.
bool CFlightCheckResults::run() {
  std::vector<DKFlightCheckItem> items;
  CProgressDialog progress(translated("Preparing Problem Report"), &frame_);
  const int error = dkFlightCheckRun(frame_.GetActiveDocument().GetDKDoc(), false, &progress.progress(), items);
  if (error && error != VNK_CANCEL) return showErrorMessage(translated("Not all pages could be checked.")), false;
  vnkErrorClear();
  items_ = std::move(items);
  return true;
}

void CFlightCheckResults::fillResults() {
  const int row = std::max(GetRow(), 0);
  GetList().clear();
  for (const DKFlightCheckItem& item : items_) {
    const QString problem =
        item.percent ? translated("Auto-fit size change (%1%)").arg(item.percent) : translated("Overset text");
    auto* line = new QTreeWidgetItem({problem, QString::fromStdU16String(item.text), QString::number(item.page + 1)});
    line->setTextAlignment(2, Qt::AlignRight | Qt::AlignVCenter);
    GetList().addTopLevelItem(line);
  }
  GetList().resizeColumnToContents(0);
  SetRow(row);
  updateButtons();  // an emptied list doesn't tell
  Item<QLabel>("count")->setText(items_.empty() ? translated("All text has room in its boxes.")
                                                : translated("Number of issues: %1").arg(items_.size()));
}

// All that is seen of the text is selected, so that it can be made smaller at once.
void CFlightCheckResults::GoToResult(int row) {
  const DKFlightCheckItem& item = items_[static_cast<std::size_t>(row)];
  frame_.GetSevoView().SetToolMode(CTalvekSevoView::TextTool);
  editor_.SetMark({item.page, item.end, item.length});
}
