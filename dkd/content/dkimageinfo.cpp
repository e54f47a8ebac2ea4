/*
 * Finds the images of a page, and reports or edits what is known about them. dkImageGetInfo joins
 * the matrix, which tells the size on the page, with the stream, which tells pixels, filter and
 * colours. Name and fit are entries in the stream's dictionary; changes to them go through
 * setEntry, which refuses images without an object of their own and marks the document as
 * modified. dkImageGetName and dkImageGetFit read the same entries back.
 */
#include "dkd/content/dkimageinfo.h"

#include <algorithm>
#include <cmath>

#include "dkd/content/dkimage.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dklink.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"

namespace {

const DKName kImageName = dkNameCreate("VelnoName"), kScale = dkNameCreate("VelnoScale"),
             kAlignV = dkNameCreate("VelnoAlignV"), kAlignH = dkNameCreate("VelnoAlignH");

int setEntry(DKPage* page, DKImage* image, DKName key, const DKObj& value) {
  if (!image->ref) return vnkErrorSet(VNK_INVALID_IMAGE, "Invalid image data");
  value.isNull() ? void(dkDictRemove(image->stream->dict, key)) : dkDictPut(image->stream->dict, key, value);
  dkDocSetModified(page->doc);  // the page's content stays as it is
  return 0;
}

// The file's own name. Some programs add an ending of their own to it.
std::string originalOf(const DKImage* image) {
  constexpr std::string_view kLayout = ".lay";
  const DKDict* comments = dkImageGetNewestOPI(image);
  std::string name = dkFileSpecGetName(dkDictGet(comments, DKN.F));
  if (name.empty()) name = istrtoUTF8(dkString2ichar(dkDictGet(comments, DKN.ID).asString()));
  // Without a separator find_last_of gives npos, and npos + 1 is 0, so nothing is cut.
  // "Disk:art/sky.tif.lay" becomes "sky.tif".
  name.erase(0, name.find_last_of("/\\:") + 1);
  if (name.ends_with(kLayout)) name.resize(name.size() - kLayout.size());
  return name;
}

}  // namespace

const DKDict* dkImageGetOPI(const DKImage* image) {
  static const DKName kOPI = dkNameCreate("OPI");
  const DKDict* versions = dkDictGetDict(image->stream ? image->stream->dict : nullptr, kOPI);
  // Goes outwards and stops at the nearest form that has the entry; the image's own stream comes
  // before them.
  for (const DKGroup* group = image->parent; group && !versions; group = group->parent)
    if (group->form) versions = dkDictGetDict(group->form->dict, kOPI);
  return versions;
}

const DKDict* dkImageGetNewestOPI(const DKImage* image) {
  const DKDict* versions = dkImageGetOPI(image);
  const DKDict* newer = dkDictGetDict(versions, dkNameCreate("2.0"));
  return newer ? newer : dkDictGetDict(versions, dkNameCreate("1.3"));
}

DKImage dkImageOfStream(DKStream* stream) {
  DKImage image;
  image.kind = DKVisualKind::Image;
  image.stream = stream;
  image.ref = stream->dict->ref;
  return image;
}

std::vector<DKImage*> dkPageGetImageArray(DKPage* page, bool withInline) {
  std::vector<DKImage*> images;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    auto* image = static_cast<DKImage*>(each);
    // An image without a ref stands in the content itself.
    if (each->kind == DKVisualKind::Image && (withInline || image->ref)) images.push_back(image);
  }
  return images;
}

