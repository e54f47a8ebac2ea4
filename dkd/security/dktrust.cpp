/*
 * Keeps the certificates and revocation lists that signatures are judged by, and decides whether a
 * signer's chain is trusted. A SignatureTrust is filled from its XML file, from DER bytes or from
 * certificate files, and each certificate has a group that says what it may vouch for: others, or
 * itself alone. dkTrustCheckChain lets OpenSSL build a chain to one of these anchors, and then
 * applies rules of its own on digests, keys, revocation and purposes, which can only withdraw
 * trust.
 */
#include "dkd/security/dktrust.h"

#include <openssl/err.h>
#include <openssl/ocsp.h>
#include <openssl/pem.h>
#include <openssl/pkcs7.h>
#include <openssl/x509v3.h>

#include <algorithm>
#include <charconv>
#include <ctime>

#include "dkd/security/dksha1collision.h"
#include "dkd/security/dkx509.h"
#include "global/ezxml.h"
#include "global/icharexpand.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"

namespace {

constexpr int kLongestChain = 4;  // certificates between the signer's and the anchor

// Lists of certificates in the file.
constexpr struct {
  // Load and Save both go by this table. A group that isn't in it, like System, is neither written
  // to the file nor emptied by loading.
  const char* element;
  DKTrustGroup group;
} kLists[] = {{"Adobe", DKTrustGroup::TrustList},
              {"European", DKTrustGroup::EuropeanList},
              {"User", DKTrustGroup::UserAnchor},
              {"SelfSign", DKTrustGroup::UserSelfSigned}};

template <class T>
std::string derOf(const T* value, int write(const T*, unsigned char**)) {
  // With a null pointer the i2d functions allocate the buffer themselves, so it is freed here. A
  // negative length means failure and becomes an empty string.
  unsigned char* bytes = nullptr;
  const int length = write(value, &bytes);
  std::string der(reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(std::max(length, 0)));
  OPENSSL_free(bytes);
  return der;
}

istr entryOf(const X509_NAME* name, int nid) {
  const int at = X509_NAME_get_index_by_NID(const_cast<X509_NAME*>(name), nid, -1);
  if (at < 0) return {};
  unsigned char* utf8 = nullptr;
  const int length = ASN1_STRING_to_UTF8(&utf8, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, at)));
  if (length < 0) return {};
  istr text = utf8toistr({reinterpret_cast<const char*>(utf8), static_cast<std::size_t>(length)});
  OPENSSL_free(utf8);
  istrRemoveControls(text);
  return text;
}

// Some certificates have no common name, such as seals.
istr displayName(const X509* certificate) {
  const X509_NAME* subject = X509_get_subject_name(certificate);
  istr name = entryOf(subject, NID_commonName);
  // The blank between the two is there even if both are missing, and name.empty() would take it
  // for a name; hence istrQuoted in these tests.
  if (istrQuoted(name).empty()) name = entryOf(subject, NID_givenName) + u" " + entryOf(subject, NID_surname);
  for (const int nid : {NID_pseudonym, NID_organizationName})
    if (istrQuoted(name).empty()) name = entryOf(subject, nid);
  istr address;
  if (STACK_OF(OPENSSL_STRING)* list = X509_get1_email(const_cast<X509*>(certificate))) {
    if (sk_OPENSSL_STRING_num(list) > 0) address = utf8toistr(sk_OPENSSL_STRING_value(list, 0));
    X509_email_free(list);
  }
  if (istrQuoted(name).empty()) return address;
  return address.empty() ? name : name + u" <" + address + u">";
}

bool isForServers(X509* certificate) {
  // OpenSSL returns UINT32_MAX, with all bits set, when the extension is missing. Without the
  // comparison below such a certificate would count as a server's.
  const std::uint32_t usage = X509_get_extended_key_usage(certificate);
  return usage != UINT32_MAX && (usage & XKU_SSL_SERVER);
}

