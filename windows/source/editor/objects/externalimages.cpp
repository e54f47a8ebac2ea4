/*
 * Gives images to other programs as files in a temporary folder and brings back what is saved
 * there. Edit() writes and watches a file and notes its hash; a change restarts the timer rest_,
 * and when that runs out, look() passes files with new and complete content to takeBack(), which
 * asks the user and replaces the image. forget() drops all of this when the document is closed or
 * another one is loaded. The programs on offer are read from the desktop files of the system.
 */
#include "editor/objects/externalimages.h"

#include <QApplication>
#include <QCryptographicHash>
#include <QDesktopServices>
#include <QDir>
#include <QDirIterator>
#include <QFile>
#include <QListWidget>
#include <QProcess>
#include <QSet>
#include <QStandardPaths>
#include <QUrl>
#include <algorithm>
#include <cmath>

#include "corvan2/doc/pictures.h"
#include "dkd/content/dkimage.h"
#include "dkd/content/dkimageinfo.h"
#include "dkd/document/dkpage.h"
#include "dkd/visual/dkinsertimage.h"
#include "editor/objects/imagecommands.h"
#include "editor/objects/objecttool.h"
#include "global/vnkerror.h"
#include "global/vnkimagein.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"

namespace {

constexpr int kRest = 1000;           // milliseconds without a change until a file counts as finished
constexpr double kOtherShape = 0.05;  // of the proportions
const QString kFile = QStringLiteral("%f");

// ---- Programs

// The entries of a desktop file that stand in its main group.
QHash<QString, QString> readEntry(const QString& path) {
  QHash<QString, QString> entries;
  QFile file(path);
  if (!file.open(QIODevice::ReadOnly)) return entries;
  bool main = false;
  for (const QString& line : QString::fromUtf8(file.readAll()).split(u'\n')) {
    // Each group header decides anew, so that keys of later groups, such as a second Exec, don't
    // overwrite those of the main one.
    if (line.startsWith(u'[')) main = line.startsWith(u"[Desktop Entry]");
    // Only the first sign divides the line: "Exec=app --mode=edit %f" keeps "app --mode=edit %f"
    // as its value. Lines without a sign or without a key are dropped.
    const qsizetype sign = line.indexOf(u'=');
    if (main && sign > 0) entries.insert(line.left(sign).trimmed(), line.mid(sign + 1).trimmed());
  }
  return entries;
}

// Codes for the icon and the like are left out; a file that has no place goes to the end.
QStringList commandOf(const QString& line) {
  // "app %U %i" becomes "app" and "%f", and a bare "app" gets "%f" added. An empty line gives an
  // empty command, which FindImagePrograms leaves out.
  QStringList command;
  for (const QString& word : QProcess::splitCommand(line)) {
    if (word == u"%f" || word == u"%F" || word == u"%u" || word == u"%U")
      command << kFile;
    else if (word.size() != 2 || word[0] != u'%')
      command << word;
  }
  if (!command.isEmpty() && !command.contains(kFile)) command << kFile;
  return command;
}

// Directly, so that no name of a file means anything to a shell.
bool start(const ImageProgram& program, const QString& path) {
  QStringList arguments = program.command;
  // Replaces within the separate arguments, so a path with spaces stays one argument. The command
  // must not be empty, as takeFirst needs an element.
  arguments.replaceInStrings(kFile, path);
  const QString executable = arguments.takeFirst();
  return QProcess::startDetached(executable, arguments);
}

// ---- Files

QByteArray hashOf(const QString& path) {
  QFile file(path);
  QCryptographicHash hash(QCryptographicHash::Sha256);
  // A file that can't be read gives an empty array. A real SHA-256 hash has 32 bytes, so look()
  // can tell the two apart.
  return file.open(QIODevice::ReadOnly) && hash.addData(&file) ? hash.result() : QByteArray();
}

// A program may pause in the middle of writing. What there is of a JPEG file could be shown all the same.
bool isWhole(const QString& path, VNKImage& image) {
  constexpr qint64 kTail = 64;  // some programs leave a few bytes behind the end
  // A file that is half written is to be expected here, so the error is cleared and not shown.
  if (vnkImageRead(path.toStdString(), image)) return vnkErrorClear(), false;
  if (image.format != VNKImageFormat::JPEG) return true;
  QFile file(path);
  // Looks for the end marker of JPEG in the last bytes only: a file of 1000 bytes is read from 936
  // on, one shorter than the tail from its start.
  return file.open(QIODevice::ReadOnly) && file.seek(std::max<qint64>(0, file.size() - kTail)) &&
         file.readAll().contains("\xFF\xD9");
}

}  // namespace

