/*
 * Lists the fonts of a document and draws the page on which the chosen one is first used. The
 * constructor fills the list once; after that each change of selection runs showPage, which sets
 * the buttons and renders the picture. The dialog changes nothing itself: it ends with kReplace or
 * kRemap, and the caller then asks GetFont for the name, so the dialog object must still exist at
 * that point.
 */
#include "editor/fonts/documentfonts.h"

#include <QHeaderView>
#include <QLabel>
#include <QPainter>
#include <QPushButton>
#include <QScrollBar>
#include <QTreeWidget>
#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkfontpreview.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "rip/rip.h"
#include "sevo/document/document.h"
#include "utils/appservices.h"
#include "utils/pagenumber.h"
#include "utils/progress.h"

namespace {
constexpr int kPictureWidth = 190, kPictureHeight = 260;
constexpr int kPage = Qt::UserRole;
}  // namespace

CDocumentFonts::CDocumentFonts(DKDoc* doc, QWidget* parent) : CDialog("DocumentFonts", parent), doc_(doc) {
  auto* list = Item<QTreeWidget>("fonts");
  CProgressDialog progress(translated("Document Fonts"), parent);
  const std::vector<DKFontListEntry>& fonts = dkDocGetFontList(doc, &progress.progress());
  vnkErrorClear();  // a cancelled search shows what it has
  for (const DKFontListEntry& entry : fonts) {
    DKFont* font = dkDocGetFont(doc, DKObj(entry.dict));
    // A font may have no face; the column for its program then stays empty unless the font is
    // embedded.
    const std::string program = font->face() ? font->face()->name() : std::string();
    auto* item = new QTreeWidgetItem(
        list,
        {QString::fromStdString(entry.name), translated(dkFontListGetTypeText(entry)),
         dkFontListEntryIsEmbedded(entry) ? translated("Embedded") : QString::fromStdString(program),
         dkFontListEntryHasToUnicode(entry) ? translated("Yes") : QString(),
         QString::number(dkFontGetMappableCount(font)), entry.page >= 0 ? GetPageName(doc, entry.page) : QString()});
    // showPage reads the page index from here, since the column shows only the page's name.
    item->setData(0, kPage, entry.page);
  }
  for (int column = 0; column < list->columnCount(); ++column) list->resizeColumnToContents(column);
  constexpr int kWidest = 900;
  // Wide enough for all columns and the scroll bar, but not beyond kWidest; a wider list scrolls.
  list->setMinimumWidth(
      std::min(list->header()->length() + list->verticalScrollBar()->sizeHint().width() + 4, kWidest));
  Item<QLabel>("count")->setText(translated("Number of fonts: %1").arg(fonts.size()));
  Item<QLabel>("page")->setFixedSize(kPictureWidth, kPictureHeight);
  connect(list, &QTreeWidget::itemSelectionChanged, this, [this] { showPage(); });
  connect(Item<QPushButton>("replace"), &QPushButton::clicked, this, [this] { End(kReplace); });
  connect(Item<QPushButton>("remap"), &QPushButton::clicked, this, [this] { End(kRemap); });
  if (list->topLevelItemCount()) list->setCurrentItem(list->topLevelItem(0));
  // An empty list sends no selection signal, so the buttons are set here.
  showPage();
}

std::string CDocumentFonts::GetFont() const {
  const QList<QTreeWidgetItem*> chosen = Item<QTreeWidget>("fonts")->selectedItems();
  return chosen.isEmpty() ? std::string() : chosen.first()->text(0).toStdString();
}

// The first page with the chosen font, in which only its text is black.
void CDocumentFonts::showPage() {
  const std::string font = GetFont();
  // Replacing needs the right to modify. Remapping doesn't, because WriteIntoFonts can also apply
  // its result without changing the fonts.
  Enable({"replace"}, !font.empty() && GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
  Enable({"remap"}, !font.empty());
  auto* label = Item<QLabel>("page");
  label->clear();
  const QList<QTreeWidgetItem*> chosen = Item<QTreeWidget>("fonts")->selectedItems();
  DKPage* page = chosen.isEmpty() ? nullptr : dkDocGetPage(doc_, chosen.first()->data(0, kPage).toInt());
  if (!page) return;
  const VNKErrorGuard guard;
  const std::unique_ptr<DKPageContent> look = dkPageShowFontFamily(page, font);
  const RipBox whole = ripPageBox(page, 1, 1);
  if (!look || whole.empty()) return;
  RipParams params;
  params.page = page;
  params.content = look.get();
  // The smaller ratio makes the whole page fit. A page of 595 by 842 gives 190/595 = 0.319 and
  // 260/842 = 0.309, so 0.309 is taken; on a screen with a pixel ratio of 2 it is rendered at
  // 0.618.
  params.scaleX = params.scaleY =
      devicePixelRatioF() * std::min(double{kPictureWidth} / whole.width(), double{kPictureHeight} / whole.height());
  std::unique_ptr<RipSurface> surface;
  if (ripRender(params, surface) || !surface) return;
  const RipBox& box = surface->box();
  // The image only borrows the surface's memory, so the pixmap has to be made while the surface
  // lives. Rows follow each other without padding, 4 bytes a pixel.
  const QImage image(surface->at(box.left, box.top), box.width(), box.height(), qsizetype{4} * box.width(),
                     QImage::Format_RGBX8888);
  QPixmap picture = QPixmap::fromImage(image);
  // Without this the picture would be shown at twice its size where the pixel ratio is 2.
  picture.setDevicePixelRatio(devicePixelRatioF());
  label->setPixmap(picture);
}
