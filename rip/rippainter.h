// Walks the tree of page objects and paints it. Soft masks and patterns have sources of their own.
#pragma once

#include <map>
#include <optional>
#include <set>

#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "rip/rip.h"
#include "rip/ripcolour.h"
#include "rip/ripglyphs.h"
#include "rip/rippath.h"
#include "rip/ripsurface.h"

struct DKPlacedChar;
class RipSteps;
class RipUpdates;
class VNKProgress;

constexpr std::size_t kMostMaskBytes = std::size_t{256} << 20;  ///< of clips in each other, and of masks kept

/// What an object may paint on, in page space. Letters reach beyond their cells, mostly by a part of their size; glyphs
/// that are little pages may do so without limit.
Rect ripReachOf(const DKVisual* v);

/// Device space counts rows downward, so a Rect there has its smaller y at the top.
inline Rect ripDeviceRect(const Rect& box, const DKMatrix& matrix) {
  const Rect r = dkRectTransform(box, matrix);
  return {r.bottom, r.left, r.top, r.right};
}

/// The resources of a form, pattern or mask: its own, else those of the content around it.
inline const DKDict* ripResourcesOf(const DKStream* content, const DKDict* around) {
  const DKDict* own = dkDictGetDict(content->dict, DKN.Resources);
  return own ? own : around;
}

/// What all painters of one rendering share: what was worked out once serves again.
struct RipShared {
  DKDoc* doc = nullptr;
  VNKProgress* progress = nullptr;
  int depth = 0;  ///< of patterns, glyphs and masks that are being drawn inside each other
  bool stopped = false;
  bool flawed = false;  ///< something could not be shown
  RipLook look;
  std::shared_ptr<DKFontFace>
      usualFace;               ///< for recognised text whose own font has no letters; see RipLook::hiddenText
  bool blackAndWhite = false;  ///< there are no greys
  RipScreen screen = RipScreen::None;
  const RipSurface* paper = nullptr;  ///< of the page itself, when nothing shines through it
  RipUpdates* updates = nullptr;
  struct MaskKey {
    const DKDict* mask;
    double matrix[6];
    auto operator<=>(const MaskKey&) const = default;
  };
  struct SoftMask {
    RipBox made;  ///< where it holds; beyond the mask's own box all is hidden
    std::shared_ptr<const RipMask> mask;
  };
  std::map<MaskKey, SoftMask> softMasks;
  std::size_t softMaskBytes = 0;
  /// A glyph that is drawn like a page, and what it takes over from outside: its resources, and the state of the text
  /// but for its colours.
  struct GlyphKey {
    const DKFont* font;
    std::uint32_t code;
    const DKDict* resources;
    double lineWidth, miterLimit;
    int lineCap, lineJoin;
    const double* dash;
    double dashPhase, fillAlpha, strokeAlpha;
    DKBlend blend;
    auto operator<=>(const GlyphKey&) const = default;
  };
  std::map<GlyphKey, std::unique_ptr<DKPageContent>> glyphContents;
  std::set<std::pair<const void*, std::uint32_t>> open;  ///< glyphs, patterns and masks that are being drawn
  double nested = 0;                                     ///< pixels of those that were drawn within others
  std::map<std::pair<const DKStream*, const DKDict*>, std::unique_ptr<DKPageContent>>
      patternContents;  ///< by resources too
  struct Inside {
    bool blends = false;  ///< something in the group depends on what lies below it
    bool clear = false;   ///< something in the group lets others shine through
  };
  std::map<const DKGroup*, Inside> insides;
  const Inside& inside(const DKGroup* group);
  struct PatternKey {
    const DKDict *pattern, *resources;
    double matrix[6];
    RipPixel pixel;
    RipColour ink;  ///< of an uncoloured pattern
    auto operator<=>(const PatternKey&) const = default;
  };
  struct Pattern {
    std::optional<RipBox> made;  ///< where the source holds; everywhere when nothing stands here
    std::shared_ptr<RipSource> source;
    std::size_t bytes = 0;
  };
  std::map<PatternKey, Pattern> patterns;
  std::size_t patternBytes = 0;
};

/// Holds while a glyph, a pattern or a mask is drawn. What would draw itself is drawn once, and things that hold ever
/// more others come to an end: then it is false.
class RipNesting {
 public:
  RipNesting(RipShared& shared, const void* what, std::uint32_t code, const RipBox& area);
  ~RipNesting();
  RipNesting(const RipNesting&) = delete;
  RipNesting& operator=(const RipNesting&) = delete;
  explicit operator bool() const { return open_; }