// Issuers of all kinds of certificates name servers among others.
bool isForServersOnly(X509* issuer) {
  // Server and client together still mean servers only; with mail among the purposes a bit is left
  // over, and the result is false.
  const std::uint32_t usage = X509_get_extended_key_usage(issuer);
  return isForServers(issuer) && (usage & ~(XKU_SSL_SERVER | XKU_SSL_CLIENT | XKU_SGC)) == 0;
}

// People sign with certificates for mail, for documents, or for nothing in particular. Those that serve only for
// programs, for times or for telling what was revoked are not theirs.
bool isForSigning(X509* certificate) {
  if (!(X509_get_key_usage(certificate) & (KU_DIGITAL_SIGNATURE | KU_NON_REPUDIATION))) return false;
  auto* purposes = static_cast<EXTENDED_KEY_USAGE*>(X509_get_ext_d2i(certificate, NID_ext_key_usage, nullptr, nullptr));
  // Without a list of purposes signing is allowed, and in a list one fitting purpose is enough:
  // code signing with mail passes, code signing alone doesn't. A purpose that OpenSSL doesn't know
  // counts as fitting.
  bool result = !purposes;
  for (int i = 0; i < sk_ASN1_OBJECT_num(purposes); ++i) {
    const int purpose = OBJ_obj2nid(sk_ASN1_OBJECT_value(purposes, i));
    result |= purpose != NID_OCSP_sign && purpose != NID_code_sign && purpose != NID_time_stamp;
  }
  EXTENDED_KEY_USAGE_free(purposes);
  return result;
}

// Somebody can have one certificate signed and show another one that has the same digest. With SHA-1 that leaves
// traces, and since it is possible no sound issuer uses it any more.
bool hasWeakDigest(const X509* certificate) {
  constexpr std::int64_t kLastSha1 = 1'483'228'800;  // the end of 2016
  int digest = NID_undef;
  OBJ_find_sigid_algs(X509_get_signature_nid(certificate), &digest, nullptr);
  if (digest != NID_sha1) return digest == NID_md5 || digest == NID_md4 || digest == NID_md2;
  const std::string der = derOf(certificate, i2d_X509);
  const unsigned char* at = dkBytesOf(der);
  // ASN1_get_object steps over one header and sets the length of what follows. The first call
  // enters the certificate, the second the part that its issuer signed.
  long length = 0;
  int tag = 0, kind = 0;
  ASN1_get_object(&at, &length, &tag, &kind, static_cast<long>(der.size()));
  const unsigned char* const signedPart = at;  // the first one of the whole
  ASN1_get_object(&at, &length, &tag, &kind, length);
  DKSha1Collision collision;
  // The issuer's digest includes the header of that part, so it is counted in: a header of 4 bytes
  // and 600 of content make 604.
  collision.Add(signedPart, static_cast<std::size_t>(at - signedPart + length));
  return collision.Found() || dkASN1Seconds(X509_get0_notBefore(certificate)) > kLastSha1;
}

// RSA keys of less than 1024 bits, and others that are as quickly broken.
bool hasShortKey(const X509* certificate) {
  constexpr int kLeastBits = 80;
  return EVP_PKEY_get_security_bits(X509_get0_pubkey(certificate)) < kLeastBits;
}

// Both ends belong to the time. An end that can't be read is 0, so such a certificate is valid at
// no time after 1970.
bool isValidAt(const X509* certificate, std::int64_t when) {
  return dkASN1Seconds(X509_get0_notBefore(certificate)) <= when &&
         when <= dkASN1Seconds(X509_get0_notAfter(certificate));
}

// Lists count whose issuer is in the chain and has signed them.
bool isRevoked(X509* certificate, X509* issuer, const std::vector<X509_CRL*>& lists) {
  return std::ranges::any_of(lists, [&](X509_CRL* list) {
    // The name alone proves nothing, as anybody can write it; the signature does. The age of a
    // list isn't looked at, so an old one still revokes.
    if (X509_NAME_cmp(X509_CRL_get_issuer(list), X509_get_subject_name(issuer)) != 0) return false;
    if (X509_CRL_verify(list, X509_get0_pubkey(issuer)) != 1) return false;
    X509_REVOKED* entry = nullptr;
    return X509_CRL_get0_by_cert(list, &entry, certificate) == 1;
  });
}

