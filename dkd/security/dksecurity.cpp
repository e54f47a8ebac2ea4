/*
 * Turns passwords and an Encrypt dictionary into a file key, encrypts and decrypts strings and
 * streams with it, and makes the entries of a new protection. dkSecurityLoad reads the dictionary
 * and tries the password on one of two paths: revisions 2 to 4 compute the key from the padded
 * password, 5 and 6 unwrap a stored key. The resulting DKSecurity holds the key, the crypt methods
 * and the known passwords; the string and stream functions work from it, and dkSecurityUnlock can
 * add the owner's access later. For saving, dkSecurityCreate derives a second state from the
 * settings and the loaded one, and dkSecurityDict writes that down as a dictionary.
 */
#include "dkd/security/dksecurity.h"

#include <unicode/usprep.h>

#include <algorithm>
#include <cstring>
#include <set>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocwalk.h"
#include "dkd/file/dkstream.h"
#include "dkd/object/dknames.h"
#include "dkd/object/dkpdfdoc.h"
#include "dkd/security/dkcrypto.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"

namespace {

// Fills short passwords up to 32 bytes and is also the known text from which userEntry makes its
// check. A changed byte would alter every key of revisions 2 to 4.
constexpr unsigned char kPadding[32] = {0x28, 0xBF, 0x4E, 0x5E, 0x4E, 0x75, 0x8A, 0x41, 0x64, 0x00, 0x4E,
                                        0x56, 0xFF, 0xFA, 0x01, 0x08, 0x2E, 0x2E, 0x00, 0xB6, 0xD0, 0x68,
                                        0x3E, 0x80, 0x2F, 0x0C, 0xA9, 0xFE, 0x64, 0x53, 0x69, 0x7A};
constexpr std::size_t kPasswordBytes = 32;       // of revisions 2 to 4
constexpr std::size_t kLongPasswordBytes = 127;  // of revisions 5 and 6
// A 48-byte U or O of revisions 5 and 6 is a 32-byte hash, the salt of the password check at 32
// and the salt of the key at 40.
constexpr std::size_t kSalt = 8;

std::string_view padding() {
  return {reinterpret_cast<const char*>(kPadding), sizeof kPadding};
}

// Lowest byte first on any machine: 0x01020304 gives 04 03 02 01. The hashes take numbers in this
// order.
std::string littleEndian(std::uint32_t value) {
  std::string bytes;
  for (int i = 0; i < 4; ++i) bytes += static_cast<char>(value >> (8 * i));
  return bytes;
}

// ---- Passwords as bytes

std::string padded(const std::string& bytes) {
  // "abc" gets the first 29 bytes of the padding, an empty password becomes the padding itself,
  // and what goes beyond 32 bytes does not count.
  return (bytes + std::string(padding())).substr(0, kPasswordBytes);
}

// The bytes that a password may have been written as, ours first. They are meant to be in PDFDocEncoding. For what that
// does not have, UTF-8 serves: older files of ours hold one and the same byte for each such character, which leaves a
// Greek password no more secret than its length.
std::vector<std::string> paddedPasswords(istrview password) {
  // Stands for a character that PDFDocEncoding lacks, so that the bytes written by older files can
  // be rebuilt.
  constexpr char kOther = 0x7F;
  std::string bytes, one;
  bool complete = true;
  for (const ichar& c : password) {
    const bool known = dkTextToPDFDoc({&c, 1}, one);
    complete &= known;
    known ? bytes += one : bytes += kOther;
  }
  const std::string utf8 = istrtoUTF8(password);
  // For plain ASCII both forms agree, and one try is enough.
  if (bytes == utf8) return {padded(bytes)};
  if (complete) return {padded(bytes), padded(utf8)};
  // Some character was lost in the first form, so UTF-8 leads. The order matters beyond speed:
  // paddedPassword takes the front one for new files.
  return {padded(utf8), padded(bytes)};
}

std::string paddedPassword(istrview password) {
  return paddedPasswords(password).front();
}

// Looks for the shortest beginning after which only padding follows. At full length the rest is
// empty and matches, so the loop ends with a match at the latest there. A 32-byte password that
// ends in 0x28 comes back one byte short, but padding it again gives the same 32 bytes.
istr passwordFromPadded(std::string_view bytes) {
  for (std::size_t length = 0; length <= bytes.size(); ++length) {
    if (bytes.substr(length) == padding().substr(0, bytes.size() - length)) {
      bytes = bytes.substr(0, length);
      break;
    }
  }
  istr text;
  for (const char c : bytes) text += dkPDFDocToUnicode(static_cast<unsigned char>(c));
  return text;
}

// Normalizes with SASLprep, so that different ways to type the same text give the same bytes, then
// cuts the UTF-8 to 127 bytes. A result that does not fit the buffer counts as a failure like a
// refused text.
std::string preparedPassword(istrview password) {
  istr prepared(password.size() * 4 + 16, u'\0');
  UErrorCode status = U_ZERO_ERROR;
  UStringPrepProfile* profile = usprep_openByType(USPREP_RFC4013_SASLPREP, &status);
  const int32_t length =
      U_FAILURE(status)
          ? -1
          : usprep_prepare(profile, password.data(), static_cast<int32_t>(password.size()), prepared.data(),
                           static_cast<int32_t>(prepared.size()), USPREP_ALLOW_UNASSIGNED, nullptr, &status);
  if (profile) usprep_close(profile);
  // A text that the profile refuses is used as it is: other programs do so, and the file must open.
  const std::string utf8 = U_FAILURE(status) || length < 0
                               ? istrtoUTF8(password)
                               : istrtoUTF8(istrview(prepared).substr(0, static_cast<std::size_t>(length)));
  return utf8.substr(0, kLongPasswordBytes);
}

// ---- Revisions 2 to 4

std::string fileKey(const DKSecurity& s, std::size_t keyLength, std::string_view padded, std::string_view id) {
  // The key hangs on O, the permissions and the file's ID as well as on the password. Whoever
  // changes one of them gets another key, and U no longer fits.
  std::string input(padded);
  input += s.O.substr(0, 32);
  input += littleEndian(static_cast<std::uint32_t>(s.permissions));
  input += id;
  // The choice to leave metadata in the clear goes into the key too, so switching it means
  // encrypting everything anew.
  if (s.revision >= 4 && !s.encryptMetadata) input += "\xFF\xFF\xFF\xFF";
  std::string hash = dkMD5(input).substr(0, 16);
  if (s.revision >= 3) {
    // The rounds hash just the first keyLength bytes. A key of 5 bytes is therefore not the
    // beginning of one of 16, and each length has to be tried by itself.
    for (int i = 0; i < 50; ++i) hash = dkMD5(hash.substr(0, keyLength));
  }
  return hash.substr(0, keyLength);
}

// Makes the U that belongs to a file key; comparing it with the stored one tells whether the key
// is right. Revision 2 encrypts the padding itself, later ones a hash of padding and ID in 20 RC4
// passes, with the key XORed by 0 to 19.
std::string userEntry(const DKSecurity& s, std::string_view key, std::string_view id) {
  if (s.revision == 2) {
    std::string entry(padding());
    dkRC4(key, entry);
    return entry;
  }
  std::string entry = dkMD5(std::string(padding()) + std::string(id));
  for (int round = 0; round < 20; ++round) {
    std::string turned(key);
    for (char& c : turned) c = static_cast<char>(c ^ round);
    dkRC4(turned, entry);
  }
  // The hash has 16 bytes; the zeros fill the entry up to 32 and take no part in the check.
  return entry + std::string(16, '\0');
}

// Unlike fileKey, the 50 rounds here hash all 16 bytes, and the cut to keyLength comes at the end.
std::string ownerKey(const DKSecurity& s, std::size_t keyLength, std::string_view paddedOwner) {
  std::string hash = dkMD5(paddedOwner);
  if (s.revision >= 3) {
    for (int i = 0; i < 50; ++i) hash = dkMD5(hash);
  }
  return hash.substr(0, keyLength);
}

// Encrypts the user password with the owner's key, or back.
std::string ownerRounds(const DKSecurity& s, std::string_view key, std::string bytes, bool decrypt) {
  // RC4 undoes itself, so the same call serves both ways; back, the keys run from 19 down to 0.
  const int rounds = s.revision == 2 ? 1 : 20;
  for (int i = 0; i < rounds; ++i) {
    const int round = decrypt ? rounds - 1 - i : i;
    std::string turned(key);
    for (char& c : turned) c = static_cast<char>(c ^ round);
    dkRC4(turned, bytes);
  }
  return bytes;
}

// Computes the key from 32 password bytes and keeps it if its U fits. After a failure the state is
// as before, so the callers can go on with the next candidate.
bool tryUserKey(DKSecurity& s, std::size_t keyLength, std::string_view padded, std::string_view id) {
  const std::string key = fileKey(s, keyLength, padded, id);
  // From revision 3 on the second half of U is filler that other writers may choose differently.
  const std::size_t compared = s.revision == 2 ? 32 : 16;
  if (userEntry(s, key, id).substr(0, compared) != s.U.substr(0, compared)) return false;
  s.key = key;
  // The exact bytes are kept beside the text, because the text read back from them need not lead
  // to the same bytes again.
  s.paddedUser = padded;
  s.userPassword = passwordFromPadded(padded);
  return true;
}

// The user password that an owner password opens.
std::string userOfOwner(const DKSecurity& s, std::size_t keyLength, std::string_view paddedOwner) {
  // Any password yields 32 bytes here. Whether it was the owner's shows only when these bytes,
  // taken as the user's password, lead to the right key.
  return ownerRounds(s, ownerKey(s, keyLength, paddedOwner), s.O.substr(0, 32), true);
}

// Tries each byte form as the owner's password first, then as the user's, so that a password
// serving as both gives the owner's access. The owner's way also brings the user password to
// light, since O holds it encrypted.
bool openOldRevision(DKSecurity& s, std::size_t keyLength, istrview password, std::string_view id) {
  for (const std::string& bytes : paddedPasswords(password)) {
    s.ownerAccess = tryUserKey(s, keyLength, userOfOwner(s, keyLength, bytes), id);
    if (s.ownerAccess) s.ownerPassword = password;
    if (s.ownerAccess || tryUserKey(s, keyLength, bytes, id)) return true;
  }
  return false;
}

// The key's length is not always what the file says, or what follows when it says nothing.
bool openOldRevision(DKSecurity& s, istrview password, std::string_view id, std::int64_t statedBits) {
  // Revision 2 has keys of 5 bytes, whatever Length says.
  if (s.revision == 2) return openOldRevision(s, 5, password, id);
  if (s.version == 4) return openOldRevision(s, 16, password, id);
  // A value below 40 is taken for bytes: 16 becomes 128 bits. The result is held between 40 and
  // 128, so 256 gives a key of 16 bytes.
  const std::int64_t bits = statedBits < 40 ? statedBits * 8 : statedBits;
  const auto stated = static_cast<std::size_t>(std::clamp<std::int64_t>(bits, 40, 128) / 8);
  // A wrong length fails the check of U just as a wrong password does, so the two usual lengths
  // are tried before giving up.
  return openOldRevision(s, stated, password, id) || (stated != 16 && openOldRevision(s, 16, password, id)) ||
         (stated != 5 && openOldRevision(s, 5, password, id));
}

// ---- Revisions 5 and 6

std::string longHash(int revision, std::string_view password, std::string_view salt, std::string_view userEntry) {
  // Revision 5 stops after this one SHA-256. Revision 6 goes on with rounds of AES and SHA, which
  // make guessing slow.
  std::string k = dkSHA(256, std::string(password) + std::string(salt) + std::string(userEntry));
  if (revision < 6) return k;
  for (int round = 0;; ++round) {
    std::string once = std::string(password) + k + std::string(userEntry), k1;
    k1.reserve(once.size() * 64);
    // 64 repetitions make the length a multiple of 16 whatever the password's length, so AES needs
    // no padding.
    for (int i = 0; i < 64; ++i) k1 += once;
    const std::string e = dkAESEncrypt(std::string_view(k).substr(0, 16), std::string_view(k).substr(16, 16), k1);
    // 256 leaves 1 when divided by 3, so the sum of the 16 bytes has the same remainder as the
    // large number they form. It picks the next hash, and with it whether k has 32, 48 or 64
    // bytes.
    int sum = 0;
    for (int i = 0; i < 16; ++i) sum += static_cast<unsigned char>(e[static_cast<std::size_t>(i)]);
    k = dkSHA(sum % 3 == 0 ? 256 : sum % 3 == 1 ? 384 : 512, e);
    // At least 64 rounds run. At round 63 the last byte must be at most 32, and the limit grows by
    // one per round, so that at round 286 it reaches 255 and the loop ends.
    if (round >= 63 && static_cast<unsigned char>(e.back()) <= round - 31) break;
  }
  return k.substr(0, 32);
}

// The bytes of a password that the entry is the check of; an empty optional for a wrong one. Some programs take the
// text as it is typed, without the preparation that makes equal what looks alike.
std::optional<std::string> findBytes(const DKSecurity& s, istrview password, std::string_view entry,
                                     std::string_view user) {
  // Both forms are cut to 127 bytes. The caller needs the form that fitted, not the text, because
  // the key is unwrapped with a hash of the same bytes.
  const std::string prepared = preparedPassword(password), typed = istrtoUTF8(password).substr(0, kLongPasswordBytes);
  const auto fits = [&](const std::string& bytes) {
    return longHash(s.revision, bytes, entry.substr(32, kSalt), user) == entry.substr(0, 32);
  };
  if (fits(prepared)) return prepared;
  if (typed != prepared && fits(typed)) return typed;
  return {};
}
// The user's check is hashed without a further entry, the owner's with the first 48 bytes of U.
std::optional<std::string> findUserBytes(const DKSecurity& s, istrview password) {
  return findBytes(s, password, s.U, {});
}
// As U goes into the hash, a new U makes the old O and OE useless; makeNewKeys has to write them
// anew then.
std::optional<std::string> findOwnerBytes(const DKSecurity& s, istrview password) {
  return findBytes(s, password, s.O, std::string_view(s.U).substr(0, 48));
}

// The owner's entry comes first, so a password that is both gives the owner's access. The key
// itself is not computed from the password: a second hash, with the salt at 40, unwraps it from OE
// or UE.
bool openNewRevision(DKSecurity& s, istrview password) {
  const std::string zeros(16, '\0');
  const std::string_view u = s.U, o = s.O;
  if (const auto owner = findOwnerBytes(s, password)) {
    s.key = dkAESDecrypt(longHash(s.revision, *owner, o.substr(40, kSalt), u.substr(0, 48)), zeros, s.OE.substr(0, 32));
    s.ownerPassword = password;
    s.ownerAccess = true;
    // The owner's password does not tell the user's; most files have none.
    for (const istrview user : {istrview(), password}) {
      // Tries the empty password, then the owner's own. If neither fits, userPassword stays unset,
      // and later changes that need it are refused.
      if (!s.userPassword && findUserBytes(s, user)) s.userPassword = user;
    }
  } else if (const auto bytes = findUserBytes(s, password)) {
    s.key = dkAESDecrypt(longHash(s.revision, *bytes, u.substr(40, kSalt), {}), zeros, s.UE.substr(0, 32));
    s.userPassword = password;
  } else {
    return false;
  }
  return true;
}

// The permissions stand in the clear and, sealed with the file's key, in Perms: when they differ, someone changed the
// open ones.
void takeSealedPermissions(DKSecurity& s) {
  // In these revisions the key does not depend on P, so a changed P would go unnoticed without
  // this. When the mark "adb" is not found, P stays in force.
  const std::string plain = dkAESDecrypt(s.key, std::string(16, '\0'), s.perms.substr(0, 16));
  if (plain.size() < 16 || plain.substr(9, 3) != "adb") return;
  std::uint32_t value = 0;
  // Runs from byte 3 down to byte 0, as the lowest byte stands first: FC FF FF FF becomes
  // 0xFFFFFFFC, that is -4.
  for (std::size_t i = 4; i-- > 0;) value = value << 8 | static_cast<unsigned char>(plain[i]);
  s.permissions = static_cast<std::int32_t>(value);
}

std::string permsEntry(const DKSecurity& s) {
  // The block has exactly 16 bytes: 4 of permissions, 4 of FF, the T or F of the metadata, "adb"
  // and 4 random ones. takeSealedPermissions relies on these places.
  std::string plain = littleEndian(static_cast<std::uint32_t>(s.permissions)) + "\xFF\xFF\xFF\xFF";
  plain += s.encryptMetadata ? 'T' : 'F';
  plain += "adb";
  std::string tail(4, '\0');
  vnkRandomBytes(tail.data(), tail.size());
  return dkAESEncrypt(s.key, std::string(16, '\0'), plain + tail);
}

// The check of a password and the file key under it.
void makeNewEntry(const DKSecurity& s, istrview password, std::string_view user, std::string& check,
                  std::string& wrapped) {
  // The first 8 bytes salt the check, the other 8 the hash that wraps the key. The revision and
  // s.key must be set before; for the owner's entry U must be finished too, as it is passed in as
  // `user`.
  std::string salts(2 * kSalt, '\0');
  vnkRandomBytes(salts.data(), salts.size());
  const std::string bytes = preparedPassword(password);
  check = longHash(s.revision, bytes, std::string_view(salts).substr(0, kSalt), user) + salts;
  wrapped = dkAESEncrypt(longHash(s.revision, bytes, std::string_view(salts).substr(kSalt), user),
                         std::string(16, '\0'), s.key);
}

// ---- Crypt filters

DKCryptMethod filterMethod(const DKSecurity& s, DKName name) {
  // A missing name means the same as Identity: no encryption.
  if (!name || name == DKN.Identity) return DKCryptMethod::None;
  for (const DKCryptFilter& filter : s.filters) {
    if (filter.name == name) return filter.method;
  }
  // For a name that is not in the list the method of the streams serves. States from
  // dkSecurityCreate have an empty list, so there it holds for every name but Identity.
  return s.streams;
}

int loadFilters(DKSecurity& s, const DKDict* encrypt) {
  const DKDict* filters = dkDictGetDict(encrypt, DKN.CF);
  if (!filters) return vnkErrorSet(VNK_MISSING_KEY, "/CF missing from Encrypt V4 dictionary");
  for (const DKDictEntry& entry : *filters) {
    const DKDict* filter = dkDictGetDict(filters, entry.key);
    const DKName method = dkDictGetName(filter, DKN.CFM);
    const std::string_view text = method ? method->view() : "None";
    // An unknown method anywhere in CF refuses the file, even if no entry refers to that filter.
    if (text != "None" && text != "V2" && text != "AESV2" && text != "AESV3")
      return vnkErrorSet(VNK_INVALID_ARGUMENT, "Crypt method '%s' not supported", method->text);
    s.filters.push_back({entry.key, text == "V2"      ? DKCryptMethod::RC4
                                    : text == "AESV2" ? DKCryptMethod::AESV2
                                    : text == "AESV3" ? DKCryptMethod::AESV3
                                                      : DKCryptMethod::None});
  }
  // Streams have to be settled first: filterMethod falls back on them for an unknown name. For
  // StmF itself that fallback is still None.
  s.streams = filterMethod(s, dkDictGetName(encrypt, DKN.StmF));
  s.strings = filterMethod(s, dkDictGetName(encrypt, DKN.StrF));
  const DKName files = dkDictGetName(encrypt, DKN.EFF);
  s.files = files ? filterMethod(s, files) : s.streams;
  return 0;
}

// Whether the entries go together as all programs expect it. Some take the cipher or the length of the key from one of
// them, some from another.
bool isPlain(const DKSecurity& s, const DKDict* encrypt) {
  // Loading is lenient, this is strict: the result does not refuse a file, it only sets `forgave`.
  // It needs the key to be found already, because its true length is compared.
  const auto isInteger = [encrypt](DKName key) { return dkDictGet(encrypt, key).type == DKType::Int; };
  const DKObj length = dkDictGet(encrypt, DKN.Length), metadata = dkDictGet(encrypt, DKN.EncryptMetadata);
  if (!dkDictGet(encrypt, DKN.Filter).isName(DKN.Standard) || !isInteger(DKN.V) || !isInteger(DKN.R) ||
      !isInteger(DKN.P) || !(length.isNull() || length.type == DKType::Int) ||
      !(metadata.isNull() || metadata.type == DKType::Bool))
    return false;
  if (s.version < 4) {
    const bool known = s.version == 1 ? s.revision <= 3 : s.version == 2 && s.revision == 3;
    // Without Length 40 bits are meant. If the password opened the file only with a key of 16
    // bytes, 40 and 128 differ and the file is not plain.
    return known && s.encryptMetadata && std::cmp_equal(length.isNull() ? 40 : length.integer, s.key.size() * 8);
  }
  const DKName name = dkDictGetName(encrypt, DKN.StmF);
  // One filter must serve strings and streams alike.
  if ((s.version == 4) != (s.revision == 4) || !name || name != dkDictGetName(encrypt, DKN.StrF)) return false;
  if (name == DKN.Identity) return true;
  const DKDict* filter = dkDictGetDict(dkDictGetDict(encrypt, DKN.CF), name);
  const DKObj own = dkDictGet(filter, DKN.Length);
  const std::int64_t bytes = s.version == 4 ? 16 : 32;
  const bool fits = s.version == 5 ? s.streams == DKCryptMethod::AESV3
                                   : s.streams == DKCryptMethod::RC4 || s.streams == DKCryptMethod::AESV2;
  // Some programs write it in bits here too.
  const bool isOwn = own.type == DKType::Int && (own.integer == bytes || own.integer == bytes * 8);
  // The length must be stated at least once, in the filter or in the dictionary, and nowhere
  // wrongly. For version 4 the filter may say 16 or 128, the dictionary only 128.
  return filter && fits && (isOwn || own.isNull()) && (length.isNull() ? isOwn : length.integer == bytes * 8);
}

// ---- Objects

const std::string& objectKey(const DKSecurity& s, DKCryptMethod method, DKRef ref) {
  // AES-256 uses the file key for all objects.
  if (method == DKCryptMethod::AESV3) return s.key;
  auto& last = s.objectKey;
  // The remembered entry knows the object and the method but not the file key, so no object may be
  // asked for before s.key is final. It is written to although `s` is const: two threads must not
  // share a state.
  if (last.ref == ref && last.method == method) return last.key;
  std::string input = s.key;
  // Three bytes of the object number and two of the generation: object 12, generation 0 adds 0C 00
  // 00 00 00.
  input += littleEndian(dkRefNumber(ref)).substr(0, 3);
  input += littleEndian(dkRefGeneration(ref)).substr(0, 2);
  if (method == DKCryptMethod::AESV2) input += "sAlT";
  // The key grows by 5 bytes up to 16: 5 become 10, 16 stay 16.
  last = {ref, method, dkMD5(input).substr(0, std::min<std::size_t>(s.key.size() + 5, 16))};
  return last.key;
}

// Changes the bytes in place. RC4 needs no direction; `forgave` concerns only opening AES data.
void apply(const DKSecurity& s, DKCryptMethod method, DKRef ref, std::string& bytes, bool encrypt,
           bool* forgave = nullptr) {
  if (method == DKCryptMethod::None) return;
  const std::string& key = objectKey(s, method, ref);
  if (method == DKCryptMethod::RC4)
    dkRC4(key, bytes);
  else
    bytes = encrypt ? dkAESSeal(key, bytes) : dkAESOpen(key, bytes, forgave);
}

// Streams that an object of the document has as its metadata.
struct NamedMetadata {
  std::size_t objects = 0;  // of the document when they were looked for
  std::set<DKRef> refs;
};

bool isNamedMetadata(DKDoc* doc, DKRef ref) {
  const auto named = [](const DKDict* dict) {
    const DKObj* value = dkDictFind(dict, DKN.Metadata);
    return value && value->type == DKType::Ref ? value->ref : 0;
  };
  // The document's own metadata are found here without walking through all objects.
  if (named(doc->catalog) == ref) return true;
  auto& known = dkDocCache<NamedMetadata>(doc);
  // The walk is repeated only when the number of xref entries has changed; what was found earlier
  // stays in the set.
  if (known.objects != doc->xref.entries.size()) {
    known.objects = doc->xref.entries.size();
    const DKLookScope look(doc->xref);
    // Containers without such a reference add 0, which does no harm: dkSecurityLeavesOpen asks
    // only for a ref other than 0.
    dkDocForEachContainer(doc, [&](const DKObj& each) { known.refs.insert(named(each.asDict())); });
  }
  return known.refs.contains(ref);
}

// A stream may name its own filter, and metadata may stand in the clear.
DKCryptMethod streamMethod(const DKSecurity& s, const DKDict* dict) {
  const DKName type = dkDictGetName(dict, DKN.Type);
  // The order decides: metadata in the clear come before a Crypt filter of the stream's own, and
  // that before the defaults for attached files and other streams.
  if (dkSecurityLeavesOpen(s, dict)) return DKCryptMethod::None;
  const std::vector<DKFilterStep> steps = dkStreamFilters(dict);
  // Only the first filter counts. Without a Name the stream is not encrypted.
  if (!steps.empty() && steps[0].name == DKN.Crypt)
    return filterMethod(s, dkDictGetName(steps[0].parameters, DKN.Name));
  return type && type->view() == "EmbeddedFile" ? s.files : s.streams;
}

// ---- New protection
//
// A password that is not known can stay only where nothing has to be made from it anew. The check of the owner's
// password depends on the user's, so a new user password takes both.

int missingPassword(bool owner) {
  return vnkErrorSet(VNK_PERMISSION, owner ? "The owner password is needed to change the protection"
                                           : "This change needs a new user password");
}

// Keeps the loaded key and entries if the user password stays and all methods agree. Then an
// unknown user password is no obstacle, and a new owner password only rewrites O and OE. `loaded`
// may be null, but not with `keepsUser`.
int makeNewKeys(DKSecurity& s, const DKSecurity* loaded, bool keepsUser, bool keepsOwner) {
  const bool keepsKey = keepsUser && loaded->version == 5 && loaded->streams == s.streams &&
                        loaded->strings == s.strings && loaded->files == s.files;
  if (!keepsKey && !s.userPassword) return missingPassword(false);
  // The owner password can be missing because an empty one was chosen and the user's, which should
  // serve, is unknown. The message then asks for the user's.
  if (!(keepsKey && keepsOwner) && !s.ownerPassword) return missingPassword(s.userPassword.has_value());
  if (keepsKey) {
    // The kept entries were hashed by the rules of their revision, so a file of revision 5 must
    // not be labelled 6.
    s.revision = loaded->revision;
    s.key = loaded->key;
    s.U = loaded->U;
    s.UE = loaded->UE;
    s.O = loaded->O;
    s.OE = loaded->OE;
  } else {
    s.key.resize(32);
    vnkRandomBytes(s.key.data(), s.key.size());
    makeNewEntry(s, *s.userPassword, {}, s.U, s.UE);
  }
  // Has to follow U, whose first 48 bytes go into both hashes.
  if (!(keepsKey && keepsOwner)) makeNewEntry(s, *s.ownerPassword, std::string_view(s.U).substr(0, 48), s.O, s.OE);
  // Made anew even with a kept key, since the permissions or the metadata choice may have changed.
  s.perms = permsEntry(s);
  return 0;
}

// The key is computed from the user password, so unlike in makeNewKeys that must always be known.
// `id` must be the one the file is written with, or the password will not open it.
int makeOldKeys(DKSecurity& s, const DKSecurity* loaded, bool keepsUser, bool keepsOwner, std::string_view id) {
  const std::size_t keyLength = s.version == 1 ? 5 : 16;
  // O depends on both passwords, the revision and the key length, but not on the permissions. If
  // only those change, O stays and the owner password need not be known.
  const bool keepsEntry = keepsUser && keepsOwner && loaded->revision == s.revision && loaded->key.size() == keyLength;
  if (!s.userPassword) return missingPassword(false);
  if (!keepsEntry && !s.ownerPassword) return missingPassword(true);
  // The bytes that opened the file are preferred to padding the text again, which might give
  // others and so lock out the kept password. A state of version 5 has none.
  s.paddedUser = keepsUser && !loaded->paddedUser.empty() ? loaded->paddedUser : paddedPassword(*s.userPassword);
  s.O = keepsEntry ? loaded->O
                   : ownerRounds(s, ownerKey(s, keyLength, paddedPassword(*s.ownerPassword)), s.paddedUser, false);
  // The order is fixed: the key hashes O and the permissions, and U is made with the key.
  s.key = fileKey(s, keyLength, s.paddedUser, id);
  s.U = userEntry(s, s.key, id);
  return 0;
}

}  // namespace

