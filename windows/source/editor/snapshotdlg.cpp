/*
 * Turns a rectangle of a page into a picture and saves it to a file or puts it on the clipboard.
 * Both ways go through render(), which draws the area at the chosen resolution and then reduces
 * the colours to the chosen depth. A null image stands for a failed drawing, and both callers
 * check for it. The clipboard also gets the characters that textInArea finds in the same
 * rectangle.
 */
#include "editor/snapshotdlg.h"

#include <QClipboard>
#include <QFileInfo>
#include <QGuiApplication>
#include <QImageWriter>
#include <QMimeData>
#include <QPushButton>
#include <cmath>

#include "dkd/visual/dkpagetext.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/resource.h"
#include "rip/rip.h"
#include "sevo/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"

namespace {

// resolution_, format_ and depth_ are indexes: into this table, into kFormats and into the cases
// of withDepth. The choices in the dialog must keep the same order.
constexpr int kResolutions[] = {72, 100, 150, 300, 400, 600, 720, 800, 1200};
constexpr struct {
  const char *format, *suffix, *filter;
} kFormats[] = {
    {"png", "png", "PNG (*.png)"}, {"jpeg", "jpg", "JPEG (*.jpg *.jpeg)"}, {"tiff", "tif", "TIFF (*.tif *.tiff)"}};

// Both of the first two depths give pure black and white: 0 cuts at a threshold, which keeps
// letters sharp, and 1 scatters dots, which keeps shades of pictures.
QImage withDepth(const QImage& image, int depth) {
  switch (depth) {
    case 0:
      return image.convertToFormat(QImage::Format_Mono, Qt::MonoOnly | Qt::ThresholdDither);
    case 1:
      return image.convertToFormat(QImage::Format_Mono, Qt::MonoOnly | Qt::DiffuseDither);
    case 2:
      return image.convertToFormat(QImage::Format_Grayscale8);
    default:
      return image.convertToFormat(QImage::Format_RGB888);
  }
}

}  // namespace

SnapshotDlg::SnapshotDlg(DKPage* page, const QRectF& area, QWidget* parent)
    : CDialog("Snapshot", parent), page_(page), area_(area) {
  Bind("resolution", resolution_, "initRez");
  Bind("format", format_, "initFormat");
  Bind("depth", depth_, "initDepth");
  connect(Item<QPushButton>("copy"), &QPushButton::clicked, this, [this] { copy(); });
}

QImage SnapshotDlg::render() const {
  const int dpi = kResolutions[resolution_];
  const double scale = dpi / 72.0, height = dkPageGetShownHeight(page_);
  RipParams params;
  params.page = page_;
  params.scaleX = params.scaleY = scale;
  // The area is in points with y upwards, while the drawing counts pixels from the top, so
  // bottom(), the larger y, becomes the upper edge. On a page 842 high at 720 dpi the scale is 10:
  // a bottom() of 800.25 gives floor(417.5) = 417, and a top() of 700 gives 1420. Rounding
  // outwards keeps pixels that are covered only in part.
  params.area = {static_cast<int>(std::floor(area_.left() * scale)),
                 static_cast<int>(std::floor((height - area_.bottom()) * scale)),
                 static_cast<int>(std::ceil(area_.right() * scale)),
                 static_cast<int>(std::ceil((height - area_.top()) * scale))};
  std::unique_ptr<RipSurface> surface;
  if (ripRender(params, surface)) return {};
  const RipBox& box = surface->box();
  // This image only borrows the surface's pixels, and the surface ends with this method. withDepth
  // converts to another format in every case, so what is returned has pixels of its own.
  const QImage drawn(surface->at(box.left, box.top), box.width(), box.height(), QImage::Format_RGBA8888_Premultiplied);
  QImage image = withDepth(drawn, depth_);
  // Qt keeps resolution in dots per metre: 300 dpi becomes 300 / 0.0254, rounded to 11811.
  image.setDotsPerMeterX(qRound(dpi / 0.0254));
  image.setDotsPerMeterY(qRound(dpi / 0.0254));
  return image;
}

void SnapshotDlg::OnOK() {
  const auto& format = kFormats[format_];
  const QString path = askSaveFile(this, translated("Save Snapshot"),
                                   GetDialogStartFolder() + QStringLiteral("/snapshot"), format.filter, format.suffix);
  if (path.isEmpty()) return;
  const QImage image = render();
  QByteArray bytes;
  QBuffer buffer(&bytes);
  if (!image.isNull() && !QImageWriter(&buffer, format.format).write(image))
    vnkErrorSet(VNK_NOT_AVAILABLE, "Pictures of this format cannot be written here");
  // The picture is encoded in memory first. If drawing failed or the encoder gave nothing, bytes
  // is empty and no file is touched.
  if (bytes.isEmpty() || vnkWriteFile(path.toStdString(), {bytes.constData(), static_cast<std::size_t>(bytes.size())}))
    return showErrorMessage(translated("The snapshot could not be saved."));
  End(Accepted);
}

void SnapshotDlg::copy() {
  // The button does not go through OnOK, so the choices are fetched from the controls here, before
  // render() uses them.
  Read();
  const QImage image = render();
  if (image.isNull()) return showErrorMessage(translated("The snapshot could not be copied."));
  auto* data = new QMimeData;
  data->setImageData(image);

  // Text is offered only if there is some, so that a program that prefers text does not paste
  // nothing instead of the picture.
  if (const QString text = textInArea(page_, area_); !text.isEmpty()) data->setText(text);
  QGuiApplication::clipboard()->setMimeData(data);
  SetStatusText(translated("The snapshot was copied with its text."));
  End(Accepted);
}

QString textInArea(DKPage* page, const QRectF& area) {
  const DKPageText text = dkPageGetText(page);
  const DKMatrix shown = dkPageGetMatrix(page);
  istr inside;
  for (std::size_t i = 0; i < text.text.size(); ++i) {
    const Rect box = dkRectTransform(text.boxes[i], shown);
    // A character whose box has no height, such as a space between words, cannot be tested against
    // the area.
    const bool gap = !(text.boxes[i].top > text.boxes[i].bottom);
    const QPointF middle((box.left + box.right) / 2, (box.top + box.bottom) / 2);
    // Drawn characters count when their middle lies in the area. Gaps are taken wherever they are,
    // but not at the start or after a space: with "one two three" and only "two" outside, the
    // result is "one three".
    if (gap ? !inside.empty() && inside.back() != u' ' : area.contains(middle)) inside += text.text[i];
  }
  return QString::fromStdU16String(inside).trimmed();
}
