/*
 * Writes image data into streams, along with the dictionary entries that tell how to read them.
 * dkImageCreate makes an empty image stream, has dkImageSetData fill it and adds it to the
 * document; dkImageSetData leaves bytes and filter to dkStreamSetPacked. Opacity becomes an image
 * of its own, made by the same dkImageCreate.
 */
#include "dkd/content/dkimagedata.h"

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"

void dkStreamSetPacked(DKStream* stream, const DKPackedData& data) {
  constexpr int kQuick = 4;
  // Without a filter nobody would see its parameters, so then the data are deflated however short they are.
  const bool always = !data.filter && !data.parameters.empty();
  dkStreamSetContent(stream, always ? dkFlateEncode(data.bytes, kQuick) : data.bytes, !data.filter && !always);
  if (data.filter || always) dkDictPut(stream->dict, DKN.Filter, DKObj(always ? DKN.FlateDecode : data.filter));
  DKDict* parameters = dkDictCreate(stream->doc, *stream->dict->pool);
  for (const DKDictEntry& entry : data.parameters) {
    if (!entry.value.isNull()) dkDictPut(parameters, entry.key, entry.value);
  }
  // Parameters that are all null, such as the ColorTransform of a JPEG that had none, leave no
  // entry.
  if (parameters->count) dkDictPut(stream->dict, DKN.DecodeParms, DKObj(parameters));
}

DKPackedData dkFaxPack(std::string_view rows, int width, int height, bool group4) {
  // A negative K stands for Group 4, 0 for Group 3 with each line coded by itself. As EndOfBlock
  // is false, readers stop by Rows, so the height has to be right.
  const int k = group4 ? -1 : 0;
  return {dkFaxEncode(rows, width, k),
          DKN.CCITTFaxDecode,
          {{DKN.K, DKObj(k)}, {DKN.Columns, DKObj(width)}, {DKN.Rows, DKObj(height)}, {DKN.EndOfBlock, DKObj(false)}}};
}

void dkImageSetData(DKStream* stream, const DKImageData& image) {
  DKDict* dict = stream->dict;
  dkDictPut(dict, DKN.Width, DKObj(image.width));
  dkDictPut(dict, DKN.Height, DKObj(image.height));
  dkDictPut(dict, DKN.BitsPerComponent, DKObj(image.bits));
  if (!image.colours.isNull()) dkDictPut(dict, DKN.ColorSpace, image.colours);
  // An old Decode of [1 0] would turn the new samples round.
  dkDictRemove(dict, DKN.Decode);
  dkStreamSetPacked(stream, image.data);
  if (image.alpha.empty()) return;
  dkDictRemove(dict, DKN.Mask);
  const std::string opacity(image.alpha.begin(), image.alpha.end());
  // The mask brings no alpha itself, so the recursion ends after one step.
  const DKStream* mask =
      dkImageCreate(stream->doc, {image.width, image.height, 8, DKObj(DKN.DeviceGray), {opacity}, {}});
  dkDictPut(dict, DKN.SMask, DKObj::Ref(mask->dict->ref));
}

DKStream* dkImageCreate(DKDoc* doc, const DKImageData& image) {
  DKDict* dict = dkDictCreate(doc, doc->pool);
  dkDictPut(dict, DKN.Type, DKObj(DKN.XObject));
  dkDictPut(dict, DKN.Subtype, DKObj(DKN.Image));
  DKStream* stream = dkStreamCreate(doc, doc->pool, dict, {});
  dkImageSetData(stream, image);
  dkDocAddObj(doc, DKObj(stream));
  return stream;
}
