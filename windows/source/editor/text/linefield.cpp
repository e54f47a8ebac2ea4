#include "editor/text/linefield.h"

#include <QKeyEvent>
#include <QLineEdit>
#include <QScrollBar>
#include <QShortcut>
#include <algorithm>
#include <cmath>

#include "dkd/document/dkpage.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontfind.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkpagequery.h"
#include "dkd/visual/dktextline.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dkvisquery.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/prefs.h"

namespace {

// The box of a text in points of the page as it is shown. Slanting and vertical ones are laid level about the letter
// that was clicked, and moved into the window.
QRectF placeFor(const CTalvekSevoView& view, int page, const DKText& text, QPoint client) {
  constexpr double kLevel = 1;  // degrees
  const PageColumn& column = view.column();
  Quad quad = dkQuadTransform(dkVisGetQuad(&text), dkPageGetMatrix(dkDocGetPage(GetActiveDKDoc(), page)));
  if (text.font->vertical()) quad = {{quad.p[1], quad.p[2], quad.p[3], quad.p[0]}};  // it begins at the top
  const double angle = quadGetAngle(quad);
  const QPointF clicked = column.ToPage(page, view.ClientToDoc(client));
  if (std::abs(angle) > kLevel) dkQuadRotateAbout(quad, -angle, {clicked.x(), clicked.y()});
  const Rect box = rectFromQuad(quad);
  QRectF place(box.left, box.bottom, box.width(), box.height());
  if (std::abs(angle) <= kLevel) return place;

  const QRect window = view.viewport()->rect().translated(view.GetScrollPosition());
  const QRectF seen =
      QRectF(column.ToPage(page, window.topLeft()), column.ToPage(page, window.bottomRight())).normalized();
  place.moveLeft(std::max(std::min(place.left(), seen.right() - place.width()), seen.left()));
  place.moveTop(std::max(std::min(place.top(), seen.bottom() - place.height()), seen.top()));
  return place;
}

// Installed letters that look like those of the text.
QFont lettersLike(const DKFont& font) {
  const DKFontStyle style = dkFontGetStyleCode(&font);
  QFont letters;
  if (const auto face = dkFontFindInstalled(font.wish())) letters.setFamily(QString::fromStdString(face->family()));
  letters.setBold(dkFontStyleIsBold(style));
  letters.setItalic(dkFontStyleIsItalic(style));
  return letters;
}

// Makes a quotation mark or apostrophe that was just typed a curly one, if the font of the text has it. What stands
// before it tells whether it opens or closes.
void curlQuote(QLineEdit& editor, DKFont* font) {
  const int place = editor.cursorPosition() - 1;
  QString text = editor.text();
  if (place < 0 || (text[place] != u'"' && text[place] != u'\'')) return;
  const QChar before = place ? text[place - 1] : QChar(u' ');
  const bool opens = before.isSpace() || QStringView(u"([{\u2018\u201C").contains(before);
  const char16_t curly = text[place] == u'"' ? (opens ? u'\u201C' : u'\u201D') : (opens ? u'\u2018' : u'\u2019');
  if (!dkFontCheckChar(font, curly)) return;
  editor.setSelection(place, 1);
  editor.insert(QChar(curly));
}

}  // namespace

void LineField::Open(QPoint client) {
  const CTalvekSevoView& view = frame_.GetSevoView();
  Point point;
  const int index = view.PointToPageSpace(client, point);
  if (index < 0) return;
  DKText* text = dkPageTextAt(dkDocGetPage(GetActiveDKDoc(), index), point, view.column().zoom());
  if (text && frame_.GetActiveDocument().MayEditPage(index)) open(index, text, client);
}

// The editor lies over the text, with letters as large. It grows with what is typed, as far as the window reaches.
void LineField::placeEditor() {
  if (!editor_) return;
  const QRect place = frame_.GetSevoView().PageRectToClient(page_, place_);
  QFont font = editor_->font();
  const double reach = std::max(text_->font->ascent() - text_->font->descent(), 1e-3);
  const double height = place_.height() * frame_.GetSevoView().column().zoom();
  font.setPixelSize(std::clamp(qRound(height * text_->font->em() / reach), 9, 200));
  editor_->setFont(font);
  constexpr int kAround = 4, kRoom = 60, kLeast = 160;
  const int typed = QFontMetrics(font).horizontalAdvance(editor_->text());
  const int window = editor_->parentWidget()->width() - place.left() - kAround;
  QRect field(QPoint(), QSize(std::max({place.width() + kRoom, std::min(typed + kRoom, window), kLeast}),
                              editor_->sizeHint().height()));
  field.moveCenter(place.center());
  field.moveLeft(place.left() - kAround);
  editor_->setGeometry(field);
}

void LineField::open(int index, DKText* text, QPoint client) {
  CTalvekSevoView& view = frame_.GetSevoView();
  page_ = index;
  text_ = text;
  place_ = placeFor(view, index, *text, client);
  editor_ = new QLineEdit(QString::fromStdU16String(dkTextGetString(text)), view.viewport());
  editor_->setFont(lettersLike(*text->font));
  placeEditor();
  QObject::connect(editor_, &QLineEdit::returnPressed, editor_, [this] { Close(true); });
  QObject::connect(editor_, &QLineEdit::textEdited, editor_, [this, length = editor_->text().size()]() mutable {
    const qsizetype before = std::exchange(length, editor_->text().size());
    if (GetTalvekPreferences().smartQuotes && length == before + 1) curlQuote(*editor_, text_->font);
    placeEditor();
  });
  auto* escape = new QShortcut(Qt::Key_Escape, editor_);
  escape->setContext(Qt::WidgetShortcut);
  QObject::connect(escape, &QShortcut::activated, editor_, [this] { Close(false); });
  // It goes along with the page. That can move while it is being drawn, which is no time to change its text.
  for (QScrollBar* bar : {view.verticalScrollBar(), view.horizontalScrollBar()})
    QObject::connect(bar, &QScrollBar::valueChanged, editor_, [this] { placeEditor(); });
  QObject::connect(&view, &CTalvekSevoView::PositionChanged, editor_, [this] { placeEditor(); });
  editor_->show();
  editor_->setFocus();
  // The caret stands where the text was clicked, as far along as there.
  const QRect place = view.PageRectToClient(page_, place_);
  const QFontMetricsF letters(editor_->font());
  const double along =
      letters.horizontalAdvance(editor_->text()) * (client.x() - place.left()) / std::max(place.width(), 1);
  int at = 0;
  while (at < editor_->text().size() && letters.horizontalAdvance(editor_->text().left(at + 1)) < along) ++at;
  editor_->setCursorPosition(at);
}

bool LineField::Close(bool keep) {
  if (!editor_) return true;
  const istr typed = editor_->text().toStdU16String();
  if (keep && typed != dkTextGetString(text_)) {
    const DocChange what{DocChange::Look | DocChange::Text, page_, page_, place_, true};
    const auto type = [&] { return dkTextSetStringInLine(dkDocGetPage(GetActiveDKDoc(), page_), text_, typed); };
    if (!frame_.GetActiveDocument().Edit("Typing", DK_PERM_MODIFY, what, type, "The text could not be changed."))
      return false;
  }
  editor_->hide();
  editor_->deleteLater();
  editor_ = nullptr;
  page_ = -1;
  frame_.GetSevoView().setFocus();
  return true;
}