// Answers count that the issuer has signed, or somebody whom he lets answer for him. Their certificates are often valid
// for days only, and what was taken back stays so.
bool isAnsweredRevoked(X509* certificate, X509* issuer, const std::vector<std::string_view>& answers) {
  // The issuer is the only anchor here, and PARTIAL_CHAIN lets it be one even if it isn't
  // self-signed.
  const std::unique_ptr<X509_STORE, DKRelease<X509_STORE_free>> store(X509_STORE_new());
  X509_STORE_add_cert(store.get(), issuer);
  X509_STORE_set_flags(store.get(), X509_V_FLAG_PARTIAL_CHAIN | X509_V_FLAG_NO_CHECK_TIME);
  return std::ranges::any_of(answers, [&](std::string_view der) {
    const unsigned char* at = dkBytesOf(der);
    const std::unique_ptr<OCSP_RESPONSE, DKRelease<OCSP_RESPONSE_free>> response(
        d2i_OCSP_RESPONSE(nullptr, &at, static_cast<long>(der.size())));
    const std::unique_ptr<OCSP_BASICRESP, DKRelease<OCSP_BASICRESP_free>> answer(
        response ? OCSP_response_get1_basic(response.get()) : nullptr);
    bool revoked = false;
    for (int i = 0; answer && i < OCSP_resp_count(answer.get()); ++i) {
      OCSP_SINGLERESP* single = OCSP_resp_get0(answer.get(), i);
      const OCSP_CERTID* asked = OCSP_SINGLERESP_get0_id(single);
      ASN1_OBJECT* digest = nullptr;
      // Answers name a certificate by digests of its issuer's name and key, and by its serial
      // number. Its own id has to be made with the same kind of digest, or the two would never
      // match.
      OCSP_id_get0_info(nullptr, &digest, nullptr, nullptr, const_cast<OCSP_CERTID*>(asked));
      const EVP_MD* kind = EVP_get_digestbyobj(digest);
      const std::unique_ptr<OCSP_CERTID, DKRelease<OCSP_CERTID_free>> own(
          kind ? OCSP_cert_to_id(kind, certificate, issuer) : nullptr);
      revoked |= own && OCSP_id_cmp(own.get(), asked) == 0 &&
                 OCSP_single_get0_status(single, nullptr, nullptr, nullptr, nullptr) == V_OCSP_CERTSTATUS_REVOKED;
    }
    // The signature matters only for an answer that revokes this certificate: one that calls it
    // good, or can't be read, changes nothing.
    if (!revoked) return false;
    STACK_OF(X509)* issuers = sk_X509_new_null();
    sk_X509_push(issuers, issuer);
    const bool sound = OCSP_basic_verify(answer.get(), issuers, store.get(), 0) == 1;
    sk_X509_free(issuers);
    return sound;
  });
}

// The store's certificates have their groups beside them.
DKTrustGroup groupOf(const SignatureTrust& trust, const X509* certificate) {
  const auto& entries = trust.Get().entries;
  const auto found = std::ranges::find_if(
      entries, [&](const auto& each) { return X509_cmp(each.certificate.get(), certificate) == 0; });
  return found == entries.end() ? DKTrustGroup::None : found->group;
}

// Such certificates are trusted as signers but not as issuers: dkTrustCheckChain keeps them out of
// the store and looks the signer up among them instead.
bool standsForItself(DKTrustGroup group) {
  return group == DKTrustGroup::UserSelfSigned || group == DKTrustGroup::Personal;
}

}  // namespace

X509Ptr dkX509Read(std::string_view der) {
  const unsigned char* at = dkBytesOf(der);
  return X509Ptr(d2i_X509(nullptr, &at, static_cast<long>(der.size())));
}
CRLPtr dkCRLRead(std::string_view der) {
  const unsigned char* at = dkBytesOf(der);
  return CRLPtr(d2i_X509_CRL(nullptr, &at, static_cast<long>(der.size())));
}

