// The texts with such words are taken off the template's page, which then becomes a form. On top of it they are set
// anew in the room that they have there: names can be long, and have letters that the template's font lacks.
#include "dkd/security/dksignlook.h"

#include <algorithm>
#include <cmath>

#include "dkd/content/dkformcreate.h"
#include "dkd/content/dkpageplace.h"
#include "dkd/content/dkpagestream.h"
#include "dkd/document/dkcopy.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/form/dkboxtext.h"
#include "dkd/form/dkstamp.h"
#include "dkd/object/dkdictmatrix.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktreeedit.h"
#include "global/vnkerror.h"

namespace {

constexpr double kGap = 4;  // points of the template between what stands side by side
constexpr istrview kPicture = u"[SignatureImage]";

// Content in the template's space, and what it names.
struct Content {
  DKDoc* doc;
  DKLookContent look = {};
  // addTemplate shares this dictionary between two Contents, so that form names stay apart though
  // the operators are gathered separately.
  DKDict* forms = dkDictCreate(doc, doc->pool);

  // The name counts the forms so far: Fm0, then Fm1. The q and Q keep the matrix from what is
  // drawn next.
  void Draw(DKStream* form, const DKMatrix& place) {
    const std::string name = "Fm" + std::to_string(forms->count);
    dkDictPut(forms, dkNameCreate(name), DKObj::Ref(form->dict->ref));
    look.content += "q\n";
    look.Add({place.a, place.b, place.c, place.d, place.e, place.f}, "cm");
    look.content += "/" + name + " Do\nQ\n";
  }
};

istr fillIn(istr text, const istr& name, const DKSignLook& how) {
  const std::pair<istrview, const istr&> words[] = {
      {u"[Name]", name}, {u"[Details]", how.details}, {u"[Date]", how.date}, {u"[Time]", how.time}};
  for (const auto& [word, value] : words) {
    // The search goes on behind what was put in; a signer called "[Name]" would otherwise be
    // replaced without end.
    for (std::size_t at = 0; (at = text.find(word, at)) != text.npos; at += value.size())
      text.replace(at, word.size(), value);
  }
  return text;
}

// To the next objects at the right and below, or to the edges of the page.
Rect roomOf(const DKVisual* text, const std::vector<const DKVisual*>& objects, const Rect& paper) {
  const Rect& own = text->bbox;
  Rect room{own.top, own.left, paper.bottom + kGap, paper.right - kGap};
  for (const DKVisual* each : objects) {
    const Rect& box = each->bbox;
    // Beside the text is what starts further right and shares some height with it. A neighbour
    // that starts at 200 makes the room end at 196.
    if (box.left > own.left && box.bottom < own.top && box.top > own.bottom)
      room.right = std::min(room.right, box.left - kGap);
  }
  // This comes second since it needs the final right edge: what lies below but beyond the
  // neighbour doesn't limit the room. If the next thing below has its top at 650, the room ends at
  // 654.
  for (const DKVisual* each : objects) {
    const Rect& box = each->bbox;
    if (box.top <= own.bottom && box.left < room.right && box.right > room.left)
      room.bottom = std::max(room.bottom, box.top + kGap);
  }
  return room;
}

void addText(const DKText* text, const istr& filled, Rect room, DKDoc* file, Content& content) {
  const DKRGB colour = text->gstate->fill.rgb();
  DKLookContent operands;
  operands.Add({colour.r, colour.g, colour.b}, "rg");
  DKBoxText how;
  how.style = {"F", 0, operands.content};
  // The font belongs to the template's file, which is closed when addTemplate returns, so the
  // signed document gets a copy.
  how.font = dkDocGetFont(content.doc, dkObjCopyToDoc(content.doc, file, DKObj(text->font->dict())));
  how.several = true;
  // The height of the letters as the template shows them: size 12 with c = 0 and d = 1.5 gives 18.
  how.largest = text->size * std::hypot(text->matrix.c, text->matrix.d);
  dkBoxTextAdd(content.doc, filled, how, room, content.look);
}

int addTemplate(const istr& name, const DKSignLook& how, Content& content, Rect& paper) {
  std::unique_ptr<DKDoc> file;
  if (const int error = dkDocOpen(how.path, {}, file)) return error;
  DKPage* page = dkDocGetPage(file.get(), 0);
  if (!page) return vnkErrorSet(VNK_NO_SUCH_OBJECT, "'%s' has no pages", how.path.c_str());
  paper = page->cropBox;
  std::vector<const DKVisual*> objects;
  std::vector<std::pair<DKText*, istr>> texts;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    if (each->kind == DKVisualKind::Group || each->kind == DKVisualKind::Mark) continue;
    // Texts that will be replaced are kept as obstacles too, so the room of one ends before the
    // next.
    objects.push_back(each);
    if (each->kind != DKVisualKind::Text) continue;
    const istr text = dkTextGetString(static_cast<DKText*>(each));
    istr filled = fillIn(text, name, how);
    // The picture's word has to be the whole text; within a longer one it stays as it is.
    if (filled != text || text == kPicture) texts.emplace_back(static_cast<DKText*>(each), std::move(filled));
  }
  // What goes on top is gathered apart: the texts have to be measured before they are removed, and
  // the page can become a form only after that. With one picture, that is Fm0 and the page Fm1,
  // though the page is painted first.
  Content above{content.doc, {}, content.forms};
  for (const auto& [text, filled] : texts) {
    const Rect room = roomOf(text, objects, paper);
    if (filled != kPicture) {
      addText(text, filled, room, file.get(), above);
    } else if (!how.picture.empty()) {
      const DKUserStamp picture = dkStampLoad(content.doc, how.picture);
      if (!picture.form) return vnkErrorOr(VNK_OPEN_FAILED);
      above.Draw(picture.form, dkPlaceFitMatrix(picture.box, room, DKPlaceFit::Fit));
    }
  }
  // Without a picture its word is removed all the same, and the place stays empty.
  for (const auto& [text, filled] : texts) {
    if (const int error = dkPageRemoveVisObject(page, text)) return error;
  }
  if (const int error = dkPageStreamModify(page)) return error;
  const DKObj below = dkObjCopyToDoc(content.doc, file.get(), DKObj(dkPageMakeForm(page, paper, {})));
  content.Draw(dkDocResolve(content.doc, below).asStream(), {});
  content.look.content += above.look.content;
  content.look.fonts = std::move(above.look.fonts);
  return 0;
}

}  // namespace

