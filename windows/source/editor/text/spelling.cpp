/*
 * Walks through the texts of a document word by word, stops at each one the speller doubts, and
 * lets people ignore, learn or replace it. Start() chooses the language, opens the speller and
 * sets where the walk begins; findNext() goes on from there, through the selection or active text
 * first and then page by page. A hit goes to show(), which selects the word and fills the dialog,
 * and each button acts on it and calls next(). The position lives in at_, story_ and pagesDone_,
 * so that every search resumes where the last one stopped.
 */
#include "editor/text/spelling.h"

#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>

#include "commandnames.h"
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/security/dksecurity.h"
#include "editor/text/texteditor.h"
#include "global/vnkerror.h"
#include "global/vnkspell.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/document/document.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/prefssheet.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/pagenumber.h"
#include "utils/prefs.h"
#include "utils/progress.h"
#include "utils/qttext.h"
#include "utils/spelllanguage.h"
#include "utils/taskdialog.h"

namespace {

// Where a text begins: it tells texts apart, whatever becomes of the objects.
std::pair<int, Point> beginOf(const DKTLStory& story) {
  const DKTLCaret caret = dkTLGetCaret(story, {0, false});
  // Page -1 stands for a text whose beginning has no place on a page; findInDocument() passes over
  // such texts, as no page has that index.
  return {caret.page ? dkDocFindPage(caret.page->doc, caret.page->ref) : -1, caret.foot};
}

// Counted from the end, a place survives changes made before it: place 40 in a text of 100 gives
// 60, and when 3 letters are added before it, 103 - 60 finds it again at 43. Places behind the end
// give 0.
std::uint32_t rest(const DKTLStory& story, std::uint32_t at) {
  return dkTLStoryEnd(story) - std::min(at, dkTLStoryEnd(story));
}

}  // namespace

// The tool is asked for here, once, because show() switches to the text tool and the answer would
// be lost after the first word.
CSpellCheckDialog::CSpellCheckDialog(CMainFrame& frame, TextEditor& editor, std::optional<int>& language)
    : CDialog("Spelling", &frame),
      frame_(frame),
      editor_(editor),
      language_(language),
      textPlusOnly_(frame.GetSevoView().GetToolMode() == CTalvekSevoView::TextPlusTool) {
  auto* replacement = Item<QLineEdit>("replacement");
  auto* suggestions = Item<QListWidget>("suggestions");
  replacement->setMaxLength(255);
  connect(suggestions, &QListWidget::currentTextChanged, this, [=](const QString& text) {
    // Clearing the list or its selection reports an empty text, which must not wipe the
    // replacement.
    if (!text.isEmpty()) replacement->setText(text);
  });
  connect(suggestions, &QListWidget::itemDoubleClicked, this, &CSpellCheckDialog::change);
  // Once something is typed, Enter changes the word; show() makes Ignore the default again for the
  // next one.
  connect(replacement, &QLineEdit::textEdited, this, [this] { Item<QPushButton>("change")->setDefault(true); });
  const auto onClick = [this](const char* button, const std::function<void()>& run) {
    connect(Item<QPushButton>(button), &QPushButton::clicked, this, run);
  };
  onClick("ignore", [this] { next(); });
  onClick("ignoreAll", [this] {
    spelling_->ignored.insert(word_);
    next();
  });
  onClick("add", [this] {
    vnkSpellAddToPersonal(*spelling_->speller, word_);
    spelling_->ignored.insert(word_);
    next();
  });
  onClick("change", [this] { change(); });
  onClick("changeAll", [this] { changeAll(); });
  auto* link = Item<QLabel>("language");
  link->setTextFormat(Qt::RichText);
  link->setTextInteractionFlags(Qt::LinksAccessibleByMouse | Qt::LinksAccessibleByKeyboard);
  link->setToolTip(translated("Click to open 'Language'"));
  connect(link, &QLabel::linkActivated, this, &CSpellCheckDialog::chooseLanguage);
}