bool dkImageGetInfo(DKDoc* doc, const DKImage* image, DKImageInfo& info) {
  const DKDict* dict = image->stream->dict;
  info = {};
  // The matrix takes the unit square to points, 72 to an inch, and hypot gives the length of a
  // side however it is turned. With a = 0 and b = 144 the image is 2 inches wide, and 600 columns
  // make 300 dpi.
  info.width = std::hypot(image->matrix.a, image->matrix.b) / 72;
  info.height = std::hypot(image->matrix.c, image->matrix.d) / 72;
  if (!dkImageGetSize(image->stream, info.columns, info.rows) || info.width <= 0 || info.height <= 0) return false;
  info.dpiX = info.columns / info.width;
  info.dpiY = info.rows / info.height;
  if (const auto filters = dkStreamFilters(dict); !filters.empty()) info.filter = filters.front().name;
  // Both codes hold one bit for each sample, whatever BitsPerComponent says.
  const bool bits = info.filter == DKN.CCITTFaxDecode || info.filter == DKN.JBIG2Decode;
  const bool stencil = dkDictGet(dict, DKN.ImageMask).asBool();
  info.bits = stencil || bits
                  ? 1
                  : static_cast<int>(std::clamp<std::int64_t>(dkDictGetInt(dict, DKN.BitsPerComponent, 8), 1, 16));
  if (!stencil)
    info.space = image->space ? image->space : dkColourLoadSpace(doc, dkDictGet(dict, DKN.ColorSpace), nullptr);
  const std::int64_t samples = info.space ? static_cast<std::int64_t>(info.space->components) : 1;
  // Rows are filled to whole bytes: 100 columns of one bit take (100 + 7) / 8 = 13. A pixel with a
  // palette counts as one sample here, so this has to use `samples` and not the channels that are
  // set below.
  info.memory = (info.columns * samples * info.bits + 7) / 8 * info.rows;
  info.channels = static_cast<int>(samples);
  if (info.space && info.space->family == DKColourSpace::Family::Indexed && info.space->base()) {
    info.channels = static_cast<int>(info.space->base()->components);
    // The third entry of an Indexed space is its greatest index, so 15 means a palette of 16.
    const DKObj greatest = dkArrayGet(dkDocResolve(doc, info.space->source).asArray(), 2);
    info.palette = static_cast<int>(std::clamp<std::int64_t>(greatest.asInt(), 0, 255)) + 1;
  }
  info.original = originalOf(image);
  return true;
}

int dkImageSetName(DKPage* page, DKImage* image, istrview name) {
  // An empty DKObj is null, which makes setEntry remove the entry.
  return setEntry(page, image, kImageName, name.empty() ? DKObj() : DKObj(dkNameCreate(istrtoUTF8(name))));
}

istr dkImageGetName(const DKImage* image) {
  const DKName name = dkDictGetName(image->stream->dict, kImageName);
  return name ? utf8toistr(name->view()) : istr();
}

bool dkPageImageNameUsed(DKPage* page, istrview name) {
  // Images in the content can have no name and are left out. An empty name counts as used when one
  // of the others has none.
  const std::vector<DKImage*> images = dkPageGetImageArray(page, false);
  return std::any_of(images.begin(), images.end(), [&](const DKImage* each) { return dkImageGetName(each) == name; });
}

istr dkImageDefaultName(DKPage* page, const DKImage* image) {
  const std::vector<DKImage*> images = dkPageGetImageArray(page, true);
  // Compares pointers, so a copy of an image is not found and gets an empty name. Images in the
  // content count too, so the number is the place among all images of the page.
  const auto found = std::find(images.begin(), images.end(), image);
  if (found == images.end()) return {};
  return utf8toistr("image" + std::to_string(dkDocFindPage(page->doc, page->dict->ref) + 1) + '-' +
                    std::to_string(found - images.begin() + 1));
}

int dkImageSetFit(DKPage* page, DKImage* image, const DKImageFit& fit) {
  for (const auto& [key, value] : {std::pair{kScale, fit.scale}, {kAlignV, fit.alignV}, {kAlignH, fit.alignH}}) {
    // setEntry fails only for want of a ref, which is the same for each key, so the three are
    // stored together or not at all.
    if (const int error = setEntry(page, image, key, DKObj(value))) return error;
  }
  return 0;
}

int dkImageRemoveTag(DKPage* page, DKImage* image) {
  for (const DKName key : {kImageName, kScale, kAlignV, kAlignH}) {
    if (const int error = setEntry(page, image, key, DKObj())) return error;
  }
  return 0;
}

DKImageFit dkImageGetFit(const DKImage* image) {
  const DKDict* dict = image->stream->dict;
  const auto entry = [&](DKName key, int usual) {
    // A file can hold any number here; 0 to 255 has room for the letters that stand for
    // alignments.
    return static_cast<int>(std::clamp<std::int64_t>(dkDictGetInt(dict, key, usual), 0, 255));
  };
  return {entry(kScale, 1), entry(kAlignV, 'M'), entry(kAlignH, 'C')};
}
