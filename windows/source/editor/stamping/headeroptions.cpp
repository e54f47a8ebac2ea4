/*
 * Holds the option dialogs behind the header and footer texts: page range, margins, font with
 * colours, Bates numbers, page numbers and dates. Each fills its fields from the profile when it
 * is built and copies them through PutInto, either into the run or into a single item. Three of
 * them also describe their state in GetText, which labels the buttons of the main dialog. Simple
 * values are tied to controls with Bind, while margins and colours are read and written by hand
 * and stored only on OK.
 */
#include "editor/stamping/headeroptions.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <algorithm>

#include "dkd/font/dkfontfind.h"
#include "global/vnknumbers.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "platform/typednumber.h"
#include "utils/colourbutton.h"
#include "utils/fontlist.h"
#include "utils/prefs.h"

namespace {

// Words among them are the user's, on the screen and on the page.
constexpr const char* kPageFormats[] = {"%d", "%d of %d", "%d/%d", "Page %d", "Page %d of %d"};

// The list shows the first text, the run gets the second. What is remembered is the index, so new
// formats belong at the end: anywhere else they would change what users have chosen.
constexpr struct {
  const char *shown, *format;
} kDateFormats[] = {{"mm/dd", "%m/%d"},         {"mm/dd/yy", "%m/%d/%y"},   {"mm/dd/yyyy", "%m/%d/%Y"},
                    {"dd/mm/yy", "%d/%m/%y"},   {"dd/mm/yyyy", "%d/%m/%Y"}, {"mm/yy", "%m/%y"},
                    {"mm/yyyy", "%m/%Y"},       {"mm.dd.yy", "%m.%d.%y"},   {"mm.dd.yyyy", "%m.%d.%Y"},
                    {"mm.yy", "%m.%y"},         {"mm.yyyy", "%m.%Y"},       {"dd.mm.yy", "%d.%m.%y"},
                    {"dd.mm.yyyy", "%d.%m.%Y"}, {"yy-mm-dd", "%y-%m-%d"},   {"yyyy-mm-dd", "%Y-%m-%d"}};

// The profile may be of a version with a longer list.
template <class Entry, std::size_t Count>
const Entry& entryOf(const Entry (&table)[Count], int index) {
  // An index outside the table falls back to the first entry: with 15 date formats, 14 is the last
  // valid one and 15 gives "mm/dd".
  return table[index >= 0 && index < static_cast<int>(Count) ? index : 0];
}

// ---- Colours, as the profile keeps them and as the engine writes them

QVariantList toProfile(const ColourValue& colour) {
  // The model's number comes first and its channels after it, which is the order that fromProfile
  // reads.
  QVariantList list{static_cast<int>(colour.model())};
  for (const float channel : colour.Get(colour.model())) list << channel;
  return list;
}

ColourValue fromProfile(const QVariantList& list) {
  // A key that was never stored gives an empty list and ends here too, with a fixed grey.
  if (list.size() != 5) return {ColourModel::Grey, {100}};
  ColourChannels channels;
  for (std::size_t i = 0; i < channels.size(); ++i) channels[i] = list[static_cast<qsizetype>(i) + 1].toFloat();
  // The clamp keeps a number from a foreign or damaged profile within the known models, of which
  // Lab is taken as the last.
  return {static_cast<ColourModel>(std::clamp(list[0].toInt(), 0, static_cast<int>(ColourModel::Lab))), channels};
}

std::string operatorsOf(const ColourValue& colour) {
  const bool ink = colour.model() == ColourModel::CMYK;
  // CMYK stays as it is; all other models are converted to RGB. The operators want 0 to 1, so inks
  // are divided by 100 and RGB by 255: the channels 255, 51 and 0 become 1, 0.2 and 0, followed by
  // "rg".
  const ColourChannels channels = colour.Get(ink ? ColourModel::CMYK : ColourModel::RGB);
  std::string text;
  for (std::size_t i = 0; i < (ink ? 4 : 3); ++i) {
    vnkAppendFixed(text, channels[i] / (ink ? 100 : 255), 3);
    text += ' ';
  }
  return text + (ink ? "k" : "rg");
}

}  // namespace

// ---- Pages

