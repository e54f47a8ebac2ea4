#include "editor/compare/comparecommands.h"

#include <QFileInfo>
#include <QTimer>
#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "editor/compare/comparisonview.h"
#include "editor/compare/differenceview.h"
#include "editor/compare/dropfileedit.h"
#include "editor/compare/filenamewindow.h"
#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "sevo/document/passworddlg.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/pagenumber.h"
#include "utils/progress.h"

namespace {

constexpr int kHorizontal = 4807, kVertical = 4808, kPane = 40426;  // commands

}  // namespace

CompareCommands::CompareCommands(CMainFrame& frame)
    : frame_(frame),
      pane_(new CDifferenceView(
          &frame, [this](int difference, int part, int page) { showDifference(difference, part, page); })),
      reading_(std::make_unique<QTimer>()) {
  using Me = CompareCommands;
  Command(40419, &Me::OnCompare);
  Command(40425, &Me::OnRefresh, &Me::OnUpdateRefresh);
  Command(40421, &Me::OnMarks, &Me::OnUpdateMarks);
  Command(40356, &Me::OnAnotherFile, &Me::OnUpdateDocument);
  CommandRange(kHorizontal, kVertical, &Me::OnArrangement, &Me::OnUpdateArrangement);
  frame.AddPane(pane_, kPane);
  reading_->setSingleShot(true);
  connect(reading_.get(), &QTimer::timeout, this, &Me::readNext);
  frame.GetSevoView().AddLayer([this](QPainter& painter, int page) {
    if (marked_) marks_.Paint(painter, frame_.GetSevoView(), 1, page);
  });
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  connect(&document, &CTalvekSevoDoc::ContentClosed, this, &Me::end);
  connect(&document, &CTalvekSevoDoc::ContentLoaded, this, [this](CTalvekSevoDoc::Load how) {
    if (how != CTalvekSevoDoc::Load::Again) return end();
    // Undo says afterwards which pages it has changed; by then they may have other references.
    if (view_)
      QMetaObject::invokeMethod(
          this, [this] { pages_[1].Rename(GetActiveDKDoc()); }, Qt::QueuedConnection);
  });
  connect(&document, &CTalvekSevoDoc::Edited, this, &Me::noteEdit);
  connect(&GetWishes(), &Wishes::CompareWith, this, &Me::openBeside);
}

CompareCommands::~CompareCommands() = default;

// ---- The other document comes and goes

static std::shared_ptr<DKDoc> openOther(const QString& path, QWidget* window) {
  std::unique_ptr<DKDoc> doc;
  const int error = openWithPassword(path, window, doc);
  if (error) showErrorMessage(translated("Unable to open '%1'.").arg(QFileInfo(path).fileName()));
  return doc;
}

bool CompareCommands::openBeside(const QString& path, Qt::Orientation direction) {
  if (!frame_.IsDocumentOpen()) return false;
  std::shared_ptr<DKDoc> other = openOther(path, &frame_);
  if (!other) return false;
  direction_ = direction;
  showBeside(std::move(other), path);
  reading_->start(0);
  return true;
}

// In the place of the one that was there, if any.
void CompareCommands::showBeside(std::shared_ptr<DKDoc> other, const QString& path) {
  CTalvekSevoView& open = frame_.GetSevoView();
  pages_[0] = {};
  marks_.Clear();
  pane_->Clear();
  result_ = {};
  compared_ = false;
  path_ = path;
  other_ = std::move(other);
  if (view_) {
    view_->SetDocument(other_);
  } else {
    view_ = std::make_unique<CComparisonView>(other_, open);
    view_->AddLayer([this, view = view_.get()](QPainter& painter, int page) {
      if (marked_) marks_.Paint(painter, *view, 0, page);
    });
  }
  frame_.ShowBeside(view_.get(), direction_);
  names_[0] = std::make_unique<CFileNameWindow>(*view_, path);
  names_[1] = std::make_unique<CFileNameWindow>(open, frame_.GetActiveDocument().GetTitle());
}

void CompareCommands::end() {
  reading_->stop();
  if (!view_) return;
  frame_.ShowBeside(nullptr);
  for (auto& name : names_) name.reset();
  view_->setParent(&frame_);       // with which it goes at the latest
  view_.release()->deleteLater();  // it may be drawing
  pane_->Clear();
  pane_->PutAway();
  marks_.Clear();
  result_ = {};
  pages_[0] = pages_[1] = {};
  other_.reset();
  compared_ = false;
}

// ---- Comparing

void CompareCommands::OnCompare() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const QString open = document.GetPathName();
  const QString untitled = frame_.IsDocumentOpen() && open.isEmpty() ? document.GetTitle() : QString();
  CCompareDialog dialog(open, view_ ? path_ : QString(), untitled, &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  const QString first = dialog.GetFirst();
  if (!first.isEmpty() && first != open && !frame_.OpenFile(first)) return;
  compare(dialog.GetSecond(), dialog.GetOptions());
}

void CompareCommands::OnRefresh() {
  compare(path_, CompareOptions::Load());
}

