#include "editor/objects/objectclipboard.h"

#include <QApplication>
#include <QClipboard>
#include <QImage>
#include <QMimeData>
#include <algorithm>
#include <cmath>

#include "commandnames.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkannotcopy.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkinsertimage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagepaste.h"
#include "dkd/visual/dkpagequery.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktreeedit.h"
#include "editor/objects/objecttool.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/resource.h"
#include "rip/rip.h"
#include "sevo/document/docrestrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/clipboardformats.h"
#include "utils/msgbox.h"
#include "utils/pagerect.h"
#include "utils/prefs.h"

namespace {

const QString kPDF = QStringLiteral("application/pdf");
constexpr double kStep = 12;  // points between an object and its copy on the same page

void addTexts(const DKVisual* visual, QStringList& lines) {
  if (visual->kind == DKVisualKind::Text)
    lines << QString::fromStdU16String(dkTextGetString(static_cast<const DKText*>(visual)));
  if (visual->kind != DKVisualKind::Group) return;
  for (const DKVisual* each = static_cast<const DKGroup*>(visual)->first; each; each = each->next)
    addTexts(each, lines);
}

// The page with only these objects as a file in memory; empty when it could not be made.
QByteArray exported(DKPage* page, const std::vector<DKVisual*>& objects) {
  std::string path, bytes;
  if (vnkTmpName(path, "pdf")) return {};
  const bool written = dkPageExportObjects(page, objects, path) == 0 && vnkReadFile(path, bytes) == 0;
  vnkUnlink(path);
  return written ? QByteArray(bytes.data(), static_cast<qsizetype>(bytes.size())) : QByteArray();
}

// The objects as a picture, without paper around them.
QImage pictureOf(const QByteArray& file) {
  constexpr double kScale = 300.0 / 72, kMostPixels = 1e7;
  const VNKErrorGuard guard;
  std::unique_ptr<DKDoc> doc;
  Rect bounds;
  if (dkDocOpenSource(VNKSource::FromMemory(file.toStdString()), GetActiveDKDoc()->password, doc)) return {};
  RipParams params;
  params.page = dkDocGetPage(doc.get(), 0);
  if (!params.page || !dkPageContentBounds(params.page, bounds)) return {};
  const Rect box = dkRectTransform(bounds, dkPageGetMatrix(params.page));
  const double scale = std::min(kScale, std::sqrt(kMostPixels / std::max(rectArea(box), 1.0))),
               height = dkPageGetShownHeight(params.page);
  const auto before = [scale](double at) { return static_cast<int>(std::floor(at * scale)); };
  const auto behind = [scale](double at) { return static_cast<int>(std::ceil(at * scale)); };
  params.device = RipDevice::RGBA;
  params.scaleX = params.scaleY = scale;
  params.area = {before(box.left), before(height - box.top), behind(box.right), behind(height - box.bottom)};
  std::unique_ptr<RipSurface> surface;
  if (params.area.empty() || ripRender(params, surface) || !surface) return {};
  const RipBox& drawn = surface->box();
  QImage image = QImage(surface->at(drawn.left, drawn.top), drawn.width(), drawn.height(), qsizetype{4} * drawn.width(),
                        QImage::Format_RGBA8888_Premultiplied)
                     .copy();
  const int dots = qRound(scale * 72 / 0.0254);
  image.setDotsPerMeterX(dots);
  image.setDotsPerMeterY(dots);
  return image;
}

// Draws the picture only when another program asks for it.
class CopiedObjects : public QMimeData {
 public:
  explicit CopiedObjects(QByteArray file) : file_(std::move(file)) { setData(kPDF, file_); }
  QStringList formats() const override { return QMimeData::formats() << kPicture; }
  bool hasFormat(const QString& type) const override { return type == kPicture || QMimeData::hasFormat(type); }

 protected:
  QVariant retrieveData(const QString& type, QMetaType wanted) const override {
    if (type != kPicture) return QMimeData::retrieveData(type, wanted);
    if (picture_.isNull()) picture_ = pictureOf(file_);
    return picture_;
  }

