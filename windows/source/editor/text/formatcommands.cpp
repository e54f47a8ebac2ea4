/*
 * Turns commands, dialogs and the two boxes on the bar into text formats and puts them on the text
 * at hand: that of the open editor, or else the selected text objects. Reading goes through
 * current(), which keeps its result for one turn of the event loop, or through now(), which reads
 * afresh. Changing goes through apply() when all letters get the same values, and through
 * changeRuns() when each run steps from its own. Both hand the edit to change() and its error to
 * tell(), which returns the focus to the view and refreshes the boxes.
 */
#include "editor/text/formatcommands.h"

#include <QLineEdit>
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "commandnames.h"
#include "corvan2/flow/frames/beginedit.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkselcase.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/layout/dkreflow.h"
#include "dkd/layout/dktlshow.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkvisplaces.h"
#include "editor/text/fontbrowser.h"
#include "editor/text/formatdialogs.h"
#include "editor/text/missingchars.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"
#include "platform/resource.h"
#include "platform/typednumber.h"
#include "sevo/document/docrestrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/barfield.h"
#include "utils/fontlist.h"
#include "utils/msgbox.h"
#include "utils/objectcolour.h"
#include "utils/prefs.h"

namespace {

// A command that switches something on and off again.
struct Switch {
  int command;
  const char* name;
  // A value on which the letters do not agree is absent and counts as off, so the command then
  // switches it on for all of them.
  bool (*isOn)(const DKTLFormat& format);
  void (*set)(DKTLFormat& format, bool on);
};
constexpr Switch kSwitches[] = {
    {Cmd::Bold, "Bold", [](const DKTLFormat& format) { return format.bold.value_or(false); },
     [](DKTLFormat& format, bool on) { format.bold = on; }},
    {Cmd::Italic, "Italic", [](const DKTLFormat& format) { return format.italic.value_or(false); },
     [](DKTLFormat& format, bool on) { format.italic = on; }},
    {Cmd::Underline, "Underline", [](const DKTLFormat& format) { return format.underline && format.underline->on; },
     [](DKTLFormat& format, bool on) { format.underline = {.on = on}; }},
    {Cmd::Strikethrough, "Strikethrough", [](const DKTLFormat& format) { return format.strike && format.strike->on; },
     [](DKTLFormat& format, bool on) { format.strike = {.on = on}; }},
    {Cmd::Superscript, "Superscript", [](const DKTLFormat& format) { return format.script == 1; },
     [](DKTLFormat& format, bool on) { format.script = on ? 1 : 0; }},
    {Cmd::Subscript, "Subscript", [](const DKTLFormat& format) { return format.script == -1; },
     [](DKTLFormat& format, bool on) { format.script = on ? -1 : 0; }},
};
const Switch& switchOf(int command) {
  // The result is used without a test, so the command must be in the table. The constructor
  // registers OnStyle() from that same table.
  return *std::find_if(std::begin(kSwitches), std::end(kSwitches),
                       [command](const Switch& each) { return each.command == command; });
}

constexpr const char* kSizes[] = {"4",  "6",  "8",  "9",  "10", "12", "14", "16", "18",
                                  "20", "22", "24", "26", "28", "36", "48", "72"};
constexpr double kLeastSize = 1, kMostSize = 2000;
// At 12 points one step is 0.12 points.
constexpr double kSpacingStep = 0.01;  // of the size

// The sizes of the list; beyond it and between small ones a point.
double nextSize(double size, bool larger) {
  size = std::round(size * 10) / 10;  // as the bar shows it: letters of 9.96 are of 10
  // From 9.5 this gives 10 or 9, from 10 it gives 11 or 9.
  double next = larger ? std::floor(size) + 1 : std::max(std::ceil(size) - 1, kLeastSize);
  if (size < 12 || size > 72) return std::min(next, kMostSize);
  const auto value = [](const char* text) { return std::atof(text); };
  // The list ascends: upwards the first larger size is returned, downwards the last smaller one
  // remains. So 36 goes to 48 or 28. From 72 upwards nothing is found and the point from above
  // counts, 73.
  for (const char* each : kSizes) {
    if (larger && value(each) > size + 0.05) return value(each);
    if (!larger && value(each) < size - 0.05) next = value(each);
  }
  return next;
}

// Of a size as the profile has it.
QString sizeText(const std::string& size) {
  // The profile writes a point; the user sees the decimal sign of his locale.
  return QString::fromStdString(size).replace(u'.', QLocale().decimalPoint());
}

// Between two words, or at the edge of one, a command means what comes next.
bool isInWord(const DKTLSelection& caret) {
  return caret.last > 0 && dkTLCharIsInWord(*caret.story, caret.last - 1) && dkTLCharIsInWord(*caret.story, caret.last);
}

// Letters that differ, and those without a fill or a line, begin with no colour.
ColourValue valueOf(const std::optional<DKTLPaint>& paint) {
  if (!paint) return ColourValue(ColourValue::State::NoValue);
  return paint->on ? makeColourValue(paint->colour) : ColourValue(ColourValue::State::None);
}

}  // namespace

