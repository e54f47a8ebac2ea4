/*
 * Replaces a font or a font size throughout the document, or in all documents of a portfolio.
 * FindRepFormatDlg holds the common course: open calls begin to fill the form, and replaceAll
 * collects the old font with takeOld and the new value with takeNew, then runs the exchange for
 * each document and reports the sums. The two derived dialogs supply begin and takeNew, and the
 * one for fonts also loads the new font into each document through loadNew.
 */
#include "editor/fonts/fontreplace.h"

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>
#include <map>

#include "commandnames.h"
#include "dkd/document/dkpage.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "global/vnkerror.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "platform/typednumber.h"
#include "platform/windowplace.h"
#include "sevo/document/document.h"
#include "sevo/document/portfoliomembers.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/fontlist.h"
#include "utils/qttext.h"

namespace {

// Marks the rows that stand for a family; the rows after one, up to the next mark, are its styles.
constexpr int kWholeFamily = Qt::UserRole + 1;
constexpr double kLeastSize = 1, kMostSize = 1000;
constexpr const char* kSizes[] = {"6",  "8",  "9",  "10", "11", "12", "14", "16",
                                  "18", "20", "24", "28", "36", "48", "72"};

// The font of most letters on a page; empty when it has none.
QString findUsualFont(DKPage* page) {
  std::map<std::string, std::size_t> letters;
  const DKGroup* root = page ? dkPageGetContent(page)->root : nullptr;
  for (const DKVisual* each = root ? root->first : nullptr; each; each = dkVisGetNextInTree(each, root)) {
    const auto* text = each->kind == DKVisualKind::Text ? static_cast<const DKText*>(each) : nullptr;
    if (text && text->font) dkTextForEachChar(text, [&](const DKPlacedChar&) { ++letters[text->font->wish().name]; });
  }
  // Of fonts with equally many letters the first by name wins, as the map is sorted and
  // max_element keeps the first.
  const auto most = std::ranges::max_element(letters, {}, [](const auto& each) { return each.second; });
  return most == letters.end() ? QString() : QString::fromStdString(most->first);
}

QString writeSize(double size) {
  const QString text = QString::number(size, 'f', 1);
  // 12 is written as "12" and 10.5 as "10.5"; 10.04 is rounded and becomes "10".
  return text.endsWith(u".0") ? text.chopped(2) : text;
}

}  // namespace

// ---- Both

FindRepFormatDlg::FindRepFormatDlg(const char* form, int command, CMainFrame& frame)
    : CDialog(form, &frame), frame_(frame) {
  Command(command, &FindRepFormatDlg::OnOpen, frame_.WhenAllowed(DK_PERM_MODIFY));
  Item<QPushButton>("replaceAll")->setDefault(true);
  connect(Item<QPushButton>("replaceAll"), &QPushButton::clicked, this, [this] { replaceAll(); });
  connect(Item<QPushButton>("problems"), &QPushButton::clicked, this,
          [] { CommandRouter::get().Run(Cmd::ProblemReport); });
  // The list names fonts of the document that is closing, and open fills it anew.
  connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentClosed, this, [this] { hide(); });
}

void FindRepFormatDlg::OnOpen() {
  QString font;
  Q_EMIT GetWishes().AskTextFont(font);
  open(font);
}

void FindRepFormatDlg::OpenWith(const QString& font) {
  open(font);
  // Needs the family that open has just made current.
  chooseAlone(font);
}

void FindRepFormatDlg::open(const QString& font) {
  // Comes before show, so the form never appears with the values of the last time.
  begin(font);
  say(frame_.GetActiveDocument().GetPortfolio() ? translated("Search all pages in all documents in portfolio")
                                                : QString());
  // It belongs to the result of an earlier run; sayDone brings it back when needed.
  item("problems")->hide();
  show();
  raise();
  activateWindow();
}

void FindRepFormatDlg::OnCancel() {
  keepWindowPlace(*this, objectName());
  hide();
}

void FindRepFormatDlg::say(const QString& text) {
  Item<QLabel>("status")->setText(text);
}