std::string dkCRLGetDer(const X509_CRL* list) {
  return derOf(list, i2d_X509_CRL);
}

std::int64_t dkASN1Seconds(const ASN1_TIME* time) {
  // ASN1_TIME_to_tm would take null for the present time, so null is caught first and gives 0,
  // like a time that can't be read. The fields are in UTC, hence timegm and not mktime.
  std::tm utc{};
  return time && ASN1_TIME_to_tm(time, &utc) == 1 ? timegm(&utc) : 0;
}

DKCertificate dkX509Describe(const X509* certificate) {
  DKCertificate result;
  result.der = derOf(certificate, i2d_X509);
  result.name = displayName(certificate);
  result.organisation = entryOf(X509_get_subject_name(certificate), NID_organizationName);
  result.issuer = entryOf(X509_get_issuer_name(certificate), NID_commonName);
  if (result.issuer.empty()) result.issuer = entryOf(X509_get_issuer_name(certificate), NID_organizationName);
  result.from = dkASN1Seconds(X509_get0_notBefore(certificate));
  result.to = dkASN1Seconds(X509_get0_notAfter(certificate));
  return result;
}

DKChainResult dkTrustCheckChain(const SignatureTrust& trust, const DKChainCheck& check) {
  // A reason doesn't always mean refusal: a signer that has expired since the signing can stay
  // trusted, with a note in `reason`.
  DKChainResult result;
  // The signer must come first, and the list must not be empty.
  X509* signer = check.certificates.front();
  const std::unique_ptr<X509_STORE, DKRelease<X509_STORE_free>> store(X509_STORE_new());
  for (const auto& entry : trust.Get().entries) {
    if (!standsForItself(entry.group)) X509_STORE_add_cert(store.get(), entry.certificate.get());
  }
  STACK_OF(X509)* others = sk_X509_new_null();
  // These only help to build the chain; being among them earns no trust. The stack borrows them,
  // so it is freed below without its content.
  for (X509* each : check.certificates) sk_X509_push(others, each);

  const std::unique_ptr<X509_STORE_CTX, DKRelease<X509_STORE_CTX_free>> context(X509_STORE_CTX_new());
  X509_STORE_CTX_init(context.get(), store.get(), signer, others);
  X509_VERIFY_PARAM* parameters = X509_STORE_CTX_get0_param(context.get());
  // PARTIAL_CHAIN lets a chain end at an intermediate certificate of the store, not just at a
  // self-signed root. CHECK_SS_SIGNATURE has the root's own signature checked too, which OpenSSL
  // leaves out by default.
  X509_VERIFY_PARAM_set_flags(parameters, X509_V_FLAG_CHECK_SS_SIGNATURE | X509_V_FLAG_PARTIAL_CHAIN);
  X509_VERIFY_PARAM_set_depth(parameters, kLongestChain);
  if (check.signedOn) X509_VERIFY_PARAM_set_time(parameters, check.signedOn);
  result.trusted = X509_verify_cert(context.get()) == 1;
  if (!result.trusted) result.reason = X509_verify_cert_error_string(X509_STORE_CTX_get_error(context.get()));

  // The certificates found belong to `context`, which has to outlive these pointers.
  std::vector<X509*> chain;
  STACK_OF(X509)* const found = X509_STORE_CTX_get0_chain(context.get());
  for (int i = 0; i < sk_X509_num(found); ++i) chain.push_back(sk_X509_value(found, i));
  // From here the chain has at least the signer, which `chain.begin() + 1` below relies on.
  if (chain.empty()) chain.push_back(signer);
  // What OpenSSL found is overruled both ways: a signer in these groups needs no issuer, only to
  // be valid at the time in question. The checks below still apply to it.
  if (standsForItself(groupOf(trust, signer))) {
    result.trusted = isValidAt(signer, check.signedOn ? check.signedOn : std::time(nullptr));
    result.reason = result.trusted ? "" : X509_verify_cert_error_string(X509_V_ERR_CERT_HAS_EXPIRED);
  }

  std::vector<X509_CRL*> lists = check.revoked;
  for (const CRLPtr& list : trust.Get().revoked) lists.push_back(list.get());
  // Nothing below sets `trusted` again, so one refusal is final. If several apply, the last one
  // gives the reason.
  const auto refuse = [&](const char* reason) {
    result.trusted = false;
    result.reason = reason;
  };
  for (std::size_t i = 0; i < chain.size(); ++i) {
    DKCertificate described = dkX509Describe(chain[i]);
    described.group = groupOf(trust, chain[i]);
    result.chain.push_back(std::move(described));
    // The last certificate has no issuer in the chain to be tested against. With signer,
    // intermediate and root, digest and revocation are tested for the first two, and the key for
    // all three.
    if (i + 1 < chain.size() && hasWeakDigest(chain[i])) refuse("a certificate is signed with a broken algorithm");
    if (hasShortKey(chain[i])) refuse("the key of a certificate is too short");
    if (i + 1 < chain.size() &&
        (isRevoked(chain[i], chain[i + 1], lists) || isAnsweredRevoked(chain[i], chain[i + 1], check.answers)))
      refuse(X509_verify_cert_error_string(X509_V_ERR_CERT_REVOKED));
  }
  // The signer is left out here and tested on its own below. An issuer that the user has added as
  // an anchor is accepted all the same.
  if (std::any_of(chain.begin() + 1, chain.end(), [&](X509* issuer) {
        return isForServersOnly(issuer) && groupOf(trust, issuer) != DKTrustGroup::UserAnchor;
      }))
    refuse("an issuer may only vouch for web servers, not for signers");
  if (isForServers(signer))
    refuse("the certificate is a web server's, not a signer's");
  else if (check.stamp && X509_check_purpose(signer, X509_PURPOSE_TIMESTAMP_SIGN, 0) != 1)
    refuse("the certificate is not for time stamps");
  else if (!check.stamp && !isForSigning(signer))
    refuse("the certificate is not for signing documents");
  // Time stamps are checked by themselves, and say nothing of the signatures before them.
  if (result.trusted && !check.stamp && !isValidAt(signer, std::time(nullptr)))
    result.reason = "the certificate has expired since, and the time of signing was not checked";
  sk_X509_free(others);
  // Failed attempts leave their errors in OpenSSL's queue, where later calls would come upon them.
  ERR_clear_error();
  return result;
}