// The words that are checked first tell whether the text is in another language than people or the document say.
void CSpellCheckDialog::findLanguage() {
  constexpr std::size_t kWords = 200;
  constexpr int kPages = 5;
  enum { Other = 1, Usual };
  DKDoc* doc = GetActiveDKDoc();
  std::unordered_set<istr> words;
  const DKTLSelection* at = editor_.GetSelection();
  // A selection is judged by its own words alone. Otherwise the active text comes first, and pages
  // fill up what is missing of the 200 words.
  if (at && !at->empty()) {
    vnkStoryAddWords(*at->story, at->begin(), at->end(), kWords, words);
  } else {
    if (at) vnkStoryAddWords(*at->story, 0, dkTLStoryEnd(*at->story), kWords, words);
    // These pages are checked next, so they stay in memory.
    for (int i = 0, count = dkDocGetPageCount(doc); i < std::min(kPages, count) && words.size() < kWords; ++i) {
      // Goes round at the end: from page index 8 of 10, the pages are 8, 9, 0, 1 and 2. A page
      // whose texts can't be read just adds no words.
      DKPage* page = dkDocGetPage(doc, (firstPage_ + i) % count);
      std::vector<DKTLStory*> stories;
      if (page && vnkPageBeginEdit(page, stories) != 0) vnkErrorClear();
      for (const DKTLStory* story : stories) vnkStoryAddWords(*story, 0, dkTLStoryEnd(*story), kWords, words);
    }
  }
  const int usual = GetDocumentLanguageIndex(doc);
  const std::optional<int> found = FindLanguageOfWords(words, usual);
  // A document that says that it is French is no English one full of mistakes.
  language_ = found ? usual : GetNamedLanguageIndex(doc);
  // People are asked only when the words speak for another language than the usual one. Any answer
  // but the other language leaves the usual one, set above.
  if (!found || found == usual) return;
  if (runTaskDialog(&frame_, translated("The text seems to be in another language."),
                    translated("In which language do you want to check it?"),
                    {{Other, translated(kSpellLanguages[*found].name), {}},
                     {Usual, translated(kSpellLanguages[usual].name), {}}}) == Other)
    language_ = found;
}

bool CSpellCheckDialog::openSpeller() {
  const int index = language_.value_or(GetSpellLanguageIndex());
  const TalvekPreferences& preferences = GetTalvekPreferences();
  VNKSpeller* speller = vnkSpellGet(kSpellLanguages[index].code);
  if (!speller) {
    vnkErrorClear();
    showErrorMessage(translated("Words in %1 can't be checked: the package %2 isn't installed.")
                         .arg(translated(kSpellLanguages[index].name), GetSpellPackage(kSpellLanguages[index])));
    return false;
  }
  // Taken out before emplace() destroys the old state, so that ignored words stay ignored when the
  // language changes. Without a speller the function has returned already, and the old state is
  // untouched.
  const auto ignored = spelling_ ? std::move(spelling_->ignored) : std::unordered_set<istr>();
  spelling_.emplace(*speller);
  spelling_->ignored = ignored;
  spelling_->skipUpperCase = preferences.ignoreUppercase;
  spelling_->skipNumbers = preferences.ignoreNumbers;
  spelling_->skipNonLatin = preferences.ignoreNonLatin;
  Item<QLabel>("language")
      ->setText("<a href=\"#\">" + translated(kSpellLanguages[index].name).toHtmlEscaped() + "</a>");
  return true;
}

// Also runs again after a change of language, so everything about the walk is reset here. The
// ignored words and language_ are what stays.
bool CSpellCheckDialog::Start() {
  firstPage_ = frame_.GetSevoView().GetCurrentPage();
  if (!language_) findLanguage();
  if (!openSpeller()) return false;
  pagesDone_ = 0;
  story_ = 0;
  at_ = 0;
  scope_ = Scope::Document;
  checked_ = {-1, {}};
  if (const DKTLSelection* at = editor_.GetSelection()) {
    const DKTLStory& story = *at->story;
    checked_ = beginOf(story);
    scope_ = at->empty() ? Scope::FromCaret : Scope::Selection;
    DKTLSelection first{at->story, at->begin(), at->begin()}, last{at->story, at->end(), at->end()};
    dkTLSelectWord(first);
    if (!at->empty()) dkTLSelectWord(last);  // a word that the end cuts is checked whole
    // In a text of 100, a caret at 42 inside a word from 40 to 45 starts at 40, with nothing left
    // out behind. A selection from 42 to 60 whose end cuts a word that reaches to 63 starts at 42
    // and leaves out the last 37.
    start_ = at_ = at->empty() ? first.begin() : at->begin();
    behind_ = at->empty() ? 0 : rest(story, last.end());
  }
  return findNext();
}

// ---- The walk

