// Text in a box, as content of a form: what fields and text boxes show.
//
// A text is set in the font that its default appearance names. Words with letters that this font lacks are set in
// others, which are embedded.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "dkd/object/dkobj.h"
#include "global/quad.h"

class DKFont;
struct DKRGB;

/// What a default appearance says, such as "/Helv 12 Tf 0 0 1 rg".
struct DKTextStyle {
  std::string font;            ///< its name among the resources
  double size = 0;             ///< 0: as large as the box allows
  std::string colour = "0 g";  ///< operands and operator
};
DKTextStyle dkTextStyleRead(std::string_view appearance);
std::string dkTextStyleWrite(const DKTextStyle& style);
/// Its colour as it is seen; black when the style names none.
DKRGB dkTextStyleGetColour(const DKTextStyle& style);
void dkTextStyleSetColour(DKTextStyle& style, const DKRGB& colour);

/// The font of a style: from these resources, from the form's, or the well-known one that its name stands for.
/// nullptr only where no font can be had at all.
DKFont* dkTextStyleFindFont(DKDoc* doc, const DKTextStyle& style, const DKDict* resources = nullptr);

/// Content and the fonts that it names.
struct DKLookContent {
  struct Font {
    std::string name;
    DKFont* font;
  };
  std::string content;
  std::vector<Font> fonts;

  void Add(std::initializer_list<double> operands, std::string_view op);
  void AddEllipse(const Rect& box);  ///< a closed path, not painted yet
  /// The name of a font, which is the wished one unless another font has it.
  std::string NameFont(DKFont* font, std::string_view wish = "F");
};

struct DKBoxText {
  DKTextStyle style;
  DKFont* font = nullptr;  ///< of the style
  std::int64_t align = 0;  ///< as Q has it: 0 left, 1 centred, 2 right
  bool several = false;    ///< lines, from the top of the box; long ones go on below. Else one line in its middle
  bool high = false;       ///< several lines begin with their letters at its top, as text does, and not a line below it
  bool low = false;        ///< several lines end at the bottom of the box
  int cells = 0;           ///< of the same width, for a letter each; 0 without
  double border = 0;       ///< the width of the frame, which the text keeps off
  double margin = 2;       ///< the least distance from the edge of the box
  double wider = 0;        ///< room for lines beyond what these leave them
  double largest = 0;      ///< size of several lines where it is open, if words stay whole then; 0: the usual one
  Point scroll;            ///< what is seen first lies as far to the right and below the beginning
};

/// From a box of this size, as one reads it, to the place that it fills when it is turned by quadrants
/// counterclockwise. Both have their lower left corners at the origin.
DKMatrix dkBoxTurn(Point size, int quadrants);

/// How long a text is in one line, in letters of the style's size.
double dkBoxTextGetWidth(DKDoc* doc, istrview text, const DKBoxText& how);

/// Adds a text in a box. Gives the size of its letters, which matters where the style leaves it open.
double dkBoxTextAdd(DKDoc* doc, istrview text, const DKBoxText& how, const Rect& box, DKLookContent& look);

/// A place of the caret: before what stands at `at` in the text, or behind all of it.
struct DKCaretPlace {
  std::size_t at;
  int line;
  Point foot, head;
};
/// All places of the caret in a text that is in a box, in the order of the text.
std::vector<DKCaretPlace> dkBoxTextGetPlaces(DKDoc* doc, istrview text, const DKBoxText& how, const Rect& box);
