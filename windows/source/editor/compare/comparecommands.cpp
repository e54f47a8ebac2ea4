/*
 * Shows a second document beside the active one and lists and marks what differs. Throughout, side
 * 0 is the other document and side 1 the active one. openBeside() only shows both, and readNext()
 * then reads their pages in the background to find where they correspond. compare() does the whole
 * work at once behind a progress dialog and hands over its results only when it has succeeded.
 * After an edit noteEdit() drops what was known of the changed pages, and the timer leads through
 * readNext() to showResult(). end() puts everything away, and a null view_ means that nothing is
 * beside.
 */
#include "editor/compare/comparecommands.h"

#include <QDir>
#include <QFileInfo>
#include <QTimer>
#include <algorithm>

#include "commandnames.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "editor/compare/comparisonview.h"
#include "editor/compare/differenceview.h"
#include "editor/compare/dropfileedit.h"
#include "editor/compare/filenamewindow.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "sevo/document/passworddlg.h"
#include "sevo/shell/gating.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/pagenumber.h"
#include "utils/progress.h"

CompareCommands::CompareCommands(CMainFrame& frame)
    : frame_(frame),
      pane_(new CDifferenceView(
          &frame, [this](int difference, int part, int page) { showDifference(difference, part, page); })),
      reading_(std::make_unique<QTimer>()) {
  using Me = CompareCommands;
  Command(Cmd::CompareWithAnotherPDF, &Me::OnCompare);
  Command(Cmd::Refresh, &Me::OnRefresh, &Me::OnUpdateRefresh);
  Command(Cmd::ShowDifferences, &Me::OnMarks, &Me::OnUpdateMarks);
  Command(Cmd::CompareWithAnotherFile, &Me::OnAnotherFile, frame_.WhenOpen());
  CommandRange(Cmd::CompareHorizontal, Cmd::CompareVertical, &Me::OnArrangement, &Me::OnUpdateArrangement);
  frame.AddPane(pane_, Cmd::Differences);
  // Opening the pane while both documents are only shown starts the comparison, with the document
  // that is loaded already. The call is queued because showBeside() can bring up the pane in the
  // middle of compare(), which has set compared_ by the time the call arrives.
  connect(
      pane_, &QDockWidget::visibilityChanged, this,
      [this](bool visible) {
        if (visible && view_ && !compared_) compare(path_, CompareOptions::Load(), other_);
      },
      Qt::QueuedConnection);
  // Each round of readNext() decides itself whether and when there is another.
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
    QMetaObject::invokeMethod(this, &Me::afterReload, Qt::QueuedConnection);
  });
  connect(&document, &CTalvekSevoDoc::Edited, this, &Me::noteEdit);
  connect(&GetWishes(), &Wishes::CompareWith, this, &Me::openBeside);
}

CompareCommands::~CompareCommands() = default;

// ---- The other document comes and goes

static std::shared_ptr<DKDoc> openOther(const QString& path, QWidget* window) {
  std::unique_ptr<DKDoc> doc;
  const int error = openWithPassword(path, window, doc);
  if (error)
    showErrorMessage(translated("Unable to open '%1'.").arg(QFileInfo(path).fileName()));
  else
    doc->source->KeepContent();  // other programs may write the file anew while it is shown
  return doc;
}

bool CompareCommands::openBeside(const QString& path, Qt::Orientation direction) {
  if (!frame_.IsDocumentOpen()) return false;
  std::shared_ptr<DKDoc> other = openOther(path, &frame_);
  if (!other) return false;
  // Set only once the other document is open, so a failed attempt changes nothing.
  direction_ = direction;
  showBeside(std::move(other), path);
  // With 0 the reading begins as soon as control is back in the event loop, after the views are
  // laid out.
  reading_->start(0);
  return true;
}

// In the place of the one that was there, if any.
void CompareCommands::showBeside(std::shared_ptr<DKDoc> other, const QString& path) {
  CTalvekSevoView& open = frame_.GetSevoView();
  // Only the other side is forgotten: what is known of the active document stays good. Marks, pane
  // and result are emptied before other_ lets go of the document they were made from.
  pages_[0] = {};
  marks_.Clear();
  pane_->Clear();
  pane_->Offer();
  result_ = {};
  compared_ = false;
  path_ = path;
  other_ = std::move(other);
  if (view_) {
    view_->SetDocument(other_);
  } else {
    view_ = std::make_unique<CComparisonView>(other_, open);
    // The view keeps this layer itself, so the plain pointer to it does not outlive it.
    view_->AddLayer([this, view = view_.get()](QPainter& painter, int page) {
      if (marked_) marks_.Paint(painter, *view, 0, page);
    });
  }
  frame_.ShowBeside(view_.get(), direction_);
  showNames();
}

