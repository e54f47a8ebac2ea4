// Pages to pixels.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "dkd/document/dkpage.h"
#include "dkd/form/dkannot.h"
#include "rip/ripsurface.h"

class VNKProgress;
struct DKPageContent;

/// What a picture is made of. In black and white alone a bitmap shows what is nearer, a dithered one mixes both.
enum class RipDevice : std::uint8_t { Bitmap = 1, Dithered, Grey, RGB, CMYK, RGBA };

/// How the objects of a page show. Annotations always show as they are.
struct RipLook {
  bool outlines = false;             ///< paths and images as thin lines, for finding what lies under others
  bool texts = true;                 ///< false: for pictures whose text is written apart
  bool images = true;                ///< false: leaves pictures out, but for those that letters are made of
  std::optional<RipColour> changes;  ///< that shows which texts were edited
  bool showClips = false;            ///< the paths that clip others as thin lines over them
  bool fadeLocked = false;           ///< locked objects nearly vanish, and other text is dark grey
  bool hiddenText = false;           ///< invisible text shows, as recognised text does while it is corrected
  double strength = 1;               ///< of the opacity of paths and images; they are pale behind such text
};

/// For pages on a screen thin lines stand on whole rows of pixels, and letters are as sharp as its colours let them be:
/// in which order these lie in a pixel. Grey where they are not to show.
enum class RipScreen : std::uint8_t { None, Grey, RGB, BGR };  // None: not for the screen

struct RipParams : RipLook {
  DKPage* page = nullptr;
  RipDevice device = RipDevice::RGB;  ///< the surface has RGB pixels for all but CMYK
  double scaleX = 1, scaleY = 1;      ///< pixels a point
  RipBox area;                        ///< of the shown page in pixels, from its upper left corner; empty: all of it
  RipScreen screen = RipScreen::None;
  bool annotations = true;
  DKAnnotView annotView;
  const DKPageContent* content = nullptr;  ///< drawn in the place of the page's own, without annotations
  bool* flawed = nullptr;                  ///< becomes true when something of the page could not be read or shown
  VNKProgress* progress = nullptr;
  double progressSpan = 0;  ///< the part of the progress object's total that this drawing takes
  /// Called now and then with the part of an unfinished drawing that has become new.
  std::function<void(RipSurface& surface, const RipBox& changed)> update;
};

/// The size of the whole page in pixels.
RipBox ripPageBox(const DKPage* page, double scaleX, double scaleY);

/// The part of it that the parameters ask for.
RipBox ripBoxToDraw(const RipParams& params);

/// Renders a page on white, or on nothing for RGBA. Returns 0, `VNK_CANCEL` when the progress object stopped it (the
/// surface then holds what was done so far), or another error code. What would need more than 400 MB is refused: draw
/// it in bands.
int ripRender(const RipParams& params, std::unique_ptr<RipSurface>& surface);

/// Renders a page from the top down in bands of a few million pixels, so that the largest sheet needs little memory.
/// Ends with the first error, be it of the drawing or of `use`.
int ripRenderBands(const RipParams& params, const std::function<int(RipSurface&)>& use);
