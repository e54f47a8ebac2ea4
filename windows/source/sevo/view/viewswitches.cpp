/*
 * Draws layout aids over the pages of a view (grid, guides, frames around texts, field shading,
 * marks for blanks and line ends) and runs the commands that switch them. ViewSwitches registers a
 * layer with the view; the view then calls paint for a page, and the helpers reach the window
 * through PagePainter, which turns page space into window pixels. Grid and guide options are read
 * from the document and written back to it, the other switches live in the preferences and in
 * dkSettings(). Text frames are costly, so paint only asks for them through a timer, readFrames
 * fills the cache, and a repaint shows them.
 */
#include "sevo/view/viewswitches.h"

#include <QDoubleSpinBox>
#include <QPainter>
#include <cmath>
#include <utility>

#include "commandnames.h"
#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/document/dkguides.h"
#include "dkd/document/dksettings.h"
#include "dkd/edit/dkfields.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dktextchars.h"
#include "dkd/visual/dkvisquery.h"
#include "global/ichartype.h"
#include "platform/busy.h"
#include "platform/dialog.h"
#include "platform/resource.h"
#include "sevo/document/document.h"
#include "sevo/view/pagerulers.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/pagerect.h"
#include "utils/prefs.h"

namespace {

// The shades for fields and grid are light because paint multiplies them with the picture beneath:
// white paper takes the colour, while black letters stay black.
constexpr QColor kGuideColour(149, 200, 188), kCaughtColour(230, 110, 20), kMajorLine(230, 230, 230),
    kMinorLine(242, 242, 242), kFieldShade(220, 220, 255), kBoundary(110, 150, 220), kMarks(60, 130, 230);
constexpr int kWait = 50;            // milliseconds until it is tried again to read a page
constexpr int kPauseOfTyping = 300;  // milliseconds without an edit
constexpr double kGrasp = 3;         // pixels beside a guide that still take hold of it
constexpr double kWordGap = 0.15;    // of the height of a line; smaller gaps are between letters
constexpr double kClosestLines = 4;  // pixels; closer ones would only darken the page

class CGridSpacing : public CDialog {
 public:
  // The options hold the spacing in points, the dialog shows it in the user's unit: with a unit of
  // 72 points, a spacing of 36 appears as 0.5. The unit is kept by reference and has to outlive
  // the dialog.
  CGridSpacing(const DKDocOptions& options, const UnitName& unit, QWidget* parent)
      : CDialog("GridSpacing", parent),
        spacing(options.gridSpacing / unit.points),
        divisions(options.gridDivisions),
        unit_(unit) {
    Bind("spacing", spacing);
    Bind("divisions", divisions);
    Item<QDoubleSpinBox>("spacing")->setSuffix(QStringLiteral(" ") + unit.abbreviation);
  }
  // In the user's unit, not in points; the caller multiplies by the same unit when it takes the
  // value over.
  double spacing;
  int divisions;

 protected:
  void OnOK() override {
    // The limits are checked in points, so they are the same for every unit. Divisions have to be
    // positive because paint divides the spacing by them. A refused value does not reach End, so
    // the user can correct it after the message.
    const double points = spacing * unit_.points;
    if (points >= 0.1 && points <= 14400 && divisions > 0) return End(Accepted);
    showMessage(translated("Please enter valid values for spacing and divisions"));
  }

 private:
  const UnitName& unit_;
};

// Draws in page space on the place of a page in the window.
class PagePainter {
 public:
  // Keeps references to the painter and the view, so it is meant to live no longer than one call
  // of a paint method. Lines are cut to the crop box, which is in page space like all input here.
  PagePainter(QPainter& painter, const CTalvekSevoView& view, int index, const DKPage* page)
      : painter_(painter), view_(view), index_(index), matrix_(dkPageGetMatrix(page)), box_(page->cropBox) {}

