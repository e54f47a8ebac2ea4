/*
 * Turns a marked area of a page into a picture, which goes into a file or, with the text of the
 * area, to the clipboard. The choices live in members bound to the controls, and allowWhatFits
 * keeps them in agreement whenever the format or the depth changes. Both ways out build their
 * drawing parameters in params(): save() lets ripRenderImage write the file, while copy() gets a
 * QImage from picture() and the text from textInArea().
 */
#include "editor/export/snapshotdlg.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QPushButton>
#include <cmath>

#include "corvan2/page/vnkpagetext.h"
#include "dkd/visual/dkpagetext.h"
#include "editor/export/exportdlg.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "rip/ripfile.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/progress.h"

namespace {

// format_ is a position in this table, while image boxes store the code: PNG is position 0 but
// code 5.
constexpr struct {
  VNKImageFormat format;
  int code;  ///< in image boxes
  const char *suffix, *filter;
} kFormats[] = {{VNKImageFormat::PNG, 5, "png", "PNG (*.png)"},
                {VNKImageFormat::JPEG, 0, "jpg", "JPEG (*.jpg *.jpeg)"},
                {VNKImageFormat::TIFF, 2, "tif", "TIFF (*.tif *.tiff)"}};
// The order matters: it matches kDevices in params(), image boxes store these values plus one, and
// allowWhatFits relies on Grey coming after both kinds of bitmap.
enum Depth { Bitmap, Dithered, Grey, RGB };

}  // namespace

SnapshotDlg::SnapshotDlg(DKPage* page, const QRectF& area, const DKDict* marked, QWidget* parent)
    : CDialog("Snapshot", parent), page_(page), area_(area) {
  if (marked) {
    kept_ = dkAnnotGetImageBoxSettings(marked);
    setWindowTitle(translated("Render Image Box"));
  }
  Bind("resolution", resolution_, "initRez");
  Bind("format", format_, "initFormat");
  Bind("depth", depth_, "initDepth");
  Bind("transparent", transparent_, "initTransparent");
  Bind("obscure", obscure_, "initRemove");
  for (const char* choice : {"format", "depth"}) OnUser(choice, [this] { allowWhatFits(); });
  connect(Item<QPushButton>("copy"), &QPushButton::clicked, this, [this] { copy(); });
}

// An image box without settings begins with those of the last picture, and one that has some with the usual ones beside
// them. Files can hold any number.
void SnapshotDlg::OnInitDialog() {
  if (kept_ != DKImageBoxSettings()) {
    const auto* format =
        std::ranges::find(kFormats, kept_.format.value_or(5), [](const auto& each) { return each.code; });
    // A code that the table lacks, such as 1, falls back to position 0, PNG.
    format_ = format == std::end(kFormats) ? 0 : static_cast<int>(format - kFormats);
    // Stored depths run from 1 to 4 and the members from 0 to 3. A stored 9 is cut to 4 and
    // becomes RGB, a stored 0 is raised to 1 and becomes Bitmap.
    depth_ = std::clamp(kept_.depth.value_or(4), 1, 4) - 1;
    resolution_ = std::clamp(kept_.resolution.value_or(2), 0, static_cast<int>(std::size(kExportResolutions)) - 1);
    transparent_ = kept_.transparent.value_or(0) != 0;
    // The controls must have the new values before allowWhatFits runs, since that begins by
    // reading them back.
    Show();
  }
  allowWhatFits();
}

DKImageBoxSettings SnapshotDlg::GetSettings() const {
  return {kFormats[format_].code, depth_ + 1, resolution_, transparent_ ? 1 : 0};
}

// JPEG files hold no bitmaps, and only PNG files in colour are transparent.
void SnapshotDlg::allowWhatFits() {
  Read();
  const VNKImageFormat format = kFormats[format_].format;
  // Raises Bitmap and Dithered to Grey and leaves Grey and RGB as they are.
  if (format == VNKImageFormat::JPEG) depth_ = std::max<int>(depth_, Grey);
  const bool mayBeTransparent = format == VNKImageFormat::PNG && depth_ == RGB;
  transparent_ &= mayBeTransparent;
  Enable({"depth.bitmap", "depth.dithered"}, format != VNKImageFormat::JPEG);
  Enable({"transparent"}, mayBeTransparent);
  Show();
}

