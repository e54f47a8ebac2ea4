// Public lists of trusted certificates, from the web: signed documents, each with the list as a file in it.
#pragma once

#include <string>

#include "dkd/security/dktrust.h"

class VNKProgress;

struct DKTrustAddresses {
  std::string trustList, europeanList;
  std::string revoked;  ///< of a list of certificates that were taken back
};

/// Brings all up to date that has an address. A list counts only when those on the lists before vouch for its signer;
/// certificates that the user trusts don't. After an error the lists are what they were. Returns 0 or an error code.
int dkTrustUpdate(SignatureTrust& trust, const DKTrustAddresses& addresses, VNKProgress* progress = nullptr);
