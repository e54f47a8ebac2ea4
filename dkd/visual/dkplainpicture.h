// Whether all programs show the same of a picture: its data are what its dictionary says, and there are neither too few
// nor too many.
#pragma once

class DKColourSpace;
struct DKDoc;
struct DKImage;
struct DKStream;
struct DKStreamData;

/// The data tell for themselves how large a picture is and how many colours it has, or they don't. `space`: where the
/// picture names one that only its page knows.
bool dkPictureIsPlain(DKDoc* doc, const DKStream* image, const DKColourSpace* space = nullptr);

/// Whether the data of a stream, when it is a picture, are as many as that has pixels. Programs fill up the rest with
/// white, black or nothing.
bool dkPictureIsWhole(const DKStream* stream, const DKStreamData& data);

/// What stands behind the data of a picture within a text is page content for some programs. So without the last bytes
/// it has to lack something; these are more than any mark of an end has.
bool dkPictureNeedsAllData(const DKImage* image, const DKStreamData& data);

/// Where a picture is made smaller some programs mix its pixels, and others leave out every second or third one.
/// Neither scans nor greys made of dots have parts that are something else then.
bool dkPictureStaysWhenSmaller(DKDoc* doc, const DKImage* image);