std::vector<ImageProgram> FindImagePrograms(const QString& mimeType) {
  std::vector<ImageProgram> programs;
  QSet<QString> seen;  // an entry of the user hides that of the system
  for (const QString& folder : QStandardPaths::standardLocations(QStandardPaths::ApplicationsLocation)) {
    QDirIterator files(folder, {"*.desktop"}, QDir::Files, QDirIterator::Subdirectories);
    while (files.hasNext()) {
      const QString path = files.next();
      if (seen.contains(files.fileName())) continue;
      // Noted before the entry is judged, so that one which the user has hidden also keeps the
      // system's entry of the same name from being offered.
      seen.insert(files.fileName());
      const QHash<QString, QString> entry = readEntry(path);
      const QStringList command = commandOf(entry.value("Exec"));
      const bool shown =
          entry.value("Hidden") != u"true" && entry.value("NoDisplay") != u"true" && entry.value("Terminal") != u"true";
      if (!shown || !entry.value("MimeType").split(u';').contains(mimeType) || command.isEmpty() ||
          QStandardPaths::findExecutable(command[0]).isEmpty())
        continue;
      programs.push_back({entry.value("Name"), command, entry.value("Categories").split(u';').contains(u"Viewer")});
    }
  }
  // OnEdit in the image commands relies on this order: if the first program only views, there is
  // none that edits.
  std::sort(programs.begin(), programs.end(), [](const ImageProgram& a, const ImageProgram& b) {
    return a.views != b.views ? b.views : a.name.localeAwareCompare(b.name) < 0;
  });
  return programs;
}

ImageProgramDialog::ImageProgramDialog(const std::vector<ImageProgram>& programs, QWidget* parent)
    : CDialog("EditImageWith", parent), programs_(programs) {
  auto* list = Item<QListWidget>("programs");
  for (const ImageProgram& each : programs_) list->addItem(each.name);
  list->setCurrentRow(0);
  connect(list, &QListWidget::itemActivated, this, [this] { accept(); });
  OnUser("other", [this] { chooseOther(); });
}

void ImageProgramDialog::OnOK() {
  // The row is -1 if nothing is current, as in an empty list; OK then asks for a program file.
  // Otherwise it is also the index in programs_, as the list was filled in that order.
  const int row = Item<QListWidget>("programs")->currentRow();
  if (row < 0) return chooseOther();
  chosen_ = programs_[static_cast<std::size_t>(row)];
  End(Accepted);
}

void ImageProgramDialog::chooseOther() {
  const QString path = askOpenFile(this, translated("Select a program"), "(*)");
  if (path.isEmpty()) return;
  // The path serves as the name and as the command, with the image as its only argument.
  chosen_ = {path, {path, kFile}};
  End(Accepted);
}

// ---- There and back

ExternalImages::ExternalImages(CMainFrame& frame, ObjectTool& tool) : frame_(frame), tool_(tool) {
  rest_.setSingleShot(true);
  rest_.setInterval(kRest);
  QObject::connect(&rest_, &QTimer::timeout, &rest_, [this] { look(); });
  // start() begins the wait anew, so a program that writes in many small steps causes one look
  // after the last of them.
  const auto changed = [this] { rest_.start(); };
  QObject::connect(&watcher_, &QFileSystemWatcher::directoryChanged, &rest_, changed);
  QObject::connect(&watcher_, &QFileSystemWatcher::fileChanged, &rest_, changed);
  CTalvekSevoDoc& document = frame.GetActiveDocument();
  QObject::connect(&document, &CTalvekSevoDoc::ContentClosed, &rest_, [this] { forget(); });
  QObject::connect(&document, &CTalvekSevoDoc::ContentLoaded, &rest_, [this](CTalvekSevoDoc::Load how) {
    // Loading the same document again keeps the list, so files that are still open elsewhere can
    // be taken back.
    if (how != CTalvekSevoDoc::Load::Again) forget();
  });
}

void ExternalImages::forget() {
  rest_.stop();
  // QFileSystemWatcher warns about an empty list, hence the check. The paths are dropped before
  // the folder goes, since its removal would count as a change.
  if (!pictures_.empty()) watcher_.removePaths(watcher_.files() + watcher_.directories());
  pictures_.clear();
  folder_.reset();
}

