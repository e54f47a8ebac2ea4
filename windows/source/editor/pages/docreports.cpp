#include "editor/pages/docreports.h"

#include <QLabel>
#include <QLocale>
#include <QPushButton>
#include <QTreeWidget>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/visual/dkpagetext.h"
#include "global/ichartype.h"
#include "global/icharwords.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/pagenumber.h"
#include "utils/progress.h"

CDocumentFonts::CDocumentFonts(DKDoc* doc, QWidget* parent) : CDialog("DocumentFonts", parent) {
  auto* list = Item<QTreeWidget>("fonts");
  CProgressDialog progress(translated("Document Fonts"), parent);
  const std::vector<DKFontListEntry>& fonts = dkDocGetFontList(doc, &progress.progress());
  vnkErrorClear();  // a cancelled search shows what it has
  for (const DKFontListEntry& entry : fonts) {
    DKFont* font = dkDocGetFont(doc, DKObj(entry.dict));
    const std::string program = font->face() ? font->face()->name() : std::string();
    new QTreeWidgetItem(
        list,
        {QString::fromStdString(entry.name), translated(dkFontListGetTypeText(entry)),
         dkFontListEntryIsEmbedded(entry) ? translated("Embedded") : QString::fromStdString(program),
         dkFontListEntryHasToUnicode(entry) ? translated("Yes") : QString(),
         QString::number(dkFontGetMappableCount(font)), entry.page >= 0 ? GetPageName(doc, entry.page) : QString()});
  }
  for (int column = 0; column < 5; ++column) list->resizeColumnToContents(column);
  Item<QLabel>("count")->setText(translated("Number of fonts: %1").arg(fonts.size()));
}

WordCount countWords(const std::u16string& text) {
  WordCount count;
  count.words = static_cast<int>(istrCountWords(text));
  for (std::size_t at = 0; at < text.size();) count.characters += vnkIsAlnum(istrNext(text, at));
  return count;
}

WordCountDlg::WordCountDlg(DKDoc* doc, const PageSelection& selection, QWidget* parent)
    : CDialog("WordCount", parent), doc_(doc), range_(*this, dkDocGetPageCount(doc), selection) {
  range_.ChooseAll();
  const QString marked = GetMainFrame()->GetSevoView().GetMarkedText().text;
  const WordCount words = countWords(marked.toStdU16String());
  Item<QLabel>("marked")->setVisible(!marked.isEmpty());
  Item<QLabel>("marked")->setText(translated("Marked text: %1 (%2 chars)")
                                      .arg(QLocale().toString(words.words), QLocale().toString(words.characters)));
  auto* button = Item<QPushButton>("start");
  button->setAutoDefault(true);
  button->setDefault(true);
  connect(button, &QPushButton::clicked, this, [this] { count(); });
}

void WordCountDlg::count() {
  Read();
  const std::vector<int> pages = range_.GetPages();
  if (pages.empty()) return;
  WordCount total;
  CProgressDialog progress(translated("Word Count"), this);
  const auto countPage = [&](DKPage* page, int) {
    const WordCount count = countWords(vnkPageGetText(page).text);
    total.words += count.words;
    total.characters += count.characters;
    return 0;
  };
  if (dkDocForEachPage(doc_, pages, &progress.progress(), countPage)) return vnkErrorClear();
  Item<QLabel>("words")->setText(QLocale().toString(total.words));
  Item<QLabel>("characters")->setText(QLocale().toString(total.characters));
}
