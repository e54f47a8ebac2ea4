// The open document changes only here, so no edit can forget what belongs to it.
//
// Before each edit the document notes what it is, and Undo puts that in its place. That holds for every kind of edit
// and needs no opposite operations. Redo is the same the other way round.
#include "sevo/document/docedit.h"

#include <QApplication>
#include <utility>

#include "dkd/document/dkautosave.h"
#include "dkd/document/dkdocstates.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/resource.h"
#include "sevo/document/docsignatures.h"
#include "sevo/document/document.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/pagerect.h"
#include "utils/progress.h"

namespace {

constexpr std::size_t kMostBytes = 256 << 20;  // of all steps together

/// Whether the last step began in this state of the document, so that an edit can join it.
struct Joinable {
  bool last = false;
};

// What these objects cover of their page as it is shown.
QRectF areaOf(DKDoc* doc, const DocSelection& selection) {
  QRectF area;
  DKPage* page = selection.places.empty() ? nullptr : dkDocGetPage(doc, selection.page);
  for (const DKVisual* each : page ? dkPageFindAtPlaces(page, selection.places) : std::vector<DKVisual*>()) {
    area |= toQRectF(rectFromQuad(dkQuadTransform(dkVisGetQuad(each), dkPageGetMatrix(page))));
  }
  return area;
}

}  // namespace

// A page that could not be read to its end would lose the rest when it is written anew.
bool CTalvekSevoDoc::MayEditPage(int index) const {
  DKPage* page = doc_ ? dkDocGetPage(doc_.get(), index) : nullptr;
  if (!page || !MayEdit(DK_PERM_MODIFY)) return false;
  if (dkPageGetContent(page)->complete) return true;
  showMessage(translated("This page is damaged. It can be shown, but its objects cannot be changed."));
  return false;
}

bool CTalvekSevoDoc::Edit(const char* name, int permission, const DocChange& what, const std::function<int()>& change,
                          const char* failure) {
  const bool onPage = what.first >= 0 && what.first == what.last;
  const bool objects = onPage && permission && what.Has(DocChange::Look | DocChange::Text);
  if (!doc_ || (objects ? !MayEditPage(what.first) : permission && !MayEdit(permission))) return false;
  if (!what.typed && leaveEditingState && !leaveEditingState()) return false;
  if (!signatures_->AllowEdit(permission, what)) return false;
  if (what.Has(DocChange::PageList)) Q_EMIT PagesGoing();

  const std::uint64_t before = doc_->changes;
  // Right after a save or Undo there is no step of this state that could be joined: another one of that name begins.
  const QString step = name ? translated(name) : redo_.empty() ? GetUndoName() : GetRedoName();
  bool& joinable = dkDocCache<Joinable>(doc_.get()).last;
  const bool noted = (name || !joinable) && noteState(undo_, step, what);
  const int pages = dkDocGetPageCount(doc_.get());
  const int error = change();
  DocChange seen = what;
  // Text may have gone on behind the last page.
  if (dkDocGetPageCount(doc_.get()) != pages) seen.what |= DocChange::PageList;
  // What is hidden is no change of the file.
  const bool changed = doc_->changes != before || (noted && dkDocGetHiddenObjects(doc_.get()) != undo_.back().hidden);
  if (changed) {
    const VNKErrorGuard guard;
    wholeDoc()->source->KeepContent();  // nothing that happens to the file may cost this work
    redo_.clear();
    joinable = true;
    if (!undo_.empty()) noted ? void(undo_.back().what = seen) : undo_.back().what.Join(seen);
    Q_EMIT Edited(seen);
  } else if (noted) {
    joinable = false;
    undo_.back().states->Drop();
    undo_.pop_back();
  }
  if (error) showErrorMessage(translated(failure));
  return !error;
}

bool CTalvekSevoDoc::EditSlowly(const char* name, int permission, const DocChange& what,
                                const std::function<int(VNKProgress* progress)>& change, const char* failure) {
  const auto changeSlowly = [&] {
    QWidget* active = QApplication::activeWindow();  // often the dialog that asked for it
    CProgressDialog progress(translated(name), active ? active : window_);
    return change(&progress.progress());
  };
  return Edit(name, permission, what, changeSlowly, failure);
}

bool CTalvekSevoDoc::EditEachPage(const char* name, const std::vector<int>& pages,
                                  const std::function<int(DKPage* page)>& change, QString& leftOut) {
  int unread = 0;
  const auto changePage = [&](DKPage* page, int) {
    const int error = change(page);
    if (error != VNK_PARSING) return error;
    ++unread;
    vnkErrorClear();
    return 0;
  };
  const bool done = EditSlowly(
      name, DK_PERM_MODIFY, {DocChange::Look | DocChange::Text, pages.front(), pages.back()},
      [&](VNKProgress* progress) { return dkDocForEachPage(doc_.get(), pages, progress, changePage); },
      "The objects could not be changed.");
  if (unread) leftOut = translated("Pages that could not be read to their end, and stay as they are: %1").arg(unread);
  return done;
}

