/*
 * Lays a font's signs out in a scrolling grid, lets the user pick one by mouse or keys, and paints
 * the cells in view. Show() takes the font's list and the places in it to show. A cell number
 * indexes shown_, and the value found there indexes the font's list, so the two numbers must not
 * be mixed up. Painting, hit testing and scrolling share the geometry of cellSize(), columns() and
 * cellRect(). Outlines are filled anew at each paint, while Type 3 glyphs are rendered once as
 * pictures and kept in littlePages_. The list stays the caller's and must live as long as it is
 * shown.
 */
#include "utils/glyphgrid.h"

#include <QKeyEvent>
#include <QPainter>
#include <QScrollBar>
#include <algorithm>
#include <cmath>

#include "dkd/font/dkfontface.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"
#include "platform/form.h"
#include "platform/resource.h"
#include "rip/rip.h"
#include "utils/fontsample.h"

namespace {

constexpr double kFilled = 0.72;  // of a cell, by the height of the font
constexpr double kMost = 0.9;     // and by any of its signs: larger ones are drawn smaller
constexpr int kRows = 6, kColumns = 12;

}  // namespace

GlyphGrid::GlyphGrid() {
  setFocusPolicy(Qt::StrongFocus);
  setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
  setVerticalScrollBarPolicy(Qt::ScrollBarAlwaysOn);
}

GlyphGrid::~GlyphGrid() = default;

void GlyphGrid::Register() {
  Form::RegisterKind("glyphs", [] { return new GlyphGrid; });
}

// Two and a half lines of text. Multiplying first keeps the half: a font height of 17 gives 85 / 2
// = 42.
int GlyphGrid::cellSize() const {
  return fontMetrics().height() * 5 / 2;
}

QSize GlyphGrid::sizeHint() const {
  return {kColumns * cellSize() + verticalScrollBar()->sizeHint().width() + 2 * frameWidth(),
          kRows * cellSize() + 2 * frameWidth()};
}

// At least 1 even in a very narrow view, since other methods divide by it.
int GlyphGrid::columns() const {
  return std::max(viewport()->width() / cellSize(), 1);
}

QRect GlyphGrid::cellRect(int cell) const {
  // The cells fill the width.
  const int in = columns(), column = cell % in, width = viewport()->width();
  // Both edges are cut from the whole width, so rounding leaves no gap: 500 pixels in 12 columns
  // give edges at 0, 41, 83 and 125.
  const int left = width * column / in, right = width * (column + 1) / in;
  // The top is relative to the viewport, so it is negative for a cell that is scrolled out above.
  return {left, cell / in * cellSize() - verticalScrollBar()->value(), right - left, cellSize()};
}

// Scales x to a column, kept within the grid, and turns y plus the scrolled distance into a row.
// Gives -1 above the view and behind the last sign.
int GlyphGrid::cellAt(QPoint place) const {
  const int in = columns(), column = std::clamp(place.x() * in / std::max(viewport()->width(), 1), 0, in - 1);
  const int cell = (place.y() + verticalScrollBar()->value()) / cellSize() * in + column;
  return place.y() < 0 || cell >= static_cast<int>(shown_.size()) ? -1 : cell;
}

void GlyphGrid::layOut() {
  // Rounded up: 25 signs in 12 columns need (25 + 11) / 12 = 3 rows, and no signs need none.
  const int rows = (static_cast<int>(shown_.size()) + columns() - 1) / columns(), height = viewport()->height();
  verticalScrollBar()->setPageStep(height);
  verticalScrollBar()->setSingleStep(cellSize());
  // The bar counts in pixels. When all rows fit, the range shrinks to 0 and the grid stands at its
  // top.
  verticalScrollBar()->setRange(0, std::max(rows * cellSize() - height, 0));
  viewport()->update();
}

