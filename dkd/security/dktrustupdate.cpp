/*
 * Fetches the public lists of trusted certificates and a list of those taken back, and puts them
 * in place of the old ones. What the public lists held before is first copied to a store of its
 * own, and each download is checked against that copy, without the user's own and the system's
 * certificates. Downloads go to local variables; the trust that was passed in changes only once no
 * step can return an error any more.
 */
#include "dkd/security/dktrustupdate.h"

#include <algorithm>
#include <ctime>
#include <sstream>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dknumtree.h"
#include "dkd/security/dksignature.h"
#include "dkd/security/dkx509.h"
#include "global/ezxml.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkhttp.h"
#include "global/vnkutils.h"

namespace {

constexpr DKTrustGroup kPublic[] = {DKTrustGroup::TrustList, DKTrustGroup::EuropeanList};

// Those that may vouch for a new list.
void copyPublic(const SignatureTrust& from, SignatureTrust& to) {
  for (const DKTrustGroup group : kPublic) {
    for (const DKCertificate& each : from.List(group)) to.Add(each.der, group);
  }
  for (const CRLPtr& each : from.Get().revoked) to.AddRevocationList(dkCRLGetDer(each.get()));
}

// The first file in the document.
int readAttachment(DKDoc* doc, std::string& text) {
  // Goes from the catalog's Names to the EmbeddedFiles tree, and from its first entry by EF and F
  // to the stream. Only the stream is tested, so a null dictionary is passed on from one lookup to
  // the next.
  const DKDict* names = dkDictGetDict(dkDictGetDict(doc->catalog, DKN.Names), dkNameCreate("EmbeddedFiles"));
  const std::vector<DKNameTreeEntry> files = dkNameTreeRead(names);
  const DKDict* fileSpec = files.empty() ? nullptr : dkDocResolve(doc, files.front().value).asDict();
  const DKDict* file = dkDictGetDict(fileSpec, dkNameCreate("EF"));
  const DKStream* stream = dkDictGet(file, DKN.F).asStream();
  DKStreamData data;
  if (!stream || dkStreamDecode(stream, data))
    return vnkErrorSet(VNK_OPEN_FAILED, "Could not get embedded file from PDF");
  text = data.bytes;
  return 0;
}

// Capital letters or small ones, with or without colons.
std::string plainFingerprint(std::string_view text) {
  std::string plain = vnkStrLower(text);
  std::erase(plain, ':');
  return plain;
}

// Takes the SHA-256 of the whole DER certificate in small hex digits and compares it with each
// word of publishers. A byte 0xA7 becomes "a7", as 0xA7 >> 4 is 10 and 0xA7 & 15 is 7. Without
// publishers nothing matches, and no list is accepted.
bool isPublisher(const std::string& der, const std::string& publishers) {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned length = 0;
  if (EVP_Digest(der.data(), der.size(), digest, &length, EVP_sha256(), nullptr) != 1) return false;
  std::string hex;
  for (unsigned i = 0; i < length; ++i) {
    hex += "0123456789abcdef"[digest[i] >> 4];
    hex += "0123456789abcdef"[digest[i] & 15];
  }
  std::istringstream known(publishers);
  for (std::string each; known >> each;) {
    if (plainFingerprint(each) == hex) return true;
  }
  return false;
}

int readList(const std::string& text, DKTrustGroup group, SignatureTrust& list) {
  const std::unique_ptr<ezxml_root> file = ezxml_parse_str(text);
  if (!file || !file->error.empty()) return vnkErrorSet(VNK_PARSING, "Could not parse security.xml.");
  std::string der;
  const ezxml* each = ezxml_child(ezxml_child(file.get(), "TrustedIdentities"), "Identity");
  for (; each; each = ezxml_next(each)) {
    const ezxml* certificate = ezxml_child(each, "Certificate");
    if (!certificate || certificate->text.empty()) continue;
    // One certificate that cannot be read fails the whole list, while an Identity without one is
    // passed over. Those added until then stay in the list, so the caller has to throw it away
    // after an error.
    if (base64_decode(certificate->text, der) || !list.Add(der, group))
      return vnkErrorSet(VNK_PARSING, "Could not get a certificate from XML.");
  }
  // An empty list would take all trust away.
  return list.Get().entries.empty() ? vnkErrorSet(VNK_PARSING, "Could not get a certificate from XML.") : 0;
}

int fetchList(const std::string& address, const std::string& publishers, const SignatureTrust& vouching,
              DKTrustGroup group, VNKProgress* progress, SignatureTrust& list) {
  std::string bytes, text;
  if (const int error = vnkHttpGet(address, bytes, progress)) return error;
  std::unique_ptr<DKDoc> doc;
  if (const int error = dkDocOpenSource(VNKSource::FromMemory(std::move(bytes)), {}, doc)) return error;
  std::vector<DKSignature> signatures;
  if (const int error = dkDocValidateSignatures(doc.get(), vouching, progress, signatures)) return error;
  const auto published = [&](const DKSignature& each) {
    return !each.stamp && !each.certificates.empty() && isPublisher(each.certificates.front(), publishers);
  };
  // Both are needed: the state covers the document's signatures as a whole, the fingerprint ties
  // at least one of them to a publisher. The attachment is read only after this.
  if (dkSignaturesGetState(signatures) != DKSignedState::Certified || std::ranges::none_of(signatures, published))
    return vnkErrorSet(VNK_SYSTEM, "Signature problem with %s!", address.c_str());
  if (const int error = readAttachment(doc.get(), text)) return error;
  return readList(text, group, list);
}

// Whoever issued the list has to be known.
int fetchRevoked(const std::string& address, const SignatureTrust& vouching, VNKProgress* progress, std::string& der) {
  if (const int error = vnkHttpGet(address, der, progress)) return error;
  const CRLPtr list = dkCRLRead(der);
  const auto& known = vouching.Get().entries;
  const bool sound =
      list && std::ranges::any_of(known, [&](const auto& each) {
        // A name can be written into any list, but the signature needs the issuer's private key,
        // so both have to fit. Where several certificates share a name, the search goes on until
        // one key does. X509_CRL_verify may also return a negative value, hence the test for 1.
        return X509_NAME_cmp(X509_CRL_get_issuer(list.get()), X509_get_subject_name(each.certificate.get())) == 0 &&
               X509_CRL_verify(list.get(), X509_get0_pubkey(each.certificate.get())) == 1;
      });
  return sound ? 0 : vnkErrorSet(VNK_SYSTEM, "Signature problem with %s!", address.c_str());
}

}  // namespace

