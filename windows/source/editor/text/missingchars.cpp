/*
 * Looks for a font that has all the letters in missing_. The constructor selects the font kept in
 * the profile and calls test() once; each new choice calls it again. test() loads the font, and OK
 * stays off while a letter is lacking.
 */
#include "editor/text/missingchars.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QPushButton>

#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontextend.h"
#include "global/vnkutils.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "utils/appservices.h"

namespace {
constexpr char kLastFontKey[] = "MissingCharsDialog/LastFontUsed";
}

MissingCharsDlg::MissingCharsDlg(const DKFont* font, istrview missing, QWidget* parent)
    : CDialog("MissingCharacters", parent), missing_(missing), fonts_(Item<CCustFontComboBox>("fonts")) {
  const std::string name = dkFontGetReadableName(font);
  if (!name.empty())
    Item<QLabel>("message")->setText(
        translated("The font \"%1\" does not contain all the characters needed.").arg(QString::fromStdString(name)));
  Item<QLabel>("letters")->setText(QString::fromStdU16String(missing_));
  fonts_->SelectFont(profile().value(kLastFontKey).toString().toStdString());
  OnUser("fonts", [this] { test(); });
  connect(Item<QPushButton>("ignore"), &QPushButton::clicked, this, [this] { End(kIgnore); });
  test();
}

void MissingCharsDlg::test() {
  const FontVariation choice = fonts_->GetChoice();
  chosen_ = LoadFont(GetActiveDKDoc(), choice);
  const bool suits = chosen_ && dkFontFindMissing(chosen_, missing_).empty();
  // The note shows only for a font that was loaded but lacks letters. One that can't be loaded
  // turns OK off without it.
  item("lacks")->setVisible(chosen_ && !suits);
  buttons()->button(QDialogButtonBox::Ok)->setEnabled(suits);
  if (suits) profile().setValue(kLastFontKey, QString::fromStdString(choice.name));
}
