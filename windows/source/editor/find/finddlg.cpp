#include "editor/find/finddlg.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>

#include "commandnames.h"
#include "corvan2/doc/replace/overlines.h"
#include "corvan2/doc/replace/pagebreaks.h"
#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "editor/find/findresults.h"
#include "global/vnkerror.h"
#include "global/vnkprogress.h"
#include "platform/busy.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/document/portfoliomembers.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/qttext.h"

namespace {

constexpr char kFailed[] = "The text could not be changed.";
constexpr int kTypingPause = 200;  // milliseconds

}  // namespace

CFindDialog::CFindDialog(CMainFrame& frame, FindResults& results)
    : CDialog("Find", &frame),
      frame_(frame),
      results_(results),
      finder_(frame),
      fields_(*this, "FindRep", "Find Replace/Find Save", "Find Replace/Replace Save"),
      replacement_(*this, frame),
      range_(*this, SearchRangeLink::Document) {
  const auto onClick = [this](const char* button, auto action) {
    connect(Item<QPushButton>(button), &QPushButton::clicked, this, action);
  };
  onClick("next", [this] { findTyped() || (FindNext(), true); });
  onClick("previous", [this] { FindNext(false); });
  onClick("findAll", [this] { findAll(); });
  onClick("replace", [this] { replace(); });
  onClick("replaceAll", [this] { replaceAll(); });
  onClick("problems", [] { CommandRouter::get().Run(Cmd::ProblemReport); });
  results.AddButton(*this);
  Item<QCheckBox>("zoom")->setChecked(profile().value(TextFinder::kZoomKey, true).toBool());
  OnUser("zoom", [this] { profile().setValue(TextFinder::kZoomKey, Item<QCheckBox>("zoom")->isChecked()); });
  typing_.setSingleShot(true);
  typing_.setInterval(kTypingPause);
  connect(&typing_, &QTimer::timeout, this, [this] { searchTyped(); });
  fields_.changed = [this] { restart(); };
  replacement_.changed = [this] { enableButtons(); };
  // They are about the match.
  fields_.opens = replacement_.opens = [this](QDialog& dialog) {
    QTimer::singleShot(0, &dialog, [this, &dialog] { finder_.Uncover(dialog); });
  };
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentLoaded, this, [this](CTalvekSevoDoc::Load how) {
    if (how == CTalvekSevoDoc::Load::Opened || how == CTalvekSevoDoc::Load::Created) begin();
  });
  showReplacing(false);
  using Me = CFindDialog;
  Command(Cmd::FindText, &Me::OnEditFind, frame_.WhenOpen());
  Command(Cmd::FindAndReplace, &Me::OnEditReplace, frame_.WhenAllowed(DK_PERM_MODIFY));
  Command(Cmd::FindAgain, &Me::OnEditFindAgain, &Me::OnUpdateFindAgain);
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

void CFindDialog::OnUpdateFindAgain(CCmdUI& ui) {
  ui.Enable(frame_.IsDocumentOpen() && !search_.IsEmpty());
}

// In the small form the button asks for the large one. Return goes on to the next match in both: who looks through the
// matches must not change one by it.
void CFindDialog::showReplacing(bool on) {
  replacing_ = on;
  // Some editions look for words only, and some leave the text as it is.
  const bool wordsOnly = GetRestrictions().IsGreyed("OnAdvancedFindReplace"),
             mayReplace = !GetRestrictions().IsDisabled("OnMouseText");
  for (const char* control : {"replaceLabel", "replacement", "replaceAll"}) item(control)->setVisible(on);
  for (const char* control : {"replaceFormat", "options"}) item(control)->setVisible(on && !wordsOnly);
  for (const char* control : {"format", "wildcards", "zoom"}) item(control)->setVisible(!wordsOnly);
  if (wordsOnly) Item<QCheckBox>("wildcards")->setChecked(false);
  auto* replace = Item<QPushButton>("replace");
  replace->setVisible(mayReplace);
  replace->setText(translated("&Replace") + (on ? QString() : QStringLiteral(" >>")));
  auto* next = Item<QPushButton>("next");
  next->setAutoDefault(true);
  next->setDefault(true);
  setWindowTitle(translated(on ? "Find & Replace Text" : "Find"));
  adjustSize();
}

