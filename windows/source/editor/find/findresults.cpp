/*
 * Lists matches in a dockable pane and leads back to them in the document. rows_ runs parallel to
 * the top-level items of the list: add() appends to both and Clear() empties both, so the index of
 * an item finds its Row. A search starts with Begin(), which clears the list and stores the
 * search, and then adds its rows; FindText() does both by itself for the text of pages. Opening a
 * row first brings up its file and portfolio member and then looks for the match again, since the
 * content may have changed.
 */
#include "editor/find/findresults.h"

#include <QFileInfo>
#include <QHeaderView>
#include <QPushButton>
#include <QTreeWidget>
#include <algorithm>

#include "commandnames.h"
#include "corvan2/doc/replace/overlines.h"
#include "corvan2/doc/replace/pagebreaks.h"
#include "corvan2/page/vnkpagetext.h"
#include "editor/find/findsource.h"
#include "editor/find/searchedpages.h"
#include "global/icharfind.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/document/portfoliomembers.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/matchdelegate.h"
#include "utils/pagenumber.h"
#include "utils/progress.h"

namespace {

enum Column { kText, kPage, kMember, kFile };
constexpr int kFirst = MatchDelegate::First, kLength = MatchDelegate::Length;

}  // namespace

FindResults::FindResults(CMainFrame& frame)
    : CDockablePane("FindResults", translated("Find Results"), &frame),
      frame_(frame),
      finder_(frame),
      list_(new QTreeWidget) {
  SetContent({}, list_);
  list_->setHeaderLabels({translated("Text"), translated("Page"), translated("Portfolio Name"), translated("File")});
  list_->header()->setSectionResizeMode(kText, QHeaderView::Stretch);
  list_->header()->setSectionResizeMode(kPage, QHeaderView::ResizeToContents);
  list_->header()->setStretchLastSection(false);
  for (const int column : {kMember, kFile}) list_->hideColumn(column);  // until a search goes through files
  list_->setRootIsDecorated(false);
  list_->setUniformRowHeights(true);
  list_->setFrameShape(QFrame::NoFrame);
  list_->setItemDelegateForColumn(kText, new MatchDelegate(list_));
  connect(list_, &QTreeWidget::itemActivated, this, [this](const QTreeWidgetItem* item) { open(item); });
  // A click shows what is here; it doesn't open another file.
  connect(list_, &QTreeWidget::itemClicked, this, [this](const QTreeWidgetItem* item) {
    const Row* row = rowOf(item);
    if (row && isOpen(*row)) open(item);
  });
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentLoaded, this, [this](CTalvekSevoDoc::Load how) {
    const bool other = how == CTalvekSevoDoc::Load::Opened || how == CTalvekSevoDoc::Load::Created;
    // Rows without a path point into the document that was open before, so they go when another
    // one is opened or created. Rows with a path can open their file again and stay. The first row
    // decides for the whole list.
    if (other && !rows_.empty() && rows_[0].path.isEmpty()) Clear();
  });
}

void FindResults::AddButton(CDialog& dialog) {
  auto* button = dialog.Item<QPushButton>("results");
  connect(button, &QPushButton::clicked, [] { CommandRouter::get().Run(Cmd::FindResults); });
  // The button is the context of this connection, which therefore ends with the button while the
  // pane lives on.
  connect(this, &QDockWidget::visibilityChanged, button,
          [button](bool on) { button->setText(translated(on ? "Hide Re&sults" : "&Show Results")); });
}

void FindResults::Clear() {
  list_->clear();
  rows_.clear();
  setWindowTitle(translated("Find Results"));
  SayWhenEmpty({});  // nobody has searched
}

// ---- Filling

void FindResults::Begin(const DKTextSearch& search, What what) {
  constexpr qsizetype kLongestTitle = 40;
  Clear();
  // Stands in the list for as long as no match has been added.
  SayWhenEmpty(translated("No Matches Found"));
  // Kept beyond the search: AddLink() marks with it, and open() finds the text again by it.
  search_ = search;
  const QString text = QString::fromStdU16String(search.text).left(kLongestTitle);
  const char* title = what == Links ? "Hyperlinks matching: \"%1\"" : "Find Results For: \"%1\"";
  setWindowTitle(text.isEmpty() ? translated("Find Results") : translated(title).arg(text));
  list_->hideColumn(kMember);
  list_->hideColumn(kFile);
  show();
  raise();
}

// `first` and `length` give the match within `text`, not within the page. The two columns that
// Begin() hides come back as soon as one row has something for them.
void FindResults::add(const Row& row, const QString& text, std::size_t first, std::size_t length) {
  auto* item = new QTreeWidgetItem({text, row.pageName, row.memberName, QFileInfo(row.path).fileName()});
  item->setToolTip(kFile, row.path);
  item->setData(kText, kFirst, static_cast<int>(first));
  item->setData(kText, kLength, static_cast<int>(length));
  item->setTextAlignment(kPage, Qt::AlignRight | Qt::AlignVCenter);
  if (!row.memberName.isEmpty()) list_->showColumn(kMember);
  if (!row.path.isEmpty()) list_->showColumn(kFile);
  list_->addTopLevelItem(item);
  rows_.push_back(row);
}

void FindResults::Add(const Row& row, const DKPageText& text, const DKTextRange& range) {
  constexpr std::size_t kBefore = 40, kBehind = 80;
  // A match of length 5 at 100 gives from = 60; the row shows up to 40 + 5 + 80 = 125 characters,
  // and the mark starts at 40. For a match at 10 the minimum is 10, so from is 0 and doesn't wrap
  // below zero.
  const std::size_t from = range.first - std::min(range.first, kBefore);
  add(row, QString::fromStdU16String(text.text.substr(from, range.first - from + range.length + kBehind)),
      range.first - from, range.length);
}

