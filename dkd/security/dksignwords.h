// What people read in the look of a signature. Who signs later says there who he is, and when and why he signs; any
// other words are new to those who have signed before.
#pragma once

#include <cstdint>

#include "dkd/object/dkobj.h"
#include "global/ichar.h"

struct DKPage;
struct x509_st;

/// All that a signature's widget says on its page, when some of it tells neither the signer nor the time nor the
/// reason; else nothing. "\u2026" stands for printed words in a picture or drawing: nobody can check these.
istr dkPageGetSignerWords(DKPage* page, const DKDict* widget, const DKDict* signature, const x509_st* signer,
                          std::int64_t signedOn);
