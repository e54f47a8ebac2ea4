#include "editor/find/finddlg.h"

#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>

#include "corvan2/vnkpagetext.h"
#include "dkd/security/dksecurity.h"
#include "editor/find/findformatdlg.h"
#include "editor/find/findresults.h"
#include "global/vnkerror.h"
#include "platform/busy.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/combohistory.h"
#include "utils/pagenumber.h"
#include "utils/progress.h"

namespace {

constexpr int kTypingPause = 200;  // milliseconds
constexpr int kReplace = 3071;     // the command
constexpr char kHistoryKey[] = "Find Replace/Find", kReplacementKey[] = "Find Replace/Replace";
constexpr qsizetype kLongestWords = 80;  // marked text that is longer is no text to be looked for

// "\n" and "\\" as people type them for a new line and a backslash.
istr withEscapes(const QString& typed) {
  QString text;
  for (qsizetype i = 0; i < typed.size(); ++i) {
    const QChar next = i + 1 < typed.size() ? typed[i + 1] : QChar();
    const bool escape = typed[i] == u'\\' && (next == u'n' || next == u'r' || next == u'\\');
    text += escape ? (next == u'\\' ? QChar(u'\\') : QChar(u'\n')) : typed[i];
    if (escape) ++i;
  }
  return text.toStdU16String();
}

class SearchRangeDialog : public CDialog {
 public:
  SearchRangeDialog(FindPages& pages, int pageCount, int current, QWidget* parent)
      : CDialog("SearchRange", parent), pages_(pages), pageCount_(pageCount), current_(current) {
    first_ = pages.first + 1;
    last_ = pages.last < 0 ? pageCount : pages.last + 1;
    restriction_ = pages.restriction;
    choice_ = pages.first == 0 && pages.last < 0 ? All : Pages;
    Bind("pages", choice_);
    Bind("from", first_);
    Bind("to", last_);
    Bind("restriction", restriction_);
    for (const char* number : {"from", "to"}) OnUser(number, [this] { chooseNumbers(); });
  }

 protected:
  void OnOK() override {
    const int least = std::clamp(std::min(first_, last_), 1, pageCount_),
              most = std::clamp(std::max(first_, last_), 1, pageCount_);
    pages_ = {0, -1, restriction_};
    if (choice_ == Current) pages_ = {current_, current_, 0};
    if (choice_ == Pages) pages_ = {least - 1, most - 1, restriction_};
    End(Accepted);
  }

 private:
  enum Choice { Current, All, Pages };

  void chooseNumbers() {
    Read();
    choice_ = Pages;
    Show();
  }

  FindPages& pages_;
  int pageCount_, current_, choice_, first_, last_, restriction_;
};

}  // namespace

CFindDialog::CFindDialog(CMainFrame& frame, FindResults& results)
    : CDialog("Find", &frame), frame_(frame), results_(results), finder_(frame) {
  LoadComboHistory(*Item<QComboBox>("text"), kHistoryKey);
  LoadComboHistory(*Item<QComboBox>("replacement"), kReplacementKey);
  Item<QComboBox>("replacement")->setEditText({});
  OnUser("format", [this] { chooseFormat(); });
  auto* next = Item<QPushButton>("next");
  next->setAutoDefault(true);
  next->setDefault(true);
  connect(next, &QPushButton::clicked, this, [this] { FindNext(); });
  connect(Item<QPushButton>("previous"), &QPushButton::clicked, this, [this] { FindNext(false); });
  connect(Item<QPushButton>("findAll"), &QPushButton::clicked, this, [this] { findAll(); });
  connect(Item<QPushButton>("replace"), &QPushButton::clicked, this, [this] { replace(); });
  connect(Item<QPushButton>("replaceAll"), &QPushButton::clicked, this, [this] { replaceAll(); });
  typing_.setSingleShot(true);
  typing_.setInterval(kTypingPause);
  connect(&typing_, &QTimer::timeout, this, [this] { searchTyped(); });
  for (const char* control : {"text", "matchCase", "wholeWords", "wildcards"}) OnUser(control, [this] { restart(); });
  Item<QLabel>("pages")->setTextFormat(Qt::RichText);
  Item<QLabel>("pages")->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
  connect(Item<QLabel>("pages"), &QLabel::linkActivated, this, [this] { choosePages(); });
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentLoaded, this, [this](CTalvekSevoDoc::Load how) {
    if (how != CTalvekSevoDoc::Load::Again) finder_.pages = {};
    showPages();
  });
  showReplacing(false);
  showPages();
  using Me = CFindDialog;
  Command(57636, "OnUpdateFind", &Me::OnEditFind, &Me::OnUpdateFind);
  Command(kReplace, "OnUpdateReplace", &Me::OnEditReplace, &Me::OnUpdateReplace);
  Command(57640, "OnUpdateFind", &Me::OnEditFindAgain, &Me::OnUpdateFindAgain);
}

