/*
 * Shows the signs of a font and puts the chosen one into the text that is being edited. The
 * browser reports a selected sign or a missing character; the first sets the buttons, the second
 * leads to offerFonts, which looks for installed fonts that have it. What it finds is kept in
 * lacking_, the line for the user, and elsewhere_, the font to go to. insert() reads both the
 * browser's sign and elsewhere_, so the same button either changes the font or inserts. The dialog
 * is hidden and shown again rather than made anew, and follows the document's signals.
 */
#include "editor/text/charpalette.h"

#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include <algorithm>

#include "commandnames.h"
#include "dkd/font/dkinstalledfonts.h"
#include "editor/text/texteditor.h"
#include "global/ichartype.h"
#include "platform/resource.h"
#include "platform/windowplace.h"
#include "sevo/document/document.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"

namespace {

constexpr std::size_t kMostOffers = 3;

}  // namespace

InsertCharDialog::InsertCharDialog(CMainFrame& frame, TextEditor& editor)
    : CDialog("CharacterPalette", &frame), frame_(frame), editor_(editor), browser_(*this, this, true) {
  Command(Cmd::CharacterPalette, &InsertCharDialog::OnPalette, frame_.WhenOpen());
  auto* insert = Item<QPushButton>("insert");
  insert->setDefault(true);
  // Written with this->, for the local button named insert hides the method.
  connect(insert, &QPushButton::clicked, this, [this] { this->insert(); });
  connect(Item<QPushButton>("remap"), &QPushButton::clicked, this, [this] { remap(); });
  connect(&browser_.GetGrid(), &GlyphGrid::Chosen, this, [this] { this->insert(); });
  connect(&browser_, &SignBrowser::Missing, this, [this](char32_t character) { offerFonts(character); });
  connect(&browser_, &SignBrowser::SignSelected, this, [this] { updateButtons(); });
  auto* status = Item<QLabel>("status");
  status->setTextFormat(Qt::RichText);
  connect(status, &QLabel::linkActivated, this, [this](const QString& font) { browser_.ShowFont(font.toStdString()); });
  // No signal of the editor is connected here, so whether a sign can be inserted is asked again
  // when the program is idle.
  connect(&frame, &CMainFrame::Idle, this, [this] {
    if (isVisible()) updateButtons();
  });
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  connect(&document, &CTalvekSevoDoc::ContentGoing, this, [this] { browser_.Forget(); });
  // A hidden palette needs nothing, for OnPalette begins it anew when it is shown.
  connect(&document, &CTalvekSevoDoc::ContentLoaded, this, [this] {
    if (isVisible()) browser_.Begin(browser_.GetFont().name);
  });
  connect(&document, &CTalvekSevoDoc::ContentClosed, this, [this] { hide(); });
}

// With the font that is used in the text.
void InsertCharDialog::OnPalette() {
  // Whoever knows the font fills it in through the reference; otherwise it stays empty, and a
  // palette that is already open keeps its font.
  QString font;
  Q_EMIT GetWishes().AskTextFont(font);
  if (!isVisible() || !font.isEmpty()) browser_.Begin(font.toStdString());
  show();
  raise();
  activateWindow();
  browser_.GetSearch().setFocus();
  browser_.GetSearch().selectAll();
  updateButtons();
}

void InsertCharDialog::OnCancel() {
  keepWindowPlace(*this, objectName());
  hide();
  frame_.GetSevoView().setFocus();
}

void InsertCharDialog::updateButtons() {
  const bool may = editor_.IsOpen() && (editor_.IsNew() || editor_.CanChange());
  // Insert is also on when the font lacks the character but another has it, since the first press
  // then goes to that font.
  Enable({"insert"}, may && (browser_.GetSign() || !elsewhere_.empty()));
  Enable({"remap"}, browser_.GetSign() && browser_.GetSign()->font);
  item("remap")->setVisible(CommandRouter::IsBuilt(Cmd::RemapFonts));
  // lacking_ is kept while the hint stands in its place, and comes back once a text can be
  // changed.
  Item<QLabel>("status")->setText(may ? lacking_ : translated("Click into a text first"));
}

void InsertCharDialog::insert() {
  const DKFontSign* sign = browser_.GetSign();
  // This takes two presses. Say font A is shown and only B has the character: the first press
  // shows B, empties elsewhere_ and returns, and the second finds a sign and inserts it.
  if (!sign && !elsewhere_.empty()) {  // whoever inserts sees before what font it will have
    browser_.ShowFont(std::exchange(elsewhere_, {}));
    // Set after the change of font, for a Missing signal during it would reach offerFonts, which
    // clears lacking_.
    lacking_ =
        translated("This is %1. Insert takes the character from there.").arg(GetFamilyName(browser_.GetFont().name));
    return updateButtons();
  }
  // Return and a choice in the grid come here without the button, so its state has to be asked
  // for.
  if (!sign || !item("insert")->isEnabled()) return;
  editor_.InsertSign(
      [this, sign](bool vertical) { return browser_.GetSigns().Take(GetActiveDKDoc(), *sign, vertical); });
}

void InsertCharDialog::remap() {
  Q_EMIT GetWishes().RemapFont(QString::fromStdString(browser_.GetFont().name));
}

// The fonts that have what was looked for, as links.
void InsertCharDialog::offerFonts(char32_t character) {
  // Both are emptied first, so a character of 0 just takes the old offer away.
  lacking_.clear();
  elsewhere_.clear();
  if (character) {
    istr text;
    istrAppend(text, character);
    std::vector<const DKInstalledFont*> fonts;
    for (const DKInstalledFont& font : dkGetInstalledFontList()) {
      // Compares with the last font taken and no other, so it counts on the styles of a family
      // standing together in the list. A style without the character is passed over and the next
      // one gets its turn.
      const bool known = !fonts.empty() && fonts.back()->family == font.family;  // in another style
      if (!known && dkInstalledFontHasText(font, text)) fonts.push_back(&font);
    }
    // Those like the shown one first, and then those that have most.
    const bool serif = dkFontNameLooksSerif(browser_.GetFont().name);
    // False sorts before true, and the negative count puts the larger font first. With a serif
    // font shown, serif fonts of 3000 and 900 characters come before a sans serif one of 60000,
    // and a fixed one also goes to the second group.
    std::ranges::stable_sort(fonts, {}, [serif](const DKInstalledFont* font) {
      return std::pair(font->serif != serif || font->fixed, -static_cast<int>(font->characterCount));
    });
    if (fonts.size() > kMostOffers) fonts.resize(kMostOffers);
    if (!fonts.empty()) elsewhere_ = fonts.front()->name;
    QStringList offers;
    // The link carries the full name, which ShowFont is given, and shows the family. Both are
    // escaped, for the label reads rich text and a name with & or < would spoil it.
    for (const DKInstalledFont* font : fonts)
      offers += QStringLiteral("<a href=\"%1\">%2</a>")
                    .arg(QString::fromStdString(font->name).toHtmlEscaped(),
                         QString::fromStdString(font->family).toHtmlEscaped());
    const QString name = QString::fromStdString(vnkCharName(character)).toHtmlEscaped();
    // With no font to offer, the browser is told to show what was typed. If it has a sign after
    // that, lacking_ stays empty.
    if (offers.isEmpty()) browser_.ShowTyped();
    if (!browser_.GetSign())
      lacking_ = offers.isEmpty() ? translated("No installed font has %1").arg(name)
                                  : translated("%1 is in %2").arg(name, offers.join(u", "));
  }
  updateButtons();
}