// `out` is set only on success.
int dkSecurityLoad(const DKDict* encrypt, std::string_view id, istrview password, std::unique_ptr<DKSecurity>& out) {
  auto state = std::make_unique<DKSecurity>();
  DKSecurity& s = *state;
  if (const DKName filter = dkDictGetName(encrypt, DKN.Filter); filter && filter != DKN.Standard)
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "Encryption filter '%s' not supported", filter->text);
  if (!dkDictGet(encrypt, DKN.V).isNumber())
    return vnkErrorSet(VNK_MISSING_KEY, "/V (Version) missing from encryption");
  if (!dkDictGet(encrypt, DKN.R).isNumber())
    return vnkErrorSet(VNK_MISSING_KEY, "/R (Revision) missing from encryption");
  s.version = static_cast<int>(dkDictGetInt(encrypt, DKN.V));
  s.revision = static_cast<int>(dkDictGetInt(encrypt, DKN.R));
  // Version 5 and revisions 5 and 6 go only with each other.
  if (s.version < 1 || s.version > 5 || s.revision < 2 || s.revision > 6 || (s.version == 5) != (s.revision >= 5))
    return vnkErrorSet(VNK_INVALID_ARGUMENT, "Encryption version %d, revision %d not supported", s.version, s.revision);
  s.encryptMetadata = dkDictGet(encrypt, DKN.EncryptMetadata).asBool(true);
  // Some files write P as an unsigned number: 4294967292 becomes -4 through the cast.
  s.permissions = static_cast<std::int32_t>(static_cast<std::uint32_t>(dkDictGetInt(encrypt, DKN.P, -1)));
  for (const auto& [key, entry] :
       {std::pair{DKN.O, &s.O}, {DKN.U, &s.U}, {DKN.OE, &s.OE}, {DKN.UE, &s.UE}, {DKN.Perms, &s.perms}})
    *entry = dkDictGet(encrypt, key).asString();
  if (s.version >= 4) {
    if (const int error = loadFilters(s, encrypt)) return error;
  } else {
    s.streams = s.strings = s.files = DKCryptMethod::RC4;
  }
  const bool newRevision = s.revision >= 5;
  // The code behind this cuts the entries at fixed places, such as the salt at 40, and counts on
  // these lengths.
  if (newRevision ? s.O.size() < 48 || s.U.size() < 48 || s.OE.size() < 32 || s.UE.size() < 32
                  : s.O.size() < 32 || s.U.size() < (s.revision == 2 ? 32u : 16u))
    return vnkErrorSet(VNK_INVALID_DATA, "The Encrypt dictionary is damaged");
  const bool open = newRevision ? openNewRevision(s, password)
                                : openOldRevision(s, password, id, dkDictGetInt(encrypt, DKN.Length, 40));
  // Where only attached files are encrypted, the document itself needs no password.
  if (!open && (s.streams != DKCryptMethod::None || s.strings != DKCryptMethod::None))
    return vnkErrorSet(VNK_MISMATCH, "Invalid user password");
  if (open && newRevision) takeSealedPermissions(s);
  s.forgave = !isPlain(s, encrypt);
  // The key may still be empty here, if streams and strings are not encrypted and the password did
  // not fit. dkSecurityHasKey then tells which streams can be read.
  out = std::move(state);
  return 0;
}

