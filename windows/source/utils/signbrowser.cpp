/*
 * Leads from a list of fonts to a grid of one font's signs and on to the texts about the selected
 * sign. Begin fills the list, ShowFont picks an entry, showChosen loads its signs into signs_, and
 * search passes those of all_ that fit the typed text to the grid. The grid, all_ and GetSign
 * share places in signs_.list(), so these numbers hold only until another font is loaded. After
 * Forget, Begin has to run again.
 */
#include "utils/signbrowser.h"

#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>
#include <numeric>

#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/font/dkinstalledfonts.h"
#include "global/charsearch.h"
#include "global/ichartype.h"
#include "global/vnkutils.h"
#include "platform/form.h"
#include "platform/resource.h"
#include "utils/appservices.h"
#include "utils/qttext.h"

namespace {

bool isSeparator(const QComboBox& box, int index) {
  return !box.itemData(index).isValid();
}

// For a sign of the document, sign.font must be set. An installed font without a face, or with one
// that isn't TrueType, counts as Type 1 compact.
QString kindOf(const DKFontSigns& signs, const DKFontSign& sign) {
  if (signs.installed()) {
    const DKFontGlyph glyph = signs.GetGlyph(sign);
    return translated(glyph.face && glyph.face->isTrueType() ? "Truetype" : "Type 1 compact") + u' ' +
           translated("System Font");
  }
  DKFontListEntry entry;
  entry.dict = sign.font->dict();
  const QString type = translated(dkFontListGetTypeText(entry));
  return type + u' ' + translated(dkFontListEntryIsEmbedded(entry) ? "Embedded Font" : "System Font");
}

}  // namespace

// The controls are dereferenced and kept as references, so the form must have them all and outlive
// this object.
SignBrowser::SignBrowser(Form& form, QObject* parent, bool installed)
    : QObject(parent),
      form_(form),
      fonts_(*form.Item<QComboBox>("font")),
      grid_(*form.Item<GlyphGrid>("signs")),
      search_(*form.Item<QLineEdit>("search")),
      installed_(installed) {
  fonts_.setItemDelegate(new FontDelegate(&fonts_));
  fonts_.setMaxVisibleItems(20);
  search_.setClearButtonEnabled(true);
  connect(&fonts_, &QComboBox::currentIndexChanged, this, [this] { showChosen(); });
  connect(form.Item<QPushButton>("previous"), &QPushButton::clicked, this, [this] { step(-1); });
  connect(form.Item<QPushButton>("next"), &QPushButton::clicked, this, [this] { step(1); });
  connect(&search_, &QLineEdit::textChanged, this, [this] { search(); });
  form.Item<QPushButton>("invert")->setCheckable(true);
  connect(form.Item<QPushButton>("invert"), &QPushButton::toggled, &grid_, &GlyphGrid::SetInverted);
  connect(&grid_, &GlyphGrid::Selected, this, [this] {
    UpdateTexts();
    Q_EMIT SignSelected();
  });
}

void SignBrowser::fill() {
  // Clearing and adding can move the current index, and each move would run showChosen on a
  // half-filled list.
  const QSignalBlocker quiet(&fonts_);
  fonts_.clear();
  const auto add = [this](const std::vector<FontFamily>& families) {
    for (const FontFamily& family : families) {
      for (const FontVariation& each : family.variations) {
        // A family "Sans" with the style Bold is listed as "Sans Bold", with Book just as "Sans".
        const bool plain = each.style.isEmpty() || each.style == u"Regular" || each.style == u"Book";
        fonts_.addItem(plain ? family.name : family.name + u' ' + each.style, QVariant::fromValue(each));
      }
    }
  };
  add(GetDocumentFamilies(GetActiveDKDoc()));
  if (!installed_) return;
  // Without document fonts there is no separator, so entry 0 is a font, as ShowFont's fallback
  // needs it.
  if (fonts_.count()) fonts_.insertSeparator(fonts_.count());
  add(GetInstalledFamilies());
}

void SignBrowser::Begin(const std::string& font) {
  fill();
  ShowFont(font);
}

void SignBrowser::Forget() {
  grid_.Show(nullptr, {});
  signs_ = {};
  all_.clear();
}

void SignBrowser::ShowFont(const std::string& name) {
  const std::string_view plain = stripSubsetTag(name);
  const std::string key = dkFontNameKey(name);
  int best = fonts_.count() ? 0 : -1;
  bool exact = false;
  // Counting down makes the earliest of equal matches win, so a document font beats an installed
  // one. An equal name without its subset tag beats an equal key: once `exact` is set, matches by
  // key alone are passed over.
  for (int i = fonts_.count(); i-- > 0;) {
    if (isSeparator(fonts_, i)) continue;
    const auto each = fonts_.itemData(i).value<FontVariation>();
    const bool same = stripSubsetTag(each.name) == plain;
    if (!same && (exact || dkFontNameKey(each.name) != key)) continue;
    best = i;
    exact |= same;
  }
  {
    // Setting the index that is already current emits no signal, though the list may be new. So
    // the signal is blocked and showChosen runs once either way.
    const QSignalBlocker quiet(&fonts_);
    fonts_.setCurrentIndex(best);
  }
  showChosen();
}

void SignBrowser::step(int by) {
  int index = fonts_.currentIndex() + by;
  // With fonts at 0 to 2 and the separator at 3, a step of 1 from 2 lands on 4. Past either end
  // nothing changes.
  if (index > 0 && index < fonts_.count() && isSeparator(fonts_, index)) index += by;
  if (index >= 0 && index < fonts_.count()) fonts_.setCurrentIndex(index);
}