bool CSpellCheckDialog::findNext() {
  // From a caret the scopes are FromCaret, BeforeCaret, then Document; from a selection they are
  // Selection, then Document. The question is put before the step to the document, and a no ends
  // the check.
  for (;;) {
    if (scope_ == Scope::Document) return findInDocument();
    if (findInText()) return true;
    if (scope_ == Scope::FromCaret) {
      const DKTLSelection* now = editor_.GetSelection();
      // The second pass runs from the beginning to where the first one started. Corrections on the
      // way shift that point, so it is kept as a distance from the end.
      behind_ = now ? rest(*now->story, start_) : 0;
      at_ = 0;
      scope_ = Scope::BeforeCaret;
      continue;
    }
    const char* question =
        scope_ == Scope::Selection
            ? "Finished checking selection.\nDo you want to check the rest of the document?"
            : "Finished checking active text block(s).\nDo you want to check the rest of the document?";
    if (!showMessage(translated(question), true)) return false;
    // Only a part of this text was checked, so the walk through the document must not skip it. An
    // active text that was checked from a caret has been covered whole and stays skipped.
    if (scope_ == Scope::Selection) checked_ = {-1, {}};
    scope_ = Scope::Document;
    at_ = 0;
  }
}

bool CSpellCheckDialog::findInText() {
  const DKTLSelection* now = editor_.GetSelection();
  if (!now) return false;
  DKTLStory& story = *now->story;
  const auto word = spelling_->FindNext(story, at_, dkTLStoryEnd(story) - std::min(behind_, dkTLStoryEnd(story)));
  if (!word) return false;
  show(story, *word, -1);
  return true;
}

// Each text is checked where it begins, from the current page on and round to it.
bool CSpellCheckDialog::findInDocument() {
  DKDoc* doc = GetActiveDKDoc();
  const int count = dkDocGetPageCount(doc);
  std::optional<VNKSpellingWord> word;
  int error = 0;
  {
    CProgressDialog progress(translated("Spelling"), isVisible() ? static_cast<QWidget*>(this) : &frame_);
    const VNKPagesRead read(doc);
    for (; pagesDone_ < count && !word && !error;) {
      const int index = (firstPage_ + pagesDone_) % count;
      progress.progress().Status(0, "Checking page %d...", index + 1);
      std::vector<DKTLStory*> stories;
      DKPage* page = dkDocGetPage(doc, index);
      // A page that can't be read counts as one without texts, so the walk goes on.
      if (page && vnkPageBeginEdit(page, stories) != 0) stories.clear();
      // On a hit, story_ and at_ stay, so the next search continues in the same text; without one,
      // the next text starts at 0. That holds for skipped texts too.
      for (; story_ < stories.size() && !word; story_ += word ? 0 : 1, at_ = word ? at_ : 0) {
        if (textPlusOnly_ && !dkTLGalleyIsTextPlus(stories[story_]->galleys.front())) continue;
        const std::pair<int, Point> begin = beginOf(*stories[story_]);
        // A text that runs over several pages turns up on each of them but is checked only where
        // it begins. The one that was checked before the document is left out as well.
        if (begin.first != index || (begin.first == checked_.first && pointsEqual(begin.second, checked_.second)))
          continue;
        word = spelling_->FindNext(*stories[story_], at_, dkTLStoryEnd(*stories[story_]));
      }
      // Leaves before the page is counted as done, since the rest of it is still to be checked.
      if (word) break;
      read.Leave(index);
      story_ = at_ = 0;
      ++pagesDone_;
      if (progress.progress().Add(progress.progress().total() / count)) error = VNK_CANCEL;
    }
  }
  if (word) {
    const int index = (firstPage_ + pagesDone_) % count;
    std::vector<DKTLStory*> stories;  // the page may have left memory, and its stories with it
    // Reading the page again gives new stories, and story_ finds the right one by its index. If
    // that fails, the search ends as if nothing were left.
    if (vnkPageBeginEdit(dkDocGetPage(doc, index), stories) || story_ >= stories.size()) return vnkErrorClear(), false;
    show(*stories[story_], *word, index);
    return true;
  }
  // Stopping the search ends it without claiming that it is complete.
  if (!error) showDone(translated("The spelling check is complete"));
  return false;
}

