/*
 * Carries out the commands for images: insert and replace them, place a page of another PDF,
 * extract, tag, name, edit elsewhere and resample. images() collects the images from the selection
 * of the object tool; the OnUpdate methods disable commands that would find none, which is why
 * some handlers take the first element unchecked. Changes to a single page run in a callback of
 * tool_.EditPage that returns 0 or an error, and new objects are then selected. While naming_ is
 * set, NameSelected() gives names to what is selected.
 */
#include "editor/objects/imagecommands.h"

#include <QFileInfo>
#include <QLocale>

#include "commandnames.h"
#include "corvan2/doc/pictures.h"
#include "corvan2/flow/frames/framenotes.h"
#include "dkd/content/dkimage.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkinsertimage.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagepaste.h"
#include "dkd/visual/dkpagequery.h"
#include "dkd/visual/dkpatterns.h"
#include "editor/objects/imagedialogs.h"
#include "editor/objects/objecttool.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkimageout.h"
#include "global/vnkprogress.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/document/attributesdlg.h"
#include "sevo/document/passworddlg.h"
#include "sevo/shell/mainframe.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/pagerect.h"
#include "utils/progress.h"

namespace {

int writePNG(const DKPixels& pixels, const std::string& path) {
  std::unique_ptr<VNKImageOutput> output;
  if (const int error = VNKImageOutput::Create(VNKImageFormat::PNG, path, output)) return error;
  // Pixels without alpha values are written as RGB with three bytes each, others as RGBA with
  // four.
  const bool opaque = pixels.alpha.empty();
  VNKImagePage page;
  page.width = pixels.width;
  page.height = pixels.height;
  page.kind = opaque ? VNKPixelKind::RGB : VNKPixelKind::RGBA;
  if (const int error = output->Begin(page)) return error;
  const std::size_t width = static_cast<std::size_t>(pixels.width), channels = opaque ? 3 : 4;
  std::vector<std::uint8_t> row(width * channels);  // a stencil is black where it paints
  for (std::size_t y = 0; y < static_cast<std::size_t>(pixels.height); ++y) {
    for (std::size_t x = 0; x < width; ++x) {
      // The pixel's index in the whole image: at a width of 100, the sixth pixel of the third row
      // is 205, and its colour begins at byte 615. Without colour values the row keeps its zeros,
      // and only alpha is filled in.
      const std::size_t from = y * width + x;
      if (!pixels.rgb.empty()) std::copy_n(&pixels.rgb[from * 3], 3, &row[x * channels]);
      if (!opaque) row[x * channels + 3] = pixels.alpha[from];
    }
    if (const int error = output->WriteRow(row.data())) return error;
  }
  return output->End();
}

}  // namespace

int ExtractImage(DKDoc* doc, const DKImage* image, const std::string& path) {
  // The stream of such an image is a JPEG file already. Its bytes are written as they are, so
  // nothing is lost by decoding and compressing again.
  if (vnkImageIsJPEG(image)) {
    std::string bytes;
    if (const int error = dkStreamGetRaw(image->stream, bytes)) return error;
    return vnkWriteFile(path, bytes);
  }
  int width = 0, height = 0;
  if (!dkImageGetSize(image->stream, width, height)) return vnkErrorSet(VNK_INVALID_IMAGE, "An image needs a size");
  // Asks for the image in its own size, so that the file has as many pixels as the image.
  const std::shared_ptr<const DKPixels> pixels = dkImageLoad(doc, image, width, height);
  return pixels ? writePNG(*pixels, path) : vnkErrorOr(VNK_INVALID_IMAGE);
}

