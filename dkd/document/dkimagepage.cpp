// JPEG data, and faxes of Group 4, become the data of the image as they are. Others are read for their samples: faxes
// become one of Group 4, all else is deflated, with the differences between pixels where the file had these. Opacity is
// an image of its own.
#include "dkd/document/dkimagepage.h"

#include <algorithm>

#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnkimagein.h"
#include "global/vnknumbers.h"

namespace {

constexpr double kPageWidth = 594, kPageHeight = 828;

DKDict* imageDict(DKDoc* doc, const VNKImage& image, int bits, const DKObj& colours) {
  DKDict* dict = dkDictCreate(doc, doc->pool);
  dkDictPut(dict, DKN.Type, DKObj(DKN.XObject));
  dkDictPut(dict, DKN.Subtype, DKObj(DKN.Image));
  dkDictPut(dict, DKN.Width, DKObj(std::int64_t{image.width}));
  dkDictPut(dict, DKN.Height, DKObj(std::int64_t{image.height}));
  dkDictPut(dict, DKN.BitsPerComponent, DKObj(std::int64_t{bits}));
  dkDictPut(dict, DKN.ColorSpace, colours);
  return dict;
}

// The colours as the profile of the file describes them, or those of the device.
DKObj coloursOf(DKDoc* doc, const VNKImage& image) {
  const DKObj device(image.channels == 1 ? DKN.DeviceGray : image.channels == 3 ? DKN.DeviceRGB : DKN.DeviceCMYK);
  if (image.profile.empty()) return device;
  DKDict* dict = dkDictCreate(doc, doc->pool);
  dkDictPut(dict, DKN.N, DKObj(std::int64_t{image.channels}));
  dkDictPut(dict, DKN.Alternate, device);
  DKArray* space = dkArrayCreate(doc, doc->pool, 2);
  dkArrayAppend(space, DKObj(DKN.ICCBased));
  dkArrayAppend(space, DKObj::Ref(dkDocAddObj(doc, DKObj(dkStreamCreate(doc, doc->pool, dict, image.profile)))));
  return DKObj(space);
}

// In JPEG files of some programs inks count the other way round, and a marker says so.
void invertInks(DKDoc* doc, DKDict* dict) {
  DKArray* decode = dkArrayCreate(doc, doc->pool, 8);
  for (int i = 0; i < 8; ++i) dkArrayAppend(decode, DKObj(std::int64_t{i % 2 == 0}));
  dkDictPut(dict, DKN.Decode, DKObj(decode));
}

void tellPacking(DKDoc* doc, const VNKImage& image, DKDict* dict) {
  const bool jpeg = image.packing == VNKImagePacking::JPEG, deflated = image.packing == VNKImagePacking::None;
  if (!deflated) dkDictPut(dict, DKN.Filter, DKObj(jpeg ? DKN.DCTDecode : DKN.CCITTFaxDecode));
  if (deflated ? !image.differences : jpeg && (!image.plainColours || image.channels == 1)) return;
  DKDict* parameters = dkDictCreate(doc, doc->pool);
  const auto put = [&](const char* key, const DKObj& value) { dkDictPut(parameters, dkNameCreate(key), value); };
  if (jpeg) {
    put("ColorTransform", DKObj(0));
  } else if (deflated) {
    put("Predictor", DKObj(2));
    put("Colors", DKObj(std::int64_t{image.channels}));
    put("Columns", DKObj(std::int64_t{image.width}));
  } else {
    put("K", DKObj(-1));
    put("Columns", DKObj(std::int64_t{image.width}));
    put("Rows", DKObj(std::int64_t{image.height}));
    if (image.blackIsOne) put("BlackIs1", DKObj(true));
  }
  dkDictPut(dict, DKN.DecodeParms, DKObj(parameters));
}

// In the middle of the page.
std::string placeImage(const DKImageXObject& image) {
  const double scale = std::min({1.0, kPageWidth / image.width, kPageHeight / image.height});
  const double width = image.width * scale, height = image.height * scale;
  std::string content = "q ";
  for (const double value : {width, 0.0, 0.0, height, (kPageWidth - width) / 2, (kPageHeight - height) / 2}) {
    vnkAppendFixed(content, value, 5);
    content += ' ';
  }
  return content + "cm /Image Do Q\n";
}

}  // namespace

int dkImageBuildXObject(DKDoc* doc, const std::string& path, DKImageXObject& object, int page) {
  VNKImage image;
  if (const int error = vnkImageRead(path, image, page, true)) return error;
  if (std::string fax = image.fax ? dkFaxEncode(image.rows, image.width, -1) : std::string(); !fax.empty()) {
    image.rows = std::move(fax);
    image.packing = VNKImagePacking::Group4;
  }
  DKDict* dict = imageDict(doc, image, image.bits, coloursOf(doc, image));
  if (image.lightInks) invertInks(doc, dict);
  if (!image.alpha.empty()) {
    DKDict* mask = imageDict(doc, image, 8, DKObj(DKN.DeviceGray));
    const std::string_view opacity(reinterpret_cast<const char*>(image.alpha.data()), image.alpha.size());
    dkDictPut(dict, DKN.SMask, DKObj::Ref(dkDocAddObj(doc, DKObj(dkStreamCreate(doc, doc->pool, mask, opacity)))));
  }
  object.stream = dkStreamCreate(doc, doc->pool, dict, image.rows, image.packing == VNKImagePacking::None);
  tellPacking(doc, image, dict);
  object.ref = dkDocAddObj(doc, DKObj(object.stream));
  object.width = image.width;
  object.height = image.height;
  return 0;
}

static int addPage(DKDoc* doc, const std::string& path, int filePage, bool useFirstPage) {
  DKImageXObject image;
  if (const int error = dkImageBuildXObject(doc, path, image, filePage)) return error;
  const int index = useFirstPage ? 0 : dkDocGetPageCount(doc);
  DKPage* page = dkDocInsertBlankPage(doc, index, kPageWidth, kPageHeight);
  if (!page) return vnkErrorOr(VNK_NO_SUCH_OBJECT);
  if (useFirstPage) {
    if (const int error = dkDocDeletePages(doc, 1, 1)) return error;
  }
  DKDict* images = dkDictCreate(doc, doc->pool);
  dkDictPut(images, DKN.Image, DKObj::Ref(image.ref));
  dkDictPut(page->resources, DKN.XObject, DKObj(images));
  const DKObj content(dkStreamCreate(doc, doc->pool, nullptr, placeImage(image)));
  dkDictPut(page->dict, DKN.Contents, DKObj::Ref(dkDocAddObj(doc, content)));
  dkDocSetModified(doc);
  return 0;
}

int dkDocAddFileAsPage(DKDoc* doc, const std::string& path, bool useFirstPage) {
  const int pages = vnkImageGetPageCount(path);
  for (int page = 0; page < pages; ++page) {
    if (const int error = addPage(doc, path, page, useFirstPage && page == 0)) return error;
  }
  return 0;
}
