// Runs the operators of page content and makes the tree of objects.
//
// Points go to page space at once. A clip opens a group that the matching Q closes. Forms become groups with their
// objects inside; one that draws itself is drawn once, and all forms of a page share one budget.
#pragma once

#include <string_view>
#include <unordered_map>
#include <vector>

#include "dkd/content/dkmarks.h"
#include "dkd/file/dkscan.h"
#include "dkd/visual/dkpagecontent.h"

class DKInterpreter {
 public:
  /// Bytes of a program that are read at most: a small file can unfold into more than memory holds.
  static constexpr std::size_t kLongest = std::size_t{1} << 28;

  DKInterpreter(DKDoc* doc, DKPageContent& content);

  void SetStart(const DKMatrix& matrix, const DKGState* start);
  /// What reaches further than any paper ends at the edge of this one.
  void SetPaper(const Rect& paper) { paper_ = paper; }
  /// Texts get the layout that their marks tell; else those are passed over.
  void ReadLayout() { readsLayout_ = true; }
  void SetProgress(VNKProgress* progress) { progress_ = progress; }

  /// What the program names is looked for in its own resources (or nullptr), then in those of the content around it.
  /// `seams`: where streams meet in it, in order. Some programs put other bytes there.
  void Run(std::string_view program, const DKDict* resources, std::span<const std::size_t> seams = {});
  void SetOuterResources(std::vector<const DKDict*> resources) { resources_ = std::move(resources); }
  void DrawForm(DKStream* form, const DKObj& layer);
  /// Closes what is still open.
  void Finish();

 private:
  struct Saved {
    DKMatrix matrix;
    DKGState gstate;
    DKTextState text;
    bool outerFont;
    DKGroup* group;
  };
  struct Operator {
    void (DKInterpreter::*run)();
    std::size_t operands = 0;  ///< with fewer it does nothing
    /// What these are, when not all are numbers: n number, 2 or 7 a whole number up to that, N name, s text, a array,
    /// - anything.
    std::string_view kinds = {};
    /// Where it belongs: p on the page itself, t within a text, a within a path that isn't painted yet.
    std::string_view where = "pta";
  };
  static const std::unordered_map<std::string_view, Operator>& operators();

  void run(const Operator& operation);
  bool isPlain(const Operator& operation) const;
  bool isInPlace(const Operator& operation) const;
  /// Notes where programs differ in what they make of the content.
  void doubt(bool odd) { content_.forgave |= odd; }

  // operands
  double number(std::size_t fromTop) const;
  DKObj operand(std::size_t fromTop) const;
  DKObj resource(DKName category, DKName name);     ///< resolved
  DKObj resourceRef(DKName category, DKName name);  ///< a reference where it is an indirect object
  const DKColourSpace* colourSpace(const DKObj& value);

  // objects
  void append(DKVisual* visual, const Rect& bbox);
  const DKGState* snapshot();
  void touch() { shared_ = nullptr; }

  // graphics state
  void opSave();
  void opRestore();
  void opConcat();
  void opLineWidth();
  void opLineCap();
  void opLineJoin();
  void opMiterLimit();
  void opDash();
  void opIntent();
  void opFlatness();
  void opExtGState();
  void applyExtGState(const DKDict* dict);

  // paths
  void opMove();
  void opLine();
  void opCurve();
  void opCurveV();
  void opCurveY();
  void opClose();
  void opRectangle();
  void opStroke();
  void opCloseStroke();
  void opFill();
  void opFillEvenOdd();
  void opFillStroke();
  void opFillStrokeEvenOdd();
  void opCloseFillStroke();
  void opCloseFillStrokeEvenOdd();
  void opEndPath();
  void opClip();
  void opClipEvenOdd();
  void paint(bool fill, bool stroke, bool evenOdd);
  void addPoint(DKPath::Op op, Point p);
  void endAtPaper();
  void turnShortLine();
  DKPath takePath();
  void openClip(const DKPath& path, bool evenOdd, DKVisual* texts);

  // colours
  void opFillSpace();
  void opStrokeSpace();
  void opFillColour();
  void opStrokeColour();
  void opFillGrey();
  void opStrokeGrey();
  void opFillRGB();
  void opStrokeRGB();
  void opFillCMYK();
  void opStrokeCMYK();
  bool choosesColour();
  void setSpace(DKColour& colour);
  void setColour(DKColour& colour);
  void setDevice(DKColour& colour, DKColourSpace::Family family);
  void setValues(DKColour& colour, const double* values, std::size_t count);