  // Two steps: the page's matrix gives the point on the page as it is shown, with its rotation,
  // then the column of pages gives its place in the whole document, from which the scroll position
  // is taken off.
  QPointF ToClient(Point point) const {
    const Point shown = dkPointTransform(point, matrix_);
    return view_.column().FromPage(index_, {shown.x, shown.y}) - QPointF(view_.GetScrollPosition());
  }
  QPolygonF ToClient(const Quad& quad) const {
    QPolygonF polygon;
    for (const Point& p : quad.p) polygon << ToClient(p);
    return polygon;
  }
  // The matrix can flip or turn the page, so the two corners may come out in any order;
  // normalized() puts them right. Two corners are enough only while pages turn by quarters.
  QRectF ToClient(const Rect& rect) const {
    return QRectF(ToClient(Point{rect.left, rect.top}), ToClient(Point{rect.right, rect.bottom})).normalized();
  }
  // A line exactly on the edge of the crop box is left out too, here and in LineAtY.
  void LineAtX(double x) const {
    if (x > box_.left && x < box_.right) line({x, box_.bottom}, {x, box_.top});
  }
  void LineAtY(double y) const {
    if (y > box_.bottom && y < box_.top) line({box_.left, y}, {box_.right, y});
  }
  // Lines at all multiples of a distance, but for those that `skip` divides.
  void Lines(double step, int skip) const {
    // The distance is measured on the screen: a step of 9 points at zoom 0.4 gives 3.6 pixels, and
    // nothing is drawn.
    if (step * view_.column().zoom() < kClosestLines) return;
    const auto each = [&](double from, double to, auto draw) {
      // Lines are counted from the origin of page space, not from the edge of the box. With a step
      // of 9 and a box from 20 to 100, i runs from 3 to 11, so the lines stand at 27 to 99.
      // Multiplying each time, instead of adding up, keeps rounding errors from growing.
      const auto last = static_cast<std::int64_t>(std::floor(to / step));
      for (auto i = static_cast<std::int64_t>(std::ceil(from / step)); i <= last; ++i) {
        // A skip of 0 draws every line. With 8 divisions, i = 8 and 16 are passed over here, since
        // the major lines fall there and multiplying both colours would make them too dark.
        if (!skip || i % skip) draw(static_cast<double>(i) * step);
      }
    };
    each(box_.left, box_.right, [this](double x) { LineAtX(x); });
    each(box_.bottom, box_.top, [this](double y) { LineAtY(y); });
  }

 private:
  // On whole pixels, so that all lines look the same.
  void line(Point from, Point to) const { painter_.drawLine(ToClient(from).toPoint(), ToClient(to).toPoint()); }

  QPainter& painter_;
  const CTalvekSevoView& view_;
  int index_;
  DKMatrix matrix_;
  Rect box_;
};

// `all`: else only those where somebody has to sign.
void paintFields(QPainter& painter, const PagePainter& place, const DKPage* page, bool all) {
  // Shades widgets that can be seen and filled in. Hidden and read-only ones are passed over
  // whatever `all` says.
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    const DKDict* annot = dkPageGetAnnot(page, i);
    Rect rect;
    if (!annot || dkDictGetName(annot, DKN.Subtype) != DKN.Widget || !dkAnnotGetRect(annot, rect)) continue;
    if (dkDictGetInt(annot, DKN.F) & (DK_ANNOT_HIDDEN | DK_ANNOT_NO_VIEW)) continue;
    if (dkFieldGetFlags(annot) & DK_FIELD_READ_ONLY) continue;
    // A signature field that has a value V counts as signed and needs no more attention.
    if (!all && (dkAcroFormGetKind(annot) != DKFieldKind::Signature || dkDictFind(annot, DKN.V))) continue;
    painter.fillRect(place.ToClient(rect), kFieldShade);
  }
}

// Named fields of the text, each in its colour.
void paintTextFields(QPainter& painter, const PagePainter& place, const DKPage* page) {
  // Walks the whole tree of visuals, nested groups included; a page without content has no root,
  // and the loop does not start.
  const DKGroup* root = page->content ? page->content->root : nullptr;
  for (const DKVisual* each = root ? root->first : nullptr; each; each = dkVisGetNextInTree(each, root)) {
    // Only texts carry a field number, so the kind is checked before the cast; 0 means the text
    // belongs to no field.
    const std::uint32_t field = each->kind == DKVisualKind::Text ? static_cast<const DKText*>(each)->field : 0;
    if (!field) continue;
    const DKRGB colour = dkFieldGetColour(page->doc, field);
    painter.setPen(Qt::NoPen);
    painter.setBrush(QColor::fromRgbF(colour.r, colour.g, colour.b));
    painter.drawPolygon(place.ToClient(dkVisGetQuad(each)));
    // Without this, the frames and the margin rectangle that paint draws later with the same
    // painter would be filled with the field's colour.
    painter.setBrush(Qt::NoBrush);
  }
}