FormatCommands::FormatCommands(CMainFrame& frame, const TextEditors& editors)
    : frame_(frame), editors_(editors), objects_(frame) {
  using Me = FormatCommands;
  for (const Switch& each : kSwitches) CommandRange(each.command, each.command, &Me::OnStyle, &Me::OnUpdateStyle);
  for (const int id : {Cmd::FontBrowser, Cmd::Fonts}) Command(id, &Me::OnFonts, &Me::OnUpdateText);
  Command(Cmd::Shortcuts, &Me::OnShortcuts);
  Command(Cmd::FontSize, &Me::OnFontSize, &Me::OnUpdateSize);
  Command(Cmd::LetterSpacing, &Me::OnSpacing, &Me::OnUpdateText);
  Command(Cmd::HorizontalScale, &Me::OnScale, &Me::OnUpdateText);
  Command(Cmd::TextRise, &Me::OnRise, &Me::OnUpdateText);
  // The handlers take the id just before StrikethroughOptions for the underline, so the two must
  // stay neighbours. The ranges below rely on their order in the same way.
  CommandRange(Cmd::StrikethroughOptions - 1, Cmd::StrikethroughOptions, &Me::OnLineOptions, &Me::OnUpdateLineOptions);
  CommandRange(Cmd::IncreaseFontSize - 1, Cmd::IncreaseFontSize, &Me::OnSizeStep, &Me::OnUpdateSize);
  CommandRange(Cmd::IncreaseLetterSpace, Cmd::IncreaseLetterSpace + 1, &Me::OnSpacingStep, &Me::OnUpdateText);
  CommandRange(Cmd::UpperCase, Cmd::UpperCase + 2, &Me::OnCase, &Me::OnUpdateSelected);
  for (TextEditor* each : {&editors.GetText(), &editors.GetPlus()}) each->chooseColour = [this] { OnColour(); };
  makeBoxes();
  connect(&frame, &CMainFrame::Idle, this, &FormatCommands::showState);
  connect(&GetWishes(), &Wishes::AskTextFont, this, [this](QString& name) {
    // A copy, because the lines below may put another format in its place. now() must also come
    // before hasText_ is read, since it sets it.
    DKTLFormat format = now();
    const DKTLSelection* at = editors_.Get().IsOpen() ? editors_.Get().GetSelection() : nullptr;
    if (hasText_ && !format.font && at && !at->empty())  // of several fonts the first one
      format = dkTLSelectGetFormat({at->story, at->begin(), at->begin() + 1});
    if (hasText_ && format.font && *format.font) name = QString::fromStdString((*format.font)->wish().name);
  });
  connect(&GetWishes(), &Wishes::AskTextSize, this, [this](double& size) {
    const DKTLFormat& format = now();
    // 0 tells who asks that the letters have several sizes; without text his value stays
    // untouched.
    if (hasText_) size = format.size.value_or(0);
  });
  connect(&GetWishes(), &Wishes::AskStoryText, this, [this](QString& text) {
    const DKTLSelection* at = editors_.Get().IsOpen() ? editors_.Get().GetSelection() : nullptr;
    if (!at) return;
    // The whole story, whatever part of it is selected.
    const DKTLSelection whole{at->story, 0, static_cast<std::uint32_t>(at->story->chars.size())};
    text = QString::fromStdU16String(dkTLSelectionGetText(whole));
  });
  connect(&GetWishes(), &Wishes::AskTextColours, this, [this](ColourPair& colours) {
    const DKTLFormat& format = current();
    // Colours of selected objects are not reported here, only those of text in an editor.
    if (hasText_ && !ofObjects_) colours = coloursOf(format);
  });
}