RipParams SnapshotDlg::params() const {
  constexpr RipDevice kDevices[] = {RipDevice::Bitmap, RipDevice::Dithered, RipDevice::Grey, RipDevice::RGB};
  const double scale = kExportResolutions[resolution_] / 72.0, height = dkPageGetShownHeight(page_);
  RipParams params;
  params.page = page_;
  params.device = transparent_ ? RipDevice::RGBA : kDevices[depth_];
  params.scaleX = params.scaleY = scale;
  // The area counts upwards from the bottom of the page, the box downwards from its top, so the
  // edges are swapped and taken from the height. With a height of 792 and a scale of 2, an area
  // from 600 to 700 becomes rows 184 to 384. Rounding goes outwards, so pixels that are only
  // partly covered belong to the picture.
  params.area = {static_cast<int>(std::floor(area_.left() * scale)),
                 static_cast<int>(std::floor((height - area_.bottom()) * scale)),
                 static_cast<int>(std::ceil(area_.right() * scale)),
                 static_cast<int>(std::ceil((height - area_.top()) * scale))};
  return params;
}

QImage SnapshotDlg::picture() const {
  const RipParams params = this->params();
  std::unique_ptr<RipSurface> surface;
  if (ripRender(params, surface)) return {};
  const RipBox& box = surface->box();
  RipRows rows(params.device, box.width());
  const QImage::Format format = rows.kind() == VNKPixelKind::Bits   ? QImage::Format_Mono
                                : rows.kind() == VNKPixelKind::Grey ? QImage::Format_Grayscale8
                                : rows.kind() == VNKPixelKind::RGBA ? QImage::Format_RGBA8888
                                                                    : QImage::Format_RGB888;
  QImage image(box.width(), box.height(), format);
  if (image.isNull()) return {};
  if (format == QImage::Format_Mono) image.setColorTable({qRgb(0, 0, 0), qRgb(255, 255, 255)});
  // Rows are copied one by one because QImage pads its own to whole 32-bit words. The box need not
  // begin at row 0, hence the subtraction.
  for (int y = box.top; y < box.bottom; ++y)
    std::copy_n(rows.Next(surface->at(box.left, y)), vnkPixelRowBytes(rows.kind(), box.width()),
                image.scanLine(y - box.top));
  // QImage wants dots per metre: 150 dpi gives 150 / 0.0254, rounded to 5906.
  const int perMetre = qRound(kExportResolutions[resolution_] / 0.0254);
  image.setDotsPerMeterX(perMetre);
  image.setDotsPerMeterY(perMetre);
  return image;
}

int SnapshotDlg::save(const QString& path) {
  CProgressDialog progress(translated("Save Snapshot"), this);
  RipParams params = this->params();
  params.progress = &progress.progress();
  params.progressSpan = progress.progress().total();
  const double dpi = kExportResolutions[resolution_];
  return ripRenderImage(params, {path.toStdString(), kFormats[format_].format, dpi, {}, {}});
}

void SnapshotDlg::OnOK() {
  const auto& format = kFormats[format_];
  const QString path =
      askSaveFile(this, translated("Save Snapshot"), GetDialogStartFolder() + u'/' + translated("snapshot"),
                  format.filter, format.suffix);
  if (path.isEmpty()) return;
  const int error = save(path);
  // Cancelling is no failure to report. The error is cleared and the dialog stays open, as it does
  // after a real error.
  if (error == VNK_CANCEL) return vnkErrorClear();
  if (error) return showErrorMessage(translated("The snapshot could not be saved."));
  saved_ = true;
  End(Accepted);
}

// Leaves saved_ alone, so obscures() stays false after a copy whatever was ticked. Without a
// picture the clipboard is not touched.
void SnapshotDlg::copy() {
  Read();
  const QImage image = picture();
  if (image.isNull()) return showErrorMessage(translated("The snapshot could not be copied."));
  auto* data = new QMimeData;
  data->setImageData(image);
  if (const QString text = textInArea(page_, area_); !text.isEmpty()) data->setText(text);
  // The clipboard takes ownership of the data, so it is not deleted here.
  QGuiApplication::clipboard()->setMimeData(data);
  SetStatusText(translated("The snapshot was copied with its text."));
  End(Accepted);
}

QString textInArea(DKPage* page, const QRectF& area) {
  const DKPageText text = vnkPageGetText(page);
  const DKMatrix shown = dkPageGetMatrix(page);
  istr inside;
  for (std::size_t i = 0; i < text.text.size(); ++i) {
    const Rect box = dkRectTransform(text.boxes[i], shown);
    const bool gap = !(text.boxes[i].top > text.boxes[i].bottom);
    const QPointF middle((box.left + box.right) / 2, (box.top + box.bottom) / 2);
    // A character counts if its middle lies in the area. One without height can't be judged by
    // place, so it is kept only after other text that doesn't end in a space. If the middle word
    // of "ab cd ef" lies outside and the spaces have no height, the result is "ab ef" with a
    // single space.
    if (gap ? !inside.empty() && inside.back() != u' ' : area.contains(middle)) inside += text.text[i];
  }
  return QString::fromStdU16String(inside).trimmed();
}