bool dkSecurityUnlock(DKSecurity& s, std::string_view id, istrview password) {
  if (s.key.empty()) {  // only attached files are encrypted, and the document was opened without a password
    // Only version 4 or 5 gets here without a key, since older versions always encrypt streams;
    // hence 16 bytes.
    const bool open = s.revision >= 5 ? openNewRevision(s, password) : openOldRevision(s, 16, password, id);
    if (open && s.revision >= 5) takeSealedPermissions(s);
    // The user's password also opens the attached files, but the answer is false, as it does not
    // give the owner's access.
    return s.ownerAccess;
  }
  const std::vector<std::string> forms = paddedPasswords(password);
  const bool right = s.revision >= 5 ? findOwnerBytes(s, password).has_value()
                                     : std::any_of(forms.begin(), forms.end(), [&](const std::string& bytes) {
                                         // No look at U is needed: the password is right if it
                                         // leads to the key in use. This relies on s.permissions
                                         // and `id` being those of the loaded file.
                                         const std::size_t length = s.key.size();
                                         return fileKey(s, length, userOfOwner(s, length, bytes), id) == s.key;
                                       });
  if (!right) return false;
  s.ownerPassword = password;
  s.ownerAccess = true;
  return true;
}

bool dkSecurityLeavesOpen(const DKSecurity& s, const DKDict* dict) {
  // The cheap tests stand first, because isNamedMetadata may walk through the whole document. A
  // dictionary without an object number cannot be named by a reference.
  return !s.encryptMetadata && dkDictGet(dict, DKN.Type).isName(DKN.Metadata) && dict->ref &&
         isNamedMetadata(dict->doc, dict->ref);
}