int dkSignMakeLook(DKPage* page, const Rect& rect, const istr& name, const DKSignLook& how, DKAnnotLook& look) {
  DKDoc* doc = page->doc;
  // Rotation counts quarter turns. An odd number swaps the sides: a rect 200 wide and 50 high
  // gives a space 50 wide and 200 high.
  const bool across = page->rotation & 1;
  const Rect shown{across ? rect.width() : rect.height(), 0, 0, across ? rect.height() : rect.width()};
  Content content{doc};
  // Stays the identity for details alone, which are set in the space of `shown` already.
  DKMatrix place;
  if (how.path.empty()) {
    DKBoxText text;
    text.style = {"Helv", 0, "0 g"};
    text.several = true;
    dkBoxTextAdd(doc, how.details, text, shown, content.look);
  } else {
    Rect paper;
    if (const int error = addTemplate(name, how, content, paper)) return error;
    place = dkPlaceFitMatrix(paper, shown, DKPlaceFit::Fit);
  }

  DKDict* resources = dkDictCreate(doc, doc->pool);
  for (const auto& [font, value] : content.look.fonts)
    dkDictPut(dkDictMakeDict(resources, DKN.Font), dkNameCreate(font), DKObj(value->dict()));
  dkDictPut(resources, DKN.XObject, DKObj(content.forms));
  // Turns against the page's rotation; the index must be 0 to 3. No shift is needed, since viewers
  // fit the turned box of the form into the annotation's rectangle.
  static constexpr DKMatrix kTurns[] = {{}, {0, 1, -1, 0, 0, 0}, {-1, 0, 0, -1, 0, 0}, {0, -1, 1, 0, 0, 0}};
  DKLookContent scaled;
  scaled.Add({place.a, place.b, place.c, place.d, place.e, place.f}, "cm");
  scaled.content += content.look.content;
  look = {dkFormCreate(doc, shown, kTurns[page->rotation], DKObj(resources), scaled.content), rect};
  return 0;
}
