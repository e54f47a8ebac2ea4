/*
 * Fills the dialogs about images from the image or document at hand, and turns what the user chose
 * back into values the image library takes. Constructors load members and tie them to controls by
 * name through Bind. The getters then translate list positions into alignment letters, formats and
 * limits, so the order of entries in a list has to agree with the tables and enums used here. The
 * properties dialog only shows text and hands nothing back.
 */
#include "editor/objects/imagedialogs.h"

#include <QFileInfo>
#include <QLabel>
#include <QLocale>
#include <QPushButton>
#include <QTreeWidget>
#include <cstring>

#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "editor/objects/colourdialogs.h"
#include "platform/resource.h"
#include "platform/typednumber.h"
#include "utils/pagenumber.h"
#include "utils/prefs.h"

namespace {

constexpr char kVertical[] = "TMB", kHorizontal[] = "LCR";  // in the order of the lists

// Position of a letter in its list: 'B' in "TMB" gives 2. Unknown letters give 1, the middle
// entry. Zero is tested apart because strchr also finds the closing zero of the string, which
// would give 3, an entry that the lists do not have.
int indexOf(const char* letters, int letter) {
  const char* found = std::strchr(letters, letter);
  return found && letter ? static_cast<int>(found - letters) : 1;
}

}  // namespace

SevoPicProps::SevoPicProps(DKDoc* doc, const DKImage* image, QWidget* parent) : CDialog("ImageProperties", parent) {
  auto* list = Item<QTreeWidget>("properties");
  list->setSelectionMode(QAbstractItemView::NoSelection);
  DKImageInfo info;
  // Without this information the list stays empty, and the dialog still opens.
  if (!dkImageGetInfo(doc, image, info)) return;
  const auto add = [&](const char* property, const QString& value) {
    new QTreeWidgetItem(list, {translated(property), value});
  };
  const QLocale locale;
  const UnitName& unit = kUnitNames[GetTalvekPreferences().GetUnitIndex()];
  add("Pixels", QStringLiteral("%1 x %2").arg(info.columns).arg(info.rows));
  // The factor 72 turns the size into points before it is divided by the points of the chosen
  // unit: a width of 2 shows as 2 in a unit of 72 points, and as 144 in one of a single point.
  add("Size on the page", translated(unit.sizeFormat)
                              .arg(WriteNumber(info.width * 72 / unit.points, unit.decimals))
                              .arg(WriteNumber(info.height * 72 / unit.points, unit.decimals)));
  add("Resolution", QStringLiteral("%1 x %2 ").arg(qRound(info.dpiX)).arg(qRound(info.dpiY)) + translated("dpi"));
  // An image without a colour space is a stencil. The palette row below reads the space without
  // asking again, so a palette count above 0 must come with one.
  add("Colours", info.space ? GetColourSpaceName(*info.space) : translated("Stencil"));
  if (info.palette)
    add("Palette", translated("%1 colours, %2").arg(info.palette).arg(GetColourSpaceName(*info.space->base())));
  add("Channels", QString::number(info.channels));
  add("Bits per component", QString::number(info.bits));
  const DKDict* dict = image->stream ? image->stream->dict : nullptr;
  const DKObj mask = dkDictGet(dict, DKN.Mask);
  // The order of the tests decides: a soft mask wins even if there is a Mask entry as well. An
  // array holds ranges of colours, anything else that is not null is a stencil.
  add("Mask", translated(dkDictFind(dict, DKN.SMask) ? "Soft"
                         : mask.asArray()            ? "Colours that are not painted"
                         : !mask.isNull()            ? "Stencil"
                                                     : "None"));
  add("Compression", info.filter ? QString::fromUtf8(info.filter->view().data()) : translated("None"));
  if (image->stream) add("Bytes in the document", locale.toString(static_cast<qulonglong>(image->stream->length)));
  add("Memory", locale.formattedDataSize(info.memory));
  // An image without a reference is no object of its own but is written inline among the drawing
  // operators.
  if (!image->ref) add("Place", translated("In the content of the page"));
  const DKDict* original = dkImageGetNewestOPI(image);
  add("Original for printing (OPI)", original ? QString::fromStdString(info.original) : translated("None"));
  // The entries of the OPI dictionary become rows of their own, indented by spaces under the row
  // above. Without such a dictionary the loop does not start.
  for (std::uint32_t i = 0; original && i < original->count; ++i) {
    const DKDictEntry& entry = original->entries[i];
    const QString value = QString::fromStdString(dkObjToString(entry.value));
    new QTreeWidgetItem(list, {QStringLiteral("    ") + entry.key->view().data(), value});
  }
  if (const istr name = dkImageGetName(image); !name.empty()) add("Name", QString::fromStdU16String(name));
  list->resizeColumnToContents(0);
}