void CFindDialog::enableButtons() {
  const bool may = CommandRouter::get().IsEnabled(Cmd::FindAndReplace);
  Enable({"replace", "replaceAll"}, may && (!replacing_ || !replacement_.IsEmpty()));
}

// What was found before is no news now, and this is the place that the search starts from.
void CFindDialog::begin() {
  Item<QLabel>("status")->clear();
  item("problems")->hide();
  const CTalvekSevoView& view = frame_.GetSevoView();
  begun_ = std::max(view.GetCurrentPage(), 0);
  view.GetZoom(&zoomBefore_, &zoomModeBefore_);
  scrollBefore_ = view.GetScrollPosition();
}

void CFindDialog::Open(bool replace) {
  showReplacing(replace);
  if (!isVisible()) begin();
  enableButtons();
  const bool marked = !frame_.GetSevoView().GetMarkedText().places.empty();
  const bool words = fields_.TakeMarked();
  if (!words)
    range_.range = {SearchRange::Selection};
  else if (range_.range.kind <= SearchRange::Story)
    range_.range = {};
  range_.Show();
  fields_.Open();
  typed_ = false;
  finder_.Uncover(*this);
  if (!replace || !marked || !words) return;
  auto* replacement = Item<QComboBox>("replacement");
  replacement->setFocus();
  replacement->lineEdit()->selectAll();  // what is typed takes the place of the last one
}

void CFindDialog::OnCancel() {
  typing_.stop();
  keepWindowPlace(*this, objectName());
  hide();
  leaveMatch();
}

// Whoever may change the text goes on with it there, unless the marked text is where he searches.
void CFindDialog::leaveMatch() {
  if (range_.range.kind != SearchRange::Selection && frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY))
    finder_.Select();
  finder_.Forget();
}

// ---- Find

// Whether there is something to look for, and where. The user sees what is missing. A search for what was typed that
// still waits would only say later that a text was not found which has just been replaced.
bool CFindDialog::isReady() {
  typing_.stop();
  search_ = fields_.Get();
  if (!frame_.IsDocumentOpen() || search_.IsEmpty()) return false;
  const QString trouble = range_.range.Renew();
  if (!trouble.isEmpty()) Item<QLabel>("status")->setText(trouble);
  return trouble.isEmpty();
}

void CFindDialog::restart() {
  typed_ = true;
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
  // The first page comes again at the end, for what stands before the caret.
  while (searched_ <= count && !finder_.FindOn(page(), search_, range_.range, searched_ == 0)) {
    ++searched_;
    if (input.Poll()) return typing_.start();
  }
  if (searched_ > count) {
    finder_.Forget();
    // The other files of a portfolio wait for Return.
    return range_.range.kind == SearchRange::Portfolio ? Item<QLabel>("status")->clear() : say(TextFinder::NotFound);
  }
  if (view.GetCurrentPage() != begun_) view.GoToPageIndex(page());  // Back leads to the beginning at once
  say(finder_.Show(this));
}

// Return right after typing means the match that typing has led to.
bool CFindDialog::findTyped() {
  const bool stays =
      typed_ && !item("next")->hasFocus() && isReady() && finder_.Shows(search_) && range_.range.Has(finder_.page());
  typed_ = false;
  if (stays) fields_.KeepText();
  return stays;
}

void CFindDialog::FindNext(bool forward, bool takesMarked) {
  typing_.stop();
  typed_ = false;
  if (!frame_.IsDocumentOpen() || fields_.Get().IsEmpty()) return Open(replacing_ && isVisible());
  if (!isReady()) return;
  fields_.KeepText();
  say(finder_.Next(search_, range_.range, forward, this, takesMarked));
  if (!isVisible()) leaveMatch();
}

void CFindDialog::say(TextFinder::Result result) {
  QString text;
  if (result == TextFinder::NotFound)
    text = search_.text.empty() ? translated("The specified text was not found.")
                                : translated("'%1' was not found.").arg(toQtWithin(search_.text));
  if (result == TextFinder::Found) {
    text = finder_.GetPlaceText();
    if (finder_.IsOverset())
      text += u'\n' + translated(
                          "Text has been found that flows off the bottom of a text box (and is invisible).\n"
                          "Reshape the text box to make the text visible.");
    else if (!finder_.IsSeen())
      text += u'\n' + translated("This text cannot be seen on the page.");
    if (finder_.IsAtStart()) text += u'\n' + translated("Find reached the starting point of the search.");
  }
  say(text, finder_.unread());
}

