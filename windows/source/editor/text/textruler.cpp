/*
 * Draws the indents and tab stops of the paragraph that the selection ends in on the page rulers,
 * and lets the mouse change them. refresh() runs at idle times and copies page, frame, reading
 * direction and format into members, which GetFrame() and Paint() work from. A press makes
 * markAt() choose a mark, drag() then keeps place_ and off_ up to date, and drop() turns them into
 * a change through the editor. During the drag neither the text nor format_ changes, so dragged_
 * and place_ override what is painted.
 */
#include "editor/text/textruler.h"

#include <QLineEdit>
#include <QMenu>
#include <QMouseEvent>
#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>

#include "dkd/document/dkpage.h"
#include "dkd/layout/dkbidi.h"
#include "editor/text/texteditor.h"
#include "global/ichar.h"
#include "platform/dialog.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "platform/typednumber.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "sevo/view/viewswitches.h"
#include "utils/appservices.h"
#include "utils/prefs.h"

namespace {

// Pixels of the ruler, from its top.
constexpr double kHeight = 20, kMarkWidth = 5, kMarkHeight = 6, kLower = 15;
// Pixels too: how far from a mark a press still takes it, and how far above or below the ruler a
// mark counts as dragged off.
constexpr double kNear = 5, kAway = 12;
constexpr double kLeastWidth = 10;  // points that are left for text
constexpr char kKindKey[] = "Ruler/TabType";
// The index is the number of the DKTLTabKind and also what is stored under kKindKey, so another
// order would change what saved settings mean.
constexpr const char* kKindNames[] = {"Left", "Right", "Center", "Decimal"};

QPolygonF triangle(double x, double from, double to) {
  return QPolygonF{QPointF(x - kMarkWidth, from), QPointF(x + kMarkWidth, from), QPointF(x, to)};
}

// The foot goes to the right for Start, to the left for End and both ways for the others; Decimal
// adds a dot.
void paintTab(QPainter& painter, double x, DKTLTabKind kind) {
  constexpr double kFoot = 16, kHead = 10, kArm = 5;
  painter.drawLine(QLineF(x, kHead, x, kFoot));
  if (kind != DKTLTabKind::End) painter.drawLine(QLineF(x, kFoot, x + kArm, kFoot));
  if (kind != DKTLTabKind::Start) painter.drawLine(QLineF(x - kArm, kFoot, x, kFoot));
  if (kind == DKTLTabKind::Decimal) painter.drawPoint(QPointF(x + 3, kFoot - 3));
}

class TabOptionsDialog : public CDialog {
 public:
  TabOptionsDialog(const DKTLTab& tab, QWidget* parent) : CDialog("TabOptions", parent), tab_(tab) {
    auto* edit = Item<QLineEdit>("leader");
    edit->setMaxLength(1);
    if (tab.leader) edit->setText(QString::fromUcs4(&tab.leader, 1));
    edit->selectAll();
    Bind("trailing", tab_.trailing);
    Bind("inField", tab_.inField);
    item("inField")->setHidden(GetRestrictions().IsDisabled("OnUpdateFieldAttributes"));
  }
  // Only the leader is read from its field here. A blank one is trimmed away and gives 0, which
  // stands for no leader.
  DKTLTab GetTab() const {
    DKTLTab tab = tab_;
    const QString text = Item<QLineEdit>("leader")->text().trimmed();
    tab.leader = text.isEmpty() ? 0 : text.toUcs4().front();
    return tab;
  }

 private:
  DKTLTab tab_;
};

}  // namespace

TextRuler::TextRuler(CMainFrame& frame, TextEditor& editor)
    : window_(frame), editor_(editor), line_(QRubberBand::Line, frame.GetSevoView().viewport()) {
  frame.GetSwitches().GetRulers().SetGuest(this);
  connect(&frame, &CMainFrame::Idle, this, [this] {
    // A drag needs format_ and frame_ as they were at the press, because drop() works out the new
    // indents from them.
    if (dragged_ == Mark::None) refresh();
  });
}

// The rulers were given a plain pointer to this object, so it has to be taken back before the
// object goes.
TextRuler::~TextRuler() {
  window_.GetSwitches().GetRulers().SetGuest(nullptr);
}

