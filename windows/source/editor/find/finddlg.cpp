#include "editor/find/finddlg.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <algorithm>

#include "corvan2/vnkpagetext.h"
#include "dkd/security/dksecurity.h"
#include "editor/find/findresults.h"
#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/pagenumber.h"
#include "utils/progress.h"

namespace {

constexpr int kTypingPause = 200;                // milliseconds
constexpr int kReplace = 3071, kResults = 3261;  // commands
constexpr char kZoomKey[] = "Find Replace/Auto Zoom";

}  // namespace

CFindDialog::CFindDialog(CMainFrame& frame, FindResults& results)
    : CDialog("Find", &frame),
      frame_(frame),
      results_(results),
      finder_(frame),
      fields_(*this, "FindRep", "Find Replace/Find Save", "Find Replace/Replace Save"),
      range_(*this, SearchRangeLink::Document) {
  const auto onClick = [this](const char* button, auto action) {
    connect(Item<QPushButton>(button), &QPushButton::clicked, this, action);
  };
  onClick("next", [this] { FindNext(); });
  onClick("previous", [this] { FindNext(false); });
  onClick("findAll", [this] { findAll(); });
  onClick("replace", [this] { replace(); });
  onClick("replaceAll", [this] { replaceAll(); });
  onClick("results", [] { CommandRouter::get().Run(kResults); });
  connect(&results, &QDockWidget::visibilityChanged, this, [this](bool on) {
    Item<QPushButton>("results")->setText(translated(on ? "Hide Re&sults" : "&Show Results"));
  });
  finder_.zoomsIn = profile().value(kZoomKey, true).toBool();
  Item<QCheckBox>("zoom")->setChecked(finder_.zoomsIn);
  OnUser("zoom", [this] {
    finder_.zoomsIn = Item<QCheckBox>("zoom")->isChecked();
    profile().setValue(kZoomKey, finder_.zoomsIn);
  });
  typing_.setSingleShot(true);
  typing_.setInterval(kTypingPause);
  connect(&typing_, &QTimer::timeout, this, [this] { searchTyped(); });
  fields_.changed = [this] { restart(); };
  showReplacing(false);
  using Me = CFindDialog;
  Command(57636, "OnUpdateFind", &Me::OnEditFind, &Me::OnUpdateFind);
  Command(kReplace, "OnUpdateReplace", &Me::OnEditReplace, &Me::OnUpdateReplace);
  Command(57640, "OnUpdateFind", &Me::OnEditFindAgain, &Me::OnUpdateFindAgain);
}

void CFindDialog::OnEditFind() {
  Open();
}

void CFindDialog::OnEditReplace() {
  Open(true);
}

void CFindDialog::OnEditFindAgain() {
  FindNext();
}

void CFindDialog::OnUpdateFind(CCmdUI& ui) {
  ui.Enable(frame_.IsDocumentOpen());
}

