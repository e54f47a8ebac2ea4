/*
 * Finds the text that a command works on, tells its format and changes it. getRanges() picks the
 * text, and look() works out the state for the queries. For objects that state is kept until the
 * event loop runs again; ChangeLetters(), Set() and Change() drop it first. Text yet to be typed
 * has no paragraphs to change, so Set() stores its format in the editor instead.
 */
#include "editor/text/paratarget.h"

#include <QTimer>
#include <algorithm>
#include <span>
#include <utility>

#include "dkd/edit/dklabels.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "utils/msgbox.h"

// The text that is meant: what is selected in it or the caret, else that of the selected objects.
std::vector<DKTLSelection> ParaTarget::getRanges() {
  if (!editors_.Get().IsOpen()) return objects_.Get().texts;
  const DKTLSelection* selection = editors_.Get().GetSelection();
  return selection ? std::vector{*selection} : std::vector<DKTLSelection>();
}

void ParaTarget::look() {
  // Many objects take a while, and each command asks.
  if (std::exchange(known_, true) && !editors_.Get().IsOpen()) return;
  // Zero milliseconds means as soon as control is back in the event loop, so commands that ask in
  // one go share one look. With context_ as receiver, the call is dropped if this object is gone
  // by then.
  QTimer::singleShot(0, &context_, [this] { known_ = false; });
  format_ = {};
  letters_.reset();
  const std::vector<DKTLSelection> ranges = getRanges();
  canChange_ = !ranges.empty() && frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY);
  if (editors_.Get().IsNew())
    format_ =
        editors_.Get().GetNewParas().value_or(DKTLParaFormat{.align = DKTLAlign::Left, .lastLine = DKTLLastLine::Left});
  if (ranges.empty()) return;
  // The first range gives the format, and each further one leaves only what is common. This needs
  // at least one range, hence the return above.
  format_ = dkTLSelectGetParaFormat(ranges.front());
  for (const DKTLSelection& range : std::span(ranges).subspan(1))
    dkTLParaFormatKeepCommon(format_, dkTLSelectGetParaFormat(range));
}

bool ParaTarget::CanChange() {
  look();
  return canChange_;
}

bool ParaTarget::CanSet() {
  return CanChange() || (editors_.Get().IsNew() && frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

const DKTLParaFormat& ParaTarget::GetFormat() {
  look();
  return format_;
}

DKTLList ParaTarget::GetList() {
  const DKTLList list = GetFormat().list.value_or(DKTLList::None);
  const std::vector<DKTLSelection> ranges = list == DKTLList::None ? getRanges() : std::vector<DKTLSelection>();
  // all_of is true for no ranges, hence the test for empty. Drawn bullets are looked for only when
  // the format names no list.
  return !ranges.empty() && std::ranges::all_of(ranges, dkTLHasDrawnBullets) ? DKTLList::Bullets : list;
}

const DKTLFormat& ParaTarget::GetLetters() {
  look();
  if (letters_) return *letters_;
  std::vector<DKTLSelection> ranges = getRanges();
  // A caret stands for its word. ranges holds copies, so the selection in the editor stays as it
  // is.
  if (editors_.Get().IsOpen() && !ranges.empty() && ranges[0].empty()) dkTLSelectWord(ranges[0]);
  for (const DKTLSelection& range : ranges) {
    const DKTLFormat format = dkTLSelectGetFormat(range);
    letters_ ? dkTLFormatKeepCommon(*letters_, format) : void(letters_ = format);
  }
  return letters_ ? *letters_ : letters_.emplace();
}

void ParaTarget::ChangeLetters(const char* name, const DKTLFormat& format) {
  known_ = false;
  const auto change = [&](DKTLSelection& range) { return dkTLSelectSetFormat(range, format); };
  tell(editors_.Get().IsOpen() ? editors_.Get().ChangeLetters(name, change) : objects_.Edit(name, change));
}

void ParaTarget::Set(const char* name, const DKTLParaFormat& format) {
  if (!editors_.Get().IsNew())
    return Change(name, [&format](DKTLSelection& range) { return dkTLSelectSetParaFormat(range, format); });
  known_ = false;
  DKTLParaFormat all = editors_.Get().GetNewParas().value_or(DKTLParaFormat());
  // Only values that are given replace the kept ones: with Left kept and 1.5 lines given, the text
  // stays Left.
  const auto take = [](auto& member, const auto& value) {
    if (value) member = value;
  };
  take(all.align, format.align);
  take(all.lastLine, format.lastLine);
  take(all.lines, format.lines);
  take(all.leadingMode, format.leadingMode);
  take(all.list, format.list);
  take(all.hyphenate, format.hyphenate);
  editors_.Get().SetNewParas(all);
}

void ParaTarget::Change(const char* name, const TextObjects::Change& change) {
  known_ = false;
  if (editors_.Get().IsOpen())
    editors_.Get().Change(name, change);
  else
    tell(objects_.EditParas(name, change));
}

void ParaTarget::tell(int error) {
  if (!error) return;
  // The library's error ends here: it is cleared, and the user gets one message whatever its
  // number.
  vnkErrorClear();
  showMessage(translated("The text could not be changed."));
}