// What the rulers show is asked for when nothing else happens: painting never waits for the engine.
void TextRuler::refresh() {
  int page = -1;
  QRectF frame;
  bool fromRight = false;
  DKTLParaFormat format;
  const DKTLSelection* selection = editor_.IsOpen() ? editor_.GetSelection() : nullptr;
  if (selection) {
    const DKTLStory& story = *selection->story;
    const DKTLGalley& galley = story.galleys[story.lines[dkTLLineOf(story, selection->caret())].galley];
    const DKMatrix shown = dkMatrixConcat(galley.turn, dkPageGetMatrix(galley.page));
    const Rect box = dkRectTransform(galley.box, shown);
    fromRight = dkTLGalleyIsFromRight(galley);
    // Left-to-right text needs a positive a here and right-to-left text one that is not, while b
    // near zero rules out turned lines. In other cases page stays -1 and GetFrame() reports that
    // there is no frame.
    if ((shown.a > 0) != fromRight && std::abs(shown.b) < 1e-3) {  // lines that run across
      page = dkDocFindPage(GetActiveDKDoc(), galley.page->ref);
      frame = QRectF(box.left, box.bottom, box.width(), box.height());
    }
    // An empty range at the selection's last place, so the marks show one paragraph even when
    // several are selected.
    format = dkTLSelectGetParaFormat({selection->story, selection->last, selection->last, selection->atLineEnd});
  }
  // Idle comes often, so the rulers are only drawn again when something that shows on them
  // differs.
  const bool same = page == page_ && fromRight == fromRight_ && frame == frame_ && format.start == format_.start &&
                    format.first == format_.first && format.end == format_.end && format.align == format_.align &&
                    format.tabs == format_.tabs;
  page_ = page;
  frame_ = frame;
  fromRight_ = fromRight;
  format_ = format;
  if (!same) window_.GetSwitches().GetRulers().Refresh();
}

bool TextRuler::GetFrame(int& page, QRectF& frame) const {
  page = page_;
  frame = frame_;
  return page_ >= 0;
}

// ---- The marks

double TextRuler::placeOf(Mark mark) const {
  // The dragged mark is where the mouse has it, the others follow from format_. With Both, First
  // moves along, as it counts from the start: with a first of 10 and place_ at 50 it stands at 60.
  // With Start alone it stays. End counts from the far edge: 20 in a width of 400 is at 380.
  if (mark == dragged_ && mark != Mark::None) return place_;
  const double start = dragged_ == Mark::Both ? place_ : format_.start.value_or(0);
  switch (mark) {
    case Mark::First:
      return start + format_.first.value_or(0);
    case Mark::End:
      return width() - format_.end.value_or(0);
    default:
      return start;
  }
}

void TextRuler::Paint(QPainter& painter, double zoom) const {
  painter.setRenderHint(QPainter::Antialiasing, false);
  const QPalette& palette = window_.palette();
  painter.setPen(palette.text().color());
  // The dragged tab is left out at its old place and painted at place_ instead, or not at all
  // while it is off the ruler.
  for (const DKTLTab& tab : *format_.tabs) {
    if (dragged_ != Mark::Tab || tab.at != tab_.at) paintTab(painter, tab.at * zoom, tab.kind);
  }
  if ((dragged_ == Mark::Tab || dragged_ == Mark::NewTab) && !off_) paintTab(painter, place_ * zoom, tab_.kind);
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setBrush(palette.button());
  const double start = placeOf(Mark::Start) * zoom, end = placeOf(Mark::End) * zoom;
  if (format_.align != DKTLAlign::Centre) painter.drawPolygon(triangle(placeOf(Mark::First) * zoom, 0.5, kMarkHeight));
  painter.drawPolygon(triangle(start, kLower, kLower - kMarkHeight));
  painter.drawRect(QRectF(start - kMarkWidth, kLower, 2 * kMarkWidth, kHeight - kLower - 1.5));
  painter.drawPolygon(triangle(end, kLower, kLower - kMarkHeight));
}