 private:
  const QString kPicture = QStringLiteral("application/x-qt-image");
  QByteArray file_;
  mutable QImage picture_;
};

}  // namespace

ObjectClipboard::ObjectClipboard(CMainFrame& frame, ObjectTool& tool) : frame_(frame), tool_(tool) {
  using Me = ObjectClipboard;
  Command(Cmd::Copy, &Me::OnCopy, &Me::OnUpdateCopy);
  Command(Cmd::Cut, &Me::OnCut, &Me::OnUpdateCopy);
  CommandRange(Cmd::Paste, Cmd::Paste, &Me::OnPaste, &Me::OnUpdatePaste);
  CommandRange(Cmd::PasteInOriginalPosition, Cmd::PasteInOriginalPosition, &Me::OnPaste, &Me::OnUpdatePaste);
  QObject::connect(&frame.GetActiveDocument(), &CTalvekSevoDoc::ContentLoaded, &connection_,
                   [this](CTalvekSevoDoc::Load how) {
                     if (how != CTalvekSevoDoc::Load::Again) times_.clear();
                   });
}

ObjectClipboard::~ObjectClipboard() = default;

void ObjectClipboard::OnUpdateCopy(CCmdUI& ui) {
  const std::vector<DKVisual*>& objects = ui.m_nID == Cmd::Cut ? tool_.GetChangeable() : tool_.selected();
  ui.Enable(!objects.empty());
}

void ObjectClipboard::OnUpdatePaste(CCmdUI& ui) {
  ui.Enable(frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY) &&
            (ClipboardOffers(kPDF) || (ui.m_nID == Cmd::Paste && ClipboardOffersPicture())));
}

bool ObjectClipboard::copy() {
  if (!MayCopyContent()) return false;
  const std::vector<DKVisual*> objects = tool_.GetSelectedInOrder();
  const QByteArray bytes = exported(tool_.page(), objects);
  if (bytes.isEmpty()) return showErrorMessage(translated("The objects could not be copied.")), false;
  QStringList lines;
  for (const DKVisual* each : objects) addTexts(each, lines);
  const auto isText = [](const DKVisual* each) { return each->kind == DKVisualKind::Text; };
  const bool texts = std::all_of(objects.begin(), objects.end(), isText);
  QMimeData* data = texts ? new QMimeData : new CopiedObjects(bytes);
  data->setData(kPDF, bytes);
  if (!lines.isEmpty()) data->setText(lines.join('\n'));
  QApplication::clipboard()->setMimeData(data);
  bytes_ = bytes;
  doc_.reset();
  times_.clear();
  return true;
}

void ObjectClipboard::OnCopy() {
  const int page = tool_.GetKeptPage();
  if (copy()) times_[page] = 1;
}

void ObjectClipboard::OnCut() {
  if (copy()) tool_.Remove("Cut");
}

// What another program has copied replaces what was copied here. Objects of a protected document stay protected, and
// open with its password.
bool ObjectClipboard::openCopied() {
  const QByteArray bytes = QApplication::clipboard()->mimeData()->data(kPDF);
  if (bytes != bytes_) {
    bytes_ = bytes;
    doc_.reset();
    times_.clear();
  }
  if (doc_) return true;
  for (const istr& password : {istr(), GetActiveDKDoc()->password}) {
    if (dkDocOpenSource(VNKSource::FromMemory(bytes.toStdString()), password, doc_) == 0 &&
        dkDocGetPageCount(doc_.get()) > 0)
      return true;
  }
  doc_.reset();
  return false;
}