void ExternalImages::Edit(DKPage* page, const DKImage& image, const std::optional<ImageProgram>& program) {
  if (!folder_) folder_ = std::make_unique<QTemporaryDir>();
  // The list only grows until forget() empties it, so the numbers don't repeat within a folder:
  // with two pictures in the list, the next is image3.
  const QString name = QStringLiteral("image%1.").arg(pictures_.size() + 1) + vnkImageGetSuffix(&image);
  const QString path = folder_->filePath(name);
  if (!folder_->isValid() || ExtractImage(page->doc, &image, path.toStdString()))
    return showErrorMessage(translated("The image could not be extracted."));
  // The hash is taken before the program starts, so that only what is written from then on counts
  // as a change.
  pictures_.push_back({path, page->ref, {image.ref}, hashOf(path)});
  watcher_.addPaths({folder_->path(), path});  // many programs write another file and rename it
  const bool started = program ? start(*program, path) : QDesktopServices::openUrl(QUrl::fromLocalFile(path));
  if (!started) showMessage(translated("No program could be started for '%1'.").arg(path));
}

void ExternalImages::look() {
  // Waits another round instead of dropping the change, as the document must not be edited in the
  // middle of other work or behind a dialog.
  if (CBusyScope::busy() || QApplication::activeModalWidget()) return rest_.start();
  for (std::size_t i = 0; i < pictures_.size(); ++i) {
    Picture& picture = pictures_[i];
    const QByteArray now = hashOf(picture.path);
    VNKImage image;
    // Passes over files that are missing, unchanged or not complete. `known` stays as it was, so
    // the next look judges them again.
    if (now.isEmpty() || now == picture.known || !isWhole(picture.path, image)) continue;
    // Noted before the question, so that a "no" holds for this content and only another save asks
    // again.
    picture.known = now;
    watcher_.addPath(picture.path);  // a new file under the old name is not watched by itself
    takeBack(picture);
  }
}

DKImage* ExternalImages::find(const Picture& picture, int& index) const {
  DKDoc* doc = GetActiveDKDoc();
  index = dkDocFindPage(doc, picture.page);
  // The page may have been deleted since; its number is then negative.
  if (index < 0) return nullptr;
  const std::vector<DKImage*> images = dkPageGetImageArray(dkDocGetPage(doc, index), false);
  // One match is enough: after an Undo the page shows an earlier image of the list again.
  const auto found = std::find_if(images.begin(), images.end(), [&](const DKImage* each) {
    return std::find(picture.images.begin(), picture.images.end(), each->ref) != picture.images.end();
  });
  return found == images.end() ? nullptr : *found;
}

void ExternalImages::takeBack(Picture& picture) {
  int index;
  DKImage* old = find(picture, index);
  if (!old || !showMessage(translated("Dovra has detected that an image has been edited outside of the "
                                      "application.\n\nDo you want to reload it into the document?"),
                           true))
    return;
  old = find(picture, index);  // the document could change while the question was open
  VNKImage file;
  int width = 0, height = 0;
  if (!old || !isWhole(picture.path, file) || !dkImageGetSize(old->stream, width, height)) return;
  const double before = static_cast<double>(width) / height, now = static_cast<double>(file.width) / file.height;
  // An image of 400 by 300 has the proportion 1.333. A file of 800 by 620 differs from it by about
  // 3 percent and passes as the same; one of 800 by 700 differs by about 14 percent and leads to
  // the question.
  const bool same = std::abs(now / before - 1) <= kOtherShape;
  if (!same && !showMessage(translated("The image in '%1' has other proportions now.\n\nReplace the existing image "
                                       "all the same? It then fits into the old place.")
                                .arg(picture.path),
                            true))
    return;
  const std::vector<DKVisual*>& selected = tool_.selected();
  // Has to be found out before the edit, which puts another object in the place of the old one.
  const bool wasSelected = std::find(selected.begin(), selected.end(), old) != selected.end();
  DKImage* image = nullptr;
  tool_.EditPage(index, "Edit Image", [&](DKPage* page) {
    const DKInsertImage request{.path = picture.path.toStdString(),
                                .target = old,
                                .fit = same ? DKInsertImage::SamePixels : DKInsertImage::Inside};
    return dkInsertImageApply(page, request, image);
  });
  if (!image) return;
  // The earlier references stay in the list, so that find() still knows the picture after an Undo.
  picture.images.push_back(image->ref);
  if (wasSelected) tool_.SetSelected({image}, index);
}
