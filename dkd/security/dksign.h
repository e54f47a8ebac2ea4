// Signing: a field on a page, and a signature over the whole file that is made when the file is complete.
#pragma once

#include <string>

#include "dkd/document/dkpage.h"
#include "dkd/security/dkidentity.h"
#include "dkd/security/dksignlook.h"

class VNKProgress;

/// How a document has to be saved when it is signed.
enum class DKSignRoad : std::uint8_t {
  Whole,   ///< there is no signature that could suffer
  Append,  ///< the earlier signatures stay valid
  Lose,    ///< they can't: ask first
};
DKSignRoad dkDocGetSignRoad(DKDoc* doc);

/// Signs the document with a field on a page (`rect` in the page's own space) and saves it. When that fails the file is
/// what it was, and the field is gone. Returns 0 or an error code.
int dkDocSign(DKPage* page, const Rect& rect, const DKIdentity& identity, const std::string& path, DKSignLook how = {},
              VNKProgress* progress = nullptr);
