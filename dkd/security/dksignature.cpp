// First the bytes of all signatures are checked, then what came after each of them: a later signature may have added a
// field that shows something, and that counts only when it is sound itself.
#include "dkd/security/dksignature.h"

#include <openssl/err.h>
#include <openssl/ts.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <set>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocwalk.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dkrevision.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkstream.h"
#include "dkd/form/dkannot.h"
#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkcovered.h"
#include "dkd/form/dkfield.h"
#include "dkd/form/dklayer.h"
#include "dkd/object/dknames.h"
#include "dkd/security/dksha1collision.h"
#include "dkd/security/dkx509.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/icharexpand.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

// Bounds the recursion in findFields() and findWidgets(), since a file may nest its fields as deep
// as it likes.
constexpr int kDeepest = 100;
const DKName kSig = dkNameCreate("Sig"), kLock = dkNameCreate("Lock"), kAction = dkNameCreate("Action"),
             kReference = dkNameCreate("Reference"), kTransformMethod = dkNameCreate("TransformMethod"),
             kTransformParams = dkNameCreate("TransformParams"), kSubFilter = dkNameCreate("SubFilter");

// ---- Digests of what was signed

// Nearly all ranges begin at 0. So one running digest serves them all: it is copied at each gap.
class Digests {
 public:
  Digests(VNKSource& source, VNKProgress* progress) : source_(source), progress_(progress) {}

  struct Ranges {
    std::uint64_t gap, next, end;  ///< what lies before `gap` and from `next` to `end` is signed
  };

  /// Empty when the bytes could not be read, when somebody stopped it, or when another text was made that has the same
  /// digest.
  std::string Get(const EVP_MD* kind, const Ranges& ranges) {
    // The digests are kept by algorithm and gap. With signatures whose gaps are at 5000 and 20000,
    // the second one starts from the copy kept at 5000 and reads just the 15000 bytes from there,
    // then its own second range. When the gap is known already, the first add() has nothing to do.
    std::map<std::uint64_t, Running>& known = known_[EVP_MD_get_type(kind)];
    auto after = known.upper_bound(ranges.gap);
    Running running;
    std::uint64_t from = 0;
    if (after == known.begin()) {
      if (EVP_DigestInit_ex(running.digest.get(), kind, nullptr) != 1) return {};
      // SHA-1 is still accepted, so its input is also searched for signs of a second text. The
      // search has to begin with the first byte, as the digest does.
      if (EVP_MD_get_type(kind) == NID_sha1) running.collision.emplace();
    } else {
      --after;
      from = after->first;
      running = after->second.Copy();
    }
    if (!add(running, from, ranges.gap)) return {};
    // Kept before the second range is added: what follows the gap differs from signature to
    // signature.
    known[ranges.gap] = running.Copy();
    if (!add(running, ranges.next, ranges.end)) return {};
    const bool hasTwin = running.collision && running.collision->Found();
    twin_ |= hasTwin;
    unsigned char digest[EVP_MAX_MD_SIZE];
    unsigned length = 0;
    if (hasTwin || EVP_DigestFinal_ex(running.digest.get(), digest, &length) != 1) return {};
    return {reinterpret_cast<const char*>(digest), length};
  }

  /// Whether there was such a text since it was asked before.
  bool HasFoundTwin() { return std::exchange(twin_, false); }

 private:
  struct Running {
    DigestPtr digest{EVP_MD_CTX_new()};
    std::optional<DKSha1Collision> collision = {};

    // The context behind the pointer has to be copied by OpenSSL, so this can't be a plain copy.
    // The collision search has a state too and goes along.
    Running Copy() const {
      Running copy;
      EVP_MD_CTX_copy_ex(copy.digest.get(), digest.get());
      copy.collision = collision;
      return copy;
    }
  };

  // After false the digest has taken in just a part of the bytes, so the caller has to drop it. An
  // empty range gives true.
  bool add(Running& running, std::uint64_t from, std::uint64_t to) {
    constexpr std::uint64_t kPiece = 1 << 20;
    for (; from < to; from += kPiece) {
      const std::uint64_t length = std::min(kPiece, to - from);
      const unsigned char* bytes = source_.Data(from, length);
      if (!bytes || (progress_ && progress_->PollStep()) || EVP_DigestUpdate(running.digest.get(), bytes, length) != 1)
        return false;
      if (running.collision) running.collision->Add(bytes, length);
    }
    return true;
  }

  VNKSource& source_;
  VNKProgress* progress_;
  std::map<int, std::map<std::uint64_t, Running>> known_;
  bool twin_ = false;
};

// ---- One signature

struct Signature {
  DKSignature result;
  const DKDict *field = nullptr, *dict = nullptr;
  // These stay at zero when readRanges() refuses the numbers; the rules later leave out a
  // signature whose end is 0.
  Digests::Ranges ranges{};
  std::string contents;
  // Set by Checker once the bytes fit, and taken back by Refuse(), also while later changes are
  // judged. Just intact signatures are compared with what came later.
  bool intact = false;
  std::vector<X509Ptr> certificates;  // the signer first
  std::vector<CRLPtr> revoked;

  void Refuse(DKSigned content, std::string_view reason) {
    intact = false;
    result.content = content;
    result.reason = reason;
  }
};

bool fromHex(std::string_view text, std::string& bytes) {
  // A byte comes out at each second digit. A single digit at the end counts as if a 0 followed, so
  // "30 8" gives the bytes 30 and 80; characters other than digits and white space make it fail.
  int digits = 0, value = 0;
  for (const char c : text) {
    if (dkIsSpace(static_cast<unsigned char>(c))) continue;
    const int digit = c >= '0' && c <= '9' ? c - '0' : (c | 32) >= 'a' && (c | 32) <= 'f' ? (c | 32) - 'a' + 10 : -1;
    if (digit < 0) return false;
    value = value << 4 | digit;
    if (++digits % 2 == 0) bytes += static_cast<char>(value & 0xFF);
  }
  if (digits % 2) bytes += static_cast<char>(value << 4);
  return true;
}