SignatureTrust::SignatureTrust() : certificates_(std::make_unique<Certificates>()) {}
SignatureTrust::~SignatureTrust() = default;

bool SignatureTrust::Add(std::string_view der, DKTrustGroup group) {
  X509Ptr certificate = dkX509Read(der);
  if (!certificate) return false;
  certificates_->entries.push_back({std::move(certificate), group});
  return true;
}

// Who signed the list isn't asked here; isRevoked does so when the list is used.
bool SignatureTrust::AddRevocationList(std::string_view der) {
  CRLPtr list = dkCRLRead(der);
  if (!list) return false;
  certificates_->revoked.push_back(std::move(list));
  return true;
}

void SignatureTrust::ClearRevocationLists() {
  certificates_->revoked.clear();
}

std::vector<DKCertificate> SignatureTrust::List(DKTrustGroup group) const {
  std::vector<DKCertificate> list;
  for (const Certificates::Entry& each : certificates_->entries) {
    if (each.group != group) continue;
    list.push_back(dkX509Describe(each.certificate.get()));
    list.back().group = group;
  }
  return list;
}

void SignatureTrust::Remove(DKTrustGroup group) {
  std::erase_if(certificates_->entries, [group](const Certificates::Entry& each) { return each.group == group; });
}

// An entry that can't be read is left out: the others are as good as before.
int SignatureTrust::Load(const std::string& path) {
  // A missing file counts as an empty one: the groups below are emptied and no error is returned.
  // A file that can't be parsed is turned down before anything is removed, so the old entries
  // stay.
  const std::unique_ptr<ezxml_root> file = vnkFileExists(path) ? ezxml_parse_file(path) : ezxml_new("SignatureTrust");
  if (!file || !file->error.empty() || file->name != "SignatureTrust")
    return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "Could not load and parse %s file", path.c_str());
  const ezxml* lists = ezxml_child(file.get(), "TrustedCerts");
  std::string der;
  for (const auto& [element, group] : kLists) {
    Remove(group);
    for (const ezxml* each = ezxml_child(ezxml_child(lists, element), "Cert"); each; each = ezxml_next(each)) {
      if (base64_decode(each->text, der) == 0) Add(der, group);
    }
  }
  ClearRevocationLists();
  for (const ezxml* each = ezxml_child(lists, "CRL"); each; each = ezxml_next(each)) {
    if (base64_decode(each->text, der) == 0) AddRevocationList(der);
  }
  // Set first because UpdateTime may be missing, and from_chars leaves the value alone when the
  // text is no number.
  updated = 0;
  if (const ezxml* time = ezxml_child(lists, "UpdateTime"))
    std::from_chars(time->text.data(), time->text.data() + time->text.size(), updated);
  return 0;
}

