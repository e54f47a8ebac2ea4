#include "editor/find/searchrange.h"

#include <QComboBox>
#include <QLabel>
#include <algorithm>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/page/vnkpagetext.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/pagecontrols.h"
#include "utils/pagenumber.h"

namespace {

constexpr int kMostPages = 9999;  // of files that nobody has looked into yet

class CPageRange : public CDialog {
 public:
  /// Without a document it is about files that are not open.
  CPageRange(const SearchRange& now, DKDoc* doc, bool portfolio, QWidget* parent)
      : CDialog("SearchRange", parent), range(now) {
    const int count = doc ? dkDocGetPageCount(doc) : kMostPages;
    for (const char* number : {"from", "to"}) {
      Item<PageNumberBox>(number)->SetDocument(doc);
      limitPageNumber(*this, number, nullptr, count);
      OnUser(number, [this] { choosePages(); });
    }
    if (doc) Item<QLabel>("count")->setText(translated("of %1").arg(count));
    Enable({"range.selection", "range.story", "range.page"}, doc);
    Enable({"range.portfolio"}, portfolio);
    kind_ = now.kind;
    restriction_ = now.pages.restriction;
    from_ = kind_ == SearchRange::Pages ? now.pages.first + 1 : 1;
    to_ = kind_ == SearchRange::Pages ? now.pages.last + 1 : count;
    Bind("range", kind_);
    Bind("from", from_);
    Bind("to", to_);
    Bind("restriction", restriction_);
    OnUser("range", [this] {
      Read();
      enableRestriction();
    });
  }
  SearchRange range;

 protected:
  void OnInitDialog() override { enableRestriction(); }
  void OnOK() override {
    const auto [least, most] = std::minmax(from_, to_);
    const auto kind = static_cast<SearchRange::Kind>(kind_);
    if (kind != range.kind) range.areas.clear();
    range.kind = kind;
    range.pages = {};
    if (kind == SearchRange::Pages) range.pages = {least - 1, most - 1};
    if (kind >= SearchRange::All) range.pages.restriction = static_cast<VNKFindPages::Restriction>(restriction_);
    End(Accepted);
  }

 private:
  void choosePages() {
    Read();
    kind_ = SearchRange::Pages;
    Show();
    enableRestriction();
  }
  void enableRestriction() { Enable({"restriction"}, kind_ >= SearchRange::All); }

  int kind_, from_, to_, restriction_;
};

}  // namespace

QString SearchRange::GetText(DKDoc* doc) const {
  static constexpr const char* kTexts[] = {"Search selected text only", "Search current story only",
                                           "Search current page only", "Search all pages in current document",
                                           "Search all pages in all documents in portfolio"};
  const auto name = [doc](int page) { return doc ? GetPageName(doc, page) : QString::number(page + 1); };
  QString text = translated(kTexts[std::min<int>(kind, Portfolio)]);
  if (kind == Pages) text = translated("Search pages %1 - %2").arg(name(pages.first), name(pages.last));
  if (kind == All && !doc) text = translated("Search all pages");
  if (pages.restriction != VNKFindPages::Any)
    text += u' ' + translated(pages.restriction == VNKFindPages::Even ? "even pages only" : "odd pages only");
  return text;
}

// ---- Places that change

// The frames of the text with the caret, or of what was that text when the search began.
static VNKFindAreas findStory(const VNKFindAreas& before) {
  constexpr double kReach = 3;  // points
  const DocSelection caret = GetActiveDocument().getSelection();
  int page = caret.typing ? caret.page : -1;
  Point point = caret.caret;
  if (page < 0 && !before.empty()) {
    page = before.begin()->first;
    point = rectCentre(rectFromQuad(before.begin()->second.front()));
  }
  DKPage* found = page < 0 ? nullptr : dkDocGetPage(GetActiveDKDoc(), page);
  std::vector<DKTLStory*> stories;
  DKTLPlace place;
  VNKFindAreas areas;
  if (!found || vnkPageBeginEdit(found, stories)) return vnkErrorClear(), areas;
  DKTLSelection all{dkTLFindNearest(stories, found, point, kReach, place)};
  if (!all.story) return areas;
  dkTLSelectStory(all);
  for (const DKTLPageQuad& each : dkTLSelectionGetBBoxes(all))
    areas[dkDocFindPage(each.page->doc, each.page->ref)].push_back(each.quad);
  return areas;
}

QString SearchRange::Renew() {
  if (kind == Selection) {
    const MarkedText marked = GetMainFrame()->GetSevoView().GetMarkedText();
    if (!marked.places.empty()) areas = marked.places;
    if (areas.empty()) return translated("Cannot search within a Selection. No text selected.");
  } else if (kind == Story) {
    areas = findStory(areas);
    if (areas.empty()) return translated("Cannot search within a story. Story not currently selected.");
  } else if (kind == Page) {
    pages.first = pages.last = std::max(GetMainFrame()->GetSevoView().GetCurrentPage(), 0);
  }
  return {};
}

void SearchRange::Follow(int page, const DKPageText& before, const DKPageText& after) {
  const auto area = areas.find(page);
  if (kind != Selection || area == areas.end()) return;
  const std::vector<DKTextRange> marked = dkPageTextFindInside(before, area->second);
  if (marked.empty()) return;
  const std::size_t first = marked.front().first, end = marked.back().first + marked.back().length;
  const std::size_t behind = before.text.size() - end;  // as much as before
  if (after.text.size() > first + behind)
    area->second = dkPageTextGetQuads(after, {first, after.text.size() - behind - first});
}

// ---- In dialogs

SearchRangeLink::SearchRangeLink(CDialog& dialog, Where where) : dialog_(dialog), where_(where) {
  auto* label = dialog.Item<QLabel>("pages");
  label->setTextFormat(Qt::RichText);
  label->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
  connect(label, &QLabel::linkActivated, this, &SearchRangeLink::choose);
  if (where == Document) {
    connect(&GetActiveDocument(), &CTalvekSevoDoc::ContentLoaded, this, [this](CTalvekSevoDoc::Load how) {
      if (how == CTalvekSevoDoc::Load::Again) return;
      if (how != CTalvekSevoDoc::Load::Member || range.kind != SearchRange::Portfolio) range = {};
      Show();
    });
    connect(&GetActiveDocument(), &CTalvekSevoDoc::Edited, this, [this](const DocChange& what) {
      if (what.Has(DocChange::PageList)) dropPlaces();
    });
  }
  Show();
}

// Other pages have these numbers now.
void SearchRangeLink::dropPlaces() {
  if (range.kind == SearchRange::All || range.kind == SearchRange::Portfolio) return;
  range = {};
  Show();
}

void SearchRangeLink::choose() {
  DKDoc* doc = where_ == Document ? GetActiveDKDoc() : nullptr;
  if (where_ == Document && !doc) return;
  CPageRange dialog(range, doc, !doc || GetActiveDocument().GetPortfolio(), &dialog_);
  if (dialog.DoModal() == QDialog::Accepted) range = dialog.range;
  Show();
}

void SearchRangeLink::Show() {
  const QString text = range.GetText(where_ == Document ? GetActiveDKDoc() : nullptr);
  dialog_.Item<QLabel>("pages")->setText(QStringLiteral("<a href=\"range\">%1</a>").arg(text.toHtmlEscaped()));
}
