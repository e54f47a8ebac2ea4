/*
 * Lays a line editor over a text of the page and writes what was typed back into the document. A
 * left press first closes an editor that is open, then looks for a text under the mouse and opens
 * a new one there. Return, scrolling and the next press keep the typed text, while Escape drops
 * it. The tool holds a plain pointer to the text from open to close, so the text has to live as
 * long as the editor is open.
 */
#include "sevo/texttool.h"

#include <QLineEdit>
#include <QMouseEvent>
#include <QScrollBar>
#include <QShortcut>
#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/font/dkfont.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnkutils.h"
#include "platform/resource.h"
#include "sevo/appservices.h"
#include "sevo/mainframe.h"
#include "sevo/view.h"
#include "utils/msgbox.h"

namespace {

// The topmost text at a point of the page.
DKText* textAt(DKPage* page, Point point, double zoom) {
  // The search goes on after a hit, because a later text in the tree replaces an earlier one.
  DKText* found = nullptr;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Text && dkVisHitPoint(each, point, zoom)) found = static_cast<DKText*>(each);
  }
  return found;
}

}  // namespace

bool TextTool::OnMouse(QMouseEvent& event) {
  if (event.type() != QEvent::MouseButtonPress || event.button() != Qt::LeftButton) return false;
  // Has to come before the search, since keeping the typed text changes the page that is searched.
  close(true);
  const CTalvekSevoView& view = frame_.GetSevoView();
  QPointF shown;
  const int index = view.PointToPage(event.position().toPoint(), shown);
  DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
  DKMatrix toPage;
  double zoom = 1;
  view.GetZoom(&zoom, nullptr);
  // The press counts as used even where there is no page or text.
  if (!page || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return true;
  DKText* text = textAt(page, dkPointTransform({shown.x(), shown.y()}, toPage), zoom);
  if (text && frame_.MayEditPage(index)) open(index, text);
  return true;
}

// The editor lies over the text, with letters about as large.
void TextTool::open(int index, DKText* text) {
  CTalvekSevoView& view = frame_.GetSevoView();
  page_ = index;
  text_ = text;
  const Rect box = dkRectTransform(text->bbox, dkPageGetMatrix(dkDocGetPage(GetActiveDKDoc(), index)));
  const QRect place = view.PageRectToClient(index, QRectF(box.left, box.bottom, box.width(), box.height()));
  editor_ = new QLineEdit(QString::fromStdU16String(dkTextGetString(text)), view.viewport());
  QFont font;
  // What follows the first dash or comma is cut off: Helvetica-Bold gives the family Helvetica. A
  // font without a name leaves the default one.
  if (const DKName name = text->font->baseFont())
    font.setFamily(QString::fromUtf8(stripSubsetTag(name->view()).data()).section(u'-', 0, 0).section(u',', 0, 0));
  // Seven tenths of the height: 20 pixels give letters of 14, while 10 would give 7 and are raised
  // to 9.
  font.setPixelSize(std::clamp(place.height() * 7 / 10, 9, 200));
  editor_->setFont(font);
  // Leaves room to type more: 200 pixels become 260, and 80 become 160.
  const int width = std::max(place.width() + 60, 160);
  editor_->setGeometry(place.left() - 4, place.top() - 4, width,
                       std::max(place.height() + 8, editor_->sizeHint().height()));
  QObject::connect(editor_, &QLineEdit::returnPressed, editor_, [this] { close(true); });
  auto* escape = new QShortcut(Qt::Key_Escape, editor_);
  escape->setContext(Qt::WidgetShortcut);
  QObject::connect(escape, &QShortcut::activated, editor_, [this] { close(false); });
  // The page moves away below it.
  for (QScrollBar* bar : {view.verticalScrollBar(), view.horizontalScrollBar()})
    QObject::connect(bar, &QScrollBar::valueChanged, editor_, [this] { close(true); });
  editor_->show();
  editor_->setFocus();
}

void TextTool::close(bool keep) {
  // Closing twice does nothing, so callers need not ask whether an editor is open.
  if (!editor_) return;
  const QString typed = editor_->text();
  editor_->hide();
  // Deleted later, because the call may come from a signal of this very editor.
  editor_->deleteLater();
  editor_ = nullptr;
  const int index = page_;
  page_ = -1;
  frame_.GetSevoView().setFocus();
  // Text that is unchanged makes no step for Undo.
  if (!keep || typed.toStdU16String() == dkTextGetString(text_)) return;
  RememberForUndo("Typing");
  const int error = dkTextSetString(dkDocGetPage(GetActiveDKDoc(), index), text_, typed.toStdU16String());
  frame_.PageEdited(index);
  if (error) showErrorMessage(translated("The text could not be changed."));
}
