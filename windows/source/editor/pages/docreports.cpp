/*
 * Counts the words and characters of a text and shows them in a dialog. When the dialog opens it
 * counts the marked text or, if nothing is marked, the current story; the chosen pages are counted
 * only when the start button is pressed. Whether the Text Plus tool is active at the opening
 * decides what is read from each page: only the boxes of that tool, or the text within the crop
 * box.
 */
#include "editor/pages/docreports.h"

#include <QElapsedTimer>
#include <QGroupBox>
#include <QLabel>
#include <QLocale>
#include <QPushButton>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dkgalleyio.h"
#include "dkd/visual/dkpagetext.h"
#include "global/ichartype.h"
#include "global/icharwords.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/progress.h"

WordCount countWords(const std::u16string& text) {
  WordCount count;
  count.words = static_cast<int>(istrCountWords(text));
  // istrNext moves the position on itself. Only letters and digits count as characters: "Hello,
  // world" has 10.
  for (std::size_t at = 0; at < text.size();) count.characters += vnkIsAlnum(istrNext(text, at));
  return count;
}

static QString textOf(const WordCount& count) {
  return translated("%1 (%2 chars)").arg(QLocale().toString(count.words), QLocale().toString(count.characters));
}

// Each box by itself: words that touch those of the page are none of theirs.
static std::u16string addedTextOf(DKPage* page) {
  std::u16string text;
  const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
  const std::vector<DKPageText> lines = vnkPageGetLineTexts(*read);
  for (const VNKGalley& galley : read->galleys) {
    if (!galley.frame || !dkTLFrameIsTextPlus(galley.frame->others)) continue;
    // The line break keeps the last word of one line from running into the first of the next,
    // which would count as one word.
    for (const std::uint32_t line : galley.lines) text += lines[line].text + u'\n';
  }
  return text;
}

// Without what printers write beside the page.
static std::u16string seenTextOf(DKPage* page) {
  const DKPageText read = vnkPageGetText(page);
  std::u16string text;
  // Text and boxes run in parallel, one box for each unit of text. A unit with an empty box has no
  // place to judge by and is kept; the others must overlap the crop box.
  for (std::size_t i = 0; i < read.text.size(); ++i)
    if (rectIsEmpty(read.boxes[i]) || rectOverlap(read.boxes[i], page->cropBox)) text += read.text[i];
  return text;
}

WordCountDlg::WordCountDlg(DKDoc* doc, const PageSelection& selection, QWidget* parent)
    : CDialog("WordCount", parent),
      doc_(doc),
      added_(GetMainFrame()->GetSevoView().GetToolMode() == CTalvekSevoView::TextPlusTool),
      range_(*this, dkDocGetPageCount(doc), selection) {
  range_.ChooseAll();
  if (added_) findChild<QGroupBox*>()->setTitle(translated("Count words added using the Text Plus tool in"));
  QString text = GetMainFrame()->GetSevoView().GetMarkedText().text;
  const char* name = text.isEmpty() ? "Current story: %1" : "Marked text: %1";
  // The receiver fills in text by reference and it is used on the next lines, so the answer has to
  // come during the emit. If it stays empty, the label is hidden.
  if (text.isEmpty()) Q_EMIT GetWishes().AskStoryText(text);
  Item<QLabel>("known")->setVisible(!text.isEmpty());
  Item<QLabel>("known")->setText(translated(name).arg(textOf(countWords(text.toStdU16String()))));
  auto* button = Item<QPushButton>("start");
  button->setAutoDefault(true);
  button->setDefault(true);
  connect(button, &QPushButton::clicked, this, [this] { count(); });
}

// The number grows while people watch, and stays what it is when they stop.
void WordCountDlg::count() {
  constexpr int kOften = 100;  // milliseconds
  Read();
  const std::vector<int> pages = range_.GetPages();
  if (pages.empty()) return;
  WordCount total;
  QElapsedTimer shown;
  shown.start();
  CProgressDialog progress(translated("Word Count"), this);
  const auto countPage = [&](DKPage* page, int) {
    const WordCount count = countWords(added_ ? addedTextOf(page) : seenTextOf(page));
    total.words += count.words;
    total.characters += count.characters;
    // The sum grows with every page, but the label is renewed at most every 100 milliseconds.
    if (shown.elapsed() < kOften) return 0;
    shown.start();
    Item<QLabel>("words")->setText(textOf(total));
    return 0;
  };
  // After a run that ended early the error is cleared, and the last line shows the sum of the
  // pages counted until then, including those added since the label was last renewed.
  if (dkDocForEachPage(doc_, pages, &progress.progress(), countPage)) vnkErrorClear();
  Item<QLabel>("words")->setText(textOf(total));
}