bool isBlank(istrview characters) {
  return std::all_of(characters.begin(), characters.end(),
                     [](ichar unit) { return vnkIsSpace(static_cast<char32_t>(unit)); });
}

// Whether a text stands behind another one on the same line.
bool goesOn(const DKText* before, const DKText* text) {
  // Brings the origin of the second text into the coordinates of the first, so the test also works
  // for turned or slanted lines. At size 12 the text goes on when it begins to the right of the
  // first one's origin and less than 6 units above or below its baseline. A matrix without an
  // inverse counts as going on, so no arrow is drawn on a guess.
  DKMatrix back;
  if (!calcInverseMatrix(back, before->matrix)) return true;
  const Point begin = dkPointTransform({text->matrix.e, text->matrix.f}, back);
  return begin.x > 0 && std::abs(begin.y) < std::abs(before->size) / 2;
}

// As heavy as the letters of a line so high.
void setMarkPen(QPainter& painter, double height) {
  painter.setPen(QPen(kMarks, std::max(1.0, 0.12 * height), Qt::SolidLine, Qt::RoundCap));
}

// A hooked arrow behind the last character of a line.
void paintLineEnd(QPainter& painter, const QPolygonF& cell) {
  // Corners 3 and 2 are the lower and upper end of the cell's right side. Turning `up` by a
  // quarter gives `along`, equally long and pointing onward: up (0, -10) gives along (10, 0). The
  // arrow is thus measured in line heights, follows turned text, and starts 0.15 of a height
  // behind the character.
  const QPointF up = cell[2] - cell[3], along(-up.y(), up.x()), corner = cell[3] + 0.15 * along;
  const auto at = [&](double x, double y) { return corner + x * along + y * up; };
  painter.drawPolyline(QPolygonF{at(0.4, 0.65), at(0.4, 0.35), at(0, 0.35)});
  painter.drawPolyline(QPolygonF{at(0.15, 0.5), at(0, 0.35), at(0.15, 0.2)});
}

// Dots in the blanks, also where a file has gaps instead, and arrows where lines end.
void paintInvisibles(QPainter& painter, const PagePainter& place, const DKPage* page) {
  // Visits the texts in the order of the tree and decides about a line end only when the next text
  // is known; the last one is settled after the loop.
  if (!page->content) return;
  const QRectF seen = painter.clipBoundingRect();
  const DKGroup* root = page->content->root;
  // The previous text that was not skipped. It is set whenever `last` holds a cell, so goesOn
  // never gets a null pointer.
  const DKText* before = nullptr;
  QPolygonF last;  // the cell of the last character, when it can be seen
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind != DKVisualKind::Text) continue;
    const auto* text = static_cast<const DKText*>(each);
    if (text->mode == 3) continue;        // invisible itself: it lies over a scanned picture
    if (text->pieceCount == 0) continue;  // an edit has taken its characters elsewhere
    // This has to come before `before` and `last` are replaced, as the arrow belongs to the text
    // that has just ended.
    if (!last.isEmpty() && !goesOn(before, text)) paintLineEnd(painter, last);
    before = text;
    last.clear();
    // Tested after `last` was cleared: a text out of sight leaves no cell behind, so it gets no
    // arrow and no gap is measured from it.
    if (!place.ToClient(each->bbox).intersects(seen)) continue;
    dkTextForEachChar(text, [&](const DKPlacedChar& c) {
      const QPolygonF cell = place.ToClient(dkTextCell(text, c));
      // From the lower right corner of the previous cell to the lower left corner of this one. The
      // first character of a text has no previous cell, so gaps between two texts are not marked.
      const QPointF gap = last.isEmpty() ? QPointF() : cell[0] - last[3], up = cell[1] - cell[0];
      // Once for each text, at its first character; the pen then serves the arrow behind the text
      // as well.
      if (last.isEmpty()) setMarkPen(painter, std::hypot(up.x(), up.y()));
      // A blank gets its dot in the middle of its cell. Otherwise a wide enough gap gets one
      // halfway between the cells: at a height of 20 pixels, a gap of more than 3. A blank behind
      // a gap gets only its own dot.
      if (isBlank(text->font->Unicode(c.code, c.length)))
        painter.drawPoint((cell[0] + cell[2]) / 2);
      else if (gap.manhattanLength() > kWordGap * up.manhattanLength())
        painter.drawPoint((cell[0] + last[2]) / 2);
      last = cell;
    });
  }
  if (!last.isEmpty()) paintLineEnd(painter, last);
}

