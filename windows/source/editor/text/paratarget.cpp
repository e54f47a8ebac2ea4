#include "editor/text/paratarget.h"

#include <QTimer>
#include <algorithm>
#include <span>
#include <utility>

#include "dkd/edit/dklabels.h"
#include "dkd/security/dksecurity.h"
#include "editor/text/texteditor.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "utils/msgbox.h"

// The text that is meant: what is selected in it or the caret, else that of the selected objects.
std::vector<DKTLSelection> ParaTarget::getRanges() {
  if (!editor_.IsOpen()) return objects_.Get().texts;
  const DKTLSelection* selection = editor_.GetSelection();
  return selection ? std::vector{*selection} : std::vector<DKTLSelection>();
}

void ParaTarget::look() {
  // Many objects take a while, and each command asks.
  if (std::exchange(known_, true) && !editor_.IsOpen()) return;
  QTimer::singleShot(0, &context_, [this] { known_ = false; });
  format_ = {};
  letters_.reset();
  const std::vector<DKTLSelection> ranges = getRanges();
  canChange_ = !ranges.empty() && frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY);
  if (editor_.IsNew())
    format_ = editor_.GetNewParas().value_or(DKTLParaFormat{.align = DKTLAlign::Left, .lastLine = DKTLLastLine::Left});
  if (ranges.empty()) return;
  format_ = dkTLSelectGetParaFormat(ranges.front());
  for (const DKTLSelection& range : std::span(ranges).subspan(1))
    dkTLParaFormatKeepCommon(format_, dkTLSelectGetParaFormat(range));
}

bool ParaTarget::CanChange() {
  look();
  return canChange_;
}

bool ParaTarget::CanSet() {
  return CanChange() || (editor_.IsNew() && frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

const DKTLParaFormat& ParaTarget::GetFormat() {
  look();
  return format_;
}

DKTLList ParaTarget::GetList() {
  const DKTLList list = GetFormat().list.value_or(DKTLList::None);
  const std::vector<DKTLSelection> ranges = list == DKTLList::None ? getRanges() : std::vector<DKTLSelection>();
  return !ranges.empty() && std::ranges::all_of(ranges, dkTLHasDrawnBullets) ? DKTLList::Bullets : list;
}

const DKTLFormat& ParaTarget::GetLetters() {
  look();
  if (letters_) return *letters_;
  std::vector<DKTLSelection> ranges = getRanges();
  if (editor_.IsOpen() && !ranges.empty() && ranges[0].empty()) dkTLSelectWord(ranges[0]);
  for (const DKTLSelection& range : ranges) {
    const DKTLFormat format = dkTLSelectGetFormat(range);
    letters_ ? dkTLFormatKeepCommon(*letters_, format) : void(letters_ = format);
  }
  return letters_ ? *letters_ : letters_.emplace();
}

void ParaTarget::ChangeLetters(const char* name, const DKTLFormat& format) {
  known_ = false;
  const auto change = [&](DKTLSelection& range) { return dkTLSelectSetFormat(range, format); };
  tell(editor_.IsOpen() ? editor_.ChangeLetters(name, change) : objects_.Edit(name, change));
}

void ParaTarget::Set(const char* name, const DKTLParaFormat& format) {
  if (!editor_.IsNew())
    return Change(name, [&format](DKTLSelection& range) { return dkTLSelectSetParaFormat(range, format); });
  known_ = false;
  DKTLParaFormat all = editor_.GetNewParas().value_or(DKTLParaFormat());
  const auto take = [](auto& member, const auto& value) {
    if (value) member = value;
  };
  take(all.align, format.align);
  take(all.lastLine, format.lastLine);
  take(all.lines, format.lines);
  take(all.leadingMode, format.leadingMode);
  take(all.list, format.list);
  take(all.hyphenate, format.hyphenate);
  editor_.SetNewParas(all);
}

void ParaTarget::Change(const char* name, const TextObjects::Change& change) {
  known_ = false;
  if (editor_.IsOpen())
    editor_.Change(name, change);
  else
    tell(objects_.EditParas(name, change));
}

void ParaTarget::tell(int error) {
  if (!error) return;
  vnkErrorClear();
  showMessage(translated("The text could not be changed."));
}
