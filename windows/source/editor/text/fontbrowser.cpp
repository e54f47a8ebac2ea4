/*
 * Fills two linked lists, the families and the variations of one family, and draws the sample
 * words in the chosen variation. Control runs one way: list() fills the families and calls
 * showVariations(), which fills the second list and calls showPreview(), which sets choice_ and
 * enables the OK button. Both lists are refilled with their signals blocked, so the next step runs
 * once at the end and not for every row. The rows carry an index into families_, which must
 * therefore stay as OnInitDialog() built it.
 */
#include "editor/text/fontbrowser.h"

#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPainter>
#include <QPushButton>
#include <algorithm>
#include <utility>

#include "dkd/document/dkdocoptions.h"
#include "dkd/font/dkfontnames.h"
#include "global/vnkutils.h"
#include "platform/resource.h"
#include "utils/appservices.h"

namespace {

constexpr int kPreviewWidth = 420, kPreviewHeight = 80, kMargin = 8;
constexpr int kMostLetters = 60;  // of the sample

istr firstWords(const QString& text) {
  // simplified() turns line breaks and runs of spaces into single spaces before the cut, so the
  // preview gets one line.
  const QString line = text.simplified().left(kMostLetters);
  return (line.isEmpty() ? translated("The quick brown fox jumps over the lazy dog") : line).toStdU16String();
}

bool isRecent(const FontFamily& family) {
  const auto& recent = dkDocGetRecentlyAddedFontNames(GetActiveDKDoc());
  // Compared by family, so one recently added variation brings its whole family to the front.
  return std::any_of(recent.begin(), recent.end(),
                     [&](const istr& name) { return GetFamilyName(istrtoUTF8(name)) == family.name; });
}

// Fonts of symbols have no letters: the first signs that this one has.
istr firstSigns(const FontVariation& font) {
  constexpr std::size_t kMost = 6;
  constexpr std::pair<ichar, ichar> kRanges[] = {{0x21, 0x17F}, {0x2190, 0x27BF}, {0xF021, 0xF0FF}};
  istr signs;
  for (const auto& [first, last] : kRanges) {
    istr range, missing;
    for (unsigned each = first; each <= last; ++each) range += static_cast<ichar>(each);
    // Called only to learn what is missing; the outlines are dropped.
    DrawInFont(GetActiveDKDoc(), font, range, 1, &missing);
    std::erase_if(range, [&missing](ichar each) { return missing.find(each) != istr::npos; });
    signs += range;
  }
  // The ranges fill up in order: a font with two signs in the first and many in the second gives
  // these two and four of the second.
  return signs.substr(0, kMost);
}

}  // namespace

FontDlg::FontDlg(const QString& sample, const std::string& current, QWidget* parent)
    : CDialog("FontBrowser", parent), sample_(firstWords(sample)), current_(current) {
  buttons()->button(QDialogButtonBox::Ok)->setText(translated("&Use Font"));
  for (const char* each : {"families", "variations"}) {
    auto* box = Item<QListWidget>(each);
    if (each == std::string_view("families")) box->setItemDelegate(new FontDelegate(box));
    connect(box, &QListWidget::itemDoubleClicked, this, &QDialog::accept);
  }
  QPalette red = item("missing")->palette();
  red.setColor(QPalette::WindowText, QColor(255, 0, 0));
  item("missing")->setPalette(red);
  connect(Item<QListWidget>("families"), &QListWidget::currentRowChanged, this, [this] { showVariations(); });
  connect(Item<QListWidget>("variations"), &QListWidget::currentRowChanged, this, [this] { showPreview(); });
  // Selecting a row in showVariations() leaves style_ alone. So a user who chose Bold and passes a
  // family without it still gets Bold in the next one that has it.
  OnUser("variations", [this] {
    if (const QListWidgetItem* chosen = Item<QListWidget>("variations")->currentItem()) style_ = chosen->text();
  });
  OnUser("filter", [this] { list(); });
  connect(Item<QPushButton>("reset"), &QPushButton::clicked, this, [this] {
    Item<QLineEdit>("filter")->clear();
    list();
    item("filter")->setFocus();
  });
}

void FontDlg::OnInitDialog() {
  families_ = GetDocumentFamilies(GetActiveDKDoc());
  std::stable_partition(families_.begin(), families_.end(), isRecent);
  // Taken before the installed families are appended. With 3 families of the document, own_ is 3
  // and index 3 is the first installed one.
  own_ = families_.size();
  const std::vector<FontFamily>& installed = GetInstalledFamilies();
  families_.insert(families_.end(), installed.begin(), installed.end());
  style_ = QString::fromStdString(dkFontGetFamilyAndStyle(current_).style);
  list();
  item("filter")->setFocus();
}