// Two ranges, from the beginning on, with nothing between them but the signature itself.
bool readRanges(VNKSource& source, Signature& signature) {
  const DKArray* range = dkDictGetArray(signature.dict, DKN.ByteRange);
  std::array<std::int64_t, 4> numbers{};
  if (dkArrayGetCount(range) != numbers.size()) return false;
  for (std::size_t i = 0; i < numbers.size(); ++i) {
    const DKObj value = dkArrayGet(range, i);
    numbers[i] = value.type == DKType::Int ? value.integer : -1;
  }
  const auto size = static_cast<std::int64_t>(source.size());
  const auto [start, first, next, second] = numbers;
  // There must be room for two brackets between the ranges. `second` is compared with size - next,
  // as next + second could overflow. [0 5000 14010 990] in 15000 bytes passes: 990 is just what is
  // left. Less is allowed too, because a later revision may follow.
  if (start != 0 || first <= 0 || next <= first + 1 || second <= 0 || next > size || second > size - next) return false;
  signature.ranges = {static_cast<std::uint64_t>(first), static_cast<std::uint64_t>(next),
                      static_cast<std::uint64_t>(next + second)};
  const auto length = static_cast<std::uint64_t>(next - first);
  const auto* bytes = reinterpret_cast<const char*>(source.Data(signature.ranges.gap, length));
  if (!bytes) return false;
  const std::string_view gap(bytes, length);
  const std::string_view contents = dkDictGet(signature.dict, DKN.Contents).asString();
  // The gap itself isn't signed, so it may hold nothing but the hex string, and that has to be the
  // Contents which the document reads. Otherwise bytes could stand there that no digest covers.
  return gap.front() == '<' && gap.back() == '>' && fromHex(gap.substr(1, gap.size() - 2), signature.contents) &&
         signature.contents == contents && !contents.empty();
}

// A dictionary elsewhere can name the ranges of another signature, with its contents.
bool isOwnPlace(DKDoc* doc, const Signature& signature) {
  // A signature that stands directly in its field lies in the field's object.
  const DKRef ref = signature.dict->ref ? signature.dict->ref : signature.field->ref;
  const std::uint32_t number = dkRefNumber(ref);
  if (number == 0 || number >= doc->xref.entries.size()) return false;
  const DKXRefEntry& entry = doc->xref.entries[number];
  const std::uint64_t place = entry.place + doc->headerOffset, gap = signature.ranges.gap;
  if (entry.kind != DKXRefEntry::InFile || place >= gap) return false;
  const auto* bytes = reinterpret_cast<const char*>(doc->source->Data(place, gap - place));
  // If the object ended before the gap, the gap would belong to another one.
  return bytes && std::string_view(bytes, gap - place).find("endobj") == std::string_view::npos;
}

// NID_undef is among them, so callers refuse an unknown algorithm in the same way. SHA-1 is not,
// since Digests searches for a twin there.
bool isBroken(int digest) {
  return digest == NID_md5 || digest == NID_md4 || digest == NID_md2 || digest == NID_undef;
}

// Whether the value of a signature can be checked here.
bool isKnown(const X509_ALGOR* algorithm) {
  // signedBy() asks this when a value didn't verify: with a known algorithm that means a wrong
  // value, otherwise nothing is certain. A signature algorithm that names no digest of its own,
  // such as Ed25519, counts as unknown.
  const int kind = OBJ_obj2nid(algorithm->algorithm);
  int digest = NID_undef, key = NID_undef;
  return kind == NID_rsaEncryption || kind == NID_rsassaPss || kind == NID_dsa || kind == NID_X9_62_id_ecPublicKey ||
         (OBJ_find_sigid_algs(kind, &digest, &key) == 1 && digest != NID_undef);
}

// The vector owns a reference to each certificate, hence X509_up_ref(); the list from
// CMS_get1_certs() is freed with its own references. The signer goes first, because judge() takes
// the name from front(), and can turn up a second time from the list.
void keepCertificates(CMS_ContentInfo* cms, X509* signer, Signature& signature) {
  const auto add = [&](X509* each) {
    X509_up_ref(each);
    signature.certificates.emplace_back(each);
  };
  if (signer) add(signer);
  STACK_OF(X509)* certificates = CMS_get1_certs(cms);
  for (int i = 0; i < sk_X509_num(certificates); ++i) add(sk_X509_value(certificates, i));
  sk_X509_pop_free(certificates, X509_free);
  STACK_OF(X509_CRL)* lists = CMS_get1_crls(cms);
  for (int i = 0; i < sk_X509_CRL_num(lists); ++i) {
    X509_CRL_up_ref(sk_X509_CRL_value(lists, i));
    signature.revoked.emplace_back(sk_X509_CRL_value(lists, i));
  }
  sk_X509_CRL_pop_free(lists, X509_CRL_free);
}

std::string contentOf(CMS_ContentInfo* cms) {
  ASN1_OCTET_STRING** content = CMS_get0_content(cms);
  if (!content || !*content) return {};
  return {reinterpret_cast<const char*>(ASN1_STRING_get0_data(*content)),
          static_cast<std::size_t>(ASN1_STRING_length(*content))};
}

std::string octetsOf(CMS_SignerInfo* signer, int nid) {
  // The -3 makes OpenSSL return nothing when the attribute is there twice or has more than one
  // value, so a message can't offer two digests.
  const auto* octets = static_cast<const ASN1_OCTET_STRING*>(
      CMS_signed_get0_data_by_OBJ(signer, OBJ_nid2obj(nid), -3, V_ASN1_OCTET_STRING));
  if (!octets) return {};
  return {reinterpret_cast<const char*>(ASN1_STRING_get0_data(octets)),
          static_cast<std::size_t>(ASN1_STRING_length(octets))};
}

void freeItems(ASN1_SEQUENCE_ANY* items) {
  sk_ASN1_TYPE_pop_free(items, ASN1_TYPE_free);
}

