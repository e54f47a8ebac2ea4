// The styles of paragraphs in a document: dictionaries that may build on others (`Parent`). Those with a name stand in
// the catalogue's NamedStyles.
#pragma once

#include "dkd/layout/dktlpara.h"
#include "dkd/object/dkobj.h"

class DKFont;

/// A value of a style, or of the nearest one above it that has the key.
DKObj dkStyleGetValue(const DKDict* style, DKName key);

/// The dictionary that says this of a paragraph; the same one for equal properties. `font` and `size` are those of its
/// text. What `like` says beyond these properties (or nullptr) stays.
const DKDict* dkDocGetParaDict(DKDoc* doc, const DKTLParaProps& props, const DKFont* font, double size,
                               const DKDict* like);

/// The named style for text in a font of a size, made when there is none.
DKRef dkDocGetParaStyle(DKDoc* doc, DKName font, double size);
/// Makes a paragraph's dictionary ready to be written: it builds on the named style of its font.
void dkDocLinkParaDict(DKDoc* doc, const DKDict* para);