void FindRepFormatDlg::listOld(const QString& font, const QString& first) {
  auto* box = Item<QComboBox>("old");
  box->clear();
  // This row has no data, so takeOld reads an empty font name and no whole family from it.
  if (!first.isEmpty()) box->addItem(first);
  const QString family = font.isEmpty() ? QString() : GetFamilyName(font.toStdString());
  for (const FontFamily& each : GetDocumentFamilies(GetActiveDKDoc())) {
    // The family row carries the name of its first variation, and the mark below tells that the
    // whole family is meant.
    box->addItem(each.name, QString::fromStdString(each.variations.front().name));
    box->setItemData(box->count() - 1, true, kWholeFamily);
    // If no family fits, the box stays at its first row.
    if (each.name == family) box->setCurrentIndex(box->count() - 1);
    // With a single style the family row says it all.
    if (each.variations.size() == 1) continue;
    for (const FontVariation& style : each.variations)
      box->addItem(QStringLiteral("      %1 %2").arg(each.name, style.style), QString::fromStdString(style.name));
  }
}

// Of the family that is chosen, the one font; it may be missing in the list, which has one of each style.
void FindRepFormatDlg::chooseAlone(const QString& font) {
  auto* box = Item<QComboBox>("old");
  const auto isIt = [&](int index) {
    return dkFontNameKey(box->itemData(index).toString().toStdString()) == dkFontNameKey(font.toStdString());
  };
  const int family = box->currentIndex();
  int last = family;
  // Goes through the style rows up to the next family. With the family at 3, styles at 4 and 5 and
  // the next family at 6, it tests 4 and 5 and leaves last at 5; a font not found there is
  // inserted at 6, still under its own family.
  while (last + 1 < box->count() && !box->itemData(last + 1, kWholeFamily).toBool()) {
    if (isIt(++last)) return box->setCurrentIndex(last);
  }
  if (last == family && isIt(family)) return;  // the family has no other
  // The new row has no family mark, so takeOld reads it as one font.
  box->insertItem(last + 1, QStringLiteral("      ") + font, font);
  box->setCurrentIndex(last + 1);
}

void FindRepFormatDlg::takeOld(VNKFontExchange& what) const {
  const auto* box = Item<QComboBox>("old");
  what.font = box->currentData().toString().toStdString();
  what.wholeFamily = box->currentData(kWholeFamily).toBool();
}

void FindRepFormatDlg::replaceAll() {
  VNKFontExchange what;
  takeOld(what);
  // takeNew has already told the user what is missing.
  if (!takeNew(what)) return;
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  VNKExchanged done;
  QStringList unread;
  const auto edit = [&] {
    // Asked for on each call, because EditMembers can run this for one document after another.
    DKDoc* doc = document.GetDKDoc();
    const DocChange all{DocChange::Look | DocChange::Text, 0, dkDocGetPageCount(doc) - 1};
    return document.EditSlowly("Replace Fonts", DK_PERM_MODIFY, all, [&](VNKProgress* progress) {
      if (!vnkDocHasExchanged(doc, what)) return 0;  // it shall not get a font that nothing is written in
      // Each document gets its own copy, since loadNew puts a font into it that belongs to that
      // document alone.
      VNKFontExchange here = what;
      if (loadNew(doc, here)) return vnkDocExchangeFont(doc, here, progress, done);
      const QString member = GetMemberName(document.GetPortfolio(), document.GetPortfolioItem());
      // Outside a portfolio a font that can't be loaded is an error. In a portfolio the member is
      // only noted and 0 returned, so the other members still get their turn.
      if (member.isEmpty()) return vnkErrorSet(VNK_NOT_AVAILABLE, "The font could not be loaded");
      unread << member;
      return 0;
    });
  };
  const auto has = [&what](DKDoc* doc) { return vnkDocHasExchanged(doc, what); };
  // done adds up over all documents, so letters already changed are reported even when a later
  // document fails.
  if (EditMembers(document, true, DK_PERM_MODIFY, unread, has, edit) || done.letters) sayDone(done, unread);
}