CPageRangeFile::CPageRangeFile(QWidget* parent) : CDialog("FilePageRange", parent) {
  Bind("range", range_, "range");
  Bind("from", from_, "from");
  Bind("to", to_, "to");
  Bind("restriction", restriction_, "restriction");
  for (const char* number : {"from", "to"}) {
    OnUser(number, [this] {
      // Typing a number chooses the range of pages by itself and keeps it in order: with from at 5
      // and to at 3, to becomes 5. Read has to come first, or Show would put back the old numbers.
      Read();
      range_ = 1;
      to_ = std::max(from_, to_);
      Show();
    });
  }
  Load();
}

void CPageRangeFile::PutInto(HeaderFooterRun& run) const {
  if (range_ == 1) {
    // Users count pages from 1, the run from 0: pages 2 to 5 become 1 and 4. For all pages, first
    // and last keep the run's own defaults.
    run.first = from_ - 1;
    run.last = to_ - 1;
  }
  // The choices in the dialog must have the numbers of HeaderFooterRun::Pages. GetText relies on
  // the same order: 0 for no restriction, 1 for even, 2 for odd.
  run.pages = static_cast<HeaderFooterRun::Pages>(restriction_);
}

QString CPageRangeFile::GetText() const {
  const QString pages = range_ == 0 ? translated("All pages") : translated("Pages %1 - %2").arg(from_).arg(to_);
  if (restriction_ == 0) return pages;
  return pages + QStringLiteral(", ") + translated(restriction_ == 1 ? "even pages only" : "odd pages only");
}

// ---- Margins

namespace {
constexpr char kMarginsKey[] = "HeaderMargins/points";  // left, top, right, bottom

QMarginsF rememberedMargins() {
  constexpr double kFirst = 10;
  const QVariantList sides = profile().value(kMarginsKey).toList();
  // Without exactly four stored values, each side gets 10 points. QMarginsF takes its sides in the
  // stored order: left, top, right, bottom.
  if (sides.size() != 4) return {kFirst, kFirst, kFirst, kFirst};
  return {sides[0].toDouble(), sides[1].toDouble(), sides[2].toDouble(), sides[3].toDouble()};
}
}  // namespace

HeaderMargin::HeaderMargin(QWidget* parent) : CDialog("HeaderMargins", parent), sides_(*this, rememberedMargins()) {}

void HeaderMargin::OnOK() {
  const QMarginsF sides = sides_.GetSides();
  // Stored only on OK, so a dialog built anew after a cancel starts from the last accepted
  // margins.
  profile().setValue(kMarginsKey, QVariantList{sides.left(), sides.top(), sides.right(), sides.bottom()});
  End(Accepted);
}

void HeaderMargin::PutInto(HeaderFooterItem& item) const {
  const QMarginsF sides = sides_.GetSides();
  item.top = sides.top();
  item.left = sides.left();
  item.bottom = sides.bottom();
  item.right = sides.right();
}

QString HeaderMargin::GetText() const {
  const UnitName& unit = kUnitNames[GetTalvekPreferences().GetUnitIndex()];
  // Margins are kept in points and divided only for display: in a unit of 72 points, 36 points
  // read as 0.50.
  const QMarginsF sides = sides_.GetSides() / unit.points;
  const auto length = [&](double value) {
    return QLocale().toString(value, 'f', 2) + QStringLiteral(" ") + unit.abbreviation;
  };
  return translated("top = %1, bottom = %2, left = %3, right = %4")
      .arg(length(sides.top()), length(sides.bottom()), length(sides.left()), length(sides.right()));
}

// ---- Font and colours

HeaderFontColour::HeaderFontColour(QWidget* parent) : CDialog("HeaderFont", parent) {
  // Whoever has no font of the usual name begins with one of the same widths.
  const auto isKnown = [this] {
    return std::ranges::find(GetInstalledFamilies(), font_, &FontFamily::name) != GetInstalledFamilies().end();
  };
  for (const std::string& family : dkFontStandInFamilies("Arial")) {
    if (!isKnown()) font_ = QString::fromStdString(family);
  }
  Bind("font", font_, "font");
  OnUser("font", [this] { update(); });
  Bind("size", size_, "size");
  OnUser("size", [this] {
    // update() judges size_, which still holds the old text until Read fetches the new one.
    Read();
    update();
  });
  Bind("fill", fill_, "fill");
  Bind("stroke", stroke_, "stroke");
  for (const char* part : {"fill", "stroke"}) {
    const std::string button = std::string(part) + "Colour";
    // The colour buttons are not bound, so their values are fetched here, under the same keys that
    // OnOK writes: "HeaderFont/fillColour" and "HeaderFont/strokeColour".
    const QString key = QStringLiteral("HeaderFont/") + button.c_str();
    Item<CColourButton>(button.c_str())->SetColour(fromProfile(profile().value(key).toList()));
    OnUser(part, [this] { update(); });
  }
  Item<CColourButton>("strokeColour")->OfferWidth(strokeWidth_);
  Load();
}