void GlyphGrid::Show(const DKFontSigns* signs, std::vector<std::size_t> shown) {
  signs_ = signs;
  shown_ = std::move(shown);
  // These pictures were drawn to the height of the former font, and their keys hold the address of
  // a font, which may since belong to another one.
  littlePages_.clear();
  // Used when the list is empty or its first sign has no face. Otherwise that first sign speaks
  // for the whole font, so that all letters get one size and baseline.
  highest_ = 0.95;
  lowest_ = -0.25;
  if (signs_ && !signs_->list().empty()) {
    const DKFontSign& first = signs_->list().front();
    const DKFontGlyph glyph = signs_->GetGlyph(first);
    if (first.font && first.font->kind() == DKFont::Kind::Type3) {
      highest_ = first.font->ascent();
      lowest_ = first.font->descent();
    } else if (glyph.face) {
      // Metrics far from the usual would make letters tiny or huge. After clamping, the span lies
      // between 0.7 and 1.7, so drawSign() can divide by it.
      const DKFaceMetrics metrics = glyph.face->metrics();
      highest_ = std::clamp(metrics.ascent, 0.6, 1.2);
      lowest_ = std::clamp(metrics.descent, -0.5, -0.1);
    }
  }
  // The old cell may lie beyond the new list, and GetSelected() indexes shown_ with it.
  selected_ = -1;
  verticalScrollBar()->setValue(0);
  layOut();
  // Selected goes out for an empty grid too, so listeners learn that nothing is selected.
  select(shown_.empty() ? -1 : 0);
}

// Pictures are kept by the colour of their ink, which changes here, so those drawn so far are let
// go.
void GlyphGrid::SetInverted(bool on) {
  inverted_ = on;
  littlePages_.clear();
  viewport()->update();
}

void GlyphGrid::SelectNext() {
  if (selected_ + 1 < static_cast<int>(shown_.size())) select(selected_ + 1);
}

// Takes -1 or a valid cell; the callers check the bounds. It scrolls just as far as needed to show
// the whole cell.
void GlyphGrid::select(int cell) {
  selected_ = cell;
  if (cell >= 0) {
    const QRect rect = cellRect(cell);
    QScrollBar& bar = *verticalScrollBar();
    if (rect.top() < 0) bar.setValue(bar.value() + rect.top());
    // QRect counts its bottom pixel as inside, hence the 1: a bottom of 409 in a view 400 high
    // scrolls by 10.
    if (rect.bottom() >= viewport()->height()) bar.setValue(bar.value() + rect.bottom() + 1 - viewport()->height());
  }
  viewport()->update();
  Q_EMIT Selected();
}

// ---- Input

void GlyphGrid::mousePressEvent(QMouseEvent* event) {
  const int cell = cellAt(event->position().toPoint());
  if (event->button() == Qt::LeftButton && cell >= 0) select(cell);
}

void GlyphGrid::mouseDoubleClickEvent(QMouseEvent* event) {
  // The first press of the double click has selected the cell already.
  if (event->button() == Qt::LeftButton && cellAt(event->position().toPoint()) >= 0) Q_EMIT Chosen();
}

void GlyphGrid::keyPressEvent(QKeyEvent* event) {
  const int last = static_cast<int>(shown_.size()) - 1, in = columns();
  const int page = std::max(viewport()->height() / cellSize(), 1) * in;
  // Steps off the grid are ignored, so Up in the first row stays where it is.
  const auto go = [&](int cell) {
    if (cell >= 0 && cell <= last) select(cell);
  };
  switch (event->key()) {
    case Qt::Key_Left:
      return go(selected_ - 1);
    case Qt::Key_Right:
      return go(selected_ + 1);
    case Qt::Key_Up:
      return go(selected_ - in);
    case Qt::Key_Down:
      return go(selected_ + in);
    case Qt::Key_Home:
      return go(0);
    case Qt::Key_End:
      return go(last);
    case Qt::Key_PageUp:
      // Stops in the first row of the same column: from cell 30 with 12 columns and a page of 72,
      // it goes to cell 6.
      return go(std::max(selected_ - page, selected_ % in));
    case Qt::Key_PageDown:
      return go(std::min(selected_ + page, last));
    case Qt::Key_Return:
    case Qt::Key_Enter:
      if (selected_ >= 0) Q_EMIT Chosen();
      return;
    default:
      break;
  }
  const QString text = event->text();
  // Space counts as a letter here, but Backspace does not, as its text is a control character.
  const bool makesLetters = !text.isEmpty() && text[0].isPrint() && !(event->modifiers() & Qt::ControlModifier);
  if (type && makesLetters && selected_ >= 0)
    type(text);
  else
    QAbstractScrollArea::keyPressEvent(event);
}

