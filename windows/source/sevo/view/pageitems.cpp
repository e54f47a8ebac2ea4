/*
 * Turns a point of the window into a question to the annotations of the page beneath it. Nearly
 * every query goes through one walk, which hands each annotation and kind to a small function and
 * stops as soon as that returns true; GetLink searches the page directly instead. Press remembers
 * who took the mouse and what looks pressed, Drag and Release rely on that, and the drawing code
 * reads the pressed and scrolled fields through GetLooks.
 */
#include "sevo/view/pageitems.h"

#include "dkd/form/dkannotlist.h"
#include "dkd/form/dklink.h"
#include "dkd/object/dknames.h"
#include "platform/busy.h"
#include "sevo/view/view.h"
#include "utils/pagerect.h"

QString MakeTip(QString text, const char* wrapping) {
  static constexpr qsizetype kLongest = 2000;
  if (text.trimmed().isEmpty()) return {};
  // Cutting comes before escaping, so an entity such as &amp; is never split.
  if (text.size() > kLongest) text = text.first(kLongest) + QChar(0x2026);
  // Pairs go first, or each would give two breaks.
  text.replace(QStringLiteral("\r\n"), QStringLiteral("\n"));
  // The breaks are put in after escaping, which would otherwise turn them into visible text.
  text = text.toHtmlEscaped().replace(u'\r', QStringLiteral("<br>")).replace(u'\n', QStringLiteral("<br>"));
  return QStringLiteral("<p style='white-space:%1; margin-top:0; margin-bottom:0'>%2</p>").arg(wrapping, text);
}

QRectF GetShownRect(const DKPage* page, const DKDict* annot) {
  Rect rect;
  return dkAnnotGetRect(annot, rect) ? toQRectF(dkRectTransform(rect, dkPageGetMatrix(page))) : QRectF();
}

namespace {

class Links : public PageItemKind {
 public:
  explicit Links(CTalvekSevoView& view) : view_(view) {}
  bool Hit(const PageItem& item) const override { return linkOf(item).kind != DKLink::None; }
  bool Click(const PageItem& item) override {
    view_.FollowLink(linkOf(item));
    return true;
  }
  std::optional<Qt::CursorShape> GetCursor(const PageItem&) const override { return Qt::PointingHandCursor; }
  // Addresses are not wrapped.
  QString GetTip(const PageItem& item) const override {
    return MakeTip(QString::fromStdString(linkOf(item).target), "pre");
  }

 private:
  static DKLink linkOf(const PageItem& item) {
    return dkAnnotGetLinkAt(item.page->doc, item.annot, item.point, item.index);
  }

  CTalvekSevoView& view_;
};

}  // namespace

PageItems::PageItems(CTalvekSevoView& view) : view_(view) {
  // Links are added first and so asked last: a kind added later can claim the same annotation
  // before them.
  Add(std::make_unique<Links>(view));
}

void PageItems::ask(QPoint client, const std::function<bool(PageItemKind&, const PageItem&)>& answers) const {
  Point point;
  const int index = CBusyScope::busy() ? -1 : view_.PointToPageSpace(client, point);
  DKPage* page = view_.GetDKPage(index);
  // Without a page nobody is asked, and the callers return what they began with: false, no cursor
  // or an empty text.
  if (!page) return;
  for (int i = dkPageGetAnnotCount(page); i-- > 0;) {
    const PageItem item{index, page, dkPageGetAnnot(page, i), point, view_.GetZoomScale()};
    if (!item.annot) continue;
    for (auto kind = kinds_.rbegin(); kind != kinds_.rend(); ++kind) {
      if (answers(**kind, item)) return;
    }
  }
}

bool PageItems::Click(QPoint client) {
  bool taken = false;
  ask(client, [&](PageItemKind& kind, const PageItem& item) { return taken = kind.Hit(item) && kind.Click(item); });
  return taken;
}

std::optional<Qt::CursorShape> PageItems::GetCursor(QPoint client) const {
  std::optional<Qt::CursorShape> cursor;
  ask(client, [&](const PageItemKind& kind, const PageItem& item) {
    cursor = kind.GetCursor(item);
    // Links offers a hand for any annotation, so Hit has to confirm it. Without the reset a
    // refused cursor would remain when the walk ends.
    if (cursor && !kind.Hit(item)) cursor.reset();
    return cursor.has_value();
  });
  return cursor;
}

QString PageItems::askText(QPoint client, QString (PageItemKind::*get)(const PageItem&) const) const {
  QString text;
  ask(client, [&](const PageItemKind& kind, const PageItem& item) {
    // An empty text does not end the walk, so something beneath may still supply one.
    if (kind.Hit(item)) text = (kind.*get)(item);
    return !text.isEmpty();
  });
  return text;
}

QString PageItems::GetTip(QPoint client) const {
  return askText(client, &PageItemKind::GetTip);
}

DKLink PageItems::GetLink(QPoint client) const {
  Point point;
  const int index = CBusyScope::busy() ? -1 : view_.PointToPageSpace(client, point);
  return index < 0 ? DKLink() : dkPageFindLink(view_.GetDKPage(index), point, index);
}

void PageItems::Leave() {
  for (const auto& kind : kinds_) kind->Leave();
}

bool PageItems::IsFilledIn(QPoint client) const {
  bool filled = false;
  ask(client,
      [&](const PageItemKind& kind, const PageItem& item) { return filled = kind.IsFilledIn(item) && kind.Hit(item); });
  return filled;
}

QString PageItems::GetObjection(QPoint client) const {
  return askText(client, &PageItemKind::GetObjection);
}

void PageItems::Scroll(const DKDict* field, Point by) {
  scrolled_ = field;
  scroll_ = by;
}

bool PageItems::Press(QPoint client) {
  holder_ = nullptr;
  ask(client, [this](PageItemKind& kind, const PageItem& item) {
    if (!kind.Hit(item)) return false;
    // Storing the kind and returning true happen in one step; the comparison only makes a bool of
    // the pointer.
    if (kind.Press(item)) return (holder_ = &kind) != nullptr;
    if (!dkAnnotHasPressedLook(item.annot)) return false;
    pressed_ = item.annot;
    pressedPage_ = item.index;
    view_.RedrawPage(item.index);
    // This ends the walk but leaves holder_ null, so Press reports false although the annotation
    // now looks pressed.
    return true;
  });
  return holder_ != nullptr;
}

void PageItems::Drag(QPoint client) const {
  if (holder_) holder_->Drag(client);
}

void PageItems::Release() {
  holder_ = nullptr;
  // The pointer is cleared before the page is redrawn, so GetLooks no longer reports the
  // annotation as pressed.
  if (std::exchange(pressed_, nullptr)) view_.RedrawPage(pressedPage_);
}