void FindRepFormatDlg::sayDone(const VNKExchanged& done, const QStringList& unread) {
  QStringList lines(done.letters ? translated("%1 letters have been changed.").arg(done.letters)
                                 : translated("No text has been changed."));
  // At most 40 are shown, to keep the line short.
  if (!done.missing.empty()) lines += translated("The new font lacks %1").arg(toQt(done.missing.substr(0, 40)));
  if (done.kept) lines += translated("Texts that keep their size for want of room: %1").arg(done.kept);
  if (done.withoutRoom) lines += translated("Texts without room now: %1").arg(done.withoutRoom);
  if (!unread.isEmpty()) lines += translated("(could not be opened: %1)").arg(unread.join(QStringLiteral(", ")));
  say(lines.join(u'\n'));
  item("problems")->setVisible(done.withoutRoom > 0);
  // The number of lines differs from run to run.
  adjustSize();
}

// ---- Fonts

FindRepFontDlg::FindRepFontDlg(CMainFrame& frame) : FindRepFormatDlg("ReplaceFont", Cmd::ReplaceFonts, frame) {}

void FindRepFontDlg::begin(const QString& font) {
  // Without a font from the selection the one with most letters on the current page is offered.
  listOld(font.isEmpty() ? findUsualFont(frame_.GetSevoView().GetCurrentDKPage()) : font);
  Item<CCustFontComboBox>("new")->SelectFont(font.toStdString());
  item("new")->setFocus();
}

bool FindRepFontDlg::takeNew(VNKFontExchange&) {
  const bool chosen = !Item<CCustFontComboBox>("new")->GetChoice().name.empty();
  if (!chosen) say(translated("Choose the new font first."));
  return chosen;
}

bool FindRepFontDlg::loadNew(DKDoc* doc, VNKFontExchange& what) {
  // The assignment is the answer: without a font it is false, and replaceAll deals with the
  // failure.
  return (what.newFont = LoadFont(doc, Item<CCustFontComboBox>("new")->GetChoice()));
}

// ---- Sizes

FindRepFontSizeDlg::FindRepFontSizeDlg(CMainFrame& frame)
    : FindRepFormatDlg("ReplaceFontSize", Cmd::ReplaceFontSize, frame) {
  auto *old = Item<QComboBox>("oldSize"), *wanted = Item<QComboBox>("newSize");
  old->addItem(translated("Any"));
  for (const char* size : kSizes) {
    old->addItem(size);
    wanted->addItem(size);
  }
}

void FindRepFontSizeDlg::begin(const QString& font) {
  listOld(font, translated("Any"));
  double size = 0;
  Q_EMIT GetWishes().AskTextSize(size);
  const QString before = profile().value("FindRepFontSizeDlg/initFindSize", "Any").toString();
  // The size at the selection comes first, then the last one used. "Any" is stored untranslated
  // and translated only for display, so it is still understood after a change of language.
  Item<QComboBox>("oldSize")->setEditText(size > 0 ? writeSize(size) : before == u"Any" ? translated("Any") : before);
  auto* wanted = Item<QComboBox>("newSize");
  wanted->setEditText(profile().value("FindRepFontSizeDlg/initRepSize", "12").toString());
  wanted->setFocus();
  wanted->lineEdit()->selectAll();
}

double FindRepFontSizeDlg::sizeIn(const char* control) const {
  const double size = TypedNumber(Item<QComboBox>(control)->currentText()).value_or(0);
  // Text that is no number, or a size outside 1 to 1000, gives 0: "1200" does, "10.5" stays. For
  // the old size 0 stands for any size, for the new one it means that none was given.
  return size >= kLeastSize && size <= kMostSize ? size : 0;
}

bool FindRepFontSizeDlg::takeNew(VNKFontExchange& what) {
  what.size = sizeIn("oldSize");
  what.newSize = sizeIn("newSize");
  // Leaves before anything is stored, so a refused input doesn't become the next proposal.
  if (what.newSize <= 0) return say(translated("Type the new size first.")), false;
  profile().setValue("FindRepFontSizeDlg/initFindSize", what.size > 0 ? writeSize(what.size) : QStringLiteral("Any"));
  profile().setValue("FindRepFontSizeDlg/initRepSize", writeSize(what.newSize));
  return true;
}