// Two versions of a file mostly have one name: then their folders tell which is which.
void CompareCommands::showNames() {
  const CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const QFileInfo open(document.GetPathName()), other(path_);
  // With "old/report.pdf" and "new/report.pdf" the windows say "old/report.pdf" and
  // "new/report.pdf", with "a.pdf" and "b.pdf" the folders are left out. An active document
  // without a path has an empty file name, so it is shown by its title.
  const bool alike = open.fileName() == other.fileName();
  const auto nameOf = [alike](const QFileInfo& file) {
    return alike ? file.dir().dirName() + u'/' + file.fileName() : file.fileName();
  };
  names_[0] = std::make_unique<CFileNameWindow>(*view_, nameOf(other));
  names_[1] = std::make_unique<CFileNameWindow>(frame_.GetSevoView(), alike ? nameOf(open) : document.GetTitle());
}

void CompareCommands::end() {
  reading_->stop();
  pane_->PutAway();  // also when it is still there from a session that was cut off
  if (!view_) return;
  frame_.ShowBeside(nullptr);
  // The name windows lie on the views and go before the other view does.
  for (auto& name : names_) name.reset();
  view_->setParent(&frame_);  // with which it goes at the latest
  view_->Leave();
  // release() makes view_ null at once, so whatever is called from now on finds no comparison,
  // though the object lives until the event loop deletes it.
  view_.release()->deleteLater();  // it may be drawing
  pane_->Clear();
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
  // Another first file becomes the active document before compare() asks for it. An empty name
  // leaves the one that is open.
  if (!first.isEmpty() && first != open && !frame_.OpenFile(first)) return;
  compare(dialog.GetSecond(), dialog.GetOptions());
}

void CompareCommands::OnRefresh() {
  // Without a document as third argument compare() opens the file again, so what was written to it
  // meanwhile is seen.
  compare(path_, CompareOptions::Load());
}

static bool haveSameBytes(const DKDoc& a, const DKDoc& b) {
  const std::uint64_t size = a.source->size();
  const unsigned char *first = a.source->Data(0, size), *second = b.source->Data(0, size);
  // The sizes are compared before the bytes, as std::equal would else read past the shorter one.
  // Data that can't be had counts as different.
  return size == b.source->size() && first && second && std::equal(first, first + size, second);
}

// What was there stays until all is compared.
bool CompareCommands::compare(const QString& path, const CompareOptions& options, std::shared_ptr<DKDoc> other) {
  // What is still being typed has to be in the document before its pages are read.
  if (!frame_.GetSevoView().EndPendingEdit()) return false;
  if (!other) other = openOther(path, &frame_);
  if (!other) return false;
  DKDoc* open = GetActiveDKDoc();
  // Works on copies, so that an error or a cancelled dialog leaves the members as they were. The
  // active document's side starts with the pages known already, the other side with none.
  VNKComparedPages pages[2] = {{}, pages_[1]};
  VNKDocLooks looks({!options.ignoreImages, !options.ignoreText});
  VNKComparison result;
  int error = 0;
  {
    // Drawing takes five times as long as reading.
    const double reading = options.appearance ? 0.08 : 0.5;
    CProgressDialog progress(translated("Compare PDFs"), &frame_);
    error = pages[0].Read(other.get(), &progress.progress(), reading);
    if (!error) error = pages[1].Read(open, &progress.progress(), reading);
    if (!error && options.appearance)
      error = looks.Compare(other.get(), open, pages, &progress.progress(), 1 - 2 * reading, result);
    else if (!error)
      result = vnkCompareText(pages[0].GetPages(), pages[1].GetPages(), !options.ignoreStyle);
  }
  if (error) {
    showErrorMessage(translated("The files could not be compared."));
    return false;
  }
  const bool same = result.differences.empty();
  // Equal bytes say nothing about edits that are not saved, so a modified document is never taken
  // for the same file.
  const bool oneFile = same && !frame_.GetActiveDocument().IsModified() && haveSameBytes(*other, *open);
  // Not asked when the appearance is being compared already, so the call below goes only one level
  // deeper.
  if (!oneFile && !options.appearance && offerAppearance(pages, other.get(), same)) {
    CompareOptions instead = options;
    instead.appearance = true;
    return compare(path, instead, other);
  }
  // Also ends a comparison that was open before. The message is left out after a comparison of
  // text alone, where offerAppearance() has already told the user that the text is the same.
  if (same) {
    end();
    if (oneFile || options.appearance) showDone(translated("The files are the same."));
    return true;
  }
  options_ = options;
  // Has to come before the results are stored, for showBeside() empties pages_[0] and result_ and
  // resets compared_.
  showBeside(std::move(other), path);
  pages_[0] = std::move(pages[0]);
  pages_[1] = std::move(pages[1]);
  looks_ = std::move(looks);
  result_ = std::move(result);
  // The marks are switched on again even if the user had hidden them before.
  compared_ = marked_ = true;
  showResult();
  pane_->Activate();  // the arrow keys lead from change to change
  return true;
}