// ---- What a command acts on

static void merge(DKTLFormat& format, const DKTLFormat& other) {
  // Only values that are present overwrite, so the later choice wins and the rest stays. A member
  // that is not listed below would get lost when formats for the next letters are joined.
  const auto take = [](auto& member, const auto& value) {
    if (value) member = value;
  };
  take(format.font, other.font);
  take(format.size, other.size);
  take(format.rise, other.rise);
  take(format.letterSpace, other.letterSpace);
  take(format.wordSpace, other.wordSpace);
  take(format.scale, other.scale);
  take(format.bold, other.bold);
  take(format.italic, other.italic);
  take(format.underline, other.underline);
  take(format.strike, other.strike);
  take(format.script, other.script);
  take(format.fill, other.fill);
  take(format.stroke, other.stroke);
  take(format.lineWidth, other.lineWidth);
}

// Update handlers ask for this many times in a row, so the result is kept until the timer of 0 ms
// runs, or until another editor is open. The reference leads to a member that the next reading
// overwrites: who opens a dialog or edits in between needs a copy.
const DKTLFormat& FormatCommands::current() {
  const TextEditor* open = editors_.Get().IsOpen() ? &editors_.Get() : nullptr;
  // Both exchanges must happen on every call, so this one stands outside the condition below,
  // where it might be skipped.
  const bool isSame = std::exchange(of_, open) == open;
  if (std::exchange(known_, true) && isSame) return current_;
  QTimer::singleShot(0, this, [this] { known_ = false; });
  current_ = {};
  ofObjects_ = false;
  if (editors_.Get().IsOpen()) {
    const DKTLSelection* selection = editors_.Get().GetSelection();
    // New text has no selection yet but counts as text, so that its format can be chosen before
    // the first letter.
    hasText_ = selection || editors_.Get().IsNew();
    if (selection) current_ = dkTLSelectGetFormat(*selection);
    // Formats chosen at the caret lie over those of the letters there, so a switch shows as on
    // before anything is typed.
    if (const DKTLFormat* next = editors_.Get().GetNextFormat()) merge(current_, *next);
    return current_;
  }
  // Also marks the first text in the loop below: that one sets current_, and the others only
  // narrow it down.
  hasText_ = false;
  const TextObjects::Selected selected = objects_.Get();
  ofObjects_ = !selected.all.empty();
  for (const DKTLSelection& range : selected.texts) {
    const DKTLFormat format = dkTLSelectGetFormat(range);
    std::exchange(hasText_, true) ? dkTLFormatKeepCommon(current_, format) : void(current_ = format);
  }
  return current_;
}

// For commands, which must not act on a format that was read earlier in the same turn.
const DKTLFormat& FormatCommands::now() {
  known_ = false;
  return current();
}

// New text is black.
ColourPair FormatCommands::coloursOf(const DKTLFormat& format) const {
  if (editors_.Get().IsNew() && !format.fill) return {makeColourValue(DKRGB{}), ColourValue(ColourValue::State::None)};
  return {valueOf(format.fill), valueOf(format.stroke)};
}

bool FormatCommands::canFormat() {
  if (!frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY)) return false;
  // Called for its effect on hasText_, which is stale until then.
  current();
  return hasText_;
}

// ---- Changing it