// The signer's own claim, in seconds; 0 when it is missing or of another type, which leaves the
// time from M in place.
std::int64_t signingTimeOf(CMS_SignerInfo* signer) {
  const int at = CMS_signed_get_attr_by_NID(signer, NID_pkcs9_signingTime, -1);
  const ASN1_TYPE* value = at < 0 ? nullptr : X509_ATTRIBUTE_get0_type(CMS_signed_get_attr(signer, at), 0);
  return value && (value->type == V_ASN1_UTCTIME || value->type == V_ASN1_GENERALIZEDTIME)
             ? dkASN1Seconds(value->value.asn1_string)
             : 0;
}

// The certificates that come with a signature aren't signed, and another one can have the same key. Many signers name
// theirs by its digest, in the first entry of a list: { { [algorithm], digest, [issuer] }, ... }.
bool namesCertificate(CMS_SignerInfo* signer, int nid, const X509* certificate) {
  const int at = CMS_signed_get_attr_by_NID(signer, nid, -1);
  if (at < 0) return true;
  using Items = std::unique_ptr<ASN1_SEQUENCE_ANY, DKRelease<freeItems>>;
  // Anything but a sequence becomes a null pointer, and OpenSSL gives null for the first item of
  // that. So the steps below need no checks between them: with an odd structure `named` ends up
  // null, which means false.
  const auto itemsOf = [](const ASN1_TYPE* value) {
    if (!value || value->type != V_ASN1_SEQUENCE) return Items();
    const unsigned char* bytes = ASN1_STRING_get0_data(value->value.sequence);
    return Items(d2i_ASN1_SEQUENCE_ANY(nullptr, &bytes, ASN1_STRING_length(value->value.sequence)));
  };
  const auto first = [](const Items& items) { return sk_ASN1_TYPE_value(items.get(), 0); };
  const Items whole = itemsOf(X509_ATTRIBUTE_get0_type(CMS_signed_get_attr(signer, at), 0));
  const Items list = itemsOf(first(whole)), entry = itemsOf(first(list));
  const ASN1_TYPE* named = first(entry);
  // What counts when the entry names no algorithm: SHA-1 for the older attribute, SHA-256 for V2.
  const EVP_MD* kind = nid == NID_id_smime_aa_signingCertificate ? EVP_sha1() : EVP_sha256();
  // When the entry begins with a sequence, that is the algorithm and the digest comes second. An
  // algorithm that OpenSSL doesn't know makes `kind` null and the answer false.
  if (const Items algorithm = itemsOf(named)) {
    const ASN1_TYPE* name = first(algorithm);
    kind = name && name->type == V_ASN1_OBJECT ? EVP_get_digestbyobj(name->value.object) : nullptr;
    named = sk_ASN1_TYPE_value(entry.get(), 1);
  }
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned length = 0;
  return named && named->type == V_ASN1_OCTET_STRING && kind && X509_digest(certificate, kind, digest, &length) == 1 &&
         std::string_view(reinterpret_cast<const char*>(ASN1_STRING_get0_data(named->value.octet_string)),
                          static_cast<std::size_t>(ASN1_STRING_length(named->value.octet_string))) ==
             std::string_view(reinterpret_cast<const char*>(digest), length);
}

// Whether the signer has signed this digest, without further attributes.
bool isSignedDigest(EVP_PKEY* key, const EVP_MD* kind, std::string_view digest, std::string_view value) {
  // EVP_PKEY_verify() takes the digest as it is and hashes nothing; the kind is still needed, as
  // RSA signatures name it in the padded value.
  const std::unique_ptr<EVP_PKEY_CTX, DKRelease<EVP_PKEY_CTX_free>> context(EVP_PKEY_CTX_new(key, nullptr));
  return context && EVP_PKEY_verify_init(context.get()) == 1 &&
         EVP_PKEY_CTX_set_signature_md(context.get(), kind) > 0 &&
         EVP_PKEY_verify(context.get(), dkBytesOf(value), value.size(), dkBytesOf(digest), digest.size()) == 1;
}

class Checker {
 public:
  Checker(DKDoc* file, VNKProgress* progress) : file_(file), digests_(*file->source, progress) {}

  void Bytes(Signature& signature) {
    const DKName kind = dkDictGetName(signature.dict, kSubFilter);
    const std::string_view name = kind ? kind->view() : std::string_view();
    // The place is checked before the value: a signature that verifies says nothing when its
    // ranges are not its own.
    if (!readRanges(*file_->source, signature) || !isOwnPlace(file_, signature))
      return signature.Refuse(DKSigned::Changed, "the signed bytes are not given soundly");
    // The name decides how the value is packed: alone, with certificates beside it, or in a CMS
    // message. A time stamp goes to message() by its flag, under other names too.
    if (name == "adbe.x509.rsa_sha1")
      plain(signature);
    else if (name == "adbe.pkcs7.detached" || name == "ETSI.CAdES.detached" || name == "adbe.pkcs7.sha1" ||
             signature.result.stamp)
      message(signature, name == "adbe.pkcs7.sha1");
    else
      signature.Refuse(DKSigned::Unchecked, "the kind of signature is unknown");
    ERR_clear_error();
  }

 private:
  void refuseBytes(Signature& signature) {
    // Asking resets the flag, so a twin found for this signature isn't blamed on the next.
    signature.Refuse(DKSigned::Changed, digests_.HasFoundTwin() ? "the same signature was made to fit another text"
                                                                : "the signed bytes were changed");
  }

  void message(Signature& signature, bool digestWithin) {
    const unsigned char* at = dkBytesOf(signature.contents);
    // The parser stops where the DER ends, so the zeros that fill up the gap do no harm.
    const CMSPtr cms(d2i_CMS_ContentInfo(nullptr, &at, static_cast<long>(signature.contents.size())));
    STACK_OF(CMS_SignerInfo)* signers = cms ? CMS_get0_SignerInfos(cms.get()) : nullptr;
    if (sk_CMS_SignerInfo_num(signers) < 1) return signature.Refuse(DKSigned::Unchecked, "the signature can't be read");
    // Links the signers to their certificates in the message; without this the call below gives
    // none.
    CMS_set1_signers_certs(cms.get(), nullptr, 0);
    X509* certificate = nullptr;
    CMS_SignerInfo_get0_algs(sk_CMS_SignerInfo_value(signers, 0), nullptr, &certificate, nullptr, nullptr);
    keepCertificates(cms.get(), certificate, signature);
    if (!certificate) return signature.Refuse(DKSigned::Unchecked, "the signer's certificate is missing");
    // A round of the loop can take this back but not restore it, and the loop ends when one does,
    // so the first reason stays.
    signature.intact = true;
    for (int i = 0; i < sk_CMS_SignerInfo_num(signers) && signature.intact; ++i)
      signedBy(cms.get(), sk_CMS_SignerInfo_value(signers, i), certificate, digestWithin, signature);
  }