void CFindDialog::chooseFormat() {
  if (!frame_.IsDocumentOpen()) return;
  CFindRepFormatDialog dialog(format_, this);
  if (dialog.DoModal() != QDialog::Accepted) return;
  format_ = dialog.GetFormat();
  const QString text = dialog.GetText();
  Item<QPushButton>("format")->setText(text.isEmpty() ? translated("For&mat...") : translated("For&mat: %1").arg(text));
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
  ui.Enable(frame_.IsDocumentOpen() && !search_.text.empty());
}

// In the small form the button asks for the large one.
void CFindDialog::showReplacing(bool on) {
  replacing_ = on;
  for (const char* control : {"replaceLabel", "replacement", "replaceAll"}) item(control)->setVisible(on);
  Item<QPushButton>("replace")->setText(translated("&Replace") + (on ? QString() : QStringLiteral(" >>")));
  setWindowTitle(translated(on ? "Find & Replace Text" : "Find"));
  adjustSize();
}

void CFindDialog::Open(bool replace) {
  showReplacing(replace);
  if (!isVisible()) Item<QLabel>("status")->clear();
  Enable({"replace"}, CommandRouter::get().IsEnabled(kReplace));
  auto* text = Item<QComboBox>("text");
  const MarkedText marked = frame_.GetSevoView().GetMarkedText();
  const QString words = marked.text.simplified();
  if (!words.isEmpty() && words.size() <= kLongestWords) text->setEditText(words);
  if (words.size() > kLongestWords)
    finder_.pages = {.marked = marked.places};
  else if (!finder_.pages.marked.empty())
    finder_.pages = {};
  showPages();
  if (!isVisible()) {
    // Beside the text: in the upper right corner, until the user puts it elsewhere.
    const CTalvekSevoView& view = frame_.GetSevoView();
    move(view.mapToGlobal(QPoint(view.width() - width() - 24, 8)));
    begun_ = std::max(view.GetCurrentPage(), 0);
  }
  QDialog::show();
  activateWindow();
  text->setFocus();
  text->lineEdit()->selectAll();
}

void CFindDialog::OnCancel() {
  typing_.stop();
  keepWindowPlace(*this, objectName());
  hide();
  finder_.Forget();
}

DKTextSearch CFindDialog::getSearch() const {
  return {Item<QComboBox>("text")->currentText().toStdU16String(), Item<QCheckBox>("matchCase")->isChecked(),
          Item<QCheckBox>("wholeWords")->isChecked(), Item<QCheckBox>("wildcards")->isChecked(), format_};
}

// ---- Where is searched

void CFindDialog::choosePages() {
  if (!frame_.IsDocumentOpen()) return;
  SearchRangeDialog(finder_.pages, dkDocGetPageCount(GetActiveDKDoc()), frame_.GetSevoView().GetCurrentPage(), this)
      .DoModal();
  showPages();
}

void CFindDialog::showPages() {
  const FindPages& pages = finder_.pages;
  QString text = translated("Search all pages");
  if (!pages.marked.empty())
    text = translated("Search the marked text only");
  else if (pages.last >= 0)
    text = pages.first == pages.last ? translated("Search page %1").arg(pages.first + 1)
                                     : translated("Search pages %1 - %2").arg(pages.first + 1).arg(pages.last + 1);
  if (pages.restriction) text += u' ' + translated(pages.restriction == 1 ? "even pages only" : "odd pages only");
  Item<QLabel>("pages")->setText(QStringLiteral("<a href=\"range\">%1</a>").arg(text.toHtmlEscaped()));
}

// ---- Find

void CFindDialog::restart() {
  searched_ = 0;
  typing_.start();
}

// From where the search began, whatever the first letters have led to. Other input comes first, and then it goes on.
void CFindDialog::searchTyped() {
  CTalvekSevoView& view = frame_.GetSevoView();
  search_ = getSearch();
  if (!frame_.IsDocumentOpen() || search_.text.empty()) {
    Item<QLabel>("status")->clear();
    return finder_.Forget();
  }
  if (CBusyScope::busy()) return typing_.start();
  const int count = dkDocGetPageCount(GetActiveDKDoc());
  const auto page = [&] { return (begun_ + searched_) % count; };
  Item<QLabel>("status")->setText(translated("Searching..."));  // seen only when it takes long
  CInputWatch input;
  while (searched_ < count && !finder_.FindOn(page(), search_)) {
    ++searched_;
    if (input.Poll()) return typing_.start();
  }
  if (searched_ == count) {
    finder_.Forget();
    return say(TextFinder::NotFound);
  }
  if (view.GetCurrentPage() != begun_) view.GoToPageIndex(page());  // Back leads to the beginning at once
  say(finder_.Show(this));
}

