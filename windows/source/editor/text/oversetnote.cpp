/*
 * Tells in two steps that text has no room. Tell() hands the state to ShowTextRest at once and
 * starts a single-shot timer over; when that runs out, show() looks at the text again and puts up
 * a notice, one kind for hidden text and one for text that goes on in white. told_ holds the state
 * last told, and Check() uses it to take a state back once room is found.
 */
#include "editor/text/oversetnote.h"

#include <algorithm>

#include "commandnames.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/layout/dktlplace.h"
#include "editor/text/texteditor.h"
#include "platform/busy.h"
#include "platform/command.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/shell/help.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/pagenumber.h"

namespace {

// Each Tell() with a rest starts this over: after calls at 0 and 1000 ms, show() runs at 2500 ms.
constexpr int kRest = 1500;  // milliseconds without an edit
constexpr char kDontAskAgain[] = "OversetWarning/DontAskAgain", kDontTellWhite[] = "OversetWarning/DontTellWhite";

}  // namespace

OversetNote::OversetNote(CTalvekSevoView& view, TextEditor& editor) : view_(view), editor_(editor) {
  timer_.setSingleShot(true);
  timer_.setInterval(kRest);
  QObject::connect(&timer_, &QTimer::timeout, &timer_, [this] { show(); });
}

void OversetNote::Tell(TextRest rest) {
  // None after None is skipped, so text that has room causes no call.
  if (rest != TextRest::None || told_ != TextRest::None) ShowTextRest(rest);
  // A notice fits one state only, so a new state takes it away; the same state leaves it up.
  if (rest != told_) HideNotice(notice_);
  told_ = rest;
  rest == TextRest::None ? timer_.stop() : timer_.start();
}

void OversetNote::Check() {
  // Nothing is looked up while nothing is told. Without a selection find() gives None, so leaving
  // the text ends the state too.
  if (told_ != TextRest::None && find() == TextRest::None) Tell(TextRest::None);
}

// Of the text at the caret.
TextRest OversetNote::find() const {
  const DKTLSelection* selection = editor_.GetSelection();
  return selection ? GetTextRest(*selection->story) : TextRest::None;
}

void OversetNote::show() {
  if (CBusyScope::busy()) return timer_.start();
  // The text may have changed since Tell(), so the state is found afresh. Past the next test there
  // is a selection, because find() gives None without one; GetSelection() can then be used
  // directly.
  const TextRest rest = find();
  if (rest == TextRest::None) return;
  const std::vector<DKTLGalley>& frames = editor_.GetSelection()->story->galleys;
  const auto full = std::ranges::find_if(frames, &DKTLGalley::overset);
  // The first frame marked overset gives the page; if none is marked, the last one does.
  const DKPage* page = (full == frames.end() ? frames.back() : *full).page;
  const int index = dkDocFindPage(page->doc, page->ref);
  rest == TextRest::Hidden ? explainHidden(index) : explainInWhite(index);
}

void OversetNote::explainHidden(int page) {
  // This stops the notice alone: Tell() still calls ShowTextRest, and text in white has a key of
  // its own.
  if (profile().value(kDontAskAgain).toInt()) return;
  const QString name = GetPageName(GetActiveDKDoc(), page);
  const auto help = [](const char* topic) { return [topic] { ShowHelpTopic(topic); }; };
  notice_ = ShowNotice(translated("Page %1").arg(name) + QStringLiteral(": ") +
                           translated("There is too much text for this text box") + QStringLiteral(". ") +
                           translated("When text overflows (becomes 'overset'), a red square is shown at the "
                                      "bottom-right corner of the text box."),
                       {{translated("Go to page") + u' ' + name, [this, page] { view_.GoToPageIndex(page); }},
                        {translated("Text Fitting"), [] { CommandRouter::get().Run(Cmd::TextFitting); }},
                        {translated("How to make the box bigger"), help("Oversettext")},
                        {translated("How to make the text smaller"), help("Oversettext")},
                        {translated("How to use text-fitting to do it automatically"), help("TextFitting")},
                        {translated("Don't tell me again"), [this] {
                           profile().setValue(kDontAskAgain, 1);
                           HideNotice(notice_);
                         }}});
}

void OversetNote::explainInWhite(int page) {
  if (profile().value(kDontTellWhite).toInt()) return;
  notice_ =
      ShowNotice(translated("Page %1").arg(GetPageName(GetActiveDKDoc(), page)) + QStringLiteral(": ") +
                     translated("There is no room here for all of the text. It goes on in the nearest white of "
                                "the page.") +
                     u' ' + translated("With fewer words it comes back."),
                 {{translated("Show the Rest"), [this] { showRest(); }}, {translated("Don't tell me again"), [this] {
                                                                            profile().setValue(kDontTellWhite, 1);
                                                                            HideNotice(notice_);
                                                                          }}});
}

// Selects it, which brings it into the window.
void OversetNote::showRest() {
  const DKTLSelection* selection = editor_.GetSelection();
  // The notice can be older than the text. If the rest no longer lies in white, there is nothing
  // to select and the notice goes.
  if (!selection || GetTextRest(*selection->story) != TextRest::InWhite) return HideNotice(notice_);
  DKTLStory& story = *selection->story;
  // The rest is taken from the last galley, index 2 of 3: from the start of its first line to the
  // end of the story. A galley without lines leaves the selection alone.
  const DKTLLineRange lines = dkTLGalleyGetLineRange(story, static_cast<std::uint32_t>(story.galleys.size() - 1));
  if (lines.first < lines.end) editor_.Select({&story, story.lines[lines.first].first, dkTLStoryEnd(story)});
}