ImageAttributesDialog::ImageAttributesDialog(DKPage* page, const DKImage* image, QWidget* parent)
    : CDialog("ImageAttributes", parent) {
  const istr own = dkImageGetName(image);
  const DKImageFit fit = dkImageGetFit(image);
  // An image without a name is offered a default one. The button for removal is enabled only if
  // the image had a name of its own.
  name = QString::fromStdU16String(own.empty() ? dkImageDefaultName(page, image) : own);
  // Scale 2 is the second entry, and everything else shows as the first. GetFit adds 1 again, so a
  // scale other than 2 comes back as 1.
  scale_ = fit.scale == 2 ? 1 : 0;
  vertical_ = indexOf(kVertical, fit.alignV);
  horizontal_ = indexOf(kHorizontal, fit.alignH);
  Bind("name", name);
  Bind("scale", scale_);
  Bind("vertical", vertical_);
  Bind("horizontal", horizontal_);
  Enable({"remove"}, !own.empty());
  // Accepting with an empty name tells the caller to take the name away, so it is cleared before
  // the dialog ends.
  connect(Item<QPushButton>("remove"), &QPushButton::clicked, this, [this] {
    name.clear();
    End(Accepted);
  });
}

// The reverse of indexOf: vertical 2 and horizontal 0 give 'B' and 'L'. Both positions must lie
// between 0 and 2, as they index the letters unchecked.
DKImageFit ImageAttributesDialog::GetFit() const {
  return {scale_ + 1, kVertical[vertical_], kHorizontal[horizontal_]};
}

// A limit that is not ticked is passed as 0, whatever number its box still holds. The format is a
// plain cast, so the list has to follow the order of the enum.
DKResampleClass DownsampleImgDlg::Class::Get() const {
  return {wanted, limited ? limit : 0, static_cast<DKResampleClass::Format>(format), quality};
}

NameImagesDlg::NameImagesDlg(QWidget* parent) : CDialog("NameImages", parent), name(translated("Image")) {
  Bind("name", name);
  Bind("scale", scale);
}

DownsampleImgDlg::DownsampleImgDlg(int pageCount, const PageSelection& selection, bool selected, QWidget* parent)
    : PageRangeDialog("ResampleImages", pageCount, selection, parent) {
  // For selected images the page controls are hidden below, so the range must be all pages and not
  // one left from an earlier use.
  selected ? range_.ChooseAll() : range_.ChooseLast();
  mono_.limit = 300;  // scanned letters need that much to be read
  Bind("colour", colour_.wanted, "initDownsampleCol");
  Bind("colourLimited", colour_.limited, "initResampleColCheck");
  Bind("colourLimit", colour_.limit, "initDPIFromCol");
  Bind("colourFormat", colour_.format, "initColourComp");
  Bind("colourQuality", colour_.quality, "initColJpegQuality");
  Bind("toGrey", toGrey_, "initGrey");
  Bind("grey", grey_.wanted, "initDownsampleGrey");
  Bind("greyLimited", grey_.limited, "initResampleGreyCheck");
  Bind("greyLimit", grey_.limit, "initDPIFromGrey");
  Bind("greyFormat", grey_.format, "initGreyComp");
  Bind("greyQuality", grey_.quality, "initGreyJpegQuality");
  Bind("mono", mono_.wanted, "initDownsampleMono");
  Bind("monoLimited", mono_.limited, "initResampleMonoCheck");
  Bind("monoLimit", mono_.limit, "initDPIFromMono");
  Bind("monoFormat", mono_.format, "initMonoComp");
  Bind("cut", cut_, "initCrop");
  // These are the controls on which the state of others depends. The format for mono is not among
  // them, since no quality box follows from it.
  for (const char* control :
       {"colour", "colourLimited", "colourFormat", "grey", "greyLimited", "greyFormat", "mono", "monoLimited"})
    OnUser(control, [this] { enableWhatCounts(); });
  if (!selected) return;
  // Hiding the parent of one control takes the whole group of page controls away with it.
  item("from")->parentWidget()->hide();
  setObjectName("ResampleSelected");  // it is smaller, and has a place of its own
  setWindowTitle(translated("Resample Selected Images"));
}

void DownsampleImgDlg::enableWhatCounts() {
  // The members must first take over what the controls show, or the conditions below would judge
  // the choices from before the click.
  Read();
  Enable({"colourLimit"}, colour_.wanted && colour_.limited);
  Enable({"greyLimit"}, grey_.wanted && grey_.limited);
  Enable({"monoLimit"}, mono_.wanted && mono_.limited);
  // ZIP loses nothing, so a quality has no meaning for it. A limit counts only if its class is
  // wanted and the limit itself is ticked.
  Enable({"colourQuality"}, colour_.wanted && colour_.format != DKResampleClass::ZIP);
  Enable({"greyQuality"}, grey_.wanted && grey_.format != DKResampleClass::ZIP);
}

DKResampleSettings DownsampleImgDlg::GetSettings() const {
  DKResampleClass mono = mono_.Get();
  // The list for mono has entries of its own, so Get's cast holds for position 0 only: 1 becomes
  // Group3, and anything higher Group4.
  if (mono_.format > 0) mono.format = mono_.format == 1 ? DKResampleClass::Group3 : DKResampleClass::Group4;
  return {colour_.Get(), grey_.Get(), mono, toGrey_, cut_};
}

PlacePageDialog::PlacePageDialog(const QString& file, DKDoc* source, QWidget* parent) : CDialog("PlacePage", parent) {
  Bind("page", page_);
  // The box counts pages from 1 up to the number in the other file, while GetPage takes 1 off:
  // page 1 is returned as 0.
  limitPageNumber(*this, "page", "count", dkDocGetPageCount(source));
  Item<PageNumberBox>("page")->SetDocument(source);
  Item<QLabel>("file")->setText(QFileInfo(file).fileName());
}