bool GlyphGrid::event(QEvent* event) {
  // What is typed here is no command.
  if (event->type() == QEvent::ShortcutOverride && type) {
    const auto& key = *static_cast<QKeyEvent*>(event);
    // Accepting the override makes Qt deliver the key as a plain key press instead of firing a
    // shortcut. Keys with Ctrl or Alt stay shortcuts.
    if (!key.text().isEmpty() && !(key.modifiers() & (Qt::ControlModifier | Qt::AltModifier))) event->accept();
  }
  return QAbstractScrollArea::event(event);
}

void GlyphGrid::resizeEvent(QResizeEvent*) {
  layOut();
  // Another number of columns moves the selected cell to another row, so it is scrolled into view
  // again. This repeats the Selected signal for the same sign.
  if (selected_ >= 0) select(selected_);
}

void GlyphGrid::focusInEvent(QFocusEvent*) {
  viewport()->update();
}

void GlyphGrid::focusOutEvent(QFocusEvent*) {
  viewport()->update();
}

// ---- Pictures

void GlyphGrid::paintEvent(QPaintEvent*) {
  QPainter painter(viewport());
  painter.setRenderHint(QPainter::Antialiasing);
  const QColor ink = palette().color(inverted_ ? QPalette::Base : QPalette::Text);
  painter.fillRect(viewport()->rect(), palette().color(inverted_ ? QPalette::Text : QPalette::Base));
  if (!signs_) return;
  QColor line = ink;
  line.setAlphaF(0.18F);
  // Starts at the first cell of the topmost row in view: scrolled by 100 with cells of 40, that is
  // row 2, or cell 24 with 12 columns.
  const int first = verticalScrollBar()->value() / cellSize() * columns();
  for (int i = first; i < static_cast<int>(shown_.size()); ++i) {
    const QRect cell = cellRect(i);
    if (cell.top() > viewport()->height()) break;
    const std::size_t place = shown_[static_cast<std::size_t>(i)];
    const bool chosen = i == selected_;
    QColor mark = palette().color(QPalette::Highlight);
    if (!hasFocus()) mark.setAlphaF(0.35F);
    if (chosen) painter.fillRect(cell, mark);
    painter.setPen(QPen(line, 1));
    // The half pixel puts the thin pen on the centres of pixels, where antialiasing doesn't blur
    // it, and lets neighbours share one line.
    painter.drawRect(QRectF(cell).translated(-0.5, -0.5));
    QRect room = cell;
    if (getNote) {
      // Asked for each cell in view at each paint, so it has to be quick.
      const Note note = getNote(place);
      const int height = fontMetrics().height();
      // The note takes one line of text from the bottom, and the sign is fitted into what remains.
      room.setBottom(cell.bottom() - height);
      const QRect strip(cell.left(), room.bottom() + 1, cell.width() - 1, height - 1);
      painter.fillRect(strip, note.colour);
      painter.setPen(Qt::black);
      painter.drawText(strip, Qt::AlignCenter, fontMetrics().elidedText(note.text, Qt::ElideRight, strip.width()));
    }
    drawSign(painter, room, signs_->list()[place],
             chosen && hasFocus() ? palette().color(QPalette::HighlightedText) : ink);
  }
}

