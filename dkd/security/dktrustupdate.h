// Public lists of trusted certificates, from the web: signed documents, each with the list as a file in it.
#pragma once

#include <string>

#include "dkd/security/dktrust.h"

class VNKProgress;

struct DKTrustAddresses {
  std::string trustList, europeanList;
  std::string revoked;     ///< of a list of certificates that were taken back
  std::string publishers;  ///< SHA-256 fingerprints of the certificates that sign the lists, with blanks between them
};

/// Brings all up to date that has an address. A list counts only when it is signed with the certificate of a
/// publisher, for whom those on the lists before vouch: they vouch for many other people too. After an error the lists
/// are what they were. Returns 0 or an error code.
int dkTrustUpdate(SignatureTrust& trust, const DKTrustAddresses& addresses, VNKProgress* progress = nullptr);