// The fonts that came into the document last, its other ones, and behind a line all that are installed.
void FontDlg::list() {
  auto* box = Item<QListWidget>("families");
  const QString filter = Item<QLineEdit>("filter")->text().trimmed();
  // Without this, clear() and setCurrentRow() would start showVariations() through the signal, on
  // a list that is half built.
  const QSignalBlocker quiet(box);
  box->clear();
  const QString current = current_.empty() ? QString() : GetFamilyName(current_);
  int row = -1;
  for (std::size_t i = 0; i < families_.size(); ++i) {
    if (!families_[i].name.contains(filter, Qt::CaseInsensitive)) continue;
    // True once at most: the line itself carries own_, which is no longer less than own_. When the
    // filter leaves no family of the document, the list is still empty here and gets no line.
    if (i >= own_ && box->count() && box->item(box->count() - 1)->data(Qt::UserRole + 1).toUInt() < own_) {
      auto* line = new QListWidgetItem(box);
      line->setData(Qt::AccessibleDescriptionRole, QStringLiteral("separator"));
      line->setFlags(Qt::NoItemFlags);
      line->setData(Qt::UserRole + 1, static_cast<uint>(own_));
    }
    auto* item = new QListWidgetItem(families_[i].name, box);
    item->setData(Qt::UserRole, QVariant::fromValue(families_[i].variations.front()));
    item->setData(Qt::UserRole + 1, static_cast<uint>(i));
    // The first match stays, so a family of the document goes before an installed one of the same
    // name.
    if (row < 0 && families_[i].name == current) row = box->count() - 1;
  }
  // While filtering, the first hit is taken if the current family is not among the rows. Without a
  // filter, -1 selects nothing.
  box->setCurrentRow(row < 0 && !filter.isEmpty() ? 0 : row);
  if (box->currentItem()) box->scrollToItem(box->currentItem(), QAbstractItemView::PositionAtCenter);
  showVariations();
}

// The style that was chosen last, else the usual one.
void FontDlg::showVariations() {
  auto* box = Item<QListWidget>("variations");
  const QListWidgetItem* chosen = Item<QListWidget>("families")->currentItem();
  {
    const QSignalBlocker quiet(box);
    box->clear();
    if (chosen) {
      for (const FontVariation& each : families_[chosen->data(Qt::UserRole + 1).toUInt()].variations) {
        auto* item = new QListWidgetItem(each.style, box);
        item->setData(Qt::UserRole, QVariant::fromValue(each));
      }
    }
    // "Semi Bold" and "SemiBold" count as the same style.
    const auto plain = [](QString style) { return style.remove(u' '); };
    int row = 0;
    // Runs from the end so that the first of several equal styles wins; row 0 stays when none
    // fits.
    for (int i = box->count(); i-- > 0;) {
      if (plain(box->item(i)->text()).compare(plain(style_), Qt::CaseInsensitive) == 0) row = i;
    }
    if (box->count()) box->setCurrentRow(row);
  }
  showPreview();
}

void FontDlg::showPreview() {
  const QListWidgetItem* chosen = Item<QListWidget>("variations")->currentItem();
  buttons()->button(QDialogButtonBox::Ok)->setEnabled(chosen);
  choice_ = chosen ? chosen->data(Qt::UserRole).value<FontVariation>() : FontVariation();
  istr missing;
  QPainterPath letters = DrawInFont(GetActiveDKDoc(), choice_, chosen ? istrview(sample_) : istrview(), 100, &missing);
  item("missing")->setVisible(!missing.empty());
  // Only when the sample gave no outline at all. The warning above still speaks of the sample.
  if (chosen && letters.isEmpty()) letters = DrawInFont(GetActiveDKDoc(), choice_, firstSigns(choice_), 100);

  // The pixmap is measured in device pixels and painted in logical ones: at a ratio of 1.5 it has
  // 630 by 120, and the drawing still uses 420 by 80.
  QPixmap picture(QSize(kPreviewWidth, kPreviewHeight) * devicePixelRatioF());
  picture.setDevicePixelRatio(devicePixelRatioF());
  picture.fill(palette().base().color());
  const QRectF box = letters.boundingRect();
  if (!box.isEmpty()) {
    // The height counts with a fixed 130 and not with that of the box, so samples that fit keep
    // one size, 64 / 130 or about 0.49. Only wide ones shrink: 1000 units give 404 / 1000.
    const double scale = std::min((kPreviewWidth - 2 * kMargin) / box.width(), (kPreviewHeight - 2 * kMargin) / 130.0);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.translate(kPreviewWidth / 2.0, kPreviewHeight / 2.0 + 35 * scale);
    painter.scale(scale, scale);
    painter.translate(-box.center().x(), 0);
    painter.fillPath(letters, palette().text().color());
  }
  Item<QLabel>("preview")->setPixmap(picture);
}

void FontDlg::OnOK() {
  if (!choice_.name.empty()) End(Accepted);
}