  // What a signer has signed is a digest of the bytes, or a content that holds one. Some programs sign twice, with
  // different digests; a second person would be named nowhere.
  void signedBy(CMS_ContentInfo* cms, CMS_SignerInfo* signer, const X509* only, bool digestWithin,
                Signature& signature) {
    X509* certificate = nullptr;
    EVP_PKEY* key = nullptr;
    X509_ALGOR *digestKind = nullptr, *signatureKind = nullptr;
    CMS_SignerInfo_get0_algs(signer, &key, &certificate, &digestKind, &signatureKind);
    // The first signer is compared with itself here. Another person's signature refuses the whole,
    // rather than be passed over.
    if (!certificate || X509_cmp(certificate, only) != 0)
      return signature.Refuse(DKSigned::Unchecked, "the signature can't be read");
    if (const std::int64_t time = signingTimeOf(signer)) signature.result.signedOn = time;
    const int digest = OBJ_obj2nid(digestKind->algorithm);
    const EVP_MD* kind = EVP_get_digestbynid(digest);
    if (!kind || isBroken(digest)) return signature.Refuse(DKSigned::Unchecked, "the algorithm is unknown or broken");

    std::string wanted;
    const std::string content = contentOf(cms);
    // Here the chain has one more link: the ranges have to fit the digest in the content, and what
    // the signer signed is a digest of that content. So `wanted` is made from the content, after
    // holdsDigest() has compared the ranges.
    if (signature.result.stamp || digestWithin) {
      if (!holdsDigest(content, signature)) return refuseBytes(signature);
      unsigned char bytes[EVP_MAX_MD_SIZE];
      unsigned length = 0;
      EVP_Digest(content.data(), content.size(), bytes, &length, kind, nullptr);
      wanted.assign(reinterpret_cast<const char*>(bytes), length);
    } else {
      wanted = digests_.Get(kind, signature.ranges);
    }
    bool sound = false;
    // The count is negative when there are no signed attributes. With them the value covers the
    // attributes alone, so messageDigest has to fit the bytes and the value has to verify; one
    // without the other proves nothing.
    if (CMS_signed_get_attr_count(signer) >= 0) {
      const bool same = octetsOf(signer, NID_pkcs9_messageDigest) == wanted;
      sound = same && CMS_SignerInfo_verify(signer) == 1;
      // The digest fits but the value can't be checked here, which is no sign of a change.
      if (same && !sound && !isKnown(signatureKind))
        return signature.Refuse(DKSigned::Unchecked, "the algorithm is unknown or broken");
    } else {
      const ASN1_OCTET_STRING* value = CMS_SignerInfo_get0_signature(signer);
      sound = isSignedDigest(key, kind, wanted,
                             {reinterpret_cast<const char*>(ASN1_STRING_get0_data(value)),
                              static_cast<std::size_t>(ASN1_STRING_length(value))});
    }
    // `wanted` is empty after a failed read, a stop or a twin. A missing messageDigest is empty
    // too and would equal it, hence the second test.
    if (!sound || wanted.empty()) return refuseBytes(signature);
    for (const int named : {NID_id_smime_aa_signingCertificate, NID_id_smime_aa_signingCertificateV2})
      if (!namesCertificate(signer, named, certificate))
        return signature.Refuse(DKSigned::Changed, "the certificate is not the one that the signer named");
  }

  // The digest of the ranges itself, or the imprint that a time stamp has of them, with the time.
  bool holdsDigest(const std::string& content, Signature& signature) {
    if (!signature.result.stamp) return content == digests_.Get(EVP_sha1(), signature.ranges);
    const unsigned char* at = dkBytesOf(content);
    const std::unique_ptr<TS_TST_INFO, DKRelease<TS_TST_INFO_free>> stamp(
        d2i_TS_TST_INFO(nullptr, &at, static_cast<long>(content.size())));
    TS_MSG_IMPRINT* imprint = stamp ? TS_TST_INFO_get_msg_imprint(stamp.get()) : nullptr;
    const int digest = imprint ? OBJ_obj2nid(TS_MSG_IMPRINT_get_algo(imprint)->algorithm) : NID_undef;
    const EVP_MD* kind = isBroken(digest) ? nullptr : EVP_get_digestbynid(digest);
    if (!kind) return false;
    // signedBy() has set the signer's time before this call, so the time in the stamp prevails.
    signature.result.signedOn = dkASN1Seconds(TS_TST_INFO_get_time(stamp.get()));
    const ASN1_OCTET_STRING* value = TS_MSG_IMPRINT_get_msg(imprint);
    const std::string found = digests_.Get(kind, signature.ranges);
    return !found.empty() && std::string_view(reinterpret_cast<const char*>(ASN1_STRING_get0_data(value)),
                                              static_cast<std::size_t>(ASN1_STRING_length(value))) == found;
  }