void SignBrowser::showChosen() {
  const int index = fonts_.currentIndex();
  int number = 0, count = 0;
  // Separators don't count: with one at 3, the entry at 4 is number 4. Without fonts both numbers
  // are 0 and both buttons are off.
  for (int i = 0; i < fonts_.count(); ++i) {
    if (isSeparator(fonts_, i)) continue;
    ++count;
    if (i <= index) ++number;
  }
  form_.Item<QLabel>("count")->setText(QStringLiteral("%1/%2").arg(number).arg(count));
  form_.Enable({"previous"}, number > 1);
  form_.Enable({"next"}, number < count);
  // The grid was given a pointer to signs_ and places in it, so it is emptied before signs_ is
  // replaced.
  grid_.Show(nullptr, {});
  font_ = index < 0 ? FontVariation() : fonts_.itemData(index).value<FontVariation>();
  signs_ = font_.installed      ? DKFontSigns(*font_.installed)
           : font_.name.empty() ? DKFontSigns()
                                : DKFontSigns(GetActiveDKDoc(), font_.name);
  all_.resize(signs_.list().size());
  std::iota(all_.begin(), all_.end(), std::size_t{0});
  // A receiver may call ShowOnly here; all_ is then already narrowed when search runs below.
  Q_EMIT FontShown();
  search();
}

void SignBrowser::ShowOnly(std::vector<std::size_t> places) {
  all_ = std::move(places);
  search();
}

istr SignBrowser::textOf(const DKFontSign& sign) const {
  // getText is asked only about signs that have a font. An empty result keeps a sign out of both
  // kinds of search.
  if (sign.font && getText) return getText(sign);
  return sign.character || sign.font ? signs_.GetText(sign) : istr();
}

// With signs of several letters that have one of them, as ligatures do.
void SignBrowser::ShowTyped() {
  const istr typed = search_.text().toStdU16String();
  std::vector<std::size_t> places;
  // Signs come in the order of the typed letters, each once. For "fi" those with an f come first,
  // the ligature among them, then the rest with an i. A space finds nothing.
  for (std::size_t at = 0; at < typed.size();) {
    istr letter;
    istrAppend(letter, istrNext(typed, at));
    for (const std::size_t place : all_) {
      const bool known = std::ranges::find(places, place) != places.end();
      if (!known && letter != u" " && textOf(signs_.list()[place]).find(letter) != istr::npos) places.push_back(place);
    }
  }
  grid_.Show(&signs_, std::move(places));
}

void SignBrowser::search() {
  const istr typed = search_.text().trimmed().toStdU16String();
  if (typed.empty()) {
    grid_.Show(&signs_, all_);
    return Q_EMIT Missing(0);
  }
  const VNKCharSearch wanted(typed);
  std::vector<std::pair<int, std::size_t>> found;
  for (const std::size_t place : all_) {
    const DKFontSign& sign = signs_.list()[place];
    const istr text = textOf(sign);
    std::size_t at = 0;
    const int rate = text.empty() ? -1 : wanted.Rate(istrNext(text, at));
    // istrNext has moved `at` past one character, so only signs that stand for a single character
    // fit. Lower rates come first.
    if (rate >= 0 && at == text.size()) found.emplace_back(rate, place);
  }
  std::ranges::stable_sort(found, {}, &std::pair<int, std::size_t>::first);
  std::vector<std::size_t> places;
  for (const auto& [rate, place] : found) places.push_back(place);
  const bool none = places.empty();
  grid_.Show(&signs_, std::move(places));
  // FindAll is asked only where installed fonts are listed, too. If it gives characters, the grid
  // stays empty and the first of them is reported as missing; otherwise the typed text is taken
  // letter by letter.
  const std::vector<char32_t> elsewhere = none && installed_ ? wanted.FindAll() : std::vector<char32_t>();
  if (none && elsewhere.empty()) ShowTyped();
  Q_EMIT Missing(elsewhere.empty() ? 0 : elsewhere.front());
}

// The pointer leads into signs_ and lasts until showChosen or Forget replaces them.
const DKFontSign* SignBrowser::GetSign() const {
  const int place = grid_.GetSelected();
  return place < 0 ? nullptr : &signs_.list()[static_cast<std::size_t>(place)];
}

void SignBrowser::UpdateTexts() {
  const DKFontSign* sign = GetSign();
  QString glyph, character, kind;
  if (sign) {
    const QString name = QString::fromStdString(signs_.GetGlyphName(*sign));
    // A sign with a font shows its code, another one its character, or its glyph number where the
    // character is 0.
    const std::uint32_t code = sign->font ? sign->code.code : sign->character ? sign->character : sign->glyph;
    glyph = name.isEmpty() ? QString::number(code) : QStringLiteral("%1 (%2)").arg(name).arg(code);
    const istr text = getText ? getText(*sign) : signs_.GetText(*sign);
    for (std::size_t at = 0; at < text.size();) {
      const char32_t each = istrNext(text, at);
      if (!character.isEmpty()) character += u" + ";
      character += QStringLiteral("%1 (%2)").arg(QString::fromStdString(vnkCharName(each)),
                                                 QString::number(static_cast<uint>(each), 16).toUpper());
    }
    kind = kindOf(signs_, *sign);
  }
  form_.Item<QLabel>("glyph")->setText(glyph);
  form_.Item<QLabel>("character")->setText(character);
  form_.Item<QLabel>("kind")->setText(kind);
}