ImageCommands::ImageCommands(CMainFrame& frame, ObjectTool& tool) : frame_(frame), tool_(tool), external_(frame, tool) {
  using Me = ImageCommands;
  Command(Cmd::InsertImage, &Me::OnInsert, frame_.WhenAllowed(DK_PERM_MODIFY));
  Command(Cmd::PlacePDF, &Me::OnPlacePage, frame_.WhenAllowed(DK_PERM_MODIFY));
  Command(Cmd::ReplaceExisting, &Me::OnReplace, &Me::OnUpdateImage);
  Command(Cmd::Resample, &Me::OnResample, frame_.WhenAllowed(DK_PERM_MODIFY));
  Command(Cmd::ReducedSize, &Me::OnReduceSize, frame_.WhenAllowed(DK_PERM_MODIFY));
  Command(Cmd::ImageProperties, &Me::OnProperties, &Me::OnUpdateImage);
  for (const int id : {Cmd::TagProperties, Cmd::Tag}) Command(id, &Me::OnAttributes, &Me::OnUpdateAttributes);
  // Registered as a range of one, because such handlers are given the number of the command:
  // OnEdit needs it to tell Edit from EditWith.
  CommandRange(Cmd::Edit, Cmd::Edit, &Me::OnEdit, &Me::OnUpdateEdit);
  CommandRange(Cmd::EditWith, Cmd::EditWith, &Me::OnEdit, &Me::OnUpdateEdit);
  Command(Cmd::NameImages, &Me::OnNameImages, &Me::OnUpdateNameImages);
  Command(Cmd::ExtractToFile, &Me::OnExtract, &Me::OnUpdateExtract);
}

// Those in selected groups and forms too, for many programs put each picture into a form of its own. The one that was
// clicked comes first.
std::vector<DKImage*> ImageCommands::images() const {
  std::vector<DKImage*> images;
  const auto add = [&](DKVisual* each) {
    if (each->kind == DKVisualKind::Image) images.push_back(static_cast<DKImage*>(each));
  };
  for (DKVisual* selected : tool_.selected()) {
    add(selected);
    if (selected->kind != DKVisualKind::Group) continue;
    const auto* group = static_cast<const DKGroup*>(selected);
    // Walks the whole tree below the group, with nested groups too; `group` marks where the walk
    // ends.
    for (DKVisual* each = group->first; each; each = dkVisGetNextInTree(each, group)) add(each);
  }
  const auto clicked =
      std::find_if(images.rbegin(), images.rend(), [this](const DKImage* each) { return tool_.IsClicked(each); });
  // Brings the clicked image to the front and keeps the order of the others: A, B, C with a click
  // on C becomes C, A, B. The base of a reverse iterator lies one behind its element, hence prev.
  if (clicked != images.rend()) std::rotate(images.begin(), std::prev(clicked.base()), clicked.base());
  return images;
}

// Of several ones that are selected it has to be clear which is meant.
DKImage* ImageCommands::clicked() const {
  const std::vector<DKImage*> all = images();
  // all[0] needs at least one image, which OnUpdateImage sees to. Looking at the first is enough,
  // since images() puts the clicked one there.
  if (all.size() == 1 || tool_.IsClicked(all[0])) return all[0];
  showErrorMessage(translated("Several images are selected. Click the one that you mean."));
  return nullptr;
}

// The same, and what shapes are filled with.
std::vector<DKImage> ImageCommands::pictures() const {
  // The list holds values and not pointers: an image in a pattern is no object of the page, and
  // its entry is made here from the stream.
  std::vector<DKImage> pictures;
  for (const DKImage* each : images()) pictures.push_back(*each);
  for (const DKVisual* each : tool_.selected()) {
    if (DKStream* stream = dkPathGetPatternImage(GetActiveDKDoc(), each)) pictures.push_back(dkImageOfStream(stream));
  }
  return pictures;
}

void ImageCommands::OnUpdateImage(CCmdUI& ui) {
  // The properties only show something, so they need no right to change the document.
  const bool changes = ui.m_nID != Cmd::ImageProperties;
  ui.Enable(!images().empty() && (!changes || frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY)));
}

void ImageCommands::OnUpdateExtract(CCmdUI& ui) {
  // Writing a picture to a file takes it out of the document, so the right to copy is asked for
  // and not the right to modify.
  ui.Enable(!pictures().empty() && frame_.GetActiveDocument().CheckPermission(DK_PERM_COPY));
}

void ImageCommands::OnProperties() {
  // [0] is the clicked image, or the first one if none was clicked; OnUpdateImage makes sure that
  // there is one.
  SevoPicProps(GetActiveDKDoc(), images()[0], &frame_).DoModal();
}

