/*
 * Builds a black text object in the page content's pool, links it in behind the root's last child,
 * and only then sets its string.
 */
#include "dkd/edit/dknewtext.h"

#include "dkd/document/dkpage.h"
#include "dkd/font/dkfont.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextreplace.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "global/vnkerror.h"

int dkPageInsertText(DKPage* page, Point at, DKFont* font, double size, istrview string, DKText*& text) {
  static constexpr double kBlack[1] = {0};
  DKMatrix level;
  if (!font || !calcInverseMatrix(level, dkPageGetMatrix(page)))
    return vnkErrorSet(VNK_NOT_AVAILABLE, "There is no font for new text");
  if (const int error = dkPageCheckEditable(page)) return error;
  DKPageContent* content = dkPageGetContent(page);
  auto* state = content->pool.New<DKGState>();
  state->fill = state->stroke = dkPageMakeColour(page, DKColourSpace::Family::Gray, kBlack);
  text = content->pool.New<DKText>();
  text->kind = DKVisualKind::Text;
  text->gstate = state;
  text->font = font;
  text->fontObject = font->dict()->ref ? DKObj::Ref(font->dict()->ref) : DKObj(font->dict());
  text->size = size;
  // Undoes the page matrix's turn and scale, so the text stands level; `at` goes in unconverted
  // and must already be in content coordinates.
  text->matrix = {level.a, level.b, level.c, level.d, at.x, at.y};
  if (const int error = dkVisInsertAfter(page, content->root, content->root->last, text)) return error;
  const int error = dkTextSetString(page, text, string);
  // Without its string the object leaves the tree again, but `text` still points to it: callers go
  // by the returned code.
  if (error) dkVisRemove(text);
  return error;
}