void CFindDialog::say(const QString& text, const QStringList& unread) {
  const QString more = unread.isEmpty()
                           ? QString()
                           : u'\n' + translated("(could not be opened: %1)").arg(unread.join(QStringLiteral(", ")));
  Item<QLabel>("status")->setText(text + more);
  item("problems")->hide();
  if (!isVisible()) SetStatusText((text + more).simplified());
}

void CFindDialog::findAll() {
  if (!isReady()) return;
  fields_.KeepText();
  QStringList unread;
  const int found = results_.FindText(search_, range_.range, unread, this);
  say(found < 0 ? translated("The search was stopped.") : translated("%1 found").arg(found), unread);
}

// ---- Replace

// Who marks a word and asks to have it replaced sees it already.
bool CFindDialog::findMarked() {
  const MarkedText marked = frame_.GetSevoView().GetMarkedText();
  const bool sought = marked.text.simplified() == Item<QComboBox>("text")->currentText().simplified();
  FindNext(true, true);
  const auto places = marked.places.find(finder_.Shows(search_) ? finder_.page() : -1);
  if (!sought || places == marked.places.end()) return false;
  const DKPageText text = vnkPageGetText(dkDocGetPage(GetActiveDKDoc(), finder_.page()));
  const std::vector<DKTextRange> ranges = dkPageTextFindInside(text, places->second);
  return !ranges.empty() && ranges.front().first == finder_.range().first;
}

// The match that is shown, and then on to the next one; without one it only finds.
void CFindDialog::replace() {
  if (!replacing_) return Open(true);
  if (item("text")->hasFocus() && findTyped()) return;  // its user has only just seen what would go
  if (!finder_.Shows(fields_.Get()) && !findMarked()) return;
  if (!isReady() || !frame_.GetSevoView().LeaveEditingState()) return;
  if (!finder_.Shows(search_)) return FindNext();  // what was typed on the page has changed it
  const int index = finder_.page();
  const int match = static_cast<int>(finder_.number());
  const DKTextRange found = finder_.range();
  if (!frame_.GetActiveDocument().MayEditPage(index)) return;
  fields_.KeepReplacement();
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  const DKPageText before = vnkPageGetText(page);
  DKReplaceCount count;
  VNKReplaceWhat what;
  const auto change = [&] {
    const int error = getReplacement(what);
    return error ? error : vnkPageReplaceText(page, what, count, match);
  };
  const int last = index + (finder_.GoesOn() ? 1 : 0);
  if (!edit("Replace", {DocChange::Look | DocChange::Text, index, last}, change)) return;
  range_.range.Follow(index, before, vnkPageGetText(dkDocGetPage(GetActiveDKDoc(), index)));
  range_.range.Renew();
  // What was written may hold the searched text again: go on behind it.
  const bool stays = what.how.keepLetters || count.replaced == 0;
  say(finder_.GoOn(range_.range, index, found.first + (stays ? found.length : what.text.size()), this));
  if (count.replaced == 0) sayReplaced(count, {});
  if (count.scanned) warnOfScan();
}

// At length for the first time in a document.
void CFindDialog::warnOfScan() {
  const QString path = frame_.GetActiveDocument().GetPathName();
  const bool first = std::exchange(scan_, path) != path;
  auto* status = Item<QLabel>("status");
  status->setText(status->text() + u'\n' +
                  translated(first ? "Some of the text on this page is invisible and may be difficult to edit.\nThe "
                                     "page may have been created from a scanned image.\nUse the OCR Corrections "
                                     "facility on the Document menu to edit this text."
                                   : "Warning! Page contains invisible text"));
}

int CFindDialog::getReplacement(VNKReplaceWhat& what) const {
  what = {search_, replacement_.GetText(), range_.range.areas, range_.range.pages};
  return replacement_.GetInfo(GetActiveDKDoc(), what.how);
}

bool CFindDialog::edit(const char* name, const DocChange& what, const std::function<int()>& change) {
  return frame_.GetActiveDocument().Edit(name, DK_PERM_MODIFY, what, change, kFailed);
}