void paintGuides(QPainter& painter, const PagePainter& place, const DKPage* page) {
  painter.setPen(kGuideColour);
  const DKGuides guides = dkPageGetGuides(page);
  for (const double x : guides.x) place.LineAtX(x);
  for (const double y : guides.y) place.LineAtY(y);
  // The margins are drawn in the colour of the guides. drawRect with a thin pen reaches one pixel
  // beyond the width and height it is given, hence the -1.
  painter.drawRect(place.ToClient(dkPageGetMarginRect(page)).toRect().adjusted(0, 0, -1, -1));
}

}  // namespace

// Connects the commands, brings the engine's outline setting and the rulers in line with the
// preferences, and hooks up painting and the timer. The rulers are given *this while the members
// declared after them are not yet initialised, so their constructor may only keep the reference.
ViewSwitches::ViewSwitches(CTalvekSevoView& view, CTalvekSevoDoc& document)
    : view_(view), document_(document), rulers_(std::make_unique<PageRulers>(view, *this)) {
  using Me = ViewSwitches;
  Command(Cmd::ShowGrid, &Me::OnShowGrid, &Me::OnUpdateGrid);
  Command(Cmd::SnapToGrid, &Me::OnSnapToGrid, &Me::OnUpdateGrid);
  Command(Cmd::GridSpacing, &Me::OnGridSpacing, &Me::OnUpdateGrid);
  Command(Cmd::ShowGuides, &Me::OnShowGuides, &Me::OnUpdateGuides);
  Command(Cmd::Outlines, &Me::OnOutlines, &Me::OnUpdateSwitch);
  Command(Cmd::ShowObjectsAsOutlines, &Me::OnOutlines, &Me::OnUpdateSwitch);
  Command(Cmd::LockedObjects, &Me::OnFadeLocked, &Me::OnUpdateSwitch);
  Command(Cmd::FieldShading, &Me::OnFieldShading, &Me::OnUpdateSwitch);
  Command(Cmd::Boundaries, &Me::OnBoundaries, &Me::OnUpdateSwitch);
  Command(Cmd::NonPrintingCharacters, &Me::OnInvisibles, &Me::OnUpdateSwitch);
  Command(Cmd::ChangedText, &Me::OnChanges, &Me::OnUpdateSwitch);
  Command(Cmd::Rulers, &Me::OnRulers, &Me::OnUpdateSwitch);
  dkSettings().outlineView = GetTalvekPreferences().showOutlines;
  rulers_->SetVisible(GetTalvekPreferences().rulerVisible);
  view_.AddLayer([this](QPainter& painter, int page) { paint(painter, page); });
  // A single shot: each start replaces the one before, so many requests end in one reading.
  framesWanted_.setSingleShot(true);
  QObject::connect(&framesWanted_, &QTimer::timeout, &framesWanted_,
                   [this] { CBusyScope::busy() ? framesWanted_.start(kWait) : readFrames(); });
  // The timer is the context of these connections, so they end with it, before the other members
  // of this object are gone.
  QObject::connect(&document_, &CTalvekSevoDoc::Edited, &framesWanted_, [this](const DocChange& what) {
    // The frames are kept by page index, and a changed list of pages can shift the indices. After
    // other edits the old frames stay on show until typing pauses, which avoids flicker.
    if (what.Has(DocChange::PageList)) frames_.clear();
    // With nothing cached there is nothing to renew; paint asks by itself when it misses a page.
    if (frames_.empty()) return;
    framesChanged_ = true;
    framesWanted_.start(kPauseOfTyping);
  });
  QObject::connect(&document_, &CTalvekSevoDoc::ContentClosed, &framesWanted_, [this] { frames_.clear(); });
}

// Defined here because the header only declares PageRulers, and unique_ptr needs the complete type
// to delete it.
ViewSwitches::~ViewSwitches() = default;

// Only asks Qt for a paint event, so several calls in a row cost one painting. For switches whose
// effect lies in the layer; those that alter the page's picture call Redraw.
void ViewSwitches::repaint() {
  view_.viewport()->update();
}

