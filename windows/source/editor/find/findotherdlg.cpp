/*
 * Runs find, find all, replace and replace all over the text entries that a FindSource reads from
 * a document. Between two steps only the index of the shown entry is kept, in current_, and the
 * list is read anew when it is needed. The index falls back to -1 when the search fields change,
 * when content goes or when the dialog is closed, and the next search then starts over. isReady()
 * has to run before matching, as it renews the page range that isMatch() consults.
 */
#include "editor/find/findotherdlg.h"

#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <algorithm>

#include "dkd/form/dkannotlist.h"
#include "editor/find/findresults.h"
#include "global/icharregex.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/document/portfoliomembers.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/pagenumber.h"
#include "utils/qttext.h"

// The base class takes the form from the parameter before that is moved into source_. fields_ gets
// its keys from source_, so source_ must stay declared before it.
CFindOtherDialog::CFindOtherDialog(CMainFrame& frame, FindResults& results, std::unique_ptr<FindSource> source,
                                   int command)
    : CDialog(source->form, &frame),
      frame_(frame),
      results_(results),
      source_(std::move(source)),
      fields_(*this, source_->key, std::string(source_->key) + "/Find Save",
              std::string(source_->key) + "/Replace Save") {
  setWindowTitle(translated(source_->title));
  setObjectName(source_->key);  // its place is remembered by that
  // A form without "pages" leaves range_ null, and getRange() then gives the whole portfolio.
  if (Has("pages")) range_ = std::make_unique<SearchRangeLink>(*this, SearchRangeLink::Document);
  auto* next = Item<QPushButton>("next");
  next->setAutoDefault(true);
  next->setDefault(true);
  connect(next, &QPushButton::clicked, this, [this] { findNext(); });
  connect(Item<QPushButton>("replace"), &QPushButton::clicked, this, [this] { replace(); });
  connect(Item<QPushButton>("replaceAll"), &QPushButton::clicked, this, [this] { replaceAll(); });
  if (Has("results")) results.AddButton(*this);
  if (Has("findAll")) connect(Item<QPushButton>("findAll"), &QPushButton::clicked, this, [this] { findAll(); });
  fields_.changed = [this] { current_ = -1; };
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentGoing, this, [this] { current_ = -1; });
  Command(command, &CFindOtherDialog::OnOpen, frame_.WhenOpen());
}

void CFindOtherDialog::OnOpen() {
  // Without a range && stops at once and TakeMarked() isn't called; with one, a false result
  // limits the search to the selection.
  if (range_ && !fields_.TakeMarked()) {
    range_->range = {SearchRange::Selection};
    range_->Show();
  }
  // A dialog that is still open keeps the status of its last search.
  if (!isVisible()) say({});
  fields_.Open();
}

void CFindOtherDialog::OnCancel() {
  keepWindowPlace(*this, objectName());
  hide();
  current_ = -1;
}

void CFindOtherDialog::say(const QString& text) {
  Item<QLabel>("status")->setText(text);
}

// ---- Find

bool CFindOtherDialog::isReady() {
  // A missing document or an empty text fails silently; trouble with the range or the regular
  // expression goes to the status, and the latter replaces the former.
  if (!frame_.IsDocumentOpen() || fields_.Get().text.empty()) return false;
  QString trouble = range_ ? range_->range.Renew() : QString();
  if (fields_.GetOptions().regex && !istrIsRegex(fields_.Get().text))
    trouble = translated("This is no regular expression.");
  if (!trouble.isEmpty()) say(trouble);
  return trouble.isEmpty();
}

bool CFindOtherDialog::isMatch(const FindEntry& entry) const {
  if (!istrFind(entry.text, fields_.Get().text, fields_.GetOptions())) return false;
  if (!range_) return true;
  const SearchRange& range = range_->range;
  const auto area = range.areas.find(entry.page);
  Rect rect;
  // Decides all cases without areas: false for a page outside the range, true for a page that
  // counts as a whole. Behind it, the centre of the annotation's rectangle has to lie in one of
  // the page's areas.
  if (!range.Has(entry.page) || area == range.areas.end()) return range.Has(entry.page);
  return dkAnnotGetRect(entry.item, rect) &&
         std::ranges::any_of(area->second, [&](const Quad& quad) { return quadContainsPoint(quad, rectCentre(rect)); });
}

// The first match among some entries, or -1.
int CFindOtherDialog::findIn(DKDoc* doc, int from, int end) const {
  const std::vector<FindEntry> entries = source_->Read(doc);
  // `end` is exclusive and cut to the size of the list, so INT_MAX means up to the last entry.
  for (int i = from; i < std::min(end, static_cast<int>(entries.size())); ++i) {
    if (isMatch(entries[static_cast<std::size_t>(i)])) return i;
  }
  return -1;
}

