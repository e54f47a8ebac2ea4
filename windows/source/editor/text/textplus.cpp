#include "editor/text/textplus.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/edit/dktledit.h"
#include "dkd/layout/dkgalley.h"
#include "dkd/security/dksecurity.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"

namespace {

constexpr double kLine = 1.2;      // times the size: a line of text
constexpr double kCapital = 0.72;  // times the size: how high and wide an X is
const QString kCross = QStringLiteral("X");
constexpr double kUsualSize = 14;  // by which small squares and the room over rules are measured
constexpr double kIndent = 2;      // points from the left edge of a box

}  // namespace

TextPlusTool::TextPlusTool(CMainFrame& frame) : frame_(frame), editor_(frame, true) {}

const char* TextPlusTool::GetHint(int) const {
  return "Click a box or line of the form to type there";
}

int TextPlusTool::GetPermission(int) const {
  return DK_PERM_FILL_FORMS;
}

QCursor TextPlusTool::GetCursor(QPoint, Qt::KeyboardModifiers) const {
  return offered_ && offered_->cross ? Qt::PointingHandCursor : Qt::IBeamCursor;
}

void TextPlusTool::Leave() {
  editor_.Close();
  offered_.reset();
}

bool TextPlusTool::EndPendingEdit() {
  editor_.EndTyping();
  return true;
}

std::optional<TextPlusTool::Place> TextPlusTool::placeAt(QPoint client) const {
  const CTalvekSevoView& view = frame_.GetSevoView();
  Point point;
  const int index = view.PointToPageSpace(client, point);
  DKPage* page = view.GetDKPage(index);
  if (!page || !frame_.GetActiveDocument().CheckPermission(DK_PERM_FILL_FORMS)) return {};
  const std::optional<DKTypingBox> found =
      dkPageFindTypingBox(page, point, std::max(editor_.GetSizeOfNew(), kUsualSize));
  if (!found) return {};
  const Rect box = dkRectTransform(found->box, dkPageGetMatrix(page));
  return Place{index, QRectF(box.left, box.bottom, box.width(), box.height()), found->rule, found->cross};
}

bool TextPlusTool::OnMouse(QMouseEvent& event) {
  const QPoint client = event.position().toPoint();
  if (event.type() == QEvent::MouseMove && event.buttons() == Qt::NoButton) {
    follow(client);
    return false;
  }
  if (event.type() == QEvent::MouseMove) return editor_.IsOpen() && editor_.DragTo(client);
  if (event.button() != Qt::LeftButton) return false;
  if (event.type() != QEvent::MouseButtonRelease) click(client);
  return true;
}

void TextPlusTool::follow(QPoint client) {
  const std::optional<Place> now = placeAt(client);
  const bool same =
      now.has_value() == offered_.has_value() && (!now || (now->page == offered_->page && now->box == offered_->box));
  offered_ = now;
  if (!same) frame_.GetSevoView().viewport()->update();
}

// What was filled in can be changed; other text can't.
void TextPlusTool::click(QPoint client) {
  offered_ = placeAt(client);  // the text of the row above may be in reach, too
  if (!offered_ && editor_.Click(client, TextEditor::Character, false)) {
    if (dkTLGalleyIsCheckBox(editor_.GetSelection()->story->galleys.front())) toggle();
    return;
  }
  if (!offered_) return editor_.Close();
  if (offered_->cross) return check(*offered_);
  const double size = editor_.GetSizeOfNew();
  // Points count upward. A single line stands in the middle of its box, or on its rule.
  const QRectF& box = offered_->box;
  const bool single = box.height() < 2 * kLine * size;
  const double foot = offered_->rule ? 0 : (box.height() - kLine * size) / 2;
  const double top = single ? box.top() + foot + kLine * size : box.bottom();
  editor_.Begin(offered_->page, QRectF(QPointF(box.left() + kIndent, box.top()), QPointF(box.right(), top)));
}

// An X, as large as its square.
void TextPlusTool::check(const Place& place) {
  const double size = std::min(place.box.width(), place.box.height());
  const QPointF begin = place.box.center() - QPointF(size, size) * (kCapital / 2);  // of the baseline
  editor_.Begin(place.page, QRectF(begin, QSizeF(2 * size, size)), size);
  editor_.Type(kCross);
  editor_.Drag("Typing", true, [](DKTLSelection& range) {
    dkTLGalleySetTextPlus(range.story->galleys.front(), true);
    return 0;
  });
  editor_.Close();
}

void TextPlusTool::toggle() {
  DKTLSelection all = *editor_.GetSelection();
  dkTLSelectStory(all);
  if (all.empty()) {
    editor_.Type(kCross);
  } else {
    editor_.Change("Delete", [all](DKTLSelection& range) {
      range = all;
      return dkTLSelectionDelete(range);
    });
  }
  editor_.Close();
}

void TextPlusTool::Paint(QPainter& painter, int page) {
  editor_.Paint(painter, page);
  if (!offered_ || offered_->page != page) return;
  const CTalvekSevoView& view = frame_.GetSevoView();
  QColor colour = view.palette().highlight().color();
  painter.setPen(QPen(colour, 1));
  colour.setAlpha(40);
  painter.setBrush(colour);
  painter.drawRect(view.PageRectToClient(page, offered_->box));
}