void FindResults::AddLink(const Row& row) {
  const IstrFindOptions options{search_.matchCase, search_.wildcards, search_.wholeWords};
  // Searched once more only to mark the place in the row, which shows the whole target. Without a
  // match the mark starts at 0.
  const IstrMatch match = istrFind(row.link, search_.text, options);
  add(row, QString::fromStdU16String(row.link), match ? match.at : 0, match.length);
}

// Goes through the files, their pages in the range, and for a page joins the plain matches with
// those of vnkPageFindParted() and vnkPageFindOverLines(). The last two are left out when the
// range has areas.
int FindResults::FindText(const DKTextSearch& search, const SearchRange& range, QStringList& unread, QWidget* window) {
  Begin(search);
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  const int docs = CountMembers(document, range.HasPortfolio());
  CProgressDialog progress(translated("Find All"), window);
  // Where neither a format nor areas count, the text alone decides, and text noted by an earlier
  // search will do. Otherwise the page itself is read, and its text is noted for later.
  const bool textOnly = search.format.IsAny() && range.areas.empty();
  const auto searchPage = [&](DKPage* page, int index, int member, const QString& name) {
    SearchedPages& searched = SearchedPages::Of(page->doc);
    DKPageText text;
    std::vector<DKTextRange> found;
    if (textOnly && searched.Get(index, text)) {
      found = dkPageTextFind(text, search);
    } else {
      text = vnkPageGetText(page);
      found = vnkPageFindText(page, text, search, range.areas);
      searched.Note(index, text);
    }
    // index + 1 is the following page: a match that begins here and ends there counts only if that
    // page is in the range too.
    if (range.areas.empty() && range.Has(index + 1)) {
      for (const VNKPartedMatch& match : vnkPageFindParted(page, text, search)) found.push_back(match.begin);
    }
    if (range.areas.empty()) {
      std::vector<std::vector<DKTextRange>> lines = vnkPageFindOverLines(text, search);
      // Noted text may come without owners. Then the search is repeated with text read from the
      // page, but only when there is a match, which spares the other pages the reading.
      if (!lines.empty() && text.owners.empty()) lines = vnkPageFindOverLines(vnkPageGetText(page), search);
      // One row for a match, at its first part, even if it runs over three lines.
      for (const std::vector<DKTextRange>& parts : lines) found.push_back(parts.front());
    }
    const QString pageName = found.empty() ? QString() : GetPageName(page->doc, index);
    for (const DKTextRange& match : found) Add({{}, member, name, index, pageName, match.first}, text, match);
  };
  const auto searchDoc = [&](DKDoc* doc, int member) -> int {
    const QString name = GetMemberName(document.GetPortfolio(), member);
    std::vector<int> pages = dkDocGetAllPages(doc);
    std::erase_if(pages, [&range](int page) { return !range.Has(page); });
    const auto search = [&](DKPage* page, int index) { return searchPage(page, index, member, name), 0; };
    // With four files each one gets a quarter of the progress.
    return dkDocForEachPage(doc, pages, &progress.progress(), search, 1.0 / docs);
  };
  const int error = ForEachMember(document, range.HasPortfolio(), true, unread, searchDoc);
  vnkErrorClear();
  // Rows that were added before the walk broke off stay in the list, even though the result is -1.
  return error ? -1 : static_cast<int>(rows_.size());
}

// ---- Going to a match

const FindResults::Row* FindResults::rowOf(const QTreeWidgetItem* item) const {
  // An item that isn't in the list gives -1, which becomes the largest std::size_t and fails the
  // comparison below.
  const auto index = static_cast<std::size_t>(list_->indexOfTopLevelItem(const_cast<QTreeWidgetItem*>(item)));
  return index < rows_.size() ? &rows_[index] : nullptr;
}

bool FindResults::isOpen(const Row& row) const {
  const CTalvekSevoDoc& document = frame_.GetActiveDocument();
  return (row.path.isEmpty() || row.path == document.GetPathName()) &&
         (row.member < 0 || row.member == document.GetPortfolioItem());
}

void FindResults::open(const QTreeWidgetItem* item) {
  const Row* known = rowOf(item);
  if (!known) return;
  const Row row = *known;  // another document clears them
  if (!openDocument(row)) return;
  if (!row.link.empty()) {
    if (!showLink(row)) SetStatusText(translated("Hyperlink not found.\nPerhaps it has been deleted.").simplified());
  } else if (finder_.ShowNear(search_, row.page, row.place, nullptr) == TextFinder::NotFound) {
    SetStatusText(translated("This text is no longer on its page."));
  }
}

bool FindResults::openDocument(const Row& row) {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  // The file comes first, because the member number belongs to its portfolio and is compared with
  // what is open afterwards.
  if (!row.path.isEmpty() && row.path != document.GetPathName() && !frame_.OpenFile(row.path)) return false;
  return row.member < 0 || row.member == document.GetPortfolioItem() || document.OpenPortfolioItem(row.member);
}

// Links may have come or gone since.
bool FindResults::showLink(const Row& row) {
  const std::unique_ptr<FindSource> source = MakeLinkSource();
  const std::vector<FindEntry> links = source->Read(GetActiveDKDoc());
  const auto isSame = [&row](const FindEntry& link) { return link.page == row.page && link.text == row.link; };
  auto found = links.end();
  for (auto link = links.begin(); link != links.end(); ++link) {
    // Takes the last equal link that isn't behind the noted place, or else the first one. For
    // place 5, links at 2, 4 and 7 give 4, while links at 7 and 9 give 7.
    if (isSame(*link) && (found == links.end() || link->place <= row.place)) found = link;
  }
  if (found == links.end()) return false;
  source->Show(*found);
  return true;
}