  // An RSA value alone, with the certificates beside it.
  void plain(Signature& signature) {
    // Cert is one string or an array of them; what can't be read is left out. The first one is
    // taken for the signer's.
    const DKObj certificates = dkDictGet(signature.dict, dkNameCreate("Cert"));
    const auto add = [&](const DKObj& value) {
      if (X509Ptr each = dkX509Read(value.asString())) signature.certificates.push_back(std::move(each));
    };
    if (certificates.type == DKType::String) add(certificates);
    for (std::uint32_t i = 0; i < dkArrayGetCount(certificates.asArray()); ++i) add(dkArrayGet(certificates.array, i));
    const unsigned char* at = dkBytesOf(signature.contents);
    const std::unique_ptr<ASN1_OCTET_STRING, DKRelease<ASN1_OCTET_STRING_free>> value(
        d2i_ASN1_OCTET_STRING(nullptr, &at, static_cast<long>(signature.contents.size())));
    if (signature.certificates.empty() || !value)
      return signature.Refuse(DKSigned::Unchecked, "the signature can't be read");
    EVP_PKEY* key = X509_get0_pubkey(signature.certificates.front().get());
    // The value doesn't show from outside which digest it holds, so they are tried in turn until
    // one fits. When none does, the bytes count as changed.
    for (const EVP_MD* kind : {EVP_sha1(), EVP_sha256(), EVP_sha384(), EVP_sha512(), EVP_ripemd160()}) {
      const std::string digest = key ? digests_.Get(kind, signature.ranges) : std::string();
      signature.intact =
          !digest.empty() && isSignedDigest(key, kind, digest,
                                            {reinterpret_cast<const char*>(ASN1_STRING_get0_data(value.get())),
                                             static_cast<std::size_t>(ASN1_STRING_length(value.get()))});
      if (signature.intact) return;
    }
    refuseBytes(signature);
  }

  DKDoc* file_;
  Digests digests_;
};

// ---- What came later

// Files can make it endless to read and to draw them.
class Changes {
 public:
  Changes(DKDoc* file, VNKProgress* progress) : file_(file) {
    // Each page of a scan is a picture that has to be read as a whole.
    constexpr std::chrono::milliseconds kLeast{30'000}, kOfPage{500}, kMost{300'000};
    // Half a second for a page, within limits: 40 pages would give 20 s and get 30, 200 pages get
    // 100 s, 1000 pages would give 500 s and get 300.
    const Clock::time_point end =
        Clock::now() + std::clamp(kOfPage * static_cast<int>(file->pages.size()), kLeast, kMost);
    // The clock and the caller's progress end the work through the same callback. The settings
    // point to the member limit_, so this object must stay where it is while they are in use.
    limit_.SetCallbacks({{}, {}, [=] { return Clock::now() > end || (progress && progress->PollStep()); }});
    dkSettings().openProgress = &limit_;
  }

  bool IsLate() { return limit_.CheckCancel(); }
  /// Since the revision that ends there; nullptr when that takes too long, or somebody has stopped it.
  const DKRevisionChanges* Since(std::uint64_t revision) {
    // The result is kept also when it failed, so signatures that end at the same place share one
    // comparison, and one that took too long isn't begun again.
    const auto [since, fresh] = known_.try_emplace(revision);
    std::optional<DKRevisionChanges>& changes = since->second;
    if (fresh) {
      const int error = dkDocCompareRevision(file_, revision, changes.emplace(), &limit_);
      // A stop leaves nothing, which the caller takes as undecided. Another error sets `other`,
      // and judge() then refuses the signature.
      if (error == VNK_CANCEL) changes.reset();
      if (changes && error) changes->other = true;
    }
    return changes ? &*changes : nullptr;
  }

 private:
  using Clock = std::chrono::steady_clock;

  DKDoc* file_;
  const DKSettingsScope scope_;
  VNKProgress limit_;
  std::map<std::uint64_t, std::optional<DKRevisionChanges>> known_;
};

// ---- What signatures allow

struct Rules {
  int level = 0;  // of DocMDP: 1 nothing, 2 filling in and signing, 3 comments too; 0: nobody has said anything
  std::vector<DKLockedFields> locked;

  void Restrict(std::int64_t other) {
    // The strictest wins, and 0 gives way to the others: 3 and then 2 gives 2, 2 and then 3 stays
    // 2. Numbers outside 1 to 3 are ignored.
    if (other >= 1 && other <= 3) level = level ? std::min(level, static_cast<int>(other)) : static_cast<int>(other);
  }
  // Without an Action nothing is locked. A name other than All and Include counts as a lock on the
  // fields that are not listed.
  void Lock(const DKDict* dict) {
    const DKName action = dkDictGetName(dict, kAction);
    if (!action) return;
    using Which = DKLockedFields::Which;
    const std::string_view which = action->view();
    DKLockedFields fields{which == "All" ? Which::All : which == "Include" ? Which::Named : Which::Others, {}};
    const DKArray* names = dkDictGetArray(dict, DKN.Fields);
    for (std::uint32_t i = 0; i < dkArrayGetCount(names); ++i)
      fields.names.insert(dkString2ichar(dkArrayGet(names, i).asString()));
    locked.push_back(std::move(fields));
  }
  // A signature can set limits in its own dictionary and in the Lock of its field; both count.
  // DocMDP without P means 2.
  void Add(const Signature& signature) {
    const DKArray* references = dkDictGetArray(signature.dict, kReference);
    for (std::uint32_t i = 0; i < dkArrayGetCount(references); ++i) {
      const DKDict* reference = dkArrayGet(references, i).asDict();
      const DKName method = dkDictGetName(reference, kTransformMethod);
      const DKDict* parameters = dkDictGetDict(reference, kTransformParams);
      if (method && method->view() == "DocMDP") Restrict(dkDictGetInt(parameters, DKN.P, 2));
      if (method && method->view() == "FieldMDP") Lock(parameters);
    }
    if (const DKDict* lock = dkDictGetDict(signature.field, kLock)) {
      Lock(lock);
      Restrict(dkDictGetInt(lock, DKN.P));
    }
  }
  bool Allows(const istr& field) const {
    return std::ranges::none_of(locked, [&](const DKLockedFields& each) { return each.Has(field); });
  }
};