void CFindDialog::FindNext(bool forward) {
  typing_.stop();
  if (!frame_.IsDocumentOpen() || Item<QComboBox>("text")->currentText().isEmpty())
    return Open(replacing_ && isVisible());
  const DKTextSearch search = getSearch();
  if (Item<QComboBox>("text")->itemText(0) != Item<QComboBox>("text")->currentText())
    SaveComboHistory(*Item<QComboBox>("text"), kHistoryKey);
  search_ = search;
  say(finder_.Next(search, forward, this));
}

void CFindDialog::say(TextFinder::Result result) {
  QString text;
  if (result == TextFinder::NotFound)
    text = translated("'%1' was not found.").arg(QString::fromStdU16String(search_.text));
  if (result == TextFinder::Found) {
    text = translated("Page %1: %2 of %3")
               .arg(GetPageName(GetActiveDKDoc(), finder_.page()))
               .arg(finder_.current() + 1)
               .arg(finder_.count());
    if (!finder_.IsSeen()) text += u'\n' + translated("This text cannot be seen on the page.");
  }
  Item<QLabel>("status")->setText(text);
}

void CFindDialog::findAll() {
  search_ = getSearch();
  if (!frame_.IsDocumentOpen() || search_.text.empty()) return;
  SaveComboHistory(*Item<QComboBox>("text"), kHistoryKey);
  const int found = results_.FindText(search_, finder_.pages, this);
  Item<QLabel>("status")->setText(found < 0 ? translated("The search was stopped.")
                                            : translated("%1 found").arg(found));
}

// ---- Replace

// The match that is shown, and then on to the next one; without one it only finds.
void CFindDialog::replace() {
  if (!replacing_) return Open(true);
  if (!frame_.GetSevoView().LeaveEditingState()) return;  // what was typed on the page may change its matches
  const DKTextSearch search = getSearch();
  if (!finder_.Shows(search)) return FindNext();
  const int page = finder_.page();
  const std::size_t current = finder_.current();
  if (!frame_.GetActiveDocument().MayEditPage(page)) return;
  SaveComboHistory(*Item<QComboBox>("replacement"), kReplacementKey);
  DKReplaceCount count;
  const DocChange what{DocChange::Look | DocChange::Text, page, page};
  const VNKReplaceWhat replacement = getReplacement();
  const auto change = [&] {
    return vnkPageReplaceText(dkDocGetPage(GetActiveDKDoc(), page), replacement, count, static_cast<int>(current));
  };
  if (!frame_.GetActiveDocument().Edit("Replace", DK_PERM_MODIFY, what, change, "The text could not be changed."))
    return;
  // What was written may hold the searched text again: go on behind it.
  const std::size_t again = count.left ? 1 : dkPageTextFind({replacement.text, {}, {}, {}}, search).size();
  say(finder_.GoOn(page, current + again, this));
  if (count.left)
    Item<QLabel>("status")->setText(translated("Left unchanged, for it runs over several texts: %1").arg(1));
}

VNKReplaceWhat CFindDialog::getReplacement() const {
  return {getSearch(), withEscapes(Item<QComboBox>("replacement")->currentText()), finder_.pages.marked};
}

void CFindDialog::replaceAll() {
  search_ = getSearch();
  if (!frame_.IsDocumentOpen() || search_.text.empty() || !frame_.GetSevoView().LeaveEditingState()) return;
  SaveComboHistory(*Item<QComboBox>("text"), kHistoryKey);
  SaveComboHistory(*Item<QComboBox>("replacement"), kReplacementKey);
  DKDoc* doc = GetActiveDKDoc();
  const int pageCount = dkDocGetPageCount(doc);
  const VNKReplaceWhat replacement = getReplacement();
  DKReplaceCount count;
  DocChange what{DocChange::Look | DocChange::Text};
  const auto change = [&] {
    int error = 0;
    CProgressDialog progress(translated("Replace All"), this);
    for (int page = 0; page < pageCount && !error; ++page) {
      const int before = count.replaced;
      if (finder_.pages.Has(page)) error = vnkPageReplaceText(dkDocGetPage(doc, page), replacement, count);
      if (count.replaced > before) what.last = page;
      if (count.replaced > before && what.first < 0) what.first = page;
      frame_.GetSevoView().ReleasePage(page);
      if (!error && progress.progress().Add(100.0 / pageCount)) error = vnkErrorSet(VNK_CANCEL);
    }
    QString result = translated("%1 changes").arg(count.replaced);
    if (count.left) result += u'\n' + translated("Left unchanged, for it runs over several texts: %1").arg(count.left);
    Item<QLabel>("status")->setText(result);
    return error;
  };
  frame_.GetActiveDocument().Edit("Replace All", DK_PERM_MODIFY, what, change, "The text could not be changed.");
  finder_.Forget();
}
