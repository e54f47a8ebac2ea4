/*
 * Makes identities for signing from PKCS#12 files and from cards, using OpenSSL and libp11. A file
 * yields certificate and key together, while a card first yields only the certificate, and its key
 * arrives with a successful unlock. Whether the key is there is the whole difference between
 * locked and unlocked. Identities found in one search of the cards share the open connection to
 * the readers. OpenSSL's error queue is looked at where the reason matters and then emptied, so
 * that old errors don't colour a later answer.
 */
#include "dkd/security/dkidentity.h"

#include <libp11.h>
#include <openssl/err.h>
#include <openssl/pkcs12.h>
#include <openssl/provider.h>
#include <openssl/rsa.h>
#include <openssl/x509v3.h>
#include <utility>

#include <algorithm>

#include "dkd/security/dkx509.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"

namespace {

constexpr int kWrongPIN = 0xA0, kWrongLength = 0xA2, kLocked = 0xA4;  // what cards answer
constexpr char kAllReaders[] = "libp11-kit.so.0";                     // knows what the system has configured

// Files of the old kind need algorithms that the library offers only on request, in a context of their own.
bool parseFile(std::string_view bytes, const std::string& password, EVP_PKEY*& key, X509*& certificate,
               STACK_OF(X509) * &others) {
  // Decoding moves this pointer forward, which is why it is set back before the second try.
  const unsigned char* at = dkBytesOf(bytes);
  std::unique_ptr<PKCS12, DKRelease<PKCS12_free>> file(d2i_PKCS12(nullptr, &at, static_cast<long>(bytes.size())));
  if (!file) return false;
  if (PKCS12_parse(file.get(), password.c_str(), &key, &certificate, &others) == 1) return true;
  const std::unique_ptr<OSSL_LIB_CTX, DKRelease<OSSL_LIB_CTX_free>> context(OSSL_LIB_CTX_new());
  // Once a provider is loaded explicitly, the context no longer falls back to the default one, so
  // both have to be named.
  OSSL_PROVIDER* legacy = OSSL_PROVIDER_load(context.get(), "legacy");
  OSSL_PROVIDER* usual = OSSL_PROVIDER_load(context.get(), "default");
  // An empty structure tied to the new context; decoding into it makes the parsing use the old
  // algorithms from there.
  PKCS12* old = PKCS12_init_ex(NID_pkcs7_data, context.get(), nullptr);
  at = dkBytesOf(bytes);
  const bool read = legacy && old && d2i_PKCS12(&old, &at, static_cast<long>(bytes.size())) &&
                    PKCS12_parse(old, password.c_str(), &key, &certificate, &others) == 1;
  // The key has to work when this context is gone.
  if (read && key) {
    // The key is written out as DER and read back into the library's usual context. If that fails,
    // the key becomes null although the file was read, and `Load` reports that there is no key.
    unsigned char* der = nullptr;
    const int length = i2d_PrivateKey(key, &der);
    const unsigned char* from = der;
    EVP_PKEY* own = d2i_AutoPrivateKey(nullptr, &from, length);
    // Wipes the unprotected key before freeing it. A negative length from a failed encoding must
    // not turn into a huge unsigned size.
    OPENSSL_clear_free(der, static_cast<std::size_t>(std::max(length, 0)));
    EVP_PKEY_free(std::exchange(key, own));
  }
  PKCS12_free(old);
  OSSL_PROVIDER_unload(legacy);
  OSSL_PROVIDER_unload(usual);
  return read;
}

}  // namespace

// All cards in all readers. Whoever has a certificate or key of one keeps them open.
struct DKCardReaders {
  // Failure isn't reported: without the module or its slots, `count` is 0 and a search simply
  // finds nothing.
  DKCardReaders() : context(PKCS11_CTX_new()) {
    loaded = context && PKCS11_CTX_load(context, kAllReaders) == 0;
    if (loaded && PKCS11_enumerate_slots(context, &slots, &count) != 0) count = 0;
  }
  ~DKCardReaders() {
    // Taken down in reverse: the slots need the loaded module, and the module needs the context.
    if (slots) PKCS11_release_all_slots(context, slots, count);
    if (loaded) PKCS11_CTX_unload(context);
    if (context) PKCS11_CTX_free(context);
  }
  // A copy would release the same slots and context a second time.
  DKCardReaders(const DKCardReaders&) = delete;
  DKCardReaders& operator=(const DKCardReaders&) = delete;