// Text boxes have those that the edition names.
static constexpr char kBoxAttributes[] = "GalleyAttributes";

void ImageCommands::OnUpdateAttributes(CCmdUI& ui) {
  const std::vector<DKVisual*>& selected = tool_.selected();
  // The check for an empty selection has to stay first, as front() needs an element.
  const bool box = !selected.empty() && tool_.GetCount() == 1 && selected.front()->kind == DKVisualKind::Text &&
                   DictAttributesDlg::HasAttributes(kBoxAttributes);
  ui.Enable((box || !images().empty()) && frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY));
}

void ImageCommands::tagTextBox() {
  const DKVisual* text = tool_.selected().front();
  const VNKFrame box = vnkPageFindFrame(tool_.page(), text);
  // A text that belongs to no story has no frame to keep notes on.
  if (!box.story) return showErrorMessage(translated("This text can't be edited"));
  DictAttributesDlg dialog("Tag (for dynamic text box adjustment)", kBoxAttributes, box.GetNotes(), &frame_);
  if (!dialog.Ask()) return;
  tool_.EditPage(tool_.GetKeptPage(), "Text Tag", [&](DKPage* page) {
    // The result of the inner function reaches EditPage through this variable. The frame is looked
    // up again in the edit, on the page that EditPage hands over.
    int error = 0;
    vnkFrameNote(vnkPageFindFrame(page, text), [&](DKDict* notes) { error = dialog.Apply(notes); });
    return error;
  });
}

