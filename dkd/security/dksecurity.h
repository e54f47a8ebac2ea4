// The standard security handler: reading encrypted files with either password, and writing them.
//
// RC4 with 40 to 128 bits, AES-128 and AES-256 (revisions 2 to 6). The file key follows from a password; each object's
// key follows from the file key.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "dkd/object/dkobj.h"

enum class DKCryptMethod : std::uint8_t { None, RC4, AESV2, AESV3 };

/// Bits of the permission word.
enum DKPermission : std::int32_t {
  DK_PERM_PRINT = 4,
  DK_PERM_MODIFY = 8,
  DK_PERM_COPY = 16,
  DK_PERM_ANNOTATE = 32,
  DK_PERM_FILL_FORMS = 256,
  DK_PERM_EXTRACT = 512,
  DK_PERM_ASSEMBLE = 1024,
  DK_PERM_PRINT_WELL = 2048,
};

struct DKCryptFilter {
  DKName name;
  DKCryptMethod method;
};

struct DKSecurity {
  int version = 0, revision = 0;
  DKCryptMethod streams = DKCryptMethod::None, strings = DKCryptMethod::None, files = DKCryptMethod::None;
  std::vector<DKCryptFilter> filters;
  std::string key;
  std::string O, U, OE, UE, perms;  ///< as they stand in the Encrypt dictionary
  std::string paddedUser;           ///< the bytes of the user password, which revisions 2 to 4 make the key of
  std::int32_t permissions = -4;
  bool encryptMetadata = true;
  bool forgave = false;                             ///< other programs may decrypt the file otherwise, or not at all
  bool ownerAccess = false;                         ///< the password was the owner's, which lifts all restrictions
  std::optional<istr> userPassword, ownerPassword;  ///< as far as they are known

  /// The key of the object that was asked for last: most objects hold many strings.
  mutable struct {
    DKRef ref = 0;
    DKCryptMethod method = DKCryptMethod::None;
    std::string key;
  } objectKey;
};

/// Reads an Encrypt dictionary and tries the password, first as the user's, then as the owner's. Returns 0, or 29
/// (VNK_MISMATCH) for a wrong password, or another error code for a handler that is not supported.
int dkSecurityLoad(const DKDict* encrypt, std::string_view id, istrview password, std::unique_ptr<DKSecurity>& out);

/// Whether a stream with this dictionary can be decrypted and encrypted. In a document of which only the attached files
/// are encrypted, these cannot before a password was given.
bool dkSecurityHasKey(const DKSecurity& security, const DKDict* dict);
/// Whether a stream is of the metadata that stand in the clear: not by what it calls itself alone, but as an object
/// names it.
bool dkSecurityLeavesOpen(const DKSecurity& security, const DKDict* dict);
/// `forgave` is set where other programs may find other bytes.
void dkSecurityDecryptString(const DKSecurity& security, DKRef ref, std::string& bytes, bool* forgave = nullptr);
void dkSecurityDecryptStream(const DKSecurity& security, DKRef ref, const DKDict* dict, std::string& bytes,
                             bool* forgave = nullptr);
/// The same for writing.
void dkSecurityEncryptString(const DKSecurity& security, DKRef ref, std::string& bytes);
void dkSecurityEncryptStream(const DKSecurity& security, DKRef ref, const DKDict* dict, std::string& bytes);

/// Tries a password as the owner's. Once it was right, the state has the owner's access and its key.
bool dkSecurityUnlock(DKSecurity& security, std::string_view id, istrview password);

/// What a user chooses for a file.
struct DKSecuritySettings {
  int version = 5;     ///< 0 open, 1 RC4 with 40 bits, 2 with 128 bits, 4 RC4 or AES with 128 bits, 5 AES with 256 bits
  bool aes128 = true;  ///< of version 4
  /// Those that are not set stay as they are in the file, known or not. Without an owner password the user's serves.
  std::optional<istr> userPassword, ownerPassword;
  std::int32_t permissions = -4;
  bool encryptMetadata = true;
};

/// The state for writing with these settings; `loaded` is that of the file so far, nullptr for an open one, and `id`
/// the first part of the file's ID. Returns 0, or 40 (VNK_PERMISSION) when the change needs a password that is not
/// known.
int dkSecurityCreate(const DKSecuritySettings& settings, const DKSecurity* loaded, std::string_view id,
                     std::unique_ptr<DKSecurity>& out);

/// The Encrypt dictionary that describes the state.
DKDict* dkSecurityDict(const DKSecurity& security, DKDoc* doc, VNKChain& pool);
