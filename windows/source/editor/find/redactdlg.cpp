/*
 * Redacts text in three ways: the marked text, one found match after another, and all occurrences
 * at once. Each way puts its work into a closure that it hands to the document's Edit or
 * EditSlowly, with a DocChange that names the pages concerned. The closure may still correct that
 * DocChange, since only the redaction itself shows how far it reached. How redacted places look is
 * kept in the preferences, which a small dialog of its own changes.
 */
#include "editor/find/redactdlg.h"

#include <QComboBox>
#include <QLabel>
#include <QPushButton>
#include <map>

#include "commandnames.h"
#include "corvan2/doc/replace/vnkredact.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/edit/dkannotredact.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkredact.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkpagecontent.h"
#include "editor/find/redacttool.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/combohistory.h"
#include "utils/msgbox.h"
#include "utils/pagenumber.h"
#include "utils/prefs.h"
#include "utils/qttext.h"
#include "utils/redactstyle.h"

namespace {

constexpr char kHistoryKey[] = "Watermark dialog/Find Save", kLabelKey[] = "Watermark dialog/RedactStyleDialog";
constexpr char kFailed[] = "The text could not be redacted.";

// Writes to the preferences only on OK. The colour is stored as its number in the list, which is
// filled in the order of kRedactColours, so a change of order there gives stored numbers another
// colour.
class CRedactStyle : public CDialog {
 public:
  explicit CRedactStyle(QWidget* parent) : CDialog("RedactStyle", parent) {
    const TalvekPreferences& preferences = GetTalvekPreferences();
    auto* colours = Item<QComboBox>("colour");
    for (const RedactColour& colour : kRedactColours) {
      QPixmap picture(16, 12);
      picture.fill(QColor(colour.red, colour.green, colour.blue));
      colours->addItem(picture, translated(colour.name));
    }
    colours->setCurrentIndex(preferences.redactColour);
    LoadComboHistory(*Item<QComboBox>("label"), kLabelKey);
    Item<QComboBox>("label")->setEditText(QString::fromStdU16String(preferences.redactLabel));
  }

 protected:
  void OnOK() override {
    TalvekPreferences& preferences = GetTalvekPreferences();
    preferences.redactColour = Item<QComboBox>("colour")->currentIndex();
    preferences.redactLabel = Item<QComboBox>("label")->currentText().toStdU16String();
    if (!preferences.redactLabel.empty()) SaveComboHistory(*Item<QComboBox>("label"), kLabelKey);
    End(Accepted);
  }
};

}  // namespace

CFindRedactDialog::CFindRedactDialog(CMainFrame& frame)
    : CDialog("FindRedact", &frame), frame_(frame), finder_(frame), fields_(*this, "FindRedact", kHistoryKey, {}) {
  auto* next = Item<QPushButton>("next");
  next->setAutoDefault(true);
  next->setDefault(true);
  connect(next, &QPushButton::clicked, this, [this] { redactNext(); });
  connect(Item<QPushButton>("all"), &QPushButton::clicked, this, [this] { redactAll(); });
  connect(Item<QPushButton>("style"), &QPushButton::clicked, this, [this] { CRedactStyle(this).DoModal(); });
  using Me = CFindRedactDialog;
  for (const int id : {Cmd::Redact, Cmd::FindAndRedactText, 4773})
    Command(id, &Me::OnFindRedact, frame_.WhenAllowed(DK_PERM_MODIFY));
  for (const int id : {Cmd::RedactText, Cmd::SelectedText}) Command(id, &Me::OnRedactSelection, &Me::OnUpdateSelection);
  for (const int id : {Cmd::RedactStyle, Cmd::Style}) Command(id, &Me::OnStyle, frame_.WhenAllowed(DK_PERM_MODIFY));
}

// ---- Marked text

void CFindRedactDialog::OnUpdateSelection(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY) &&
            !frame_.GetSevoView().GetMarkedText().places.empty());
}

void CFindRedactDialog::OnRedactSelection() {
  const MarkedText marked = frame_.GetSevoView().GetMarkedText();
  // An empty list has no first and last page to be read below, and text that is still being edited
  // must be finished before the pages are changed.
  if (marked.places.empty() || !frame_.GetSevoView().LeaveEditingState()) return;
  // The first and last keys bound the pages: marks on pages 2 and 5 give the range 2 to 5.
  DocChange what{kRedactChanges, marked.places.begin()->first, marked.places.rbegin()->first};
  const auto change = [&] {
    DKDoc* doc = GetActiveDKDoc();
    for (const auto& [index, places] : marked.places) {
      DKPage* page = dkDocGetPage(doc, index);
      const DKPageText text = vnkPageGetText(page, true);
      if (const int error = dkPageRedactText(page, text, dkPageTextFindInside(text, places), GetRedactStyle()))
        return error;
    }
    // When more than the marked pages was changed, their range would be too narrow, so -1 takes
    // its place.
    if (dkDocRedactElsewhere(doc)) what.first = what.last = -1;
    return 0;
  };
  frame_.GetActiveDocument().Edit("Redact", DK_PERM_MODIFY, what, change, kFailed);
}

// Who chooses the style with marked text means that text.
void CFindRedactDialog::OnStyle() {
  // The redaction follows only after OK and while its command is enabled; otherwise nothing but
  // the preferences has changed.
  if (CRedactStyle(&frame_).DoModal() == Accepted && CommandRouter::get().IsEnabled(Cmd::RedactText))
    OnRedactSelection();
}

// ---- Finding

void CFindRedactDialog::OnFindRedact() {
  if (!isVisible()) say({});
  fields_.TakeMarked();
  fields_.Open();
}