void CFindDialog::OnUpdateReplace(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

void CFindDialog::OnUpdateFindAgain(CCmdUI& ui) {
  ui.Enable(frame_.IsDocumentOpen() && !search_.IsEmpty());
}

// In the small form the button asks for the large one. Return does what the form is for.
void CFindDialog::showReplacing(bool on) {
  replacing_ = on;
  for (const char* control : {"replaceLabel", "replacement", "replaceAll"}) item(control)->setVisible(on);
  auto* replace = Item<QPushButton>("replace");
  replace->setText(translated("&Replace") + (on ? QString() : QStringLiteral(" >>")));
  QPushButton* usual = on ? replace : Item<QPushButton>("next");
  usual->setAutoDefault(true);
  usual->setDefault(true);
  setWindowTitle(translated(on ? "Find & Replace Text" : "Find"));
  adjustSize();
}

void CFindDialog::Open(bool replace) {
  showReplacing(replace);
  if (!isVisible()) {
    Item<QLabel>("status")->clear();
    begun_ = std::max(frame_.GetSevoView().GetCurrentPage(), 0);
  }
  Enable({"replace"}, CommandRouter::get().IsEnabled(kReplace));
  const bool marked = !frame_.GetSevoView().GetMarkedText().places.empty();
  const bool words = fields_.TakeMarked();
  if (!words)
    range_.range = {SearchRange::Selection};
  else if (range_.range.kind <= SearchRange::Story)
    range_.range = {};
  range_.Show();
  fields_.Open();
  if (replace && marked && words) item("replacement")->setFocus();
}

void CFindDialog::OnCancel() {
  typing_.stop();
  keepWindowPlace(*this, objectName());
  hide();
  finder_.Forget();
}

// ---- Find

// Whether there is something to look for, and where. The user sees what is missing.
bool CFindDialog::isReady() {
  search_ = fields_.Get();
  if (!frame_.IsDocumentOpen() || search_.IsEmpty()) return false;
  const QString trouble = range_.range.Renew();
  if (!trouble.isEmpty()) Item<QLabel>("status")->setText(trouble);
  return trouble.isEmpty();
}

void CFindDialog::restart() {
  searched_ = 0;
  typing_.start();
}

// From where the search began, whatever the first letters have led to. Other input comes first, and then it goes on.
void CFindDialog::searchTyped() {
  CTalvekSevoView& view = frame_.GetSevoView();
  if (fields_.Get().IsEmpty()) Item<QLabel>("status")->clear();
  if (!isReady()) return finder_.Forget();
  if (CBusyScope::busy()) return typing_.start();
  const int count = dkDocGetPageCount(GetActiveDKDoc());
  const auto page = [&] { return (begun_ + searched_) % count; };
  Item<QLabel>("status")->setText(translated("Searching..."));  // seen only when it takes long
  CInputWatch input;
  while (searched_ < count && !finder_.FindOn(page(), search_, range_.range)) {
    ++searched_;
    if (input.Poll()) return typing_.start();
  }
  if (searched_ == count) {
    finder_.Forget();
    // The other files of a portfolio wait for Return.
    return range_.range.kind == SearchRange::Portfolio ? Item<QLabel>("status")->clear() : say(TextFinder::NotFound);
  }
  if (view.GetCurrentPage() != begun_) view.GoToPageIndex(page());  // Back leads to the beginning at once
  say(finder_.Show(this));
}

void CFindDialog::FindNext(bool forward) {
  typing_.stop();
  if (!frame_.IsDocumentOpen() || fields_.Get().IsEmpty()) return Open(replacing_ && isVisible());
  if (!isReady()) return;
  fields_.KeepText();
  say(finder_.Next(search_, range_.range, forward, this));
}

void CFindDialog::say(TextFinder::Result result) {
  QString text;
  if (result == TextFinder::NotFound)
    text = search_.text.empty() ? translated("The specified text was not found.")
                                : translated("'%1' was not found.").arg(QString::fromStdU16String(search_.text));
  if (result == TextFinder::Found) {
    text = translated("Page %1: %2 of %3")
               .arg(GetPageName(GetActiveDKDoc(), finder_.page()))
               .arg(finder_.current() + 1)
               .arg(finder_.count());
    if (!finder_.IsSeen()) text += u'\n' + translated("This text cannot be seen on the page.");
    if (finder_.IsAtStart()) text += u'\n' + translated("Find reached the starting point of the search.");
  }
  say(text, finder_.unread());
}

void CFindDialog::say(const QString& text, const QStringList& unread) {
  const QString more = unread.isEmpty()
                           ? QString()
                           : u'\n' + translated("(could not be opened: %1)").arg(unread.join(QStringLiteral(", ")));
  Item<QLabel>("status")->setText(text + more);
}

void CFindDialog::findAll() {
  if (!isReady()) return;
  fields_.KeepText();
  QStringList unread;
  const int found = results_.FindText(search_, range_.range, unread, this);
  say(found < 0 ? translated("The search was stopped.") : translated("%1 found").arg(found), unread);
}

// ---- Replace

// The match that is shown, and then on to the next one; without one it only finds.
void CFindDialog::replace() {
  if (!replacing_) return Open(true);
  if (!frame_.GetSevoView().LeaveEditingState()) return;  // what was typed on the page may change its matches
  if (!finder_.Shows(fields_.Get()) || !isReady()) return FindNext();
  const int page = finder_.page();
  const std::size_t current = finder_.current();
  const DKTextRange found = finder_.range();
  if (!frame_.GetActiveDocument().MayEditPage(page)) return;
  fields_.KeepReplacement();
  DKReplaceCount count;
  const DocChange what{DocChange::Look | DocChange::Text, page, page};
  const VNKReplaceWhat replacement = getReplacement();
  const DKPageText before = vnkPageGetText(dkDocGetPage(GetActiveDKDoc(), page));
  const auto change = [&] {
    return vnkPageReplaceText(dkDocGetPage(GetActiveDKDoc(), page), replacement, count, static_cast<int>(current));
  };
  if (!frame_.GetActiveDocument().Edit("Replace", DK_PERM_MODIFY, what, change, "The text could not be changed."))
    return;
  range_.range.Follow(page, before, vnkPageGetText(dkDocGetPage(GetActiveDKDoc(), page)));
  // What was written may hold the searched text again: go on behind it.
  say(finder_.GoOn(range_.range, page, found.first + (count.left ? found.length : replacement.text.size()), this));
  if (count.left)
    Item<QLabel>("status")->setText(translated("Left unchanged, for it runs over several texts: %1").arg(1));
}

VNKReplaceWhat CFindDialog::getReplacement() const {
  return {search_, fields_.GetReplacement(), range_.range.areas, range_.range.pages};
}

void CFindDialog::replaceAll() {
  if (!isReady() || !frame_.GetSevoView().LeaveEditingState()) return;
  fields_.KeepText();
  fields_.KeepReplacement();
  const VNKReplaceWhat replacement = getReplacement();
  DKReplaceCount count;
  QStringList unread;
  const auto has = [&](DKDoc* doc) {
    VNKFileMatches matches;
    const auto first = [](int, const DKPageText&, const DKTextRange&) {};
    return vnkDocFindText(doc, search_, replacement.pages, nullptr, matches, first) == 0 && matches.count.replaced;
  };
  EditSearchedDocs(frame_.GetActiveDocument(), range_.range, DK_PERM_MODIFY, unread, has,
                   [&] { return replaceInDocument(replacement, count); });
  QString result = translated("%1 changes").arg(count.replaced);
  if (count.left) result += u'\n' + translated("Left unchanged, for it runs over several texts: %1").arg(count.left);
  say(result, unread);
  finder_.Forget();
}

bool CFindDialog::replaceInDocument(const VNKReplaceWhat& replacement, DKReplaceCount& count) {
  DKDoc* doc = GetActiveDKDoc();
  const int pageCount = dkDocGetPageCount(doc);
  DocChange what{DocChange::Look | DocChange::Text};
  const auto change = [&] {
    int error = 0;
    CProgressDialog progress(translated("Replace All"), this);
    for (int page = 0; page < pageCount && !error; ++page) {
      const int before = count.replaced;
      if (range_.range.Has(page)) error = vnkPageReplaceText(dkDocGetPage(doc, page), replacement, count);
      if (count.replaced > before) what.last = page;
      if (count.replaced > before && what.first < 0) what.first = page;
      frame_.GetSevoView().ReleasePage(page);
      if (!error && progress.progress().Add(100.0 / pageCount)) error = vnkErrorSet(VNK_CANCEL);
    }
    return error;
  };
  return frame_.GetActiveDocument().Edit("Replace All", DK_PERM_MODIFY, what, change, "The text could not be changed.");
}