// The first reason that applies is the one reported, and doubts that prove no change end as
// Unchecked. What passes gets its content and the lists of what was changed.
void judge(const Rules& rules, const DKRevisionChanges& changes, const std::vector<Signature>& all,
           Signature& signature) {
  // A later signature of a kind that is unknown here neither breaks this one nor speaks for what it shows.
  const auto areLaterSound = [&](bool orUnknown) {
    // For each field that was signed since, there has to be a signature that counts, is no time
    // stamp and covers more of the file than this one. If nothing was signed since, this holds.
    return std::ranges::all_of(changes.signatures, [&](DKRef field) {
      return std::ranges::any_of(all, [&](const Signature& each) {
        const bool counts = each.intact || (orUnknown && each.result.content == DKSigned::Unchecked);
        return each.result.field == field && counts && !each.result.stamp && each.ranges.end > signature.ranges.end;
      });
    });
  };
  if (changes.unclear) return signature.Refuse(DKSigned::Unchecked, "other programs may show something else");
  std::string reason;
  // At level 1 even a further signature is a change, at level 2 comments are one; locks are looked
  // at whatever the level. Changes outside fields, comments and signatures are refused without
  // asking for a level.
  if (changes.other)
    reason = "changed later: " + changes.where;
  else if (!areLaterSound(true))
    reason = "a later signature is not sound";
  else if (rules.level == 1 && (changes.comments || !changes.fields.empty() || !changes.signatures.empty()))
    reason = "the document was certified without any change";
  else if (rules.level == 2 && changes.comments)
    reason = "comments came later, which the certification forbids";
  else if (!std::ranges::all_of(changes.fields, [&](const DKFilledField& each) { return rules.Allows(each.name); }))
    reason = "a locked field was filled in later";
  if (!reason.empty()) return signature.Refuse(DKSigned::Changed, reason);
  // Asked again without the unknown ones, but after the reasons above, which are certain and say
  // more.
  if (!areLaterSound(false)) return signature.Refuse(DKSigned::Unchecked, "a later signature can't be checked");
  for (const Signature& each : all) {
    if (!changes.signatures.contains(each.result.field)) continue;
    // There is a front(): an intact signature has its signer's certificate, since message() and
    // plain() refuse without one.
    const istr signer = dkX509Describe(each.certificates.front().get()).name;
    for (const auto& [page, words] : each.result.seen)
      signature.result.shown.push_back({each.result.field, signer, page, words});
  }
  const bool filled = changes.comments || !changes.fields.empty();
  // Filling in outranks a later signature, so Cosigned means that later signatures show something
  // while no field or comment came. One that shows nothing leaves Whole.
  signature.result.content = filled                            ? DKSigned::Filled
                             : !signature.result.shown.empty() ? DKSigned::Cosigned
                                                               : DKSigned::Whole;
  signature.result.notes = changes.notes;
  signature.result.noted = changes.noted;
  signature.result.covered = changes.covered;
  signature.result.lost = changes.lost;
  signature.result.filled = changes.fields;
  // Fields alone were filled in, and a certification of level 2 or 3 provides for that;
  // keepsWhatWasSigned() then lets replaced values pass.
  signature.result.formFilled = filled && !changes.comments && rules.level >= 2;
}

// ---- All of them

void findFields(const DKArray* fields, const DKObj& kind, const istr& above, int depth, std::set<const DKDict*>& seen,
                std::vector<Signature>& found) {
  // `seen` ends loops among the Kids and keeps a field that is reached twice from being counted
  // twice; dkSourceValidateSignatures() passes the same set for the form and for the pages.
  for (std::uint32_t i = 0; i < dkArrayGetCount(fields) && depth < kDeepest; ++i) {
    const DKDict* field = dkArrayGet(fields, i).asDict();
    if (!field || !seen.insert(field).second) continue;
    const istr part = dkString2ichar(dkDictGet(field, DKN.T).asString());
    // Under "person" the part "name" gives "person.name". A kid without T keeps the name above it.
    const istr name = above.empty() || part.empty() ? above + part : above + u"." + part;
    const DKObj own = dkDictGet(field, DKN.FT);
    const DKObj inherited = own.isNull() ? kind : own;
    // FT can come from a parent, but V is taken from the field itself. A signature field without a
    // value dictionary is still unsigned and is left out.
    const DKDict* value = inherited.isName(kSig) ? dkDictGetDict(field, DKN.V) : nullptr;
    if (value) {
      // The reference can end with the next emplace_back(), so nothing may use it after the
      // recursion below.
      Signature& signature = found.emplace_back();
      signature.result.field = field->ref;
      signature.result.fieldName = name;
      signature.field = field;
      signature.dict = value;
      const DKName type = dkDictGetName(value, DKN.Type), filter = dkDictGetName(value, kSubFilter);
      signature.result.stamp = (type && type->view() == "DocTimeStamp") || (filter && filter->view() == "ETSI.RFC3161");
      if (const DKObj date = dkDictGet(value, DKN.M); date.type == DKType::String)
        pdDateParse(date.asString(), signature.result.signedOn);
    }
    findFields(dkDictGetArray(field, DKN.Kids), inherited, name, depth + 1, seen, found);
  }
}

void findWidgets(const DKDict* field, Signature& signature, int depth, std::map<const DKDict*, Signature*>& widgets) {
  // The field itself goes in too, as it can be its own widget. One that is there already ends the
  // descent, which also stops loops.
  if (!field || depth > kDeepest || !widgets.emplace(field, &signature).second) return;
  const DKArray* kids = dkDictGetArray(field, DKN.Kids);
  for (std::uint32_t i = 0; i < dkArrayGetCount(kids); ++i)
    findWidgets(dkArrayGet(kids, i).asDict(), signature, depth + 1, widgets);
}

// Also where other programs may read what this one can't.
bool isSeen(DKPage* page, const DKDict* widget) {
  DKAnnotView view;
  for (const bool print : {false, true}) {
    view.print = print;
    const std::unique_ptr<DKPageContent> look = dkPageGetAppearance(page, widget, view);
    if (look && (look->root->first || look->forgave)) return true;
  }
  return false;
}