  // text
  void opBeginText();
  void opEndText();
  void opFont();
  void opCharSpace();
  void opWordSpace();
  void opScale();
  void opLeading();
  void opRise();
  void opMode();
  void opTextMatrix();
  void opMoveText();
  void opMoveTextLeading();
  void opNextLine();
  void opShow();
  void opShowAdjusted();
  void opShowLine();
  void opShowLineSpaced();
  bool showsArray();
  void show(const std::vector<DKTextPiece>& pieces);
  void setFont(const DKObj& font, double size);

  // XObjects, images, shadings
  void opXObject();
  void opShading();
  void opInlineImage();
  void drawForm(DKStream* form);
  void drawImage(DKStream* stream, DKRef ref, const DKColourSpace* space);

  // marked content
  void opMarkPoint();
  void opMarkPointProperties();
  void opBeginMark();
  void opBeginMarkProperties();
  void opEndMark();
  void mark(DKMark::Type type);
  void openSelectGroup(const DKObj& properties);

  void opBeginCompatible() { ++compatible_; }
  void opEndCompatible() { compatible_ -= compatible_ > 0; }
  void opGlyphWidth();
  void opGlyphBox();

  DKDoc* doc_;
  DKPageContent& content_;
  VNKChain& pool_;
  DKScanner* scanner_ = nullptr;
  std::vector<const DKDict*> resources_;  ///< innermost last
  const DKDict* own_ = nullptr;           ///< those of the program that runs
  const DKDict* outerMask_ = nullptr;     ///< the soft mask around the form that runs
  std::vector<DKObj> operands_;
  std::size_t compatible_ = 0;       ///< parts around what runs that may have unknown operators
  std::vector<DKTextPiece> pieces_;  ///< of the text that is read
  VNKChain shown_;                   ///< has their strings until then

  DKMatrix matrix_;
  Rect paper_ = {};  ///< in the space that `matrix_` leads to; empty where there is none
  DKGState gstate_;
  const DKGState* shared_ = nullptr;  ///< the record that equals gstate_, when there is one
  DKTextState text_;
  /// Whether a state was saved, or a form drawn, within the text that is open: some programs have forgotten then where
  /// it goes on. One program does so for single letters of another font.
  enum class LeftText { No, ForLetters, ForMore } leftText_ = LeftText::No;
  std::size_t textDepth_ = 0;  ///< states that were saved before the text began
  bool outerFont_ = false;      ///< text_ has the font that held before the form
  bool usesOuterFont_ = false;  ///< a text of the form was set in it
  DKMatrix textMatrix_, lineMatrix_;
  std::vector<Saved> saved_;
  std::size_t refused_ = 0;  ///< saves beyond the limit; as many restores do nothing
  DKGroup* group_;

  std::vector<std::uint8_t> ops_;
  std::vector<Point> points_;
  Point current_, start_;
  enum class Clip { None, NonZero, EvenOdd } clip_ = Clip::None;
  std::vector<DKText*> clipTexts_;

  const DKLayerLink* layer_ = nullptr;
  struct OpenMark {
    const DKLayerLink* layer;  ///< that held before
    DKGroup* group = nullptr;  ///< of the user, which the mark opened
    std::size_t depth = 0;     ///< of the saved states there
    bool locked = false;       ///< that held before
    DKMarkMeaning meaning = DKMarkMeaning::Object;
  };
  std::vector<OpenMark> marks_;
  DKMarked marked_;  ///< what is met now
  bool readsLayout_ = false;
  std::vector<const DKStream*> running_;
  VNKProgress* progress_ = nullptr;
  std::size_t budget_;                                 ///< objects that the content may still have
  std::size_t imagePatience_ = std::size_t{64} << 20;  ///< see opInlineImage
};

/// Where the "EI" behind the data of a picture stands that begins at `start`. Binary data may hold these letters too,
/// so page content has to follow them; ASCII data look like content themselves, but have them inside of their words.
/// `patience` is how many bytes may still be searched for a better place than the first one.
std::size_t dkContentFindImageEnd(std::string_view program, std::size_t start, std::size_t from, bool ascii,
                                  std::size_t& patience);
/// The full name of a key that the dictionaries of such pictures may shorten.
DKName dkInlineImageKey(DKName key);