void dkSecurityDecryptString(const DKSecurity& s, DKRef ref, std::string& bytes, bool* forgave) {
  // AES data are a vector and whole blocks. Some writers leave strings in the clear, which seldom are.
  if (s.strings != DKCryptMethod::RC4 && (bytes.empty() || bytes.size() % 16 != 0)) {
    // An odd length is noted only where AES was expected; with no encryption, or for an empty
    // string, nothing was forgiven. A mark set earlier stays.
    if (forgave) *forgave |= s.strings != DKCryptMethod::None && !bytes.empty();
    return;
  }
  apply(s, s.strings, ref, bytes, false, forgave);
}
void dkSecurityEncryptString(const DKSecurity& s, DKRef ref, std::string& bytes) {
  apply(s, s.strings, ref, bytes, true);
}
// Streams that need no decryption count as readable even without a key.
bool dkSecurityHasKey(const DKSecurity& s, const DKDict* dict) {
  return !s.key.empty() || streamMethod(s, dict) == DKCryptMethod::None;
}
void dkSecurityDecryptStream(const DKSecurity& s, DKRef ref, const DKDict* dict, std::string& bytes, bool* forgave) {
  apply(s, streamMethod(s, dict), ref, bytes, false, forgave);
}
// The method follows from the dictionary, so it must be passed as it will stand in the file;
// otherwise reading picks another method.
void dkSecurityEncryptStream(const DKSecurity& s, DKRef ref, const DKDict* dict, std::string& bytes) {
  apply(s, streamMethod(s, dict), ref, bytes, true);
}