void notePages(DKDoc* doc, std::vector<Signature>& signatures, Changes& changes) {
  std::map<const DKDict*, Signature*> widgets;
  // Dictionaries are compared by address, so the annotations of the pages have to come from the
  // same DKDoc as the fields.
  for (Signature& each : signatures)
    if (each.intact) findWidgets(each.field, each, 0, widgets);
  int number = 0;
  for (const DKPageSlot& slot : doc->pages) {
    // The annotations are read from the page's dictionary first; the page itself is asked for just
    // when one of them belongs to a signature.
    const DKArray* annots = dkDictGetArray(dkDocGetObj(doc, slot.ref).asDict(), DKN.Annots);
    ++number;
    for (std::uint32_t i = 0; i < dkArrayGetCount(annots) && !changes.IsLate(); ++i) {
      const auto found = widgets.find(dkArrayGet(annots, i).asDict());
      DKPage* page = found == widgets.end() ? nullptr : dkDocGetPage(doc, number - 1);
      if (!page || !isSeen(page, found->first)) continue;
      dkAddPage(found->second->result.seen[number], dkPageQuoteComment(page, found->first));
    }
  }
}

// Comments and fields can be for paper or for the screen alone. Nobody expects buttons, and the signs of notes, on
// paper.
bool isPrintedOtherwise(DKPage* page) {
  for (int i = 0; i < dkPageGetAnnotCount(page); ++i) {
    const DKDict* annot = dkPageGetAnnot(page, i);
    const std::int64_t flags = dkDictGetInt(annot, DKN.F);
    // Where both agree, there is no difference. Otherwise the look is made for the one side where
    // it appears, and one that draws nothing is passed over. With flags 0 that side is the screen:
    // not printed, but seen.
    const bool printed = flags & DK_ANNOT_PRINT, seen = !(flags & DK_ANNOT_NO_VIEW);
    if (printed == seen || dkDictGet(annot, DKN.Subtype).isName(DKN.Text) ||
        dkAcroFormGetKind(annot) == DKFieldKind::Button)
      continue;
    DKAnnotView view;
    view.print = printed;
    const std::unique_ptr<DKPageContent> look = dkPageGetAppearance(page, annot, view);
    if (look && look->root->first) return true;
  }
  return false;
}

// So can layers.
std::set<DKRef> findPrintedLayers(DKDoc* doc) {
  std::set<DKRef> found;
  const DKArray* layers = dkDictGetArray(dkDictGetDict(doc->catalog, DKN.OCProperties), DKN.OCGs);
  for (std::uint32_t i = 0; i < dkArrayGetCount(layers); ++i) {
    const DKDict* layer = dkArrayGet(layers, i).asDict();
    // A layer that is off for one and on for the other makes paper and screen differ. The ref is
    // taken from the array's own item, since dkArrayGet() hands out the object behind it.
    if (dkLayerIsOffFor(layer, DKN.Print, DKN.PrintState) != dkLayerIsOffFor(layer, DKN.View, DKN.ViewState))
      found.insert(layers->items[i].ref);
  }
  return found;
}
bool leadsTo(DKPage* page, const std::set<DKRef>& objects) {
  // Without such layers the walk is spared. It starts from the resources and annotations and ends
  // at the first object found.
  return !objects.empty() &&
         !dkDocFollow(page->doc, {DKObj(page->resources), dkDictGet(page->dict, DKN.Annots)}, [&](const DKObj& each) {
           if (each.type != DKType::Ref) return DKWay::Into;
           // A link can lead to another page; going on there would charge this page with the
           // layers of that one.
           const bool otherPage = dkDocFindPage(page->doc, each.ref) >= 0;
           return objects.contains(each.ref) ? DKWay::Out : otherPage ? DKWay::Past : DKWay::Into;
         });
}

std::set<int> findPrintedOtherwise(DKDoc* doc, Changes& changes) {
  std::set<int> pages;
  const std::set<DKRef> layers = findPrintedLayers(doc);
  for (int i = 0; i < dkDocGetPageCount(doc) && !changes.IsLate(); ++i) {
    DKPage* page = dkDocGetPage(doc, i);
    if (isPrintedOtherwise(page) || leadsTo(page, layers)) pages.insert(i + 1);
    // Released at once, or a long document would gather its pages in memory.
    dkPageRelease(doc, i);
  }
  return pages;
}

std::string derOf(const DKStream* stream) {
  DKStreamData data;
  return stream && dkStreamDecode(stream, data) == 0 ? std::string(data.bytes) : std::string();
}

// What came with the signature, and what the document keeps for checks that come later.
void noteCertificates(DKDoc* doc, Signature& signature) {
  for (const X509Ptr& each : signature.certificates)
    signature.result.certificates.push_back(dkX509Describe(each.get()).der);
  for (const CRLPtr& each : signature.revoked) signature.result.revoked.push_back(dkCRLGetDer(each.get()));
  // Without a certificate of its own nothing is added from the store, and dkSignaturesCheckTrust()
  // then passes the signature by instead of judging certificates that aren't its signer's.
  if (signature.certificates.empty()) return;
  const DKDict* store = dkDictGetDict(doc->catalog, dkNameCreate("DSS"));
  const auto add = [&](const char* key, std::vector<std::string>& ders) {
    const DKArray* list = dkDictGetArray(store, dkNameCreate(key));
    for (std::uint32_t i = 0; i < dkArrayGetCount(list); ++i) ders.push_back(derOf(dkArrayGet(list, i).asStream()));
  };
  add("Certs", signature.result.certificates);
  add("CRLs", signature.result.revoked);
  add("OCSPs", signature.result.answers);
}

}  // namespace

bool DKLockedFields::Has(istrview field) const {
  // A name stands for the field and what lies under it: "a" covers "a" and "a.b" but not "ab".
  const bool named = std::ranges::any_of(names, [&](const istr& name) {
    return field.starts_with(name) && (field.size() == name.size() || field[name.size()] == u'.');
  });
  return which == Which::All || named == (which == Which::Named);
}

bool DKSignature::MayFill(istrview field) const {
  // An empty name asks about the form as a whole, where a single lock is enough for a no.
  return mayFill && (field.empty() ? locked.empty() : std::ranges::none_of(locked, [&](const DKLockedFields& each) {
           return each.Has(field);
         }));
}