// From the entry behind the one that is shown, once round the list and the files of a portfolio.
void CFindOtherDialog::findNext() {
  if (!isReady()) return;
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  DKDoc* first = document.GetDKDoc();
  const int current = current_;
  const bool begins = current < 0;
  if (begins) fields_.KeepText();
  int found = -1, foundIn = document.GetPortfolioItem();
  QStringList unread;
  const auto search = [&](DKDoc* doc, int member) {
    // With entry 4 shown, the open file is searched from 5 on, other files from 0. At the
    // beginning current is -1, which gives 0 as well.
    found = findIn(doc, doc == first ? current + 1 : 0, INT_MAX);
    if (found < 0) return 0;
    foundIn = member;
    // VNK_CANCEL ends the walk at a match. If the file of the match cannot be opened, 0 lets the
    // walk go on.
    return member == document.GetPortfolioItem() || document.OpenPortfolioItem(member) ? VNK_CANCEL : 0;
  };
  // The walk came to its end without a match, so the part before is searched: entries 0 to 4 when
  // 4 is shown, which includes the shown one. At the beginning this part is empty.
  if (ForEachMember(document, getRange().HasPortfolio(), true, unread, search) == 0)
    found = findIn(first, 0, current + 1);
  current_ = found;
  QString text = translated("'%1' was not found.").arg(toQtWithin(fields_.Get().text));
  if (found >= 0) {
    const FindEntry entry = source_->Read(GetActiveDKDoc())[static_cast<std::size_t>(found)];
    source_->Show(entry);
    moveWindowOff(*this, frame_.GetSevoView().GetSubject());
    text = QString::fromStdU16String(entry.text).simplified();
    // With matches at 2 and 7, the first search notes 2, the second shows 7, and the third comes
    // back to 2 and says that the round is complete.
    if (begins) start_ = {foundIn, found};
    if (!begins && start_ == std::pair(foundIn, found))
      text += u'\n' + translated("Find reached the starting point of the search.");
  }
  if (!unread.isEmpty()) text += u'\n' + translated("(could not be opened: %1)").arg(unread.join(QStringLiteral(", ")));
  say(text);
}

void CFindOtherDialog::findAll() {
  if (!isReady()) return;
  fields_.KeepText();
  // Has to come before the first AddLink(), which marks the matches by the search that is stored
  // here.
  results_.Begin(fields_.Get(), FindResults::Links);
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  int count = 0;
  QStringList unread;
  ForEachMember(document, getRange().HasPortfolio(), true, unread, [&](DKDoc* doc, int member) {
    for (const FindEntry& entry : source_->Read(doc)) {
      if (!isMatch(entry)) continue;
      ++count;
      results_.AddLink({{},
                        member,
                        GetMemberName(document.GetPortfolio(), member),
                        entry.page,
                        GetPageName(doc, entry.page),
                        entry.place,
                        entry.text});
    }
    return 0;
  });
  QString text = translated("%1 found").arg(count);
  if (!unread.isEmpty()) text += u' ' + translated("(could not be opened: %1)").arg(unread.join(QStringLiteral(", ")));
  say(text);
}

// ---- Replace

bool CFindOtherDialog::edit(const char* name, const std::function<int()>& change) {
  return frame_.GetActiveDocument().Edit(name, source_->permission, {source_->kinds}, change,
                                         "The text could not be changed.");
}

// Changes a copy of the text and hands it to the source only if something was replaced. `replaced`
// grows by one for an entry, however many matches it held.
int CFindOtherDialog::replaceIn(const FindEntry& entry, int& replaced) const {
  istr text = entry.text;
  const istr replacement = Item<QComboBox>("replacement")->currentText().toStdU16String();
  if (istrReplaceAll(text, fields_.Get().text, replacement, fields_.GetOptions()) == 0) return 0;
  if (const int error = source_->Replace(GetActiveDKDoc(), entry, text)) return error;
  ++replaced;
  return 0;
}

// The entry that is shown, and then on to the next one; without one it only finds.
void CFindOtherDialog::replace() {
  if (current_ < 0 || !isReady()) return findNext();
  fields_.KeepReplacement();
  int replaced = 0;
  // A copy, because ContentGoing would set current_ to -1 during the edit. It is put back
  // afterwards, so that findNext() goes on behind the replaced entry and doesn't stop at once at a
  // replacement that contains the searched text.
  const int current = current_;
  const auto change = [&] {
    const std::vector<FindEntry> entries = source_->Read(GetActiveDKDoc());
    const auto at = static_cast<std::size_t>(current);
    return at < entries.size() ? replaceIn(entries[at], replaced) : 0;
  };
  if (!edit("Replace", change)) return;
  current_ = current;
  findNext();
}

void CFindOtherDialog::replaceAll() {
  if (!isReady()) return;
  fields_.KeepText();
  fields_.KeepReplacement();
  int replaced = 0;
  QStringList unread;
  const auto has = [this](DKDoc* doc) { return findIn(doc, 0, INT_MAX) >= 0; };
  const auto change = [&] {
    // The loop runs over a single reading of the list, so text that a replacement has written
    // isn't searched again. The first error ends it and goes back to edit().
    for (const FindEntry& entry : source_->Read(GetActiveDKDoc())) {
      const int error = isMatch(entry) ? replaceIn(entry, replaced) : 0;
      if (error) return error;
    }
    return 0;
  };
  const bool done = EditMembers(frame_.GetActiveDocument(), getRange().HasPortfolio(), source_->permission, unread, has,
                                [&] { return edit("Replace All", change); });
  current_ = -1;
  // When the run broke off after some replacements, the status still names their count.
  if (!done && replaced == 0) return;
  if (replaced > 0) results_.Clear();  // it would list texts that are gone
  QString text = translated(source_->replaced).arg(replaced);
  if (!unread.isEmpty())
    text += u'\n' + translated("(could not be changed: %1)").arg(unread.join(QStringLiteral(", ")));
  say(text);
}
