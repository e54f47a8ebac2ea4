// What is known about the images of a page: size, resolution, and the name and fit that users give them.
#pragma once

#include <string>
#include <vector>

#include "dkd/visual/dkvisual.h"
#include "global/ichar.h"

struct DKPage;

/// All images of a page in drawing order, those in forms included.
std::vector<DKImage*> dkPageGetImageArray(DKPage* page, bool withInline);

/// The image that a stream of the document holds, without a place on a page.
DKImage dkImageOfStream(DKStream* stream);

struct DKImageInfo {
  int columns = 0, rows = 0;             ///< pixels
  double width = 0, height = 0;          ///< inches on the page
  double dpiX = 0, dpiY = 0;             ///< along the image's own sides, however it is turned
  int bits = 8;                          ///< of a component
  const DKColourSpace* space = nullptr;  ///< nullptr for a stencil, and where the data itself tells
  DKName filter = nullptr;               ///< the first one
  int channels = 1;                      ///< of a pixel; one that is a number in a palette has those of the palette
  int palette = 0;                       ///< how many colours it has
  std::string original;                  ///< OPI: the file that a press takes in its place
  std::int64_t memory = 0;               ///< bytes when it is unpacked
};
/// What a press is told of the image, by the version ("2.0", "1.3") of the comments that the entries stand for. It can
/// stand with a form around the image. nullptr where there is none.
const DKDict* dkImageGetOPI(const DKImage* image);
/// The comments of the newest version alone.
const DKDict* dkImageGetNewestOPI(const DKImage* image);
/// False for an image without a sensible size.
bool dkImageGetInfo(DKDoc* doc, const DKImage* image, DKImageInfo& info);

/// A name lies with the image and so holds wherever it is drawn. An empty one takes it away; images that stand in the
/// content itself cannot have one.
int dkImageSetName(DKPage* page, DKImage* image, istrview name);
istr dkImageGetName(const DKImage* image);
bool dkPageImageNameUsed(DKPage* page, istrview name);
/// "image1-3" for the third one of the first page.
istr dkImageDefaultName(DKPage* page, const DKImage* image);

/// How an image fills its place: a scale mode and two alignments, as the dialog for them numbers these.
struct DKImageFit {
  int scale = 1, alignV = 'M', alignH = 'C';
};
int dkImageSetFit(DKPage* page, DKImage* image, const DKImageFit& fit);
/// Takes name and fit away.
int dkImageRemoveTag(DKPage* page, DKImage* image);
DKImageFit dkImageGetFit(const DKImage* image);