void FormatCommands::apply(const char* name, const DKTLFormat& wanted) {
  // A copy, since the dialog below may put another font into it.
  DKTLFormat format = wanted;
  const DKTLSelection* selection = editors_.Get().IsOpen() ? editors_.Get().GetSelection() : nullptr;
  // At a caret outside a word no letter changes; the format waits in the editor for what is typed
  // next. A caret inside a word goes on to change() like a selection.
  if (editors_.Get().IsOpen() && (!selection || (selection->empty() && !isInWord(*selection)))) {
    // Joined with what already waits, so that Bold and then Italic give both.
    DKTLFormat next = editors_.Get().GetNextFormat() ? *editors_.Get().GetNextFormat() : DKTLFormat();
    merge(next, format);
    editors_.Get().SetNextFormat(next);
    return leaveBoxes();
  }
  // Who chooses a font is told what it lacks; bold and italic letters may come from several.
  istr missing;
  int error = change(
      name, [&](DKTLSelection& range) { return dkTLSelectSetFormat(range, format, format.font ? &missing : nullptr); });
  if (!missing.empty()) {
    vnkErrorClear();
    MissingCharsDlg dialog(*format.font, missing, &frame_);
    // Three answers are possible: Accepted takes the font of the dialog, Rejected makes no second
    // change and reports no error, and any other one keeps the font first wanted.
    const int answer = dialog.DoModal();
    if (answer == QDialog::Accepted) format.font = dialog.GetFont();
    // Passes no place for missing letters this time, so the question is not asked twice.
    const auto set = [&](DKTLSelection& range) { return dkTLSelectSetFormat(range, format); };
    error = answer == QDialog::Rejected ? 0 : change(name, set);
  }
  tell(error);
}

// Must also be called with 0: it then shows no message but still gives the focus back and
// refreshes the boxes.
void FormatCommands::tell(int error) {
  if (error) {
    vnkErrorClear();
    showMessage(translated(error == VNK_NOT_AVAILABLE
                               ? "The fonts required to produce that text style are not available.\nTry using a "
                                 "different font."
                               : "The text could not be changed."));
  }
  leaveBoxes();
}

// The callback gets a range that it may alter and returns 0 or an error code. Commands thus need
// not know whether the text is in an editor or in selected objects.
int FormatCommands::change(const char* name, const Change& change) {
  return editors_.Get().IsOpen() ? editors_.Get().ChangeLetters(name, change) : objects_.Edit(name, change);
}

// Each run of letters that look alike takes its own step.
void FormatCommands::changeRuns(const char* name, const std::function<void(DKTLFormat& format)>& step) {
  tell(change(name, [&](DKTLSelection& range) {
    const std::vector<DKTLChar>& chars = range.story->chars;
    // Goes from the back to the front, so the places still to come keep their indices. With the
    // styles A A B, the run 2 to 3 comes first and then 0 to 2. An empty range has no run and
    // gives 0.
    for (std::uint32_t end = range.end(), first = end; first > range.begin(); end = first) {
      while (first > range.begin() && chars[first - 1].style == chars[end - 1].style) --first;
      DKTLSelection run{range.story, first, end};
      const DKTLFormat now = dkTLSelectGetFormat(run);
      DKTLFormat format;
      // The step sees only size and letter space and must reset the one that it does not change,
      // or that would be written again as a value of its own.
      format.size = now.size;
      format.letterSpace = now.letterSpace;
      step(format);
      if (const int error = dkTLSelectSetFormat(run, format)) return error;
    }
    return 0;
  }));
}

void FormatCommands::OnStyle(int id) {
  const Switch& chosen = switchOf(id);
  DKTLFormat format;
  // Superscript and subscript share one member, so switching one on replaces the other.
  chosen.set(format, !chosen.isOn(now()));
  apply(chosen.name, format);
}

void FormatCommands::OnUpdateStyle(CCmdUI& ui) {
  ui.Enable(canFormat());
  ui.SetCheck(ui.enabled() && switchOf(ui.m_nID).isOn(current()));
}

// ---- Sizes, distances and case

void FormatCommands::OnUpdateText(CCmdUI& ui) {
  ui.Enable(canFormat());
}

// Some documents let no text be made larger or smaller.
void FormatCommands::OnUpdateSize(CCmdUI& ui) {
  ui.Enable(canFormat() && !GetDocUserRestriction("NoTextResize"));
}