// What was there stays until all is compared.
bool CompareCommands::compare(const QString& path, const CompareOptions& options, std::shared_ptr<DKDoc> other) {
  if (!frame_.GetSevoView().EndPendingEdit()) return false;
  if (!other) other = openOther(path, &frame_);
  if (!other) return false;
  VNKComparedPages pages;
  VNKComparison result;
  int error = 0;
  {
    CProgressDialog progress(translated("Compare PDFs"), &frame_);
    error = pages.Read(other.get(), &progress.progress(), 0.5);
    if (!error) error = pages_[1].Read(GetActiveDKDoc(), &progress.progress(), 0.5);
    if (!error) result = vnkCompareText(pages.GetPages(), pages_[1].GetPages(), !options.ignoreStyle);
  }
  if (error) {
    showErrorMessage(translated("The files could not be compared."));
    return false;
  }
  options_ = options;
  if (result.differences.empty()) {
    end();
    showDone(translated("The files are the same."));
    return true;
  }
  VNKComparedPages open = std::move(pages_[1]);
  showBeside(std::move(other), path);
  pages_[0] = std::move(pages);
  pages_[1] = std::move(open);
  result_ = std::move(result);
  compared_ = marked_ = true;
  showResult();
  pane_->show();
  pane_->raise();
  return true;
}

void CompareCommands::showResult() {
  view_->SetAnchors(result_.anchors);
  if (!compared_) return;
  marks_.Set(result_.differences, other_.get(), GetActiveDKDoc());
  pane_->Fill(result_, other_.get(), GetActiveDKDoc(), QFileInfo(path_).fileName());
  pane_->SetOutdated(false);
  view_->viewport()->update();
  frame_.GetSevoView().viewport()->update();
}

// ---- After edits

void CompareCommands::noteEdit(const DocChange& what) {
  if (!view_ || !what.Has(DocChange::Look | DocChange::Text | DocChange::PageList)) return;
  if (what.Has(DocChange::PageList)) {
    pages_[1].Follow(GetActiveDKDoc());
    pane_->SetOutdated(true);
  }
  pages_[1].Forget(what.first, what.last);
  constexpr int kRest = 400;  // milliseconds: whoever types goes on
  reading_->start(kRest);
}

// A few pages at a time, and not while somebody uses the program.
void CompareCommands::readNext() {
  constexpr int kAtOnce = 8, kAgain = 100;
  if (!view_) return;
  if (CBusyScope::busy()) return reading_->start(kAgain);
  int error = 0;
  {
    CInputWatch input;
    VNKProgress progress;
    progress.SetCallbacks({{}, {}, [&input] { return input.Poll(); }});
    for (int side = 0; side < 2 && !error; ++side)
      error = pages_[side].Read(side ? GetActiveDKDoc() : other_.get(), &progress, 0, kAtOnce);
  }
  vnkErrorClear();
  if (!view_) return;
  if (error || !pages_[0].IsComplete() || !pages_[1].IsComplete()) return reading_->start(error ? kAgain : 0);
  result_ = vnkCompareText(pages_[0].GetPages(), pages_[1].GetPages(), !options_.ignoreStyle);
  showResult();
}

// ---- Differences

void CompareCommands::showDifference(int difference, int part, int page) {
  CTalvekSevoView& open = frame_.GetSevoView();
  marks_.Select(difference);
  view_->viewport()->update();
  open.viewport()->update();
  if (difference < 0) return open.GoToPageIndex(page);
  const VNKDifference& whole = result_.differences[static_cast<std::size_t>(difference)];
  const bool contents = part >= 0 && whole.kind == VNKDifference::Contents;
  const VNKDifference& shown = contents ? whole.parts[static_cast<std::size_t>(part)] : whole;
  int pages[2] = {-1, -1};
  QRectF places[2];
  for (int side = 0; side < 2; ++side) {
    const auto& all = shown.sides[side].places;
    const std::size_t first = !contents && part >= 0 ? static_cast<std::size_t>(part) : 0;
    pages[side] = shown.sides[side].page;
    if (first >= all.size()) continue;
    pages[side] = all[first].first;
    places[side] = GetShownPlace(side ? GetActiveDKDoc() : other_.get(), all[first].first, all[first].second);
  }
  view_->ShowPlaces(pages[0], places[0], pages[1], places[1]);
}

void CompareCommands::OnMarks() {
  if (!compared_) {
    OnRefresh();
    return;
  }
  marked_ = !marked_;
  view_->viewport()->update();
  frame_.GetSevoView().viewport()->update();
}

void CompareCommands::OnUpdateMarks(CCmdUI& ui) {
  ui.Enable(view_ != nullptr);
  ui.SetCheck(view_ && compared_ && marked_);
}

void CompareCommands::OnUpdateRefresh(CCmdUI& ui) {
  ui.Enable(view_ != nullptr);
}

// ---- Side by side

void CompareCommands::OnUpdateDocument(CCmdUI& ui) {
  ui.Enable(frame_.IsDocumentOpen());
}

void CompareCommands::OnAnotherFile() {
  const QString path = askOpenFile(&frame_, translated("Select PDF file to compare"), kPdfFilter);
  if (!path.isEmpty()) openBeside(path, direction_);
}

// The one that is chosen already takes the other document away.
void CompareCommands::OnArrangement(int id) {
  const Qt::Orientation wanted = id == kHorizontal ? Qt::Horizontal : Qt::Vertical;
  if (view_ && direction_ == wanted) return end();
  direction_ = wanted;
  if (view_)
    frame_.ShowBeside(view_.get(), direction_);
  else
    OnAnotherFile();
}

void CompareCommands::OnUpdateArrangement(CCmdUI& ui) {
  ui.Enable(frame_.IsDocumentOpen());
  ui.SetCheck(view_ && (ui.m_nID == kHorizontal) == (direction_ == Qt::Horizontal));
}

void AddCompare(CMainFrame& frame) {
  CDropPDFEdit::Register();
  frame.AddCommands(std::make_unique<CompareCommands>(frame));
}