 private:
  RipShared& shared_;
  const std::pair<const void*, std::uint32_t> what_;
  bool open_ = false;
};

class RipPainter {
 public:
  RipPainter(RipShared& shared, RipSurface& surface, RipClip clip)
      : shared_(shared), surface_(surface), clip_(std::move(clip)) {}

  /// Paints objects; `matrix` leads from their space to device space. Patterns, glyphs and masks without resources of
  /// their own look into `resources`, those of the objects' content.
  void Draw(const DKGroup* group, const DKMatrix& matrix, const DKDict* resources, RipSteps* steps = nullptr);
  /// Content that brings no colours of its own is painted with this one, in the opacity of its objects.
  void SetOnlyColour(const RipColour& colour) { only_ = colour; }

 private:
  void children(const DKGroup* group, RipSteps* steps = nullptr);
  void visual(const DKVisual* visual);
  /// The pixels that an object can paint on.
  RipBox areaOf(const DKVisual* visual) const;
  void faded(const DKVisual* visual, const RipBox& area);
  RipStroke strokeOf(const DKGState& state, const DKMatrix& pen) const;
  void outline(const DKPath& path, const DKMatrix& matrix);
  void paint(const DKPathObject* object);
  void paint(const DKText* object);
  DKFontGlyph glyphToCorrect(DKFont* font, const DKPlacedChar& c);
  void glyphs(const DKText* object);
  /// One that is `marked` was edited, and is shown as such.
  void type3Glyph(const DKText* object, const DKPlacedChar& c, bool marked);
  const DKPageContent& glyphContent(const DKText* object, std::uint32_t code, const DKDict* resources);
  void paint(const DKImage* object);
  void paint(const DKShadingObject* object);
  void paint(const DKMark*) {}  // marks show nothing
  void paint(const DKGroup* group) { group->type == DKGroup::Type::Form ? formGroup(group) : clipGroup(group); }
  void clipGroup(const DKGroup* group);
  void formGroup(const DKGroup* group);
  void knockOut(const DKGroup* group, const std::shared_ptr<RipSurface>& before);
  /// A painter for a part of the same content, on another surface.
  RipPainter other(RipSurface& surface, RipClip clip) const;

  void addClip(const DKGroup* group);
  void addClipPath(const DKPath& path, bool evenOdd);
  void addClipTexts(const DKVisual* texts);
  void addSoftMask(const DKGState& state, RipClip& clip);
  std::shared_ptr<const RipMask> softMask(const DKGState& state);

  /// Calls `fill` with a function that paints spans in the colour or pattern of the state.
  struct Paint {
    RipColour colour;
    std::shared_ptr<RipSource> source;
    std::uint8_t alpha = 255;
    bool nothing = false;
  };
  /// What glyphs, patterns and masks are made of keeps its own.
  double strength() const { return shared_.depth == 0 ? shared_.look.strength : 1; }
  Paint paintOf(const DKVisual* object, bool stroke, const RipBox& area, double strength = 1);
  /// Letters of this colour can be told apart by the colours of the screen.
  bool showsThirds(const Paint& paint, const RipClip& clip, const DKMatrix& letter, DKBlend blend) const;
  RipColour colourOf(const DKColour& colour, double alpha) const {
    return ripPrepareColour(surface_.pixel(), colour, alpha);
  }
  /// The source made before for the same pattern, if it reaches over the area.
  std::shared_ptr<RipSource> patternSource(const DKVisual* object, bool stroke, const RipBox& area, bool& nothing);
  RipShared::Pattern makeShading(const DKObj& shading, const DKMatrix& matrix, const RipBox& area);
  RipShared::Pattern makeTiling(DKStream* pattern, const DKMatrix& toDevice, const RipColour& ink, const RipBox& area);
  void span(int x, int y, int count, const std::uint8_t* covers, const RipClip& clip, Paint& paint, DKBlend blend);
  RipClip clipFor(const DKGState& state);
  bool stop(bool longStep = false);

  RipShared& shared_;
  RipSurface& surface_;
  RipClip clip_;
  DKMatrix matrix_;  ///< of the objects
  const DKDict* resources_ = nullptr;
  std::optional<RipColour> only_;
  bool faded_ = false;  ///< it paints something that is locked
  bool shape_ = false;  ///< all is painted opaque, for where it lies
  struct TextColours {
    RipColour fill, stroke;
  };
  std::optional<TextColours> inherited_;  ///< what a glyph has until it sets a colour
};