// Indents win over tabs at the same place, and the height tells them apart: down to 7 pixels it is
// First, below that Start, and from 15 on Both, which is the small box under the triangle. A hit
// on a tab also copies it to tab_, which the drag and the menu then work on.
TextRuler::Mark TextRuler::markAt(QPointF place, double zoom) {
  const auto isNear = [&](double points) { return std::abs(points * zoom - place.x()) <= kNear; };
  if (isNear(placeOf(Mark::First)) && place.y() <= kMarkHeight + 1 && format_.align != DKTLAlign::Centre)
    return Mark::First;
  if (isNear(placeOf(Mark::Start)) && place.y() > kMarkHeight + 1) return place.y() < kLower ? Mark::Start : Mark::Both;
  if (isNear(placeOf(Mark::End)) && place.y() > kMarkHeight + 1) return Mark::End;
  for (const DKTLTab& tab : *format_.tabs) {
    if (!isNear(tab.at)) continue;
    tab_ = tab;
    return Mark::Tab;
  }
  return Mark::None;
}

// ---- The mouse

bool TextRuler::OnMouse(const QMouseEvent& event, QPointF place, double zoom) {
  switch (event.type()) {
    case QEvent::MouseButtonPress:
    case QEvent::MouseButtonDblClick: {
      const Mark mark = markAt(place, zoom);
      // Without the right to change the text, a press on a mark is still used up but starts
      // nothing.
      if (!editor_.CanChange()) return mark != Mark::None;
      if (event.button() == Qt::RightButton && mark == Mark::Tab)
        return showMenu(event.globalPosition().toPoint()), true;
      if (event.button() != Qt::LeftButton) return false;
      if (mark == Mark::None && (place.x() < 0 || place.x() > width() * zoom)) return false;
      dragged_ = mark == Mark::None ? Mark::NewTab : mark;
      // The new tab gets the kind that was last chosen in the menu. The clamp keeps a stored
      // number from outside the list within the four kinds.
      if (mark == Mark::None) tab_ = {0, static_cast<DKTLTabKind>(std::clamp(profile().value(kKindKey).toInt(), 0, 3))};
      // Sets place_ and off_ at once, since a click without any move goes straight to drop().
      drag(event, place, zoom);
      return true;
    }
    case QEvent::MouseMove:
      if (dragged_ == Mark::None) return false;
      drag(event, place, zoom);
      // drag() may have given up a new tab that left the ruler; the moves and the release after
      // that are not taken here.
      return dragged_ != Mark::None;
    case QEvent::MouseButtonRelease:
      if (dragged_ == Mark::None) return false;
      drop();
      return true;
    default:
      return false;
  }
}

// Snaps to the edges of the text and to the marks of the scale, but not with Shift.
void TextRuler::drag(const QMouseEvent& event, QPointF place, double zoom) {
  const UnitName& unit = kUnitNames[GetTalvekPreferences().GetUnitIndex()];
  // Large units are divided by ten: with one of 72 points the step is 7.2, and 50 becomes 50.4.
  // One of 12 points has a step of 12. Steps under two pixels are not snapped to, as they could
  // hardly be told apart.
  const double step = unit.points / (unit.points > 20 ? 10 : 1), points = place.x() / zoom;
  const double snapped = std::round(points / step) * step;
  const bool free = event.modifiers() & Qt::ShiftModifier;
  place_ = std::clamp(free || step * zoom < 2 ? points : snapped, 0.0, width());
  // Comes after the scale, so an edge within reach wins over a step beside it.
  for (const double edge : {0.0, width()})
    if (!free && std::abs(points - edge) * zoom <= kNear) place_ = edge;
  off_ = place.y() > kHeight + kAway || place.y() < -kAway;
  if (off_ && dragged_ == Mark::NewTab) dragged_ = Mark::None;  // it is a guide
  const CTalvekSevoView& view = window_.GetSevoView();
  const bool shown = dragged_ != Mark::None && !(off_ && dragged_ == Mark::Tab);
  // place_ counts from the right edge of the frame for right-to-left text, so it is turned into a
  // page position first, then into pixels of the viewport.
  const QPointF pixel =
      view.column().FromPage(page_, {fromRight_ ? frame_.right() - place_ : frame_.left() + place_, 0}) -
      view.GetScrollPosition();
  line_.setGeometry(static_cast<int>(std::lround(pixel.x())), 0, 1, view.viewport()->height());
  line_.setVisible(shown);
  if (shown)
    SetStatusText(QString::fromLatin1(fromRight_ ? "|<-- %1 %2 --|" : "|-- %1 %2 -->|")
                      .arg(WriteNumber(place_ / unit.points, 2))
                      .arg(translated(unit.abbreviation)));
  window_.GetSwitches().GetRulers().Refresh();
}