int dkSecurityCreate(const DKSecuritySettings& settings, const DKSecurity* loaded, std::string_view id,
                     std::unique_ptr<DKSecurity>& out) {
  auto state = std::make_unique<DKSecurity>();
  DKSecurity& s = *state;
  // Version 3 is written as 2. The revisions follow: 1 gives 2, 2 gives 3, 4 gives 4 and 5 gives
  // 6.
  s.version = settings.version >= 5 ? 5 : settings.version == 3 ? 2 : settings.version;
  s.revision = s.version == 5 ? 6 : s.version == 1 ? 2 : s.version == 2 ? 3 : 4;
  s.streams = s.strings = s.files = s.version == 5                      ? DKCryptMethod::AESV3
                                    : s.version == 4 && settings.aes128 ? DKCryptMethod::AESV2
                                                                        : DKCryptMethod::RC4;
  // Before version 4 there is no such choice, and metadata are always encrypted.
  s.encryptMetadata = s.version < 4 || settings.encryptMetadata;
  // Bits 7, 8 and 13 to 32 are reserved and set, bits 1 and 2 are clear; revision 2 knows bits 3 to 6 only.
  s.permissions = static_cast<std::int32_t>(
      (static_cast<std::uint32_t>(settings.permissions) | 0xFFFFF0C0u | (s.revision == 2 ? 0xF00u : 0u)) & ~3u);
  s.ownerAccess = true;

  // Three outcomes: the chosen password, the loaded one, which may be unknown and stays unset, or
  // an empty one if the file was open.
  const auto choose = [loaded](const std::optional<istr>& chosen, const std::optional<istr> DKSecurity::*known) {
    return chosen ? chosen : loaded ? loaded->*known : istr();
  };
  s.userPassword = choose(settings.userPassword, &DKSecurity::userPassword);
  s.ownerPassword = choose(settings.ownerPassword, &DKSecurity::ownerPassword);
  // Choosing the known password again is no change. If the loaded one is unknown, any chosen one
  // counts as new, even if it happens to be the same.
  const bool keepsUser = loaded && (!settings.userPassword || settings.userPassword == loaded->userPassword);
  const bool keepsOwner = loaded && (!settings.ownerPassword || settings.ownerPassword == loaded->ownerPassword);
  // Comes after keepsOwner, which must compare what was really chosen. If the user password is
  // unknown, the owner's becomes unset here, and the key makers refuse if they need it.
  if (s.ownerPassword && s.ownerPassword->empty()) s.ownerPassword = s.userPassword;
  if (const int error = s.version == 5 ? makeNewKeys(s, loaded, keepsUser, keepsOwner)
                                       : makeOldKeys(s, loaded, keepsUser, keepsOwner, id))
    return error;
  out = std::move(state);
  return 0;
}

