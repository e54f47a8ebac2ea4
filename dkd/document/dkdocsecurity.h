// Parts of the opening of a document that others share.
#pragma once

#include <memory>

#include "global/ichar.h"

class VNKSource;
struct DKDoc;

/// Reads ID and Encrypt of the trailer. Returns 0, 29 for a wrong password, or another error code.
int dkDocLoadSecurity(DKDoc* doc);

/// `dkDocOpenSource` for a file whose table is damaged: the objects are looked for, whether it is or not.
int dkDocOpenRebuilt(std::shared_ptr<VNKSource> source, istrview password, std::unique_ptr<DKDoc>& doc);