// One of the two stays: letters without both would not be seen.
void HeaderFontColour::update() {
  const bool fill = Item<QCheckBox>("fill")->isChecked(), stroke = Item<QCheckBox>("stroke")->isChecked();
  // Each box can be changed only while the other is ticked. With fill alone ticked, its box is
  // locked until stroke is ticked too.
  Enable({"fill"}, stroke);
  Enable({"stroke"}, fill);
  Enable({"fillColour"}, fill);
  Enable({"strokeColour"}, stroke);
  Enable({"ok"}, !Item<CCustFontComboBox>("font")->GetChoice().name.empty() && size() > 0);
}

double HeaderFontColour::size() const {
  constexpr double kLargest = 1000;
  // 0 stands for a size that cannot be used: text that is no number, a negative number, or one
  // above 1000. "12" gives 12, "1200" gives 0, and update() then turns OK off.
  const double size = TypedNumber(size_).value_or(0);
  return size <= kLargest ? std::max(size, 0.0) : 0;
}

void HeaderFontColour::OnOK() {
  for (const char* button : {"fillColour", "strokeColour"})
    profile().setValue(QStringLiteral("HeaderFont/") + button, toProfile(Item<CColourButton>(button)->colour()));
  End(Accepted);
}

void HeaderFontColour::PutInto(HeaderFooterItem& item) const {
  item.font = font_.toStdString();
  // An unusable size leaves the item's own default in place.
  item.size = size() > 0 ? size() : item.size;
  // An empty string says that this part is not painted.
  item.colour = fill_ ? operatorsOf(Item<CColourButton>("fillColour")->colour()) : std::string();
  item.strokeWidth = strokeWidth_;
  item.stroke = stroke_ ? operatorsOf(Item<CColourButton>("strokeColour")->colour()) : std::string();
}

QString HeaderFontColour::GetText() const {
  // The size is written in the user's locale with one decimal, such as "Arial, 12.0 pts" in
  // English.
  return font_ + QStringLiteral(", ") + translated("%1 pts").arg(QLocale().toString(size(), 'f', 1));
}

// ---- Fields

CBatesOptions::CBatesOptions(QWidget* parent) : CDialog("BatesOptions", parent) {
  Bind("digits", digits_, "digits");
  Bind("start", start_, "start");
  Load();
}

void CBatesOptions::PutInto(HeaderFooterRun& run) const {
  // Digits and first number belong to the run, not to an item, so a Bates field means the same in
  // whichever box it stands.
  run.batesDigits = digits_;
  run.batesNumber = static_cast<std::int64_t>(start_);
}

CPageNumDateFormat::CPageNumDateFormat(QWidget* parent) : CDialog("PageNumberOptions", parent) {
  // The entries go in before Bind and Load, because a combo box cannot select an index that it
  // does not have yet.
  for (const char* format : kPageFormats) Item<QComboBox>("format")->addItem(translated(format));
  Bind("format", format_, "format");
  Bind("start", start_, "start");
  Load();
}

void CPageNumDateFormat::PutInto(HeaderFooterRun& run) const {
  // The pattern is translated here, so the page shows the same words as the list. Its %d marks go
  // on unfilled.
  run.pageFormat = translated(entryOf(kPageFormats, format_)).toStdString();
  run.startNumber = start_;
}

CPageDateFormat::CPageDateFormat(QWidget* parent) : CDialog("DateOptions", parent) {
  for (const auto& format : kDateFormats) Item<QComboBox>("format")->addItem(format.shown);
  Bind("format", format_, "format");
  Load();
}

void CPageDateFormat::PutInto(HeaderFooterRun& run) const {
  // Hands on the pattern, not the text from the list: index 4, shown as "dd/mm/yyyy", gives
  // "%d/%m/%Y".
  run.dateFormat = entryOf(kDateFormats, format_).format;
}