// Around the texts as the text tool opens them, whatever pieces a file has made of them. A page without content is
// still being drawn, and asks again when that is done.
void ViewSwitches::readFrames() {
  constexpr double kAround = 3;  // points
  // Old frames go only now, right before new ones are read. Only visible pages are read again;
  // others follow when they are painted.
  if (std::exchange(framesChanged_, false)) frames_.clear();
  const auto [first, last] = view_.GetVisiblePages();
  for (int i = first; i <= last; ++i) {
    DKPage* page = view_.GetDKPage(i);
    if (!page || !page->content || frames_.contains(i)) continue;
    const std::shared_ptr<const VNKPage> read = vnkPageRead(page);
    // The entry is made even when the page has no texts. An empty list means "read, nothing
    // found"; without it paint would ask for the page again and again.
    std::vector<Quad>& frames = frames_[i];
    for (const VNKGalley& galley : read->galleys) {
      Rect box = galley.box;
      rectGrow(box, kAround, kAround);
      // The box lies in the galley's own turned space, where it is upright, so it is grown first
      // and then turned into page space, as PagePainter expects.
      frames.push_back(dkQuadTransform(quadFromRect(box), read->turns[galley.turn]));
    }
    repaint();
  }
}

// Under what the page shows, as far as that can be had over its picture: light colours darken the paper only.
void ViewSwitches::paint(QPainter& painter, int index) {
  const DKPage* page = dkDocGetPage(document_.GetDKDoc(), index);
  if (!page) return;
  const PagePainter place(painter, view_, index, page);
  const DKDocOptions options = dkDocReadOptions(page->doc);
  painter.save();
  painter.setCompositionMode(QPainter::CompositionMode_Multiply);
  // With field shading off, signature fields still to be signed stay shaded.
  paintFields(painter, place, page, GetTalvekPreferences().showFields && dkSettings().showFields);
  if (GetTalvekPreferences().showFields) paintTextFields(painter, place, page);
  if (options.showGrid) {
    painter.setPen(kMinorLine);
    // A spacing of 72 with 8 divisions gives minor lines every 9 points, without every eighth,
    // which the next call draws as a major line.
    place.Lines(options.gridSpacing / options.gridDivisions, options.gridDivisions);
    painter.setPen(kMajorLine);
    place.Lines(options.gridSpacing, 0);
  }
  // Guides, frames and marks have to be seen over dark pictures too, so from here on colours cover
  // instead of multiplying.
  painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
  if (options.showGuides) paintGuides(painter, place, page);
  painter.setPen(kBoundary);
  if (GetTalvekPreferences().showTextBoxes) {
    const auto frames = frames_.find(index);
    // Reading a page is too slow for painting, so it waits for the event loop; readFrames repaints
    // when it has something.
    if (frames == frames_.end()) framesWanted_.start(0);
    for (std::size_t i = 0; frames != frames_.end() && i < frames->second.size(); ++i)
      painter.drawPolygon(place.ToClient(frames->second[i]));
  }
  if (dkSettings().showInvisibles) {
    painter.setRenderHint(QPainter::Antialiasing);
    paintInvisibles(painter, place, page);
    painter.setRenderHint(QPainter::Antialiasing, false);
  }
  // The dragged guide is drawn in window coordinates across the whole viewport, since it may be
  // between pages or come from a ruler and belong to no page yet.
  painter.setPen(QPen(kGuideColour, 1, Qt::DashLine));
  const QRect window = view_.viewport()->rect();
  if (dragged_ == Dragged::Vertical) painter.drawLine(place_.x(), window.top(), place_.x(), window.bottom());
  if (dragged_ == Dragged::Horizontal) painter.drawLine(window.left(), place_.y(), window.right(), place_.y());
  painter.restore();
}

// ---- Grid and guides, which the document remembers

void ViewSwitches::change(bool DKDocOptions::*option) {
  DKDocOptions options = dkDocReadOptions(document_.GetDKDoc());
  options.*option = !(options.*option);
  dkDocWriteOptions(document_.GetDKDoc(), options);
  repaint();
}

void ViewSwitches::OnShowGrid() {
  change(&DKDocOptions::showGrid);
}

void ViewSwitches::OnSnapToGrid() {
  change(&DKDocOptions::snapToGrid);
}

void ViewSwitches::OnShowGuides() {
  change(&DKDocOptions::showGuides);
}