  PKCS11_CTX* context;
  bool loaded = false;
  PKCS11_SLOT* slots = nullptr;
  unsigned count = 0;
};

DKIdentity::DKIdentity() : keys_(std::make_unique<Keys>()) {}
// Defined here because the header only declares `Keys`, and deleting it takes the complete type.
DKIdentity::~DKIdentity() = default;

int DKIdentity::Load(const std::string& path, const std::string& password, std::unique_ptr<DKIdentity>& identity) {
  std::string bytes;
  if (const int error = vnkReadFile(path, bytes)) return error;
  EVP_PKEY* key = nullptr;
  X509* certificate = nullptr;
  STACK_OF(X509)* others = nullptr;
  const bool read = parseFile(bytes, password, key, certificate, others);
  std::unique_ptr<DKIdentity> made(new DKIdentity);
  // Handed over before any check, so that the early returns below free whatever was read, even if
  // only half of it came.
  made->keys_->key.reset(key);
  made->keys_->certificate.reset(certificate);
  // Without further certificates the list is null and its count is -1, so the loop doesn't run.
  // Afterwards only the list itself is freed; its certificates live on in the identity.
  for (int i = 0; i < sk_X509_num(others); ++i) made->keys_->others.emplace_back(sk_X509_value(others, i));
  sk_X509_free(others);
  OPENSSL_cleanse(bytes.data(), bytes.size());
  // Has to be read before the queue is emptied, since it tells a wrong password from a file that
  // is no use at all.
  const unsigned long reason = ERR_peek_last_error();
  ERR_clear_error();
  if (!read && ERR_GET_LIB(reason) == ERR_LIB_PKCS12 && ERR_GET_REASON(reason) == PKCS12_R_MAC_VERIFY_FAILURE)
    return vnkErrorSet(VNK_PERMISSION, "The password is wrong");
  if (!read || !key || !certificate)
    return vnkErrorSet(VNK_UNEXPECTED_FORMAT, "'%s' has no certificate with a key", path.c_str());
  // The caller's pointer changes only on success.
  identity = std::move(made);
  return 0;
}

int DKIdentity::Create(const std::string& path, const std::string& name, const std::string& password) {
  constexpr std::size_t kBits = 3072;
  constexpr long kDay = 24 * 60 * 60, kValid = 5 * 365 * kDay;
  // With the top bit set, the serial number is positive and never zero, and it fits into 16 bytes.
  constexpr int kSerialBits = 127;
  const std::unique_ptr<EVP_PKEY, DKRelease<EVP_PKEY_free>> key(EVP_RSA_gen(kBits));
  const std::unique_ptr<X509, DKRelease<X509_free>> certificate(X509_new());
  const std::unique_ptr<BIGNUM, DKRelease<BN_free>> serial(BN_new());
  X509* made = certificate.get();
  // The certificate takes a copy of the extension, so the local one can go at the end of each
  // call.
  const auto extend = [made](int kind, const char* value) {
    const std::unique_ptr<X509_EXTENSION, DKRelease<X509_EXTENSION_free>> extension(
        X509V3_EXT_conf_nid(nullptr, nullptr, kind, value));
    return extension && X509_add_ext(made, extension.get(), -1) == 1;
  };
  X509_NAME* owner = made ? X509_get_subject_name(made) : nullptr;
  // The first step that fails ends the chain. The owner's name has to be complete before it is
  // copied as the issuer, and signing comes last because the signature covers all the rest.
  const bool complete =
      key && owner && serial && X509_set_version(made, X509_VERSION_3) == 1 &&
      BN_rand(serial.get(), kSerialBits, BN_RAND_TOP_ONE, BN_RAND_BOTTOM_ANY) == 1 &&
      BN_to_ASN1_INTEGER(serial.get(), X509_get_serialNumber(made)) && X509_gmtime_adj(X509_getm_notBefore(made), 0) &&
      X509_gmtime_adj(X509_getm_notAfter(made), kValid) && X509_set_pubkey(made, key.get()) == 1 &&
      X509_NAME_add_entry_by_txt(owner, "CN", MBSTRING_UTF8, dkBytesOf(name), static_cast<int>(name.size()), -1, 0) ==
          1 &&
      X509_set_issuer_name(made, owner) == 1 && extend(NID_basic_constraints, "critical,CA:FALSE") &&
      extend(NID_key_usage, "critical,digitalSignature,nonRepudiation") && X509_sign(made, key.get(), EVP_sha256()) > 0;
  // The zeros leave ciphers and iteration counts to the library's defaults.
  const std::unique_ptr<PKCS12, DKRelease<PKCS12_free>> file(
      complete ? PKCS12_create(password.c_str(), name.c_str(), key.get(), made, nullptr, 0, 0, 0, 0, 0) : nullptr);
  unsigned char* bytes = nullptr;
  const int length = file ? i2d_PKCS12(file.get(), &bytes) : 0;
  ERR_clear_error();
  if (length <= 0) return vnkErrorSet(VNK_INVALID_ARGUMENT, "No certificate can be made for '%s'", name.c_str());
  const int error = vnkWriteFile(path, {reinterpret_cast<const char*>(bytes), static_cast<std::size_t>(length)});
  OPENSSL_free(bytes);
  return error;
}