void CTalvekSevoDoc::PrepareEdit() {
  if (!doc_) return;
  const VNKErrorGuard guard;  // the edit will tell what is wrong
  const DKModifyLock lock(doc_.get());
  prepared_ = statesFor(undo_, doc_.get());
  prepared_->Prepare(doc_.get());
}

// Steps from before a save are of the file as it was then.
std::shared_ptr<DKDocStates> CTalvekSevoDoc::statesFor(const std::deque<UndoStep>& steps, const DKDoc* doc) const {
  if (!steps.empty() && steps.back().states->AreOf(doc)) return steps.back().states;
  if (&steps == &undo_ && prepared_ && prepared_->AreOf(doc)) return prepared_;
  auto states = std::make_shared<DKDocStates>(doc);
  const std::deque<UndoStep>& others = &steps == &undo_ ? redo_ : undo_;
  if (!others.empty() && others.back().states->AreOf(doc)) states->Prepare(*others.back().states);
  return states;
}

// False when the document cannot be noted.
bool CTalvekSevoDoc::noteState(std::deque<UndoStep>& steps, const QString& name, const DocChange& what, DKDoc* doc) {
  const VNKErrorGuard guard;
  if (!doc) doc = doc_.get();
  const DKModifyLock lock(doc);
  std::shared_ptr<DKDocStates> states = statesFor(steps, doc);
  prepared_.reset();
  // A step that is missing would make the one before it undo two edits.
  if (states->Add(doc)) return steps.clear(), false;
  const DocSelection selected = getSelection ? getSelection() : DocSelection();
  steps.push_back({name, std::move(states), dkDocIsModified(doc), dkDocGetHiddenObjects(doc), what, selected});
  const auto bytes = [&] {
    std::size_t sum = 0;
    const DKDocStates* last = nullptr;
    for (const UndoStep& step : steps) {
      if (step.states.get() != last) sum += step.states->GetBytes();
      last = step.states.get();
    }
    return sum;
  };
  while (steps.size() > 1 && bytes() > kMostBytes) {
    steps.front().states->DropOldest();
    steps.pop_front();
  }
  return true;
}

void CTalvekSevoDoc::Undo() {
  goBack(undo_, redo_);
}

void CTalvekSevoDoc::Redo() {
  goBack(redo_, undo_);
}

// False when the document of that time can't be had.
bool CTalvekSevoDoc::restore(const UndoStep& step) {
  std::unique_ptr<DKDoc> before = step.states->Take();
  if (!before) return false;
  before->path = doc_->path;
  if (step.modified) dkDocSetModified(before.get());
  dkDocSetHiddenObjects(before.get(), step.hidden);
  dkDocPassAutosave(doc_.get(), before.get());
  dkDocPassFontList(doc_.get(), before.get());
  takeContent(std::move(before), path_, Load::Again);
  return true;
}

// The document as it is now becomes a step of the other list.
void CTalvekSevoDoc::goBack(std::deque<UndoStep>& from, std::deque<UndoStep>& to) {
  if ((leaveEditingState && !leaveEditingState()) || from.empty()) return;
  // A state from before a save knows nothing of a signature that was made since.
  if (!from.back().states->AreOf(doc_.get()) && !signatures_->AllowEdit(DK_PERM_MODIFY)) return;
  noteState(to, from.back().name, from.back().what);
  const UndoStep step = std::move(from.back());
  from.pop_back();
  if (!restore(step)) {
    to.clear();
    return showErrorMessage(translated("The last change could not be undone."));
  }
  SetStatusText({});  // what it said of the edit holds no more
  DocChange what = step.what;
  if (step.selected.page == what.first) what.area |= areaOf(doc_.get(), step.selected);
  Q_EMIT Edited(what);
  Q_EMIT WentBack(what);
  if (setSelection) setSelection(step.selected);
}

// What it did was before the eyes of the user, who may be elsewhere by now.
void CTalvekSevoDoc::ForgetUndoStep() {
  if ((leaveEditingState && !leaveEditingState()) || undo_.empty()) return;
  const UndoStep step = std::move(undo_.back());
  undo_.pop_back();
  if (!restore(step)) return showErrorMessage(translated("The last change could not be undone."));
  Q_EMIT Edited(step.what);
  if (setSelection) setSelection(step.selected);
}