// Describes a state from dkSecurityCreate, where strings, streams and files share one method; so
// one filter is enough and EFF is not written.
DKDict* dkSecurityDict(const DKSecurity& s, DKDoc* doc, VNKChain& pool) {
  DKDict* dict = dkDictCreate(doc, pool);
  const auto text = [&](DKName key, const std::string& bytes) {
    // Leaves out OE, UE and Perms for versions before 5, where they are empty.
    if (!bytes.empty()) dkDictPut(dict, key, DKObj(dkStringCreate(pool, bytes, true)));
  };
  dkDictPut(dict, DKN.Filter, DKObj(DKN.Standard));
  dkDictPut(dict, DKN.V, DKObj(s.version));
  dkDictPut(dict, DKN.R, DKObj(s.revision));
  dkDictPut(dict, DKN.P, DKObj(static_cast<std::int64_t>(s.permissions)));
  text(DKN.O, s.O);
  text(DKN.U, s.U);
  text(DKN.OE, s.OE);
  text(DKN.UE, s.UE);
  text(DKN.Perms, s.perms);
  if (s.version < 4) {
    // Version 1 needs no Length, since 40 bits are the default.
    if (s.version > 1) dkDictPut(dict, DKN.Length, DKObj(static_cast<int>(s.key.size() * 8)));
    return dict;
  }
  const DKName standard = dkNameCreate("StdCF");
  DKDict* filter = dkDictCreate(doc, pool);
  dkDictPut(filter, DKN.Type, DKObj(DKN.CryptFilter));
  dkDictPut(filter, DKN.CFM,
            DKObj(dkNameCreate(s.version == 5                    ? "AESV3"
                               : s.streams == DKCryptMethod::RC4 ? "V2"
                                                                 : "AESV2")));
  // In bytes here, 16 or 32, but in bits in the dictionary itself, 128 or 256. isPlain accepts
  // this pair.
  dkDictPut(filter, DKN.Length, DKObj(static_cast<int>(s.key.size())));
  dkDictPut(filter, dkNameCreate("AuthEvent"), DKObj(dkNameCreate("DocOpen")));
  DKDict* filters = dkDictCreate(doc, pool);
  dkDictPut(filters, standard, DKObj(filter));
  dkDictPut(dict, DKN.CF, DKObj(filters));
  dkDictPut(dict, DKN.StmF, DKObj(standard));
  dkDictPut(dict, DKN.StrF, DKObj(standard));
  dkDictPut(dict, DKN.Length, DKObj(static_cast<int>(s.key.size() * 8)));
  if (!s.encryptMetadata) dkDictPut(dict, DKN.EncryptMetadata, DKObj(false));
  return dict;
}
