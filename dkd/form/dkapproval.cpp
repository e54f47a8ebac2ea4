/*
 * Lays one pale, diagonal text over the pages of a document as an annotation, or takes it away
 * again. The text is first encoded and measured once, which fails before any page is touched. Each
 * page then loses its earlier mark and, unless the text is empty, gets a new one. Pages with the
 * same rotation share one form, built when the first of them comes up.
 */
#include "dkd/form/dkapproval.h"

#include <algorithm>
#include <cmath>

#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontextend.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"

namespace {

const DKName kWatermark = dkNameCreate("Watermark");
constexpr std::string_view kMarkName = "DovraApproval";

constexpr int kSide = 1000;  // of the square that the text crosses from corner to corner
constexpr double kMostSize = 160, kCapitalHeight = 0.72;

bool isMark(const DKDict* annot) {
  // Both must match, so watermarks with another name stay on the page.
  return dkDictGetName(annot, DKN.Subtype) == kWatermark && dkDictGet(annot, DKN.NM).asString() == kMarkName;
}

void removeMarks(DKPage* page) {
  // Runs from the end, since a deletion shifts the annotations behind it.
  for (int i = dkPageGetAnnotCount(page); i-- > 0;) {
    if (isMark(dkPageGetAnnot(page, i))) dkPageDeleteAnnot(page, i);
  }
}

struct Caption {
  DKFont* font = nullptr;
  std::string bytes;
  double width = 0;  // at the size 1
};

// The fonts that a document allows for its text don't bind the mark.
Caption captionOf(DKDoc* doc, istrview text) {
  const DKSettingsScope settings;
  dkSettings().noSystemFonts = false;
  Caption caption;
  caption.font = dkDocGetDefaultFont(doc);
  if (caption.font && !dkFontAddCharacters(caption.font, text).empty()) {
    if (DKFont* other = dkFontFindSubstituteForText(doc, caption.font, text)) caption.font = other;
  }
  if (!caption.font) return caption;
  caption.bytes = dkFontTextToString(caption.font, text);
  // Next moves `at` on itself, as a character can take more than one byte.
  for (std::size_t at = 0; at < caption.bytes.size();) caption.width += caption.font->Next(caption.bytes, at).width;
  return caption;
}

// `turned` is how the page is shown, in quadrants clockwise: the text is turned back.
DKStream* createForm(DKDoc* doc, const Caption& caption, int turned) {
  // On a page shown a quarter turn clockwise, 45 + 90 = 135 degrees here still reads as 45 on the
  // screen.
  const double angle = M_PI / 4 + turned * M_PI / 2, cos = std::cos(angle), sin = std::sin(angle);
  // A caption 10 wide gets size 120 and is 1200 long, within the diagonal of about 1414; one 5
  // wide would get 240 and is held at 160. The width must be above zero.
  const double size = std::min(kMostSize, kSide * 1.2 / caption.width);
  const double back = caption.width * size / 2, down = kCapitalHeight * size / 2;
  std::string content = "/G gs 0.5 g BT /F ";
  const auto add = [&](std::initializer_list<double> numbers, const char* op) {
    for (const double number : numbers) {
      vnkAppendFixed(content, number, 5);
      content += ' ';
    }
    content += op;
  };
  add({size}, "Tf ");
  // The start of the baseline: from the centre, half the length back along the text and half the
  // height of a capital down across it.
  add({cos, sin, -sin, cos, kSide / 2 - back * cos + down * sin, kSide / 2 - back * sin - down * cos}, "Tm ");
  dkAppendString(content, caption.bytes, true);
  content += " Tj ET";

  DKStream* form = dkFormInitAppearanceDict(doc, kSide, kSide);
  DKDict* resources = dkDictGetDict(form->dict, DKN.Resources);
  DKDict *fonts = dkDictCreate(doc, doc->pool), *states = dkDictCreate(doc, doc->pool),
         *pale = dkDictCreate(doc, doc->pool);
  DKDict* font = caption.font->dict();
  // The keys F and G must match the names used in the content.
  dkDictPut(fonts, DKN.F, font->ref ? DKObj::Ref(font->ref) : DKObj(font));
  dkDictPut(pale, DKN.ca, DKObj(0.4));
  dkDictPut(states, DKN.G, DKObj(pale));
  dkDictPut(resources, DKN.Font, DKObj(fonts));
  dkDictPut(resources, DKN.ExtGState, DKObj(states));
  dkStreamSetContent(form, content);
  return form;
}

void addMark(DKPage* page, const DKStream* form) {
  const Rect& box = page->cropBox;
  // The square takes the shorter side: on a page of 600 by 800 it is 600 wide, so the form appears
  // at 0.6 of its size.
  const double half = std::min(box.width(), box.height()) / 2;
  const Point middle = rectCentre(box);
  DKDict* annot = dkAnnotCreate(page, {middle.y + half, middle.x - half, middle.y - half, middle.x + half}, kWatermark);
  DKDict* looks = dkDictCreate(page->doc, page->doc->pool);
  dkDictPut(looks, DKN.N, DKObj::Ref(form->dict->ref));
  dkDictPut(annot, DKN.AP, DKObj(looks));
  dkDictPut(annot, DKN.NM, DKObj(dkStringCreate(page->doc->pool, kMarkName)));
  // Annotations are painted in the order of the array, so the first lies at the bottom.
  if (DKArray* annots = dkDictGetArray(page->dict, DKN.Annots))
    dkArrayInsert(annots, 0, DKObj::Ref(annot->ref));
  else
    dkPageAddAnnot(page, annot);
}

}  // namespace

int dkDocSetApprovalMark(DKDoc* doc, istrview text) {
  const DKModifyLock lock(doc);
  const Caption caption = text.empty() ? Caption() : captionOf(doc, text);
  // Returning here leaves earlier marks in place and keeps createForm from dividing by zero.
  if (!text.empty() && caption.width <= 0) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "No font for the approval mark");
  DKStream* forms[4] = {};
  for (int i = 0; i < dkDocGetPageCount(doc); ++i) {
    DKPage* page = dkDocGetPage(doc, i);
    if (!page) continue;
    removeMarks(page);
    if (text.empty()) continue;
    // A reference, so that the form made below stays in its slot for later pages.
    DKStream*& form = forms[page->rotation];
    if (!form) form = createForm(doc, caption, page->rotation);
    addMark(page, form);
  }
  return 0;
}