void CSpellCheckDialog::show(DKTLStory& story, const VNKSpellingWord& word, int page) {
  // The next search begins behind this word, which is right when it is ignored; change() corrects
  // the place when the length differs.
  at_ = word.end;
  word_ = word.text;
  CTalvekSevoView& view = frame_.GetSevoView();
  if (view.GetToolMode() != CTalvekSevoView::TextTool) view.SetToolMode(CTalvekSevoView::TextTool);
  const DKTLCaret caret = dkTLGetCaret(story, {word.first, false});
  if (page >= 0 && !caret.page) {  // what has no room is at the place where its text begins
    if (const DKTLCaret begin = dkTLGetCaret(story, {0, false}); begin.page)
      editor_.SetMark({dkDocFindPage(begin.page->doc, begin.page->ref),
                       {(begin.foot.x + begin.head.x) / 2, (begin.foot.y + begin.head.y) / 2},
                       0});
  }
  editor_.Enter({&story, word.first, word.end});
  const int seen = caret.page ? dkDocFindPage(caret.page->doc, caret.page->ref) : editor_.GetPage();
  const char* status = caret.page ? "Found on page %1" : "Found on page %1 (overset)";
  QString found = translated(status).arg(GetPageName(GetActiveDKDoc(), seen).toHtmlEscaped());
  if (!frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY))
    found += QStringLiteral(". ") + translated("Words can't be changed in this document.");
  Item<QLabel>("status")->setText(found);

  Item<QLabel>("suspect")->setText(toQt(word_).toHtmlEscaped());
  auto* suggestions = Item<QListWidget>("suggestions");
  suggestions->clear();
  for (const istr& each : vnkSpellSuggest(*spelling_->speller, word_)) suggestions->addItem(toQt(each));
  auto* replacement = Item<QLineEdit>("replacement");
  replacement->setText(suggestions->count() ? suggestions->item(0)->text() : toQt(word_));
  if (suggestions->count()) suggestions->setCurrentRow(0);
  replacement->setFocus();
  replacement->selectAll();
  Item<QPushButton>("ignore")->setDefault(true);
  // The word can still be looked at and ignored where the text can't be changed.
  Enable({"change", "changeAll"}, editor_.CanChange());
  moveWindowOff(*this, view.GetSubject());
}

void CSpellCheckDialog::next() {
  if (!findNext()) End(Accepted);
}

// ---- Changes

void CSpellCheckDialog::change() {
  const istr by = Item<QLineEdit>("replacement")->text().toStdU16String();
  const DKTLSelection* before = editor_.GetSelection();
  // Has to be taken before the change, while the selection still ends with the old word. If 50
  // characters follow a word in a text of 100 and it grows by 2, the walk goes on at 102 - 50 =
  // 52.
  const std::uint32_t behind = before ? rest(*before->story, before->end()) : 0;
  // When the change fails, the dialog stays at this word and the speller doesn't learn the
  // replacement.
  if (!editor_.Change("Spelling", [&](DKTLSelection& at) { return dkTLInsertText(at, by); })) return;
  vnkSpellStoreReplacement(*spelling_->speller, word_, by);
  if (const DKTLSelection* now = editor_.GetSelection()) at_ = dkTLStoryEnd(*now->story) - behind;
  next();
}

void CSpellCheckDialog::changeAll() {
  const istr by = Item<QLineEdit>("replacement")->text().toStdU16String();
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  int changed = 0;
  const DocChange all{DocChange::Look | DocChange::Text, 0, dkDocGetPageCount(document.GetDKDoc()) - 1};
  // Kept because the edit goes through the whole document; the text is entered again at the same
  // point afterwards, without a selection.
  const TextEditor::Mark mark = editor_.GetMark();
  if (!document.EditSlowly("Spelling", DK_PERM_MODIFY, all, [&](VNKProgress* progress) {
        return vnkDocChangeWord(document.GetDKDoc(), word_, by, progress, changed);
      }))
    return;
  vnkSpellStoreReplacement(*spelling_->speller, word_, by);
  editor_.SetMark({mark.page, mark.at, 0});
  next();
}

void CSpellCheckDialog::chooseLanguage() {
  ShowPreferences(frame_, "PrefsSpelling");
  language_ = GetSpellLanguageIndex();
  // The walk starts over, as words that were passed in one language may be wrong in another. With
  // language_ set, Start() doesn't guess it again.
  if (!Start()) End(Accepted);
}

// ---- The command

SpellingCommands::SpellingCommands(CMainFrame& frame, TextEditor& editor) : frame_(frame), editor_(editor) {
  Command(Cmd::CheckSpelling, &SpellingCommands::OnSpelling, frame_.WhenOpen());
  // The language was found for the words of one document, so the next one has to be judged anew.
  QObject::connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentClosed, &frame, [this] { language_.reset(); });
}

void SpellingCommands::OnSpelling() {
  editor_.EndTyping();
  const int preferred = GetSpellLanguageIndex();
  if (language_ && preferred != preferred_) language_ = preferred;  // it was chosen since then
  preferred_ = preferred;
  // The dialog writes its choice into language_ by reference, so the next check of this document
  // doesn't ask again.
  CSpellCheckDialog dialog(frame_, editor_, language_);
  // Start() looks for the first word before the dialog is shown, so a document without mistakes
  // never opens it.
  if (dialog.Start()) dialog.DoModal();
}