// The dialog is hidden and not ended, so its fields keep their contents for the next time; only
// the match is dropped.
void CFindRedactDialog::OnCancel() {
  keepWindowPlace(*this, objectName());
  hide();
  finder_.Forget();
}

void CFindRedactDialog::say(const QString& text) {
  Item<QLabel>("status")->setText(text);
}

// The match that is shown, and then on to the next one; without one it only finds.
void CFindRedactDialog::redactNext() {
  DKTextSearch search = fields_.Get();
  search.joinsPlaces = true;
  if (!frame_.IsDocumentOpen() || search.text.empty()) return;
  // What was typed on the page may change it; a search begins with what is marked there.
  if (finder_.Shows(search) && !frame_.GetSevoView().LeaveEditingState()) return;
  TextFinder::Result result;
  // Asked a second time, because leaving the editing state can change the text and with it the
  // match. If the match no longer holds, this press only searches, and nothing goes that wasn't
  // shown.
  if (!finder_.Shows(search)) {
    fields_.KeepText();
    result = finder_.Next(search, {}, true, this, true);
  } else {
    // Page, ranges and start are copied before the edit, because the closure needs them while the
    // pages change and GoOn needs them afterwards.
    const int index = finder_.page();
    const bool goesOn = finder_.GoesOn();
    std::vector<DKTextRange> match = finder_.lines();
    match.insert(match.begin(), finder_.range());
    const std::vector<DKTextRange> behind{finder_.behind()};
    const std::size_t place = match.front().first;
    // goesOn counts as 0 or 1: a match that runs on from page 3 gives the range 3 to 4.
    DocChange what{kRedactChanges, index, index + goesOn};
    const auto redact = [&](int at, const std::vector<DKTextRange>& ranges) {
      DKPage* page = dkDocGetPage(GetActiveDKDoc(), at);
      // The ranges count letters in the text as it was searched, while the redaction takes a text
      // read with another argument. Quads on the page carry the match from one to the other.
      const DKPageText seen = vnkPageGetText(page);
      std::vector<Quad> places;
      for (const DKTextRange& range : ranges)
        std::ranges::copy(dkPageTextGetQuads(seen, range), std::back_inserter(places));
      const DKPageText text = vnkPageGetText(page, true);
      // A part of a word doesn't go elsewhere.
      const std::vector<DKTextRange> found = goesOn ? std::vector<DKTextRange>() : dkPageTextFindInside(text, places);
      // Half of a match over two pages is given by its places alone; a match within one page is
      // given by its ranges.
      return dkPageRedactText(page, text, found, GetRedactStyle(), goesOn ? places : std::vector<Quad>());
    };
    const auto change = [&] {
      int error = redact(index, match);
      if (!error && goesOn) error = redact(index + 1, behind);
      if (error) return error;
      // The halves were not passed on by themselves, so the whole text is added here, before
      // dkDocRedactElsewhere is called.
      if (goesOn) dkDocAddRedaction(GetActiveDKDoc(), search.text, {.wholeWords = true});
      if (dkDocRedactElsewhere(GetActiveDKDoc())) what.first = what.last = -1;
      return 0;
    };
    // When the edit doesn't happen, the finder is left alone and the same match can be tried
    // again.
    if (!frame_.GetActiveDocument().Edit("Redact", DK_PERM_MODIFY, what, change, kFailed)) return;
    result = finder_.GoOn({}, index, place, this);
  }
  if (result == TextFinder::Found)
    say(finder_.GetPlaceText());
  else
    say(result == TextFinder::Stopped ? QString() : translated("'%1' was not found.").arg(toQtWithin(search.text)));
}

void CFindRedactDialog::redactAll() {
  const DKTextSearch search = fields_.Get();
  if (!frame_.IsDocumentOpen() || search.text.empty() || !frame_.GetSevoView().LeaveEditingState()) return;
  fields_.KeepText();
  DKDoc* doc = GetActiveDKDoc();
  VNKRedacted redacted;
  DocChange what{kRedactChanges};
  const auto change = [&](VNKProgress* progress) {
    // Which pages are concerned is known only after the work, so the DocChange starts without them
    // and takes them from the result.
    redacted = vnkDocRedactText(doc, search, GetRedactStyle(), progress);
    what.first = redacted.first;
    what.last = redacted.last;
    return 0;
  };
  if (!frame_.GetActiveDocument().EditSlowly("Redact All", DK_PERM_MODIFY, what, change, kFailed)) return;
  // The match on show may have been among those redacted, so its ranges can't be used any more.
  finder_.Forget();

  QStringList message{redacted.count == 1 ? translated("Redacted 1 occurrence")
                                          : translated("Redacted %1 occurrences").arg(redacted.count)};
  if (redacted.stopped)
    message << translated("The search was stopped: the pages behind the last one were not searched.");
  if (!redacted.damaged.empty())
    message << translated("These pages are damaged and were not changed. They may still have the text: %1")
                   .arg(GetPageNames(doc, redacted.damaged));
  if (!redacted.unreadable.empty())
    message << translated("These pages are pictures, or in letters that can't be read. No text is found there: %1")
                   .arg(GetPageNames(doc, redacted.unreadable));
  // Somebody's own documents stay as they are.
  if (dkDictGetDict(dkDictGetDict(doc->catalog, DKN.Names), dkNameCreate("EmbeddedFiles")))
    message << translated("Attached files were not searched.");
  if (frame_.GetActiveDocument().GetPortfolio())
    message << translated("The other files of the portfolio were not searched.");
  // The count goes to the status line; a message box with the whole text appears only when there
  // is something to add to it.
  say(message.first());
  if (message.size() > 1) showMessage(message.join(QStringLiteral("\n\n")));
}
