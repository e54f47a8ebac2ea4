// Undo: before each edit the document notes what it is, and Undo puts that in its place.
//
// That holds for every kind of edit and needs no opposite operations.
#include "dkd/document/dkautosave.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocstates.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/document/document.h"
#include "utils/msgbox.h"

namespace {
constexpr std::size_t kMostBytes = 256 << 20;  // of all steps together
}

// Steps from before a save are of the file as it was then.
void CTalvekSevoDoc::RememberForUndo(const QString& name) {
  if (!doc_) return;
  ++edits_;
  const VNKErrorGuard guard;
  const DKModifyLock lock(doc_.get());
  std::shared_ptr<DKDocStates> states = undo_.empty() ? nullptr : undo_.back().states;
  if (!states || !states->AreOf(doc_.get())) states = std::make_shared<DKDocStates>(doc_.get());
  // A step that is missing would make the one before it undo two edits.
  if (states->Add(doc_.get())) return undo_.clear();
  undo_.push_back({name, std::move(states), IsModified(), dkDocGetHiddenObjects(doc_.get())});
  const auto bytes = [this] {
    std::size_t sum = 0;
    const DKDocStates* last = nullptr;
    for (const UndoStep& step : undo_) {
      if (step.states.get() != last) sum += step.states->GetBytes();
      last = step.states.get();
    }
    return sum;
  };
  while (undo_.size() > 1 && bytes() > kMostBytes) {
    undo_.front().states->DropOldest();
    undo_.pop_front();
  }
}

void CTalvekSevoDoc::ForgetUndoStep() {
  if (undo_.empty()) return;
  undo_.back().states->Drop();
  undo_.pop_back();
}

void CTalvekSevoDoc::Undo() {
  if ((leaveEditingState && !leaveEditingState()) || undo_.empty()) return;
  const UndoStep step = std::move(undo_.back());
  undo_.pop_back();
  std::unique_ptr<DKDoc> before = step.states->Take();
  if (!before) return showErrorMessage(translated("The last change could not be undone."));
  before->path = doc_->path;
  if (step.modified) dkDocSetModified(before.get());
  dkDocSetHiddenObjects(before.get(), step.hidden);
  dkDocPassAutosave(doc_.get(), before.get());
  takeContent(std::move(before), path_, Load::Again);
}
