// Undo: before each edit the document is written into memory, and Undo opens what was written.
//
// That holds for every kind of edit, needs no opposite operations, and costs what saving costs without the disk.
#include <numeric>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/resource.h"
#include "sevo/document.h"
#include "utils/msgbox.h"

namespace {
constexpr std::size_t kMostBytes = 256 << 20;  // of all steps together
}

void CTalvekSevoDoc::RememberForUndo(const QString& name) {
  if (!doc_) return;
  const VNKErrorGuard guard;
  const DKModifyLock lock(doc_.get());
  DKSaveOptions options;
  options.touchInfo = false;
  VNKMemoryOutput out;
  // A step that is missing would make the one before it undo two edits.
  if (dkDocWrite(doc_.get(), out, nullptr, options) || out.error()) return undo_.clear();
  undo_.push_back({name, out.Take(), IsModified(), dkDocGetHiddenObjects(doc_.get())});
  const auto add = [](std::size_t sum, const UndoStep& step) { return sum + step.bytes.size(); };
  while (std::accumulate(undo_.begin(), undo_.end(), std::size_t{0}, add) > kMostBytes) undo_.pop_front();
}

void CTalvekSevoDoc::ForgetUndoStep() {
  if (!undo_.empty()) undo_.pop_back();
}

void CTalvekSevoDoc::Undo() {
  if (undo_.empty() || (leaveEditingState && !leaveEditingState())) return;
  UndoStep step = std::move(undo_.back());
  undo_.pop_back();
  const auto source = VNKSource::FromMemory(std::move(step.bytes));
  std::unique_ptr<DKDoc> before;
  const auto open = [&](istrview password) { return dkDocOpenSource(source, password, before); };
  if (openAgain(open)) return showErrorMessage(translated("The last change could not be undone."));
  before->path = doc_->path;
  before->modified = step.modified;
  dkDocSetHiddenObjects(before.get(), step.hidden);
  takeContent(std::move(before), path_, Load::Again);
}