void CFindDialog::sayReplaced(const DKReplaceCount& count, const QStringList& unread) {
  QString text = count.replaced == 1 ? translated("1 change") : translated("%1 changes").arg(count.replaced);
  if (count.left) text += u'\n' + translated("Left unchanged, for it runs over several texts: %1").arg(count.left);
  if (count.collided) text += u'\n' + translated("Left unchanged, for there is no room: %1").arg(count.collided);
  if (count.locked) text += u'\n' + translated("Left unchanged, for it is locked: %1").arg(count.locked);
  if (count.scanned)
    text += u'\n' + translated("%1 of them in the invisible text of scans: the pictures still show the old words.")
                        .arg(count.scanned);
  if (count.overset)
    text += u'\n' + (count.overset == 1 ? translated("1 text has no room any more.")
                                        : translated("%1 texts have no room any more.").arg(count.overset));
  say(text, unread);
  item("problems")->setVisible(count.overset > 0);
}

void CFindDialog::replaceAll() {
  if (!isReady() || !frame_.GetSevoView().LeaveEditingState()) return;
  fields_.KeepText();
  fields_.KeepReplacement();
  DKReplaceCount count;
  int stoppedAt = -1, member = -1;
  QStringList unread;
  const auto has = [&](DKDoc* doc) {
    VNKFileMatches matches;
    const auto ignore = [](int, const DKPageText&, const DKTextRange&) {};
    return vnkDocFindText(doc, search_, range_.range.pages, nullptr, matches, ignore) == 0 && matches.count.replaced;
  };
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  EditMembers(document, range_.range.HasPortfolio(), DK_PERM_MODIFY, unread, has, [&] {
    member = document.GetPortfolioItem();
    return replaceInDocument(count, stoppedAt);
  });
  const bool shows = stoppedAt >= 0 && (member == document.GetPortfolioItem() || document.OpenPortfolioItem(member));
  if (shows) {
    finder_.GoOn(range_.range, stoppedAt, 0, this);
  } else {
    finder_.Forget();
    frame_.GetSevoView().SetZoom(zoomBefore_, zoomModeBefore_);  // that the first match was shown with is no use now
    frame_.GetSevoView().SetScrollPosition(scrollBefore_);
  }
  if (count.replaced) results_.Clear();
  sayReplaced(count, unread);
}

// Where the new text has no room the old one stays. Stops at the first such page, `stoppedAt`, when the user wants that.
bool CFindDialog::replaceInDocument(DKReplaceCount& count, int& stoppedAt) {
  DKDoc* doc = GetActiveDKDoc();
  const int pageCount = dkDocGetPageCount(doc);
  DocChange what{DocChange::Look | DocChange::Text};
  const auto hasMatch = [&](DKPage* page) {
    const DKPageText text = vnkPageGetText(page);
    return !vnkPageFindText(page, text, search_, range_.range.areas).empty() ||
           (range_.range.areas.empty() &&
            (!vnkPageFindParted(page, text, search_).empty() || !vnkPageFindOverLines(text, search_).empty()));
  };
  const auto change = [&](VNKProgress* progress) {
    VNKReplaceWhat replacement;
    bool ready = false;
    const auto replace = [&](DKPage* page, int index) {
      if (stoppedAt >= 0) return 0;
      const int before = count.replaced;
      int error = 0;
      // A new font comes into the document with the first match.
      if (!ready && hasMatch(page)) ready = (error = getReplacement(replacement)) == 0;
      if (ready) error = vnkPageReplaceText(page, replacement, count);
      if (count.collided && replacement.how.keepClear) stoppedAt = index;
      if (count.replaced > before) what.last = std::min(index + 1, pageCount - 1);  // a match can go on there
      if (count.replaced > before && what.first < 0) what.first = index;
      return error;
    };
    std::vector<int> pages = dkDocGetAllPages(doc);
    std::erase_if(pages, [this](int index) { return !range_.range.Has(index); });
    return dkDocForEachPage(doc, pages, progress, replace, 1, kPagesOfStory);
  };
  const bool done = frame_.GetActiveDocument().EditSlowly("Replace All", DK_PERM_MODIFY, what, change, kFailed);
  return done && stoppedAt < 0;
}
