// Objects that go from one page of a document to another, as they are now: with all edits that no file has yet.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "dkd/visual/dkvisual.h"

struct DKPage;

/// A value that may lie in the memory of another page's content, in that of this one. What is the document's own stays.
DKObj dkObjCopyToPage(DKPage* page, const DKObj& value);
/// A dictionary of the document's own with the same entries. It needs nothing of the page that the other one is from.
DKDict* dkDictCopyToDoc(DKDoc* doc, const DKDict* dict);
/// A copy of an object of another page, with all that is in it. It needs nothing of that page, lies on no layer and is
/// in no group yet. Texts forget the frame that they stood in.
DKVisual* dkVisCopyToPage(DKPage* page, const DKVisual* visual);

/// The same with the clips that cut it: what is seen of it there.
DKVisual* dkVisCopySeen(DKPage* from, DKPage* to, DKVisual* visual);

/// Objects that are seen on another page than their own.
struct DKVisAway {
  std::vector<DKVisual*> copies;  ///< there, perhaps with a clip around them
  /// Their own texts stay without letters, for what stands behind them.
  std::vector<std::pair<const DKTextPiece*, std::uint32_t>> pieces;
};

/// Moves objects to another page, under `above` there or over all of it. Clips that cut them go along. Nobody sees them
/// on their own page any more, and no file has them there, but until that is read anew they can come back as they were.
/// After an error nothing has moved.
int dkVisMoveToPage(DKPage* from, DKPage* to, const std::vector<DKVisual*>& objects, const DKMatrix& matrix,
                    const DKVisual* above, DKVisAway& away);
void dkVisMoveBack(DKPage* from, DKPage* to, const std::vector<DKVisual*>& objects, DKVisAway& away);