void ViewSwitches::OnGridSpacing() {
  const UnitName& unit = kUnitNames[GetTalvekPreferences().GetUnitIndex()];
  DKDocOptions options = dkDocReadOptions(document_.GetDKDoc());
  CGridSpacing dialog(options, unit, view_.window());
  if (dialog.DoModal() != QDialog::Accepted) return;
  // Back into points with the same unit that the dialog divided by. The other options are written
  // back as they were read.
  options.gridSpacing = dialog.spacing * unit.points;
  options.gridDivisions = dialog.divisions;
  options.displayUnits = unit.name;
  // Switched on so that the user sees the result of the new spacing at once.
  options.showGrid = true;
  dkDocWriteOptions(document_.GetDKDoc(), options);
  // Worth saving, unlike showing and hiding it.
  if (document_.CheckPermission(DK_PERM_MODIFY)) dkDocSetModified(document_.GetDKDoc());
  repaint();
}

void ViewSwitches::OnUpdateGrid(CCmdUI& ui) {
  DKDoc* doc = document_.GetDKDoc();
  // Without a document the defaults stand in, so that the texts below still have something to go
  // by.
  const DKDocOptions options = doc ? dkDocReadOptions(doc) : DKDocOptions();
  ui.Enable(doc);
  if (ui.m_nID == Cmd::SnapToGrid) ui.SetCheck(options.snapToGrid);
  if (ui.m_nID == Cmd::ShowGrid) ui.SetText(translated(options.showGrid ? "Hide &Grid" : "Show &Grid"));
}

void ViewSwitches::OnUpdateGuides(CCmdUI& ui) {
  DKDoc* doc = document_.GetDKDoc();
  ui.Enable(doc);
  ui.SetText(translated(doc && dkDocReadOptions(doc).showGuides ? "Hide G&uides" : "Show G&uides"));
}

// Looks for a guide within 3 pixels, whatever the zoom: at zoom 2 that is 1.5 points. Where guides
// cross, one at an x is found first.
ViewSwitches::Guide ViewSwitches::GuideAt(QPoint client) const {
  DKDoc* doc = document_.GetDKDoc();
  Point point;
  if (!doc || !dkDocReadOptions(doc).showGuides) return {};
  const int index = view_.PointToPageSpace(client, point);
  const DKPage* page = dkDocGetPage(doc, index);
  if (!page) return {};
  const DKGuides guides = dkPageGetGuides(page);
  // `vertical` tells how a guide looks in the window, `place` is in page space. On a page turned
  // by one or three quarters, a guide at an x lies flat, so the two differ.
  const bool upright = page->rotation % 2 == 0;
  const auto near = [&](double a, double b) { return std::abs(a - b) * view_.column().zoom() <= kGrasp; };
  for (const double x : guides.x) {
    if (near(x, point.x)) return {index, upright, x};
  }
  for (const double y : guides.y) {
    if (near(y, point.y)) return {index, !upright, y};
  }
  return {};
}