std::vector<std::unique_ptr<DKIdentity>> DKIdentity::FindInFolder(const std::string& folder) {
  const VNKErrorGuard guard;
  std::vector<std::unique_ptr<DKIdentity>> found;
  for (const std::string& path : vnkListFiles(folder, "*", false)) {
    std::unique_ptr<DKIdentity> identity;
    // Files of any name are tried with an empty password; those that need another one or are of
    // another kind are passed over.
    if (Load(path, {}, identity) == 0) found.push_back(std::move(identity));
  }
  return found;
}

DKCertificate DKIdentity::Describe() const {
  return dkX509Describe(keys_->certificate.get());
}

// ---- Cards

// Stores of trusted certificates look like cards too, but need no PIN. A card that was never set up has nothing on it,
// and asking it would take for ever.
std::vector<std::unique_ptr<DKIdentity>> DKIdentity::FindOnCards() {
  std::vector<std::unique_ptr<DKIdentity>> found;
  // The identities keep pointers into the slots and certificates held here, so each of them takes
  // a share. If none is found, everything closes on return.
  const auto readers = std::make_shared<DKCardReaders>();
  for (unsigned i = 0; i < readers->count; ++i) {
    PKCS11_TOKEN* card = readers->slots[i].token;
    PKCS11_CERT* certificates = nullptr;
    unsigned count = 0;
    if (!card || !card->initialized || !card->loginRequired || PKCS11_enumerate_certs(card, &certificates, &count) != 0)
      continue;
    for (unsigned j = 0; j < count; ++j) {
      if (!certificates[j].x509) continue;
      std::unique_ptr<DKIdentity> made(new DKIdentity);
      // The card's list goes on owning its certificate, so the identity needs a reference of its
      // own to release.
      X509_up_ref(certificates[j].x509);
      made->keys_->certificate.reset(certificates[j].x509);
      made->keys_->readers = readers;
      made->keys_->slot = &readers->slots[i];
      made->keys_->onCard = &certificates[j];
      found.push_back(std::move(made));
    }
  }
  ERR_clear_error();
  return found;
}

bool DKIdentity::IsLocked() const {
  return !keys_->key;
}

bool DKIdentity::HasOwnKeys() const {
  return keys_->slot && keys_->slot->token && keys_->slot->token->secureLogin;
}

int DKIdentity::Unlock(const std::string& pin) {
  // Only for identities from a card, as others have no slot. Where the reader has its own keys, a
  // null PIN makes it ask there, and `pin` is ignored.
  if (PKCS11_login(keys_->slot, 0, HasOwnKeys() ? nullptr : pin.c_str()) != 0) {
    const int reason = ERR_GET_REASON(ERR_peek_last_error());
    ERR_clear_error();
    // 0xA0 to 0xA2 count as a wrong PIN, which the user can try again. 0xA4 gets its own message,
    // and anything else, such as 0xA3, means an unusable card.
    if (reason >= kWrongPIN && reason <= kWrongLength) return vnkErrorSet(VNK_PERMISSION, "The PIN is wrong");
    return vnkErrorSet(VNK_NOT_AVAILABLE,
                       reason == kLocked ? "The card is locked after too many wrong PINs" : "The card can't be used");
  }
  // Searched after the login, because cards commonly hide private keys until then. If none matches
  // the certificate, the identity stays locked.
  PKCS11_KEY* key = PKCS11_find_key(keys_->onCard);
  keys_->key.reset(key ? PKCS11_get_private_key(key) : nullptr);
  ERR_clear_error();
  return keys_->key ? 0 : vnkErrorSet(VNK_NOT_AVAILABLE, "The card has no key for this certificate");
}
