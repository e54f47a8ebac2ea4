/*
 * Lets the user choose a page of a file, or type words, as a watermark for a range of pages. Words
 * are made into a document of their own, so both ways end in a DKDoc with a page that serves as
 * the source. OnOK opens or writes that document, builds the DKWatermark and gives it to the
 * function passed to the constructor, which does the edit. The dialog is accepted when that
 * function returns true; a missing document or page leaves it open for another try.
 */
#include "editor/stamping/watermarkdlg.h"

#include <QComboBox>
#include <QDoubleSpinBox>
#include <QFileInfo>
#include <QLineEdit>
#include <QPushButton>

#include "dkd/content/dkpageplace.h"
#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "dkd/form/dkwordmark.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/document/passworddlg.h"
#include "sevo/shell/languages.h"
#include "utils/appservices.h"
#include "utils/combohistory.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/openfile.h"

namespace {

constexpr char kFilesKey[] = "AddWatermark/files";
// opacity_ is the index: 0 gives 1 and 2 gives 0.5. Another order in the dialog's list needs the
// same order here.
constexpr double kOpacities[] = {1, 0.75, 0.5, 0.25};  // in the order of the list

// Where the built-in watermarks are in the language of the interface, else in English.
QString builtInFolder() {
  const QString all = QString::fromStdString(GetDataFolder()) + QStringLiteral("/watermarks/");
  const QString own = all + QLatin1String(GetUILanguage().code);
  // The English folder is not checked here, so the caller must see whether it exists.
  return QFileInfo(own).isDir() ? own : all + QStringLiteral("en");
}

}  // namespace

WatermarkDialog::WatermarkDialog(DKDoc* doc, const PageSelection& selection, Place place, QWidget* parent)
    : PageRangeDialog("AddWatermark", dkDocGetPageCount(doc), selection, parent), doc_(doc), place_(std::move(place)) {
  if (selection.pages.size() < 2) range_.ChooseLast();
  auto* files = Item<QComboBox>("file");
  LoadComboHistory(*files, kFilesKey);
  Bind("file", file_, "file");
  Bind("words", words_, "words");
  Bind("page", page_, "page");
  Bind("location", location_, "location");
  Bind("fit", fit_, "fit");
  Bind("opacity", opacity_, "opacity");
  Item<QPushButton>("ok")->setText(translated("Apply"));
  connect(Item<QPushButton>("browse"), &QPushButton::clicked, this, &WatermarkDialog::browse);
  connect(Item<QPushButton>("builtIn"), &QPushButton::clicked, this, &WatermarkDialog::browseBuiltIn);
  connect(files, &QComboBox::activated, this, &WatermarkDialog::showPageCount);
  // Words win over a file in OnOK, so words left from before would keep a newly chosen file from
  // being used.
  connect(files, &QComboBox::currentTextChanged, Item<QLineEdit>("words"), &QLineEdit::clear);
  // A typed path is looked at when it is finished, for the file is opened to count its pages and
  // half a path names no file.
  connect(files->lineEdit(), &QLineEdit::editingFinished, this, &WatermarkDialog::showPageCount);
}

void WatermarkDialog::browse() {
  chooseFile(askOpenFile(this, translated("Select PDF file to use as a watermark")));
}

void WatermarkDialog::browseBuiltIn() {
  if (!QFileInfo(builtInFolder()).isDir()) {
    showMessage(translated(
        "The built-in watermarks folder is missing. \nPlease try running the installer again to restore it."));
    return browse();
  }
  // The start folder outlives this call, so it is put back even when nothing was chosen.
  const QString before = GetDialogStartFolder();
  SetDialogStartFolder(builtInFolder());
  chooseFile(askOpenFile(this, translated("Select PDF file to use as a watermark"), kPdfFilter));
  SetDialogStartFolder(before);
}

void WatermarkDialog::chooseFile(const QString& path) {
  if (path.isEmpty()) return;
  Item<QComboBox>("file")->setCurrentText(path);
  Item<QLineEdit>("words")->clear();  // also when it is the file that stands there already
  // The page number of the former file may not exist in this one.
  Item<QDoubleSpinBox>("page")->setValue(1);
  showPageCount();
}

// A file that cannot be opened without questions shows its pages when it is used.
void WatermarkDialog::showPageCount() {
  const VNKErrorGuard guard;
  std::unique_ptr<DKDoc> doc;
  const QString path = Item<QComboBox>("file")->currentText();
  // An empty path or a file that does not open counts as one page, and that hides the page
  // controls below.
  const int count = path.isEmpty() || openPagesFile(path, {}, doc) ? 1 : dkDocGetPageCount(doc.get());
  limitPageNumber(*this, "page", "pageCount", count);
  for (const char* control : {"pageLabel", "page", "pageCount"}) item(control)->setVisible(count > 1);
}

std::unique_ptr<DKDoc> WatermarkDialog::openFile() {
  std::unique_ptr<DKDoc> doc;
  // The checks go from an empty name to a missing file to one that does not open, so the message
  // names the nearest cause. After the first two the result is null, which keeps the dialog open.
  if (file_.isEmpty()) {
    showMessage(translated("Please enter the file name of the PDF to be used for the watermark"));
  } else if (!QFileInfo(file_).isFile()) {
    showMessage(
        translated("Cannot open watermark file:\n\"%1\"\n\nPlease check the file name and try again").arg(file_));
  } else if (openForPages(file_, this, doc)) {
    showErrorMessage(translated("Cannot open PDF file:\n\"%1\"").arg(file_));
  }
  return doc;
}

// They are laid out for the first page. Others take them as large as they have room.
std::unique_ptr<DKDoc> WatermarkDialog::writeWords() {
  // OnOK has filled pages and made sure that there is a first one before it comes here.
  const DKPage* page = dkDocGetPage(doc_, pages.front());
  std::unique_ptr<DKDoc> doc =
      dkWordMarkCreate(words_.toStdU16String(), dkPageGetShownWidth(page), dkPageGetShownHeight(page));
  if (!doc) showMessage(translated("The watermark could not be added."));
  return doc;
}

void WatermarkDialog::OnOK() {
  pages = range_.GetPages();
  const bool isFile = words_.trimmed().isEmpty();
  // With no pages in the range nothing is opened or written, and the null ends it at the next
  // line.
  const std::unique_ptr<DKDoc> doc = pages.empty() ? nullptr : isFile ? openFile() : writeWords();
  if (!doc) return;
  // Comes after the opening, so names that failed don't get into the list.
  if (isFile) SaveComboHistory(*Item<QComboBox>("file"), kFilesKey);
  const DKMarkSize size = !isFile ? DKMarkSize::Paper : fit_ ? DKMarkSize::Drawing : DKMarkSize::Own;
  // The user counts pages from 1, so page 3 is index 2; words are on the first page of their own
  // document. The source points into doc, which must therefore live until place_ has returned.
  const DKWatermark watermark{dkDocGetPage(doc.get(), isFile ? page_ - 1 : 0), location_ == 0, size,
                              kOpacities[static_cast<std::size_t>(opacity_)]};
  // Null when the file has no page of that number.
  if (!watermark.source) {
    showMessage(translated("Please enter a valid page range"));
  } else if (place_(watermark, pages)) {
    End(Accepted);
  }
}