int dkTrustUpdate(SignatureTrust& trust, const DKTrustAddresses& addresses, VNKProgress* progress) {
  SignatureTrust vouching;
  copyPublic(trust, vouching);
  SignatureTrust lists[2];
  const std::string* from[] = {&addresses.trustList, &addresses.europeanList};
  for (int i = 0; i < 2; ++i) {
    if (from[i]->empty()) continue;
    // The second list is checked against the old certificates too, not against the one fetched
    // just before.
    if (const int error = fetchList(*from[i], addresses.publishers, vouching, kPublic[i], progress, lists[i]))
      return error;
  }
  std::string revoked;
  if (!addresses.revoked.empty()) {
    if (const int error = fetchRevoked(addresses.revoked, vouching, progress, revoked)) return error;
  }
  for (int i = 0; i < 2; ++i) {
    if (from[i]->empty()) continue;
    // The old group has to go first, or certificates that are no longer on the list would stay
    // trusted. A group without an address was skipped and keeps what it has.
    trust.Remove(kPublic[i]);
    for (const DKCertificate& each : lists[i].List(kPublic[i])) trust.Add(each.der, kPublic[i]);
  }
  if (!revoked.empty()) {
    trust.ClearRevocationLists();
    trust.AddRevocationList(revoked);
  }
  trust.updated = std::time(nullptr);
  return 0;
}