// In their old place, beside what lies there already. When that is out of sight, in the middle of what is seen; the
// user can also want them in their old place whatever lies there, but always on the page.
Point ObjectClipboard::moveOf(const Rect& box, const DKPage* page, int index, bool inPlace) {
  const int times = inPlace ? 0 : times_[index]++;
  Point move{kStep * times, -kStep * times};
  const Point from = rectCentre(box), to{from.x + move.x, from.y + move.y};
  Rect seen = page->cropBox, common;
  DKMatrix toPage;
  if (!inPlace && calcInverseMatrix(toPage, dkPageGetMatrix(page))) {
    seen = dkRectTransform(toRect(frame_.GetSevoView().GetSeenPart(index)), toPage);
  }
  const bool inSight = inPlace ? rectIntersect(common, box, seen)
                               : to.x >= seen.left && to.x <= seen.right && to.y >= seen.bottom && to.y <= seen.top;
  if (!inSight) return {rectCentre(seen).x - from.x, rectCentre(seen).y - from.y};
  if (inPlace) return move;
  // Much that was copied can have its middle in sight, and its ends beyond a smaller page.
  const Rect& paper = page->cropBox;
  if (box.width() <= paper.width()) move.x = std::clamp(move.x, paper.left - box.left, paper.right - box.right);
  if (box.height() <= paper.height()) move.y = std::clamp(move.y, paper.bottom - box.bottom, paper.top - box.top);
  return move;
}

int ObjectClipboard::paste(DKPage* page, int index, bool inPlace, std::vector<DKVisual*>& pasted) {
  DKPage* source = dkDocGetPage(doc_.get(), 0);
  const DKMatrix turn = dkPageGetMatrixTo(source, page);
  const Point move = moveOf(dkRectTransform(dkPageVisibleBounds(source), turn), page, index, inPlace);
  return dkPagePasteObjects(page, source, dkMatrixConcat(turn, dkMatrixTranslation(move.x, move.y)), pasted);
}

// A copied comment is a page with nothing else.
bool ObjectClipboard::pasteComments(int index, bool inPlace) {
  DKPage* source = dkDocGetPage(doc_.get(), 0);
  Rect box, content;
  if (!dkPageGetCommentBounds(source, box) || dkPageContentBounds(source, content)) return false;
  frame_.GetActiveDocument().Edit("Paste", DK_PERM_ANNOTATE, {DocChange::Annots, index, index}, [&] {
    DKPage* page = dkDocGetPage(GetActiveDKDoc(), index);
    std::vector<DKDict*> pasted;
    return dkPagePasteComments(page, source, moveOf(box, page, index, inPlace), pasted);
  });
  return true;
}

// Pictures that other programs copied, in the middle of what is seen.
int ObjectClipboard::pastePicture(DKPage* page, int index, std::vector<DKVisual*>& pasted) {
  DKInsertImage request;
  if (const int error = vnkTmpName(request.path, "png")) return error;
  request.area = toRect(frame_.GetSevoView().GetSeenPart(index));
  DKImage* image = nullptr;
  const bool written = QApplication::clipboard()->image().save(QString::fromStdString(request.path), "PNG");
  const int error = written ? dkInsertImageApply(page, request, image) : vnkErrorSet(VNK_WRITE_FAILED);
  vnkUnlink(request.path);
  if (image) pasted = {image};
  return error;
}

void ObjectClipboard::OnPaste(int id) {
  const int index = frame_.GetSevoView().GetCurrentPage();
  const bool inPlace = id == Cmd::PasteInOriginalPosition || GetTalvekPreferences().pasteInOriginalPos;
  const bool objects = QApplication::clipboard()->mimeData()->hasFormat(kPDF);
  if (objects && !openCopied()) return showErrorMessage(translated("The copied objects cannot be read."));
  if (objects && pasteComments(index, inPlace)) return;
  std::vector<DKVisual*> pasted;
  const bool done = tool_.EditPage(index, "Paste", [&](DKPage* page) {
    return objects ? paste(page, index, inPlace, pasted) : pastePicture(page, index, pasted);
  });
  if (!done) return;
  frame_.GetSevoView().SetToolMode(CTalvekSevoView::ObjectTool);
  tool_.SetSelected(pasted, index);
}
