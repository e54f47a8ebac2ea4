// Draws every form and every icon without a document, to be looked at: form-sheets FOLDER [light|dark] [SCALE]
// [LANGUAGE [FORM ...]]
#include <QApplication>
#include <QDir>
#include <QPainter>

#include "editor/compare/dropfileedit.h"
#include "platform/dialog.h"
#include "platform/icons.h"
#include "platform/resource.h"
#include "platform/style.h"
#include "sevo/shell/customisedlg.h"
#include "utils/colourbutton.h"
#include "utils/fontlist.h"
#include "utils/glyphgrid.h"
#include "utils/pagenumber.h"
#include "utils/valueedit.h"

namespace {

constexpr int kSheetWidth = 1500;

QImage iconSheet(qreal scale) {
  const QStringList names = QDir(":/icons").entryList({"*.svg"});
  // Rounded up, so that a row which is not full gets its place: 25 icons need (25 + 11) / 12 = 3
  // rows.
  const int columns = 12, cell = 110, rows = (static_cast<int>(names.size()) + columns - 1) / columns;
  QImage sheet(QSize(columns * cell, rows * 64) * scale, QImage::Format_RGB32);
  // The image has its size in real pixels, and with this ratio the painter below can count in
  // unscaled ones. At scale 2 the 1320 units across are 2640 pixels.
  sheet.setDevicePixelRatio(scale);
  sheet.fill(QApplication::palette().window().color());
  QPainter painter(&sheet);
  painter.setPen(QApplication::palette().windowText().color());
  for (int i = 0; i < names.size(); ++i) {
    // Worked from left to right: icon 14 is in column 2 of row 1, at 220, 64.
    const QRect place(i % columns * cell, i / columns * 64, cell, 64);
    const QString name = names[i].section('.', 0, 0);
    // Each icon is drawn twice, as it is on the left and disabled on the right.
    themedIcon(name).paint(&painter, QRect(place.center().x() - 32, place.top() + 8, 24, 24));
    themedIcon(name).paint(&painter, QRect(place.center().x() + 8, place.top() + 8, 24, 24), Qt::AlignCenter,
                           QIcon::Disabled);
    painter.drawText(place.adjusted(0, 36, 0, 0), Qt::AlignHCenter | Qt::AlignTop, name);
  }
  return sheet;
}

// Puts pictures side by side into sheets of one width.
void saveSheets(const QList<QPixmap>& pictures, const QString& folder, const QString& name) {
  QImage sheet(kSheetWidth, 1400, QImage::Format_RGB32);
  int number = 0, x = 8, y = 8, rowHeight = 0;
  const auto finish = [&] {
    // Only the part in use is saved, down to the end of the last row. The same image is then
    // painted grey and filled again from the top.
    sheet.copy(0, 0, kSheetWidth, y + rowHeight + 8).save(QString("%1/%2-%3.png").arg(folder, name).arg(++number));
    x = y = 8;
    rowHeight = 0;
    sheet.fill(Qt::gray);
  };
  sheet.fill(Qt::gray);
  for (QPixmap picture : pictures) {
    // A grabbed picture carries the screen's scale. With a ratio of 1 it is drawn as large as
    // width() and height() say, and the sums below rely on that.
    picture.setDevicePixelRatio(1);
    if (x + picture.width() > kSheetWidth) {
      x = 8;
      y += rowHeight + 8;
      rowHeight = 0;
    }
    // Checked after the change of row, when y is final. finish() puts x and y back to 8, so the
    // picture begins the new sheet.
    if (y + picture.height() > sheet.height()) finish();
    QPainter(&sheet).drawPixmap(x, y, picture);
    x += picture.width() + 8;
    rowHeight = std::max(rowHeight, picture.height());
  }
  // Saves what the loop has left on the sheet; with no pictures at all this is an empty strip 16
  // pixels high.
  finish();
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) {
    qWarning("form-sheets FOLDER [light|dark] [SCALE] [LANGUAGE [FORM ...]]");
    return 1;
  }
  const QString folder = argv[1], looks = argc > 2 ? argv[2] : "light", scale = argc > 3 ? argv[3] : "1";
  // Qt reads this variable when the application object is made, so it must be set before.
  qputenv("QT_SCALE_FACTOR", scale.toLatin1());
  QApplication application(argc, argv);
  PageNumberBox::Register();
  CColourButton::Register();
  CCustFontComboBox::Register();
  GlyphGrid::Register();
  CDropPDFEdit::Register();
  COriginButton::Register();
  CustomiseDialog::Register();
  // Comes before any drawing, as iconSheet takes its colours from the palette. Any word but "dark"
  // gives the light looks, though the file names keep the word as it was typed.
  applyLooks(looks == "dark" ? Looks::Dark : Looks::Light);
  const QString language = argc > 4 ? argv[4] : "";
  if (!language.isEmpty()) setResourceLanguage(QString(":/languages/%1").arg(language));
  const QString name = looks + '-' + scale + language;
  iconSheet(scale.toDouble()).save(QString("%1/icons-%2.png").arg(folder, name));
  QList<QPixmap> pictures;
  // The program, folder, looks, scale and language come first, so forms can be named only after
  // all of these. Naming none draws every form.
  const QStringList wanted = application.arguments().mid(5);
  for (const QString& file : QDir(":/forms").entryList({"*.txt"})) {
    if (!wanted.isEmpty() && !wanted.contains(file.section('.', 0, 0))) continue;
    CDialog dialog(file.section('.', 0, 0));
    // The dialog is not shown, so its style and size, which showing would settle, are settled here
    // before it is grabbed.
    dialog.ensurePolished();
    dialog.adjustSize();
    pictures << dialog.grab();
  }
  saveSheets(pictures, folder, "forms-" + name);
  return 0;
}
