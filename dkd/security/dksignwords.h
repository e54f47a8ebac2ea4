// What people read in the look of a signature. Who signs later says there who he is, and when and why he signs; any
// other words are new to those who have signed before.
#pragma once

#include <cstdint>

#include "dkd/object/dkobj.h"
#include "global/ichar.h"

struct DKPageContent;
struct x509_st;

/// All that a look says, when some of it tells neither the signer nor the time nor the reason of its signature; else
/// nothing.
istr dkLookGetOtherWords(const DKPageContent* look, const DKDict* signature, const x509_st* signer,
                         std::int64_t signedOn);