void ViewSwitches::PaintCaught(QPainter& painter, int index, const QRectF& shown) const {
  const DKPage* page = dkDocGetPage(document_.GetDKDoc(), index);
  DKMatrix toPage;
  if (!page || !dkDocReadOptions(page->doc).showGuides || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return;
  // The box comes in points of the shown page, the guides are in page space; the inverse matrix
  // brings them together.
  const Rect box = dkRectTransform(toRect(shown), toPage);
  const Rect margins = dkPageGetMarginRect(page);
  DKGuides lines = dkPageGetGuides(page);
  // Margins are compared like guides; the lists are copies, so the page keeps its own.
  lines.x.insert(lines.x.end(), {margins.left, margins.right});
  lines.y.insert(lines.y.end(), {margins.bottom, margins.top});
  const auto meets = [](double line, double a, double b) {
    return std::abs(line - a) < kGeometryTolerance || std::abs(line - b) < kGeometryTolerance;
  };
  painter.save();
  painter.setRenderHint(QPainter::Antialiasing, false);
  painter.setPen(QPen(kCaughtColour, 2));
  const PagePainter place(painter, view_, index, page);
  for (const double x : lines.x) {
    if (meets(x, box.left, box.right)) place.LineAtX(x);
  }
  for (const double y : lines.y) {
    if (meets(y, box.bottom, box.top)) place.LineAtY(y);
  }
  painter.restore();
}

void ViewSwitches::ShowGuide(const Guide& guide, QPoint client) {
  if (!document_.GetDKDoc() || !dkDocReadOptions(GetActiveDKDoc()).showGuides) return;
  // From here on paint draws the line, until DropGuide or PlaceGuide ends the drag.
  dragged_ = guide.vertical ? Dragged::Vertical : Dragged::Horizontal;
  place_ = client;
  repaint();
}

bool ViewSwitches::DropGuide() {
  repaint();
  return std::exchange(dragged_, Dragged::None) != Dragged::None;
}

bool ViewSwitches::PlaceGuide(const Guide& guide, QPoint client) {
  // Ends the drag first, so the dashed line goes in every case, even when nothing is edited below.
  if (!DropGuide()) return false;
  DKDoc* doc = document_.GetDKDoc();
  QPointF point;
  const int index = doc && view_.viewport()->rect().contains(client) ? view_.PointToPage(client, point) : -1;
  // A new guide let go beside the pages leaves nothing to do, but the drag did take place, hence
  // true.
  if (index < 0 && guide.page < 0) return true;
  // Page -1 to page 2 adds, page 1 to page 3 moves, page 1 to no page removes.
  const char* name = guide.page < 0 ? "Add Guide" : index < 0 ? "Remove Guide" : "Move Guide";
  const int shown = index < 0 ? guide.page : index;
  document_.Edit(name, DK_PERM_MODIFY, {DocChange::Facts, shown, shown}, [&] {
    DKObj layer;
    if (DKPage* old = dkDocGetPage(doc, guide.page))
      layer = dkPageRemoveGuide(old, guide.place, guide.vertical == (old->rotation % 2 == 0));
    if (index >= 0) dkPageAddGuide(dkDocGetPage(doc, index), {point.x(), point.y()}, guide.vertical, layer);
    return 0;
  });
  return true;
}

// ---- What the program remembers

void ViewSwitches::OnOutlines() {
  bool& on = GetTalvekPreferences().showOutlines;
  // Preference and engine setting change together: the menu's check mark comes from the first.
  dkSettings().outlineView = on = !on;
  view_.Redraw();
}

void ViewSwitches::OnFadeLocked() {
  // Kept in dkSettings() alone, so OnUpdateSwitch looks there for it.
  dkSettings().fadeLocked = !dkSettings().fadeLocked;
  view_.Redraw();
}

void ViewSwitches::OnChanges() {
  GetTalvekPreferences().showChanges = !GetTalvekPreferences().showChanges;
  view_.Redraw();
}

void ViewSwitches::OnFieldShading() {
  GetTalvekPreferences().showFields = !GetTalvekPreferences().showFields;
  repaint();
}

void ViewSwitches::OnBoundaries() {
  // Switched on, the frames are read afresh; switched off, the empty cache keeps edits from
  // starting the timer.
  frames_.clear();
  GetTalvekPreferences().showTextBoxes = !GetTalvekPreferences().showTextBoxes;
  repaint();
}

void ViewSwitches::OnInvisibles() {
  bool& on = GetTalvekPreferences().showInvisibles;
  // paint goes by the engine's setting and the check mark by the preference, so both have to
  // change.
  dkSettings().showInvisibles = on = !on;
  repaint();
}

void ViewSwitches::OnRulers() {
  bool& on = GetTalvekPreferences().rulerVisible;
  rulers_->SetVisible(on = !on);
}

void ViewSwitches::OnUpdateSwitch(CCmdUI& ui) {
  const TalvekPreferences& preferences = GetTalvekPreferences();
  ui.Enable(document_.GetDKDoc());
  // Both outline commands end in the last case. A new switch that uses this method needs a case of
  // its own, or it would show the state of the outlines.
  ui.SetCheck(ui.m_nID == Cmd::FieldShading            ? preferences.showFields
              : ui.m_nID == Cmd::Boundaries            ? preferences.showTextBoxes
              : ui.m_nID == Cmd::ChangedText           ? preferences.showChanges
              : ui.m_nID == Cmd::Rulers                ? preferences.rulerVisible
              : ui.m_nID == Cmd::NonPrintingCharacters ? preferences.showInvisibles
              : ui.m_nID == Cmd::LockedObjects         ? dkSettings().fadeLocked
                                                       : preferences.showOutlines);
}