int SignatureTrust::Save(const std::string& path) const {
  const std::unique_ptr<ezxml_root> file = ezxml_new("SignatureTrust");
  ezxml* lists = ezxml_add_child(file.get(), "TrustedCerts");
  for (const auto& [element, group] : kLists) {
    ezxml* list = ezxml_add_child(lists, element);
    for (const DKCertificate& each : List(group)) ezxml_add_child(list, "Cert")->text = base64_encode(each.der);
  }
  for (const CRLPtr& each : certificates_->revoked)
    ezxml_add_child(lists, "CRL")->text = base64_encode(dkCRLGetDer(each.get()));
  ezxml_add_child(lists, "UpdateTime")->text = std::to_string(updated);
  return vnkWriteFile(path, ezxml_toxml(*file));
}

// What the file is says its content.
int SignatureTrust::AddFile(const std::string& path, DKTrustGroup group) {
  std::string bytes;
  if (const int error = vnkReadFile(path, bytes)) return error;
  // After one DER certificate come PEM certificates, then a PKCS#7 bag in DER or PEM. The count
  // from before tells whether anything was found.
  const std::size_t before = certificates_->entries.size();
  if (Add(bytes, group)) return 0;
  const auto add = [&](X509* certificate) { certificates_->entries.push_back({X509Ptr(certificate), group}); };
  const auto open = [&] { return BIOPtr(BIO_new_mem_buf(bytes.data(), static_cast<int>(bytes.size()))); };
  // Each certificate read here is the caller's own and passes to `add`. The loop ends at the first
  // null: at the end of the file, or at an entry that can't be read.
  for (const BIOPtr file = open(); X509* each = PEM_read_bio_X509(file.get(), nullptr, nullptr, nullptr);) add(each);
  if (certificates_->entries.size() == before) {
    const unsigned char* at = dkBytesOf(bytes);
    using PKCS7Ptr = std::unique_ptr<PKCS7, DKRelease<PKCS7_free>>;
    PKCS7Ptr bag(d2i_PKCS7(nullptr, &at, static_cast<long>(bytes.size())));
    if (!bag) bag.reset(PEM_read_bio_PKCS7(open().get(), nullptr, nullptr, nullptr));
    const STACK_OF(X509)* list = bag && PKCS7_type_is_signed(bag.get()) ? bag->d.sign->cert : nullptr;
    for (int i = 0; i < sk_X509_num(list); ++i) {
      X509* each = sk_X509_value(list, i);
      // This one belongs to the bag, which frees it at the end of the block. The extra reference
      // is for the entry that `add` makes.
      X509_up_ref(each);
      add(each);
    }
  }
  ERR_clear_error();
  return certificates_->entries.size() > before
             ? 0
             : vnkErrorSet(VNK_UNEXPECTED_FORMAT, "There is no certificate in '%s'", path.c_str());
}

void SignatureTrust::AddSystemAnchors() {
  // A system without such a file is no failure, so the result is ignored and the error cleared. A
  // second call would add the certificates again.
  AddFile(X509_get_default_cert_file(), DKTrustGroup::System);
  vnkErrorClear();
}