void GlyphGrid::drawSign(QPainter& painter, const QRect& cell, const DKFontSign& sign, const QColor& colour) {
  if (sign.font && sign.font->kind() == DKFont::Kind::Type3) {
    const QImage picture = drawLittlePage(sign, cell.size() * devicePixelRatioF(), colour);
    if (!picture.isNull()) painter.drawImage(cell, picture);
    return;
  }
  const DKFontGlyph glyph = signs_->GetGlyph(sign);
  if (!glyph.face) return;
  // In a cell 40 high with limits of 0.95 and -0.25, the size is 40 * 0.72 / 1.2 = 24 pixels.
  const double size = cell.height() * kFilled / (highest_ - lowest_);
  QPainterPath path;
  AddGlyphTo(path, *glyph.face, glyph.glyph, {}, size, glyph.stretch);
  // Contours that overlap stay filled; by Qt's default rule the overlap would be a hole.
  path.setFillRule(Qt::WindingFill);
  const QRectF box = path.boundingRect();
  // A space has no outline, and the scale below divides by the size of the box.
  if (box.isEmpty()) return;
  // Letters stand on one line. Signs that would reach out of their cell stand in its middle.
  const double baseline = cell.height() * ((1 - kFilled) / 2) + highest_ * size;
  // In that cell of 40 the baseline is at 5.6 + 22.8 = 28.4, so a sign that rises 30 above it
  // reaches out.
  const bool reachesOut = baseline + box.top() < 0 || baseline + box.bottom() > cell.height();
  // Only ever shrinks: a sign 72 wide in a cell of 40 is halved.
  const double scale = std::min({1.0, cell.width() * kMost / box.width(), cell.height() * kMost / box.height()});
  painter.save();
  painter.translate(cell.left() + cell.width() / 2.0,
                    cell.top() + (reachesOut || scale < 1 ? cell.height() / 2.0 - scale * box.center().y() : baseline));
  painter.scale(scale, scale);
  painter.translate(-box.center().x(), 0);
  painter.fillPath(path, colour);
  painter.restore();
}

// A glyph of a Type 3 font is a page by itself.
QImage GlyphGrid::drawLittlePage(const DKFontSign& sign, QSize size, const QColor& colour) {
  const std::uint64_t key =
      std::uint64_t{colour.rgb()} << 32 | (sign.code.code ^ reinterpret_cast<std::uintptr_t>(sign.font));
  const auto [place, fresh] = littlePages_.try_emplace(key);
  // The size is not in the key, so a picture of another size is replaced in its entry. A failure
  // leaves an empty picture there, which doesn't match, and the next paint tries again.
  if (!fresh && place->second.size() == size) return place->second;
  place->second = {};
  const VNKErrorGuard guard;
  DKStream* program = sign.font->CharProc(sign.code.code);
  const std::unique_ptr<DKDoc> paper = dkDocCreate(size.width(), size.height());
  DKPage* page = program && paper ? dkDocGetPage(paper.get(), 0) : nullptr;
  if (!page) return {};
  std::string bytes;
  // The width of a glyph is had by reading text, so the code is written as bytes and read back.
  dkFontAppendCode(bytes, sign.code);
  std::size_t at = 0;
  // Type 3 limits are taken from the font unclamped, so a span or width of 0 must be kept out of
  // the divisions.
  const double high = std::max(highest_ - lowest_, 1e-6), width = sign.font->Next(bytes, at).width;
  const double scale = std::min(size.height() * kFilled / high, size.width() * kMost / std::max(width, 1e-6));
  DKMatrix matrix = sign.font->matrix();
  // Centres the glyph by its width and sets its baseline as drawSign() does. Page coordinates run
  // upwards: with the same numbers it is 5.6 + 6 = 11.6 above the bottom, which is 28.4 below the
  // top.
  const DKMatrix onPaper{
      scale, 0, 0, scale, (size.width() - width * scale) / 2, (size.height() - high * scale) / 2 - lowest_ * scale};
  matrix = dkMatrixConcat(matrix, onPaper);
  const std::unique_ptr<DKPageContent> look =
      dkContentFromStream(sign.font->doc(), program, sign.font->resources(), matrix);
  if (!look) return {};
  RipParams params;
  params.page = page;
  params.device = RipDevice::RGBA;
  params.content = look.get();
  std::unique_ptr<RipSurface> surface;
  if (ripRender(params, surface) || !surface) return {};
  const RipBox& drawn = surface->box();
  QImage image(surface->at(drawn.left, drawn.top), drawn.width(), drawn.height(), qsizetype{4} * drawn.width(),
               QImage::Format_RGBA8888_Premultiplied);
  // Until here the image only points into the surface's memory, which goes away on return.
  image = image.copy();
  if (look->uncoloured) {  // it takes the colour of the text
    QPainter painter(&image);
    // Keeps the coverage of each pixel and replaces its colour.
    painter.setCompositionMode(QPainter::CompositionMode_SourceIn);
    painter.fillRect(image.rect(), colour);
  }
  return place->second = image;
}
