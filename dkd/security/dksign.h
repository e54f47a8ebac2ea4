// Signing: a field on a page, and a signature over the whole file that is made when the file is complete.
#pragma once

#include <optional>
#include <string>

#include "dkd/document/dkpage.h"
#include "dkd/security/dkidentity.h"
#include "dkd/security/dksignlook.h"

class VNKProgress;
struct DKSignature;

/// How a document has to be saved when it is signed.
enum class DKSignRoad : std::uint8_t {
  Whole,   ///< there is no signature that could suffer
  Append,  ///< the earlier signatures stay valid
  Lose,    ///< they can't: ask first
};
/// `signatures` are those of the document's file, as they were checked.
DKSignRoad dkDocGetSignRoad(DKDoc* doc, const std::vector<DKSignature>& signatures);

/// What others have signed there, when a signature in this place and with this look would change how it reads; `where`
/// is empty when it wouldn't. Looks at the document's file and changes nothing. Returns 0 or an error code.
int dkDocFindChangedBySigning(DKDoc* doc, int page, const Rect& rect, const DKIdentity& identity, const DKSignLook& how,
                              std::string& where);

/// Signs the document with a field on a page (`rect` in the page's own space) and saves it. When that fails the file is
/// what it was, and the field is gone. Without a `road` the earlier signatures are checked first, and none may lose its
/// value. Returns 0 or an error code.
int dkDocSign(DKPage* page, const Rect& rect, const DKIdentity& identity, const std::string& path, DKSignLook how = {},
              VNKProgress* progress = nullptr, std::optional<DKSignRoad> road = {});