// Names the pages that say nothing, and those that can't be read. The same text can stand on pages that look otherwise,
// with other fields or pictures. True when the user wants the appearance compared.
bool CompareCommands::offerAppearance(const VNKComparedPages (&pages)[2], DKDoc* other, bool same) {
  constexpr qsizetype kMost = 12;
  QStringList scanned, damaged;
  for (int side = 0; side < 2; ++side) {
    DKDoc* doc = side ? GetActiveDKDoc() : other;
    for (std::size_t i = 0; i < pages[side].GetPages().size(); ++i) {
      const VNKComparedPage& page = pages[side].GetPages()[i];
      const QString name = GetPageName(doc, static_cast<int>(i));
      if (!page.complete) damaged << name;
      if (page.scanned) scanned << name;
    }
  }
  // Both documents can have a page of the same name, which is listed once. Of 15 names the first
  // 12 are shown, followed by "…".
  const auto list = [](QStringList names) {
    names.removeDuplicates();
    return names.mid(0, kMost).join(", ") + (names.size() > kMost ? QStringLiteral(" …") : QString());
  };
  if (!damaged.isEmpty()) ShowNotice(translated("Damaged pages could not be read to their end: %1").arg(list(damaged)));
  if (scanned.isEmpty() && !same) return false;
  const QString text = scanned.isEmpty()
                           ? translated("The text of both files is the same.")
                           : translated("Pages without text can't be compared by their text: %1").arg(list(scanned));
  // Without differences there is nothing to show, so the user is asked and has to answer. With
  // differences, the notice below only offers the other comparison, and the one by text goes on.
  if (same) return showMessage(text + QStringLiteral("\n\n") + translated("Compare their appearance instead?"), true);
  // Runs when the user presses the button, maybe much later, so it takes the options and the
  // document of that time and does nothing once the comparison has ended.
  const auto compareLooks = [this] {
    CompareOptions options = options_;
    options.appearance = true;
    if (view_) compare(path_, options, other_);
  };
  ShowNotice(text, {{translated("Compare appearance"), compareLooks}});
  return false;
}

void CompareCommands::showResult() {
  // Translations have some names and numbers in common, which say less than their pages do.
  constexpr std::size_t kLeastOnPage = 2;
  // With 10 pages in the active document, fewer than 20 anchors count as chance. That matters only
  // while both are merely shown: then the view gets none at all. After a comparison it gets all of
  // them.
  const bool unlike = result_.anchors.size() < kLeastOnPage * pages_[1].GetPages().size();
  view_->SetAnchors(!compared_ && unlike ? std::span<const VNKAnchor>() : result_.anchors);
  if (!compared_) return;
  marks_.Set(result_.differences, other_.get(), GetActiveDKDoc());
  pane_->Fill(result_, other_.get(), GetActiveDKDoc(), QFileInfo(path_).fileName());
  pane_->SetOutdated(false);
  view_->viewport()->update();
  frame_.GetSevoView().viewport()->update();
}

// ---- After edits

void CompareCommands::afterReload() {
  if (!view_) return;
  // After a reload the pages known stay known, but have to be matched to the references of the
  // document as it is now. Its name may be another one too.
  pages_[1].Rename(GetActiveDKDoc());
  showNames();
}

void CompareCommands::noteEdit(const DocChange& what) {
  if (!view_ || !what.Has(DocChange::Look | DocChange::Text | DocChange::Annots | DocChange::PageList)) return;
  // The page list is followed first, since the page numbers given to Forget() belong to the
  // document after the change. The pane is marked as outdated until showResult() has filled it
  // again.
  if (what.Has(DocChange::PageList)) {
    pages_[1].Follow(GetActiveDKDoc());
    pane_->SetOutdated(true);
  }
  pages_[1].Forget(what.first, what.last);
  looks_.Forget(GetActiveDKDoc(), what.first, what.last);
  constexpr int kRest = 400;  // milliseconds: whoever types goes on
  // Starting a running timer sets it back: with a key every 100 ms nothing is read until 400 ms
  // after the last one.
  reading_->start(kRest);
}