void ImageCommands::OnAttributes() {
  // Images go first: the text box is tagged only if the selection holds no image.
  if (images().empty()) return tagTextBox();
  DKImage* image = images()[0];
  ImageAttributesDialog dialog(tool_.page(), image, &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  tool_.EditPage(tool_.GetKeptPage(), "Image Tag", [&](DKPage* page) {
    // An empty name takes the tag away, and no fit is written. Otherwise the name is set first,
    // and the fit only if that succeeded.
    if (dialog.name.isEmpty()) return dkImageRemoveTag(page, image);
    const int error = dkImageSetName(page, image, dialog.name.toStdU16String());
    return error ? error : dkImageSetFit(page, image, dialog.GetFit());
  });
}

// Upright, whatever turns or mirrors it. A stencil has no colours of its own.
static int extractAsSeen(DKPage* page, const DKImage* image, const std::string& path) {
  VNKPictureFile file;
  // Stencils go the plain way, through ExtractImage, and are therefore not turned upright.
  if (dkDictGet(image->stream->dict, DKN.ImageMask).asBool()) return ExtractImage(page->doc, image, path);
  const int error = vnkImageGetFile(page, image, file);
  return error ? error : vnkWriteFile(path, file.bytes);
}

// One image goes into a file of the user's choice, several into a folder.
void ImageCommands::OnExtract() {
  // Must not be empty, as chosen[0] is read below; OnUpdateExtract sees to that.
  const std::vector<DKImage> chosen = pictures();
  const QString stem = QFileInfo(frame_.GetActiveDocument().GetTitle()).completeBaseName();
  const char* suffix = vnkImageGetSuffix(&chosen[0]);
  const bool several = chosen.size() > 1;
  QStringList names;
  // Numbers have three digits and begin at 1: for "report.pdf" the second name begins with
  // "report-002", and each image has the suffix of its own kind.
  for (const DKImage& image : chosen)
    names << stem + QStringLiteral("-%1.").arg(names.size() + 1, 3, 10, QChar(u'0')) + vnkImageGetSuffix(&image);
  const QString target =
      several
          ? askFolder(&frame_, translated("Select folder into which content will be extracted."), names)
          : askSaveFile(&frame_, translated("Choose a filename for the output"), GetDialogStartFolder() + u'/' + stem,
                        suffix[0] == 'j' ? "JPEG (*.jpg *.jpeg)" : "PNG (*.png)", suffix);
  if (target.isEmpty()) return;
  int error = 0;
  // Ends at the first error. Files that were written before it stay in the folder.
  for (std::size_t i = 0; i < chosen.size() && !error; ++i) {
    const QString path = several ? target + u'/' + names[static_cast<qsizetype>(i)] : target;
    error = extractAsSeen(tool_.page(), &chosen[i], path.toStdString());
  }
  if (error) showErrorMessage(translated("The image could not be extracted."));
}

// ---- Edited elsewhere

// An image that stands in the content itself could not be found again.
static bool hasObject(const DKImage* image) {
  // ExternalImages finds a picture again by its reference, and 0 stands for none.
  return image->ref != 0;
}

void ImageCommands::OnUpdateEdit(CCmdUI& ui) {
  const std::vector<DKImage*> all = images();
  const CTalvekSevoDoc& document = frame_.GetActiveDocument();
  // Needs both rights, because the image leaves the document and comes back changed. One image
  // that can be found again is enough; OnEdit leaves out the others.
  ui.Enable(std::any_of(all.begin(), all.end(), hasObject) && document.CheckPermission(DK_PERM_MODIFY) &&
            document.CheckPermission(DK_PERM_COPY));
}

void ImageCommands::OnEdit(int id) {
  std::vector<DKImage*> chosen = images();
  std::erase_if(chosen, [](const DKImage* each) { return !hasObject(each); });
  // One program is chosen for all of the images. As soon as one of them isn't a JPEG, programs for
  // PNG are looked for, and JPEG files are opened in the same one.
  const bool png = std::any_of(chosen.begin(), chosen.end(), [](const DKImage* each) { return !vnkImageIsJPEG(each); });
  const std::vector<ImageProgram> programs = FindImagePrograms(png ? "image/png" : "image/jpeg");
  std::optional<ImageProgram> program;
  if (id == Cmd::EditWith) {
    ImageProgramDialog dialog(programs, &frame_);
    if (dialog.DoModal() != QDialog::Accepted) return;
    program = dialog.GetProgram();
  } else if (!programs.empty() && !programs.front().views) {
    // Programs that edit come first in the list, so a viewer at the front means that there is no
    // editor. `program` then stays empty, and the desktop decides what opens the file.
    program = programs.front();
  }
  for (const DKImage* each : chosen) external_.Edit(tool_.page(), *each, program);
}

// ---- Names

void ImageCommands::OnUpdateNameImages(CCmdUI& ui) {
  const bool shown = frame_.GetSevoView().GetToolCommands() == &tool_;
  // While naming is on, the command stays enabled even with another tool, so that it can be
  // switched off.
  ui.Enable(naming_ || (shown && frame_.GetActiveDocument().CheckPermission(DK_PERM_MODIFY)));
  ui.SetCheck(naming_.has_value());
}

// The command ends it, too.
void ImageCommands::OnNameImages() {
  if (naming_) return naming_.reset();
  NameImagesDlg dialog(&frame_);
  if (dialog.DoModal() != QDialog::Accepted || dialog.name.isEmpty()) return;
  // The dialog counts the scales from 0, naming_ from 1: the first choice is kept as 1. What is
  // selected already is named at once by the call below.
  naming_ = {dialog.name.toStdU16String(), dialog.scale + 1};
  NameSelected();
}

void ImageCommands::NameSelected() {
  if (!naming_ || tool_.selected().empty()) return;
  std::vector<DKImage*> named = images();
  // The chosen text may stand anywhere in the name, so "logo-3" counts as named when "logo" is
  // wanted.
  const auto hasName = [&](const DKImage* each) { return dkImageGetName(each).find(naming_->name) != istr::npos; };
  // Leaves out images that can't be found again and those whose name and scale are right already.
  // If none remains, the return below avoids an edit that would change nothing.
  std::erase_if(named, [&](const DKImage* each) {
    return !hasObject(each) || (hasName(each) && dkImageGetFit(each).scale == naming_->scale);
  });
  if (named.empty()) return;
  const bool done = tool_.EditPage(tool_.GetKeptPage(), "Name Images", [&](DKPage* page) {
    // Goes up to the first number that is free: with "logo-0" and "logo-1" taken, the next image
    // becomes "logo-2". A name that has just been given counts as taken for the next image.
    int number = 0;
    for (DKImage* image : named) {
      const auto next = [&] { return naming_->name + utf8toistr("-" + std::to_string(number)); };
      while (dkPageImageNameUsed(page, next())) ++number;
      // Starts from the present fit, so that only the scale changes and its other settings stay.
      DKImageFit fit = dkImageGetFit(image);
      fit.scale = naming_->scale;
      // An image that has the name but another scale keeps its name.
      if (const int error = hasName(image) ? 0 : dkImageSetName(page, image, next())) return error;
      if (const int error = dkImageSetFit(page, image, fit)) return error;
    }
    return 0;
  });
  if (!done) naming_.reset();  // it would fail for each of them
}

// ---- New images

void ImageCommands::OnInsert() {
  // Without a target the image is a new one.
  insert("Insert Image", frame_.GetSevoView().GetCurrentPage(), nullptr);
}

void ImageCommands::OnReplace() {
  if (DKImage* image = clicked()) insert("Replace Image", tool_.GetKeptPage(), image);
}

// The new image is selected, so that it can be moved and scaled at once.
void ImageCommands::insert(const char* name, int index, DKVisual* target) {
  DKInsertImage request;
  constexpr char kFormat[] = "Image Dialog/Image Format";
  int format = profile().value(kFormat).toInt();
  request.path =
      askOpenFile(&frame_, translated("Select file to insert into document"), kImagesFilter, &format).toStdString();
  // Cancelling the file dialog ends here, before the file type is stored in the profile.
  if (request.path.empty()) return;
  profile().setValue(kFormat, format);
  request.target = target;
  DKImage* image = nullptr;
  const bool done = tool_.EditPage(index, name, [&](DKPage* page) {
    // The part of the page that the user sees right now, so that a new image doesn't land out of
    // sight.
    request.area = toRect(frame_.GetSevoView().GetSeenPart(index));
    return dkInsertImageApply(page, request, image);
  });
  const std::vector<DKVisual*>& selected = tool_.selected();
  // A target that isn't selected itself was found by images() inside a selected group. The
  // selection is then left alone.
  const bool inGroup = target && std::find(selected.begin(), selected.end(), target) == selected.end();
  if (done && !inGroup) select({image}, index);
}

void ImageCommands::select(std::vector<DKVisual*> objects, int page) {
  frame_.GetSevoView().SetToolMode(CTalvekSevoView::ObjectTool);
  tool_.SetSelected(std::move(objects), page);
}

// Beside the pages there is no place that somebody could have meant. Several images lie as cards in a hand.
void ImageCommands::DropImages(const QStringList& paths, QPoint place) {
  constexpr double kStep = 24;  // points
  const CTalvekSevoView& view = frame_.GetSevoView();
  QPointF point;
  // A place outside the window area of the pages gives -1, like one between them. `point` is used
  // only if a page was hit.
  int index = view.viewport()->rect().contains(place) ? view.PointToPage(place, point) : -1;
  DKInsertImage request;
  if (index >= 0)
    request.middle = Point{point.x(), point.y()};
  else
    index = view.GetCurrentPage();
  request.area = toRect(view.GetSeenPart(index));
  std::vector<DKVisual*> images;
  // The whole drop is one edit. The first file that fails ends it with its error, and nothing is
  // selected.
  const bool done = tool_.EditPage(index, "Insert Image", [&](DKPage* page) {
    for (const QString& path : paths) {
      DKImage* image = nullptr;
      request.path = path.toStdString();
      if (const int error = dkInsertImageApply(page, request, image)) return error;
      images.push_back(image);
      // Without a place from the mouse, the middle of the visible part is the start. After (300,
      // 400) come (324, 376) and (348, 352), each to the right and further down, as y points up.
      const Point last = request.middle.value_or(rectCentre(request.area));
      request.middle = Point{last.x + kStep, last.y - kStep};
    }
    return 0;
  });
  if (done) select(std::move(images), index);
}

// Brings what another page shows into the middle of a part of this one, upright as both are seen, and smaller when it
// has to be. A page of the same size, such as a letterhead, comes to lie on this one edge on edge.
static DKMatrix fitInto(const DKPage* page, const QRectF& part, DKPage* source) {
  constexpr double kSameSize = 2;  // points
  const DKMatrix shown = dkPageGetMatrix(source);
  // Both pages are measured as they are shown, so a page that is turned by its rotation can still
  // match an upright one.
  const Rect own = dkRectTransform(page->cropBox, dkPageGetMatrix(page)),
             other = dkRectTransform(source->cropBox, shown);
  const bool same =
      std::abs(own.width() - other.width()) < kSameSize && std::abs(own.height() - other.height()) < kSameSize;
  const Rect box = dkRectTransform(dkPageVisibleBounds(source), shown);
  // Never enlarges, since 1.0 is among the values. Content of 600 by 500 in a part of 300 by 400
  // gives 0.5 and 0.8, so 0.5 is taken. The lower bound of 1 point keeps empty content from
  // dividing by zero.
  const double scale =
      std::min({1.0, part.width() / std::max(box.width(), 1.0), part.height() / std::max(box.height(), 1.0)});
  const Point middle = rectCentre(box);
  // Puts the middle of the content onto the middle of the part. With scale 0.5, the content's
  // middle at (200, 100) and the part's at (300, 400), the shift is (200, 350): 0.5 * 200 + 200 =
  // 300 and 0.5 * 100 + 350 = 400.
  const DKMatrix fit =
      same ? dkMatrixTranslation(own.left - other.left, own.top - other.top)
           : DKMatrix{scale, 0, 0, scale, part.center().x() - scale * middle.x, part.center().y() - scale * middle.y};
  DKMatrix back;
  calcInverseMatrix(back, dkPageGetMatrix(page));
  // The order matters: from the source page to how it is shown, from there to its place, and then
  // back into the coordinates of the target page.
  return dkMatrixConcat(dkMatrixConcat(shown, fit), back);
}

void ImageCommands::OnPlacePage() {
  const QString path = askOpenFile(&frame_, translated("Select PDF file to place on to the current page"));
  if (!path.isEmpty()) PlacePageOf(path);
}

void ImageCommands::PlacePageOf(const QString& path) {
  std::unique_ptr<DKDoc> source;
  if (openForPages(path, &frame_, source))
    return showErrorMessage(translated("Cannot open PDF file:\n\"%1\"").arg(path));
  // A document with a single page needs no question; its page has the number 0.
  int number = 0;
  if (dkDocGetPageCount(source.get()) > 1) {
    PlacePageDialog dialog(path, source.get(), &frame_);
    if (dialog.DoModal() != QDialog::Accepted) return;
    number = dialog.GetPage();
  }
  // Belongs to `source`, which therefore has to stay open until the edit is over.
  DKPage* from = dkDocGetPage(source.get(), number);
  const int index = frame_.GetSevoView().GetCurrentPage();
  DKGroup* placed = nullptr;
  const QRectF seen = frame_.GetSevoView().GetSeenPart(index);
  const bool done = tool_.EditPage(
      index, "Place PDF", [&](DKPage* page) { return dkPagePlacePage(page, from, fitInto(page, seen, from), placed); });
  // An edit can succeed and still leave nothing to select, so `placed` is checked as well.
  if (done && placed) select({placed}, index);
}

// ---- Smaller files

void ImageCommands::OnResample() {
  // With images selected, only these are resampled; otherwise the dialog asks for pages.
  resample(!images().empty());
}

// When all pages are wanted, an image is changed wherever it is drawn; else other pages keep theirs.
static int resamplePages(DKDoc* doc, const std::vector<int>& pages, DKImageResampler& resampler,
                         VNKProgress* progress) {
  // Decided by the count alone, so `pages` must not name a page twice.
  const bool all = static_cast<int>(pages.size()) == dkDocGetPageCount(doc);
  const auto resamplePage = [&](DKPage* page, int) {
    // For all pages this pass only notes where each image is drawn, and Finish does the work
    // afterwards. For some pages the images are resampled right here.
    for (DKImage* image : dkPageGetImageArray(page, false)) {
      if (const int error = all ? resampler.Note(page, image) : resampler.Resample(page, image)) return error;
    }
    return 0;
  };
  // With a second pass to come, this one fills only half of the progress bar.
  const int error = dkDocForEachPage(doc, pages, progress, resamplePage, all ? 0.5 : 1);
  return all && !error ? resampler.Finish(doc, progress) : error;
}

static QString report(const DKImageResampler& resampler) {
  // Images that were left unchanged are mentioned only if there are some.
  const std::size_t kept = resampler.kept.size();
  return (resampler.resampled == 1 ? translated("Resampled 1 image")
                                   : translated("Resampled %1 images").arg(resampler.resampled)) +
         (kept ? u'\n' + translated("Images of other kinds, left unchanged: %1").arg(kept) : QString());
}

// A smaller copy to be sent: whoever saves the open document later still has all of its pictures.
void ImageCommands::OnReduceSize() {
  CTalvekSevoDoc& document = frame_.GetActiveDocument();
  // An edit that is still open is finished first, so that the copy has it too. If it can't be
  // left, nothing is saved.
  if (document.leaveEditingState && !document.leaveEditingState()) return;
  DownsampleImgDlg dialog(dkDocGetPageCount(document.GetDKDoc()), {frame_.GetSevoView().GetCurrentPage()}, false,
                          &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  const QString path = document.AskCopyName(translated("Save Smaller Copy"), translated("-small"));
  if (path.isEmpty()) return;
  DKImageResampler resampler(dialog.GetSettings());
  std::uint64_t before = 0;
  const int error = document.SaveChangedCopy(path, [&](std::unique_ptr<DKDoc>& copy) {
    // Read before anything is resampled, for the comparison of sizes in the notice.
    before = copy->source->size();
    CProgressDialog progress(translated("Save Smaller Copy"), &frame_);
    return resamplePages(copy.get(), dialog.pages, resampler, &progress.progress());
  });
  // Cancelling is the user's wish, so it is cleared without a message.
  if (error == VNK_CANCEL) return vnkErrorClear();
  if (error) return showErrorMessage(translated("The copy could not be saved."));
  const QFileInfo file(path);
  const auto sizeOf = [](auto bytes) { return QLocale().formattedDataSize(static_cast<qint64>(bytes)); };
  // The button is pressed after this method has returned, so its function holds its own copy of
  // the path.
  ShowNotice(translated("Saved as '%1'.").arg(file.fileName()) + u' ' +
                 translated("Size: %1 instead of %2.").arg(sizeOf(file.size()), sizeOf(before)) + u' ' +
                 report(resampler),
             {{translated("&Open"), [this, path] { frame_.OpenFile(path); }}});
}

void ImageCommands::resample(bool selected) {
  DKDoc* doc = GetActiveDKDoc();
  const int current = frame_.GetSevoView().GetCurrentPage();
  DownsampleImgDlg dialog(dkDocGetPageCount(doc), {current}, selected, &frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  DKImageResampler resampler(dialog.GetSettings());
  const std::vector<DKImage*> chosen = images();
  if (selected) {
    const bool done = tool_.EditPage(tool_.GetKeptPage(), "Resample Images", [&](DKPage* page) {
      int error = 0;
      // Stops at the first error, which EditPage then gets as the result.
      for (std::size_t i = 0; i < chosen.size() && !error; ++i) error = resampler.Resample(page, chosen[i]);
      return error;
    });
    if (!done) return;
  } else {
    // Kept outside the function, because EditSlowly only tells whether it succeeded, and a
    // cancelled run is treated differently below.
    int error = 0;
    const auto change = [&](VNKProgress* progress) {
      return error = resamplePages(doc, dialog.pages, resampler, progress);
    };
    const bool done = frame_.GetActiveDocument().EditSlowly("Resample Images", DK_PERM_MODIFY,
                                                            {DocChange::PageList, current, current}, change,
                                                            "Unable to resample images");
    // Other failures end here. A cancelled run goes on to the report, which tells what the
    // resampler counted up to then.
    if (!done && error != VNK_CANCEL) return;
  }
  showDone(report(resampler));
}