void TextRuler::drop() {
  line_.hide();
  SetStatusText({});
  DKTLTab now = tab_;
  now.at = place_;
  switch (dragged_) {
    case Mark::NewTab:
      changeTab(nullptr, &now);
      break;
    case Mark::Tab:
      // A tab that was only clicked makes no change. One that was dragged off goes as nullptr,
      // which removes it.
      if (off_ || now.at != tab_.at) changeTab(&tab_, off_ ? nullptr : &now);
      break;
    default:
      applyIndent();
  }
  // Only now, because applyIndent() still asks which mark it was; and before refresh(), so that
  // the marks come from the format again.
  dragged_ = Mark::None;
  refresh();
}

// Fills in only the values that the dragged mark stands for, and keeps kLeastWidth between the
// indents. With a width of 400, a start of 30 and a first of 20, End cannot go below 60, which
// gives an end of 340.
void TextRuler::applyIndent() {
  // This first is a place on the ruler, while format.first counts from the start and is negative
  // for a hanging line.
  const double start = format_.start.value_or(0), first = start + format_.first.value_or(0);
  const double right = width() - format_.end.value_or(0);
  DKTLParaFormat format;
  if (dragged_ == Mark::End) {
    format.end = width() - std::max(place_, std::max(start, first) + kLeastWidth);
  } else {
    const double place = std::min(place_, right - kLeastWidth);
    if (dragged_ != Mark::First) format.start = std::max(place, 0.0);
    if (dragged_ == Mark::First) format.first = place - start;
    // With a start of 20 and a first of 10, that line begins at 30; moving Start to 50 makes first
    // -20.
    if (dragged_ == Mark::Start) format.first = first - *format.start;  // it stays where it is
  }
  editor_.Change("Indent", [&](DKTLSelection& range) { return dkTLSelectSetParaFormat(range, format); });
}

// No old tab adds one, no new one removes it, both replace it. The lambda copies the pointers and
// not the tabs, so they must stay valid until Change() has run it.
void TextRuler::changeTab(const DKTLTab* old, const DKTLTab* now) {
  editor_.Change("Tab", [=](DKTLSelection& range) { return dkTLSelectChangeTab(range, old, now); });
}

void TextRuler::showMenu(QPoint screen) {
  QMenu menu;
  std::vector<QAction*> kinds;
  for (const char* name : kKindNames) {
    // Kinds are stored as start and end of the reading direction. In right-to-left text the first
    // is therefore named Right and the second Left, while their order in the menu stays.
    const bool start = name == kKindNames[0], end = name == kKindNames[1];  // which are the other way round there
    kinds.push_back(menu.addAction(translated(fromRight_ && (start || end) ? kKindNames[start] : name)));
    kinds.back()->setCheckable(true);
  }
  kinds[static_cast<std::size_t>(tab_.kind)]->setChecked(true);
  menu.addSeparator();
  const QAction* options = menu.addAction(translated("Tab Options..."));
  const QAction* chosen = menu.exec(screen);
  if (!chosen) return;
  DKTLTab now = tab_;
  if (chosen == options) {
    TabOptionsDialog dialog(tab_, &window_);
    if (dialog.DoModal() != QDialog::Accepted) return;
    now = dialog.GetTab();
  } else {
    const auto kind = std::find(kinds.begin(), kinds.end(), chosen) - kinds.begin();
    now.kind = static_cast<DKTLTabKind>(kind);
    profile().setValue(kKindKey, static_cast<int>(kind));
  }
  // Choosing what the tab already has makes no change in the text.
  if (now != tab_) changeTab(&tab_, &now);
  refresh();
}