// A few pages at a time, and not while somebody uses the program.
void CompareCommands::readNext() {
  constexpr int kAtOnce = 8, kAgain = 100;
  if (!view_) return;
  // While the program is busy nothing is read, and it is tried again 100 ms later.
  if (CBusyScope::busy()) return reading_->start(kAgain);
  // Documents that are only shown are compared by their text, whatever options_ says, since just
  // the anchors are wanted.
  const bool looks = compared_ && options_.appearance;
  int error = 0;
  bool complete = false;
  {
    CInputWatch input;
    VNKProgress progress;
    progress.SetCallbacks({{}, {}, [&input] { return input.Poll(); }});
    // Up to 8 pages of each side in one round. Appearance follows only when both sides are read,
    // with 2 at once, and can set complete back to false when some are left.
    for (int side = 0; side < 2 && !error; ++side)
      error = pages_[side].Read(side ? GetActiveDKDoc() : other_.get(), &progress, 0, kAtOnce);
    complete = !error && pages_[0].IsComplete() && pages_[1].IsComplete();
    if (complete && looks)
      error = looks_.Compare(other_.get(), GetActiveDKDoc(), pages_, &progress, 0, result_, kAtOnce / 4, &complete);
  }
  // The user's input may have cut the round short, which is no failure to report. So the error is
  // cleared, and the round is repeated after a pause.
  vnkErrorClear();
  // The comparison may have ended during the round, and then there is nothing left to show.
  if (!view_) return;
  if (error || !complete) return reading_->start(error ? kAgain : 0);
  if (!looks) result_ = vnkCompareText(pages_[0].GetPages(), pages_[1].GetPages(), !options_.ignoreStyle);
  showResult();
}

// ---- Differences

void CompareCommands::showDifference(int difference, int part, int page) {
  CTalvekSevoView& open = frame_.GetSevoView();
  // What part counts depends on the kind. For Contents it picks one of the smaller differences, so
  // part 2 shows the first place of parts[2]. For the others it picks a place of the difference
  // itself, so part 2 shows places[2] on each side. Only for Appearance is the part selected in
  // the marks as well.
  const bool areas =
      difference >= 0 && result_.differences[static_cast<std::size_t>(difference)].kind == VNKDifference::Appearance;
  marks_.Select(difference, areas ? part : -1);
  view_->viewport()->update();
  open.viewport()->update();
  // Without a difference just the page is shown, in the active document.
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
    DKDoc* doc = side ? GetActiveDKDoc() : other_.get();
    if (first >= all.size()) {  // the page as a whole
      const DKPage* record = dkDocGetPage(doc, pages[side]);
      // A spot at the page's full height, or at 0 if there is no such page.
      places[side] = {0, record ? dkPageGetShownHeight(record) : 0, 1, 0};
      continue;
    }
    pages[side] = all[first].first;
    places[side] = GetShownPlace(doc, all[first].first, all[first].second);
  }
  view_->ShowPlaces(pages[0], places[0], pages[1], places[1]);
}

void CompareCommands::OnMarks() {
  // The first use compares instead of switching, and compare() turns the marks on.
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

void CompareCommands::OnAnotherFile() {
  const QString path = askOpenFile(&frame_, translated("Select PDF file to compare"), kPdfFilter);
  if (!path.isEmpty()) openBeside(path, direction_);
}

// The one that is chosen already takes the other document away.
void CompareCommands::OnArrangement(int id) {
  const Qt::Orientation wanted = id == Cmd::CompareHorizontal ? Qt::Horizontal : Qt::Vertical;
  if (view_ && direction_ == wanted) return end();
  // Set before the file is asked for, because OnAnotherFile() passes it on. A view that is there
  // is only moved, and its document and results stay.
  direction_ = wanted;
  if (view_)
    frame_.ShowBeside(view_.get(), direction_);
  else
    OnAnotherFile();
}

void CompareCommands::OnUpdateArrangement(CCmdUI& ui) {
  ui.Enable(frame_.IsDocumentOpen());
  // For the vertical command the left comparison is false, so it is checked when the direction
  // isn't horizontal either.
  ui.SetCheck(view_ && (ui.m_nID == Cmd::CompareHorizontal) == (direction_ == Qt::Horizontal));
}

void AddCompare(CMainFrame& frame) {
  CDropPDFEdit::Register();
  frame.AddCommands(std::make_unique<CompareCommands>(frame));
  frame.TakeDropped(
      "compare",
      [&frame](const DroppedFiles& files) {
        // Two files are taken only while no document is open, and one file only beside an open
        // document.
        const bool several = !frame.IsDocumentOpen() && files.AreSeveralDocuments() && files.paths.size() == 2;
        return GetCommandGate(Cmd::CompareWithAnotherFile) == CommandGate::Open &&
               (several || (frame.IsDocumentOpen() && files.IsOneDocument()));
      },
      [&frame](const DroppedFiles& files) {
        // Of two files the first becomes the active document and the last goes beside it. With one
        // file, back() is that file. If the first can't be opened, the second isn't shown either.
        if (files.paths.size() == 2 && !frame.OpenFile(files.paths[0])) return;
        Q_EMIT GetWishes().CompareWith(files.paths.back(), Qt::Horizontal);
      });
}
