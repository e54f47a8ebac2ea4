#include "editor/pages/docreports.h"

#include <QLabel>
#include <QLocale>
#include <QPushButton>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/visual/dkpagetext.h"
#include "global/ichartype.h"
#include "global/icharwords.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/progress.h"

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