void dkSignaturesCheckTrust(const SignatureTrust& trust, std::vector<DKSignature>& signatures) {
  for (DKSignature& signature : signatures) {
    // `check` holds plain pointers, and these vectors own what they point to, so they have to last
    // until dkTrustCheckChain() returns. The work starts from the DER kept in the results, so it
    // can be repeated with another trust without the document.
    std::vector<X509Ptr> certificates;
    std::vector<CRLPtr> revoked;
    DKChainCheck check;
    check.signedOn = signature.signedOn;
    check.stamp = signature.stamp;
    check.answers.assign(signature.answers.begin(), signature.answers.end());
    for (const std::string& der : signature.certificates) {
      if (X509Ptr each = dkX509Read(der))
        check.certificates.push_back(certificates.emplace_back(std::move(each)).get());
    }
    for (const std::string& der : signature.revoked) {
      if (CRLPtr each = dkCRLRead(der)) check.revoked.push_back(revoked.emplace_back(std::move(each)).get());
    }
    if (certificates.empty()) continue;
    DKChainResult result = dkTrustCheckChain(trust, check);
    signature.trusted = result.trusted;
    signature.chain = std::move(result.chain);
    if (signature.IsIntact()) signature.reason = std::move(result.reason);
  }
}

int dkDocValidateSignatures(DKDoc* doc, const SignatureTrust& trust, VNKProgress* progress,
                            std::vector<DKSignature>& signatures) {
  return dkSourceValidateSignatures(doc->source, doc->password, trust, progress, signatures);
}

// The open document may have changes that its file has not.
int dkSourceValidateSignatures(std::shared_ptr<VNKSource> source, istrview password, const SignatureTrust& trust,
                               VNKProgress* progress, std::vector<DKSignature>& signatures) {
  signatures.clear();
  const VNKErrorGuard guard;
  std::unique_ptr<DKDoc> file;
  if (const int error = dkDocOpenSource(std::move(source), password, file)) return error;
  std::vector<Signature> found;
  std::set<const DKDict*> seen;
  findFields(dkDictGetArray(dkDictGetDict(file->catalog, DKN.AcroForm), DKN.Fields), {}, {}, 0, seen, found);
  // Some programs add theirs to a page alone.
  for (const DKPageSlot& slot : file->pages)
    findFields(dkDictGetArray(dkDocGetObj(file.get(), slot.ref).asDict(), DKN.Annots), {}, {}, 0, seen, found);
  Checker checker(file.get(), progress);
  for (Signature& each : found) {
    checker.Bytes(each);
    // `signatures` was cleared and is filled at the very end, so after a stop the caller has none.
    if (progress && progress->cancelled()) return VNK_CANCEL;
  }
  // Comparing can take long, and what people have signed matters more than time stamps.
  std::vector<Signature*> order;
  for (const bool stamps : {false, true})
    for (Signature& each : found)
      if (each.intact && each.result.stamp == stamps) order.push_back(&each);
  // The time limit starts here, after the digests. Declared after `file`, this is gone before the
  // document that it points to.
  Changes changes(file.get(), progress);
  // judge() quotes what other signatures show, so this has to come first; with a single one there
  // is nobody to quote.
  if (found.size() > 1) notePages(file.get(), found, changes);
  for (Signature* const checked : order) {
    Signature& each = *checked;
    const DKRevisionChanges* since = changes.Since(each.ranges.end);
    if (progress && progress->cancelled()) return VNK_CANCEL;
    if (!since) {
      each.Refuse(DKSigned::Unchecked, "the pages take too long to compare");
      continue;
    }
    Rules rules;
    for (const Signature& other : found) {
      // What binds is what was signed up to here, this signature included: with ends at 15000 and
      // 30000 the first has its own rules and the second has both. An end of 0 means that the
      // ranges were refused.
      if (other.ranges.end && other.ranges.end <= each.ranges.end) rules.Add(other);
    }
    judge(rules, *since, found, each);
    // These tell what may still be done, and are set also when judge() has refused the signature.
    each.result.closed = rules.level == 1;
    each.result.mayFill = rules.level != 1;
    each.result.locked = rules.locked;
    each.result.mayComment = rules.level == 0 || rules.level == 3;
  }
  const std::set<int> printedOtherwise = order.empty() ? std::set<int>() : findPrintedOtherwise(file.get(), changes);
  for (Signature& each : found) {
    if (each.intact) each.result.printedOtherwise = printedOtherwise;
    noteCertificates(file.get(), each);
    // Moving takes the result out of `each`, so whatever reads or fills it there, such as
    // noteCertificates(), has to come before.
    signatures.push_back(std::move(each.result));
  }
  dkSignaturesCheckTrust(trust, signatures);
  return 0;
}

// Whether nothing that was signed is covered, gone or replaced, but for values that a certified form lets others
// change.
static bool keepsWhatWasSigned(const DKSignature& signature) {
  // Content other than Filled has nothing to ask here. A field that was empty when signed may be
  // filled in without loss; one that had a value may not be changed, except in a certified form.
  return signature.content != DKSigned::Filled || signature.formFilled ||
         (signature.covered.empty() && signature.lost.gone.empty() && signature.lost.rewritten.empty() &&
          std::ranges::none_of(signature.filled, &DKFilledField::hadValue));
}

DKSignedState dkSignaturesGetState(const std::vector<DKSignature>& signatures) {
  // No signatures, or time stamps alone, give Problems, as all_of() holds for an empty list too.
  // From there std::max() can raise the state but not lower it.
  DKSignedState state =
      std::ranges::all_of(signatures, &DKSignature::stamp) ? DKSignedState::Problems : DKSignedState::Certified;
  for (const DKSignature& each : signatures) {
    if (each.stamp) continue;
    const bool seenAll = each.shown.empty() && each.noted.empty() && each.filled.empty();
    const DKSignedState own = !each.IsIntact()                             ? DKSignedState::Invalid
                              : !keepsWhatWasSigned(each) || !each.trusted ? DKSignedState::Problems
                              : seenAll                                    ? DKSignedState::Certified
                                                                           : DKSignedState::Cosigned;
    // The greatest value wins, so the order of DKSignedState decides: one signature can spoil the
    // state for the rest.
    state = std::max(state, own);
  }
  return state;
}