void FormatCommands::OnUpdateSelected(CCmdUI& ui) {
  // Asks the editors alone; selected text objects do not enable these commands, unlike those that
  // use canFormat().
  ui.Enable(editors_.Get().CanChange() && editors_.Get().HasSelection());
}

// There people choose the very font, and not only its family.
void FormatCommands::OnFonts() {
  // Copied because the event loop runs during the dialog, and current_ may be read anew meanwhile.
  const DKTLFormat format = now();
  QString words = editors_.Get().GetSelectedText();
  if (!editors_.Get().IsOpen()) {
    // The space keeps the last word of one text apart from the first of the next.
    for (const DKTLSelection& range : objects_.Get().texts)
      words += QString::fromStdU16String(dkTLSelectionGetText(range)) + u' ';
  }
  // With several fonts the name is empty, and the dialog begins without a chosen family.
  FontDlg dialog(words, format.font ? dkFontGetReadableName(*format.font) : std::string(), &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  DKFont* font = LoadFont(GetActiveDKDoc(), dialog.GetChoice());
  if (!font) return void(showErrorMessage(translated("The font cannot be used.")));
  // Bold and italic follow the chosen font, so that the format does not contradict it.
  const DKFontStyle style = dkFontGetStyleCode(font);
  // Stored before the change, so the choice is remembered even if the text stays as it was.
  GetTalvekPreferences().fontName = stripSubsetTag(dialog.GetChoice().name);
  apply("Font", {.font = font, .bold = dkFontStyleIsBold(style), .italic = dkFontStyleIsItalic(style)});
}

void FormatCommands::OnFontSize() {
  CFontSizeDlg dialog(now().size, &frame_);
  if (dialog.DoModal() == QDialog::Accepted && dialog.Get(0)) apply("Font Size", {.size = dialog.Get(0)});
}

// No value stays no value, so letters that differ do not show up as 0 in the dialogs.
static std::optional<double> times(std::optional<double> value, double factor) {
  return value ? std::optional(*value * factor) : std::nullopt;
}

void FormatCommands::OnSpacing() {
  // The dialog works in thousandths: 0.05 is shown as 50 and comes back as 0.05. A field left
  // empty changes nothing, and two empty ones end the command.
  CLetterSpaceDlg dialog(times(now().letterSpace, 1000), times(now().wordSpace, 1000), &frame_);
  if (dialog.DoModal() != QDialog::Accepted || (!dialog.Get(0) && !dialog.Get(1))) return;
  apply("Letter Spacing", {.letterSpace = times(dialog.Get(0), 0.001), .wordSpace = times(dialog.Get(1), 0.001)});
}

void FormatCommands::OnScale() {
  // Shown in percent, so a scale of 1 is 100. The rise below is handled alike.
  CHorizScaleDlg dialog(times(now().scale, 100), &frame_);
  if (dialog.DoModal() == QDialog::Accepted && dialog.Get(0))
    apply("Horizontal Scale", {.scale = times(dialog.Get(0), 0.01)});
}

void FormatCommands::OnRise() {
  CTextRiseDlg dialog(times(now().rise, 100), &frame_);
  if (dialog.DoModal() == QDialog::Accepted && dialog.Get(0)) apply("Text Rise", {.rise = times(dialog.Get(0), 0.01)});
}

// May be null, for which OnColour() tests before it uses the page.
DKPage* FormatCommands::getPage() const {
  return editors_.Get().IsOpen() ? dkDocGetPage(GetActiveDKDoc(), editors_.Get().GetPage()) : objects_.Get().page;
}

void FormatCommands::OnColour() {
  ObjectColourDialog dialog(coloursOf(now()), now().lineWidth, GetDocUserRestriction("RestrictColours"), &frame_);
  dialog.ShowForText();
  if (dialog.DoModal() != QDialog::Accepted) return;
  DKPage* page = getPage();
  if (!page) return;
  // Keeps two cases apart: None switches the paint off, while NoValue without a swatch gives
  // nothing and leaves the letters their own colours.
  const auto chosen = [&](const ChosenColour& colour) -> std::optional<DKTLPaint> {
    using State = ColourValue::State;
    if (colour.value.state() == State::None) return DKTLPaint{false, {}};
    if (colour.value.state() == State::NoValue && !colour.IsSwatch()) return std::nullopt;
    return DKTLPaint{true, colour.Get(page), colour.converts()};
  };
  const DKTLFormat format{
      .fill = chosen(dialog.GetFill()), .stroke = chosen(dialog.GetLine()), .lineWidth = dialog.GetWidth()};
  // A dialog closed without any choice makes no edit.
  if (!dkTLFormatIsEmpty(format)) apply("Colour", format);
}

// Returns a reference into the format, which must therefore outlive the result.
static const std::optional<DKTLLineStyle>& lineOf(const DKTLFormat& format, int command) {
  return command == Cmd::StrikethroughOptions ? format.strike : format.underline;
}

void FormatCommands::OnUpdateLineOptions(CCmdUI& ui) {
  // OnLineOptions() takes the value out of this optional, so the command has to be disabled while
  // there is no line.
  ui.Enable(canFormat() && lineOf(current(), ui.m_nID) && lineOf(current(), ui.m_nID)->on);
}

void FormatCommands::OnLineOptions(int id) {
  const DKTLFormat format = now();
  const bool strike = id == Cmd::StrikethroughOptions;
  const ColourValue text = format.fill ? makeColourValue(format.fill->colour) : ColourValue();
  // Where the sizes differ, the dialog reckons with 12.
  CDecorationDlg dialog(*lineOf(format, id), strike, format.size.value_or(12), text, &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  const DKTLLineStyle style = dialog.GetStyle(getPage());
  strike ? apply("Strikethrough", {.strike = style}) : apply("Underline", {.underline = style});
}

void FormatCommands::OnShortcuts() {
  CShortcuts(&frame_).DoModal();
}

void FormatCommands::OnSizeStep(int id) {
  changeRuns("Font Size", [id](DKTLFormat& format) {
    // Leaves the size as the only value to be written. A run without a size of its own gets an
    // empty format.
    format.letterSpace.reset();
    if (format.size) format.size = nextSize(*format.size, id == Cmd::IncreaseFontSize);
  });
}

void FormatCommands::OnSpacingStep(int id) {
  changeRuns("Letter Spacing", [id](DKTLFormat& format) {
    format.size.reset();
    // No value counts as 0, so the first steps give 0.01 or -0.01.
    format.letterSpace =
        format.letterSpace.value_or(0) + (id == Cmd::IncreaseLetterSpace ? kSpacingStep : -kSpacingStep);
  });
}

void FormatCommands::OnCase(int id) {
  // UpperCase + 1 becomes the mode after Upper, and so on: the ids and IstrCase must keep the same
  // order.
  const auto mode = static_cast<IstrCase>(id - Cmd::UpperCase + static_cast<int>(IstrCase::Upper));
  tell(change("Change Case", [mode](DKTLSelection& range) { return dkTLSelectChangeCase(range, mode); }));
}

// ---- Font and size on the bar

void FormatCommands::makeBoxes() {
  fonts_ = new CCustFontComboBox;
  fonts_->setToolTip(translated("Font"));
  frame_.AddBarControl("fontName", fonts_);
  // Qt sends activated only for a choice of the user, so showState() can set the box without
  // changing any text.
  connect(fonts_, &QComboBox::activated, this, &FormatCommands::fontChosen);
  connect(fonts_->lineEdit(), &QLineEdit::returnPressed, this, &FormatCommands::fontChosen);

  sizes_ = new QComboBox;
  sizes_->setLineEdit(new BarField);
  // A typed size is used but does not become an entry of the list.
  sizes_->setInsertPolicy(QComboBox::NoInsert);
  // Otherwise a typed 1 could be completed to 10 or 12.
  sizes_->setCompleter(nullptr);
  sizes_->setFixedWidth(64);
  sizes_->setMaxVisibleItems(static_cast<int>(std::size(kSizes)));
  sizes_->setToolTip(translated("Font size"));
  for (const char* size : kSizes) sizes_->addItem(size);
  frame_.AddBarControl("fontSize", sizes_);
  connect(sizes_, &QComboBox::activated, this, &FormatCommands::sizeChosen);
  connect(sizes_->lineEdit(), &QLineEdit::returnPressed, this, &FormatCommands::sizeChosen);
}

// New text begins with what was chosen last.
void FormatCommands::fontChosen() {
  const FontVariation choice = fonts_->GetChoice();
  // Loaded before the preference is set, so a font that cannot be used is not remembered.
  DKFont* font = LoadFont(GetActiveDKDoc(), choice);
  if (!font) {
    SetStatusText(translated("The font cannot be used."));
    return leaveBoxes();
  }
  TalvekPreferences& prefs = GetTalvekPreferences();
  (fillsForms() ? prefs.textPlusFontName : prefs.fontName) = stripSubsetTag(choice.name);
  // With Text Plus and no text at hand the preference is all that changes.
  if (fillsForms() && !canFormat()) return leaveBoxes();
  DKTLFormat format;
  format.font = font;
  apply("Font", format);
}

void FormatCommands::sizeChosen() {
  // What is no number counts as 0, falls below the least size, and leaveBoxes() then shows the old
  // size again.
  const double size = TypedNumber(sizes_->currentText()).value_or(0);
  if (size < kLeastSize || size > kMostSize) return leaveBoxes();
  TalvekPreferences& prefs = GetTalvekPreferences();
  (fillsForms() ? prefs.textPlusFontSize : prefs.fontSize) = vnkFtoa(size, 1);
  if (fillsForms() && !canFormat()) return leaveBoxes();
  DKTLFormat format;
  format.size = size;
  apply("Font Size", format);
}

// Typing goes on in the text, and the fields show what is there now.
void FormatCommands::leaveBoxes() {
  // The focus has to leave first: showState() returns early while one of the boxes has it. The
  // format is forgotten because it may just have changed.
  frame_.GetSevoView().setFocus();
  known_ = false;
  showState();
}

// Text Plus has a font of its own, for all that it fills in from then on.
bool FormatCommands::fillsForms() const {
  return frame_.GetSevoView().GetToolMode() == CTalvekSevoView::TextPlusTool &&
         frame_.GetActiveDocument().CheckPermission(DK_PERM_FILL_FORMS);
}

void FormatCommands::showState() {
  // Text Plus keeps the boxes usable even without text, since they then set its preferences.
  const bool fills = fillsForms(), on = fills || canFormat();
  for (QComboBox* box : {static_cast<QComboBox*>(fonts_), sizes_}) box->setEnabled(on);
  if (fonts_->hasFocus() || sizes_->hasFocus()) return;  // somebody types there
  const TalvekPreferences& prefs = GetTalvekPreferences();
  const std::string &usualFont = fills ? prefs.textPlusFontName : prefs.fontName,
                    &usualSize = fills ? prefs.textPlusFontSize : prefs.fontSize;
  // No text to describe, so the boxes show what the next field will be filled in with.
  if (fills && !canFormat()) {
    fonts_->SelectFont(usualFont);
    return ShowChoice(sizes_, sizeText(usualSize));
  }
  const DKTLFormat& format = current();
  // New text shows the preferences wherever it has no value of its own yet.
  const bool fresh = editors_.Get().IsNew() && on;
  const std::string name = format.font ? dkFontGetReadableName(*format.font) : std::string();
  // In this order: nothing while disabled, the common font, the usual font for new text, and
  // nothing for several fonts, which the next line puts in words.
  fonts_->SelectFont(!on ? std::string_view() : !name.empty() ? name : fresh ? usualFont : std::string_view());
  if (on && hasText_ && !fresh && !format.font) fonts_->setEditText(translated("No Common Font"));
  const QString size = !on           ? QString()
                       : format.size ? sizeText(vnkFtoa(*format.size, 1))
                       : fresh       ? sizeText(usualSize)
                                     : QString();
  // This runs at every idle moment, so the field is touched only when its text differs.
  if (size != sizes_->currentText()) ShowChoice(sizes_, size);
}
