// OpenSSL's certificates, with owners. Only sources of this room include it.
#pragma once

#include <openssl/cms.h>
#include <openssl/x509.h>
#include <openssl/x509_vfy.h>

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "dkd/object/dkrelease.h"
#include "dkd/security/dkidentity.h"
#include "dkd/security/dktrust.h"

using X509Ptr = std::unique_ptr<X509, DKRelease<X509_free>>;
using CRLPtr = std::unique_ptr<X509_CRL, DKRelease<X509_CRL_free>>;
using CMSPtr = std::unique_ptr<CMS_ContentInfo, DKRelease<CMS_ContentInfo_free>>;
using BIOPtr = std::unique_ptr<BIO, DKRelease<BIO_free_all>>;
using DigestPtr = std::unique_ptr<EVP_MD_CTX, DKRelease<EVP_MD_CTX_free>>;

struct SignatureTrust::Certificates {
  struct Entry {
    X509Ptr certificate;
    DKTrustGroup group;
  };
  std::vector<Entry> entries;
  std::vector<CRLPtr> revoked;
};

struct DKIdentity::Keys {
  std::shared_ptr<struct DKCardReaders> readers;  ///< of a card; they go last
  struct PKCS11_slot_st* slot = nullptr;
  struct PKCS11_cert_st* onCard = nullptr;
  std::unique_ptr<EVP_PKEY, DKRelease<EVP_PKEY_free>> key;
  X509Ptr certificate;
  std::vector<X509Ptr> others;
};

inline const unsigned char* dkBytesOf(std::string_view bytes) {
  return reinterpret_cast<const unsigned char*>(bytes.data());
}
X509Ptr dkX509Read(std::string_view der);
CRLPtr dkCRLRead(std::string_view der);
std::string dkCRLGetDer(const X509_CRL* list);

/// What people read of a certificate.
DKCertificate dkX509Describe(const X509* certificate);
/// The seconds of a time, UTC; 0 for one that is none.
std::int64_t dkASN1Seconds(const ASN1_TIME* time);

/// Who vouches for a signer.
struct DKChainCheck {
  std::vector<X509*> certificates;  ///< that came with the signature, the signer first
  std::vector<X509_CRL*> revoked;
  std::vector<std::string_view> answers;  ///< of issuers about single certificates (OCSP), DER
  std::int64_t signedOn = 0;              ///< 0: unknown
  bool stamp = false;                     ///< the signer vouches for a time
};
struct DKChainResult {
  bool trusted = false;
  std::string reason;
  std::vector<DKCertificate> chain;
};
DKChainResult dkTrustCheckChain(const SignatureTrust& trust, const DKChainCheck& check);
