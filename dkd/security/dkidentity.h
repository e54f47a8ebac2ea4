// Who signs: a certificate with its key, from a file or from a card in a reader.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "dkd/security/dktrust.h"

class DKIdentity {
 public:
  ~DKIdentity();
  DKIdentity(const DKIdentity&) = delete;
  DKIdentity& operator=(const DKIdentity&) = delete;

  /// From a .p12 or .pfx file. Returns 0, `VNK_PERMISSION` for a wrong password, or another error code.
  static int Load(const std::string& path, const std::string& password, std::unique_ptr<DKIdentity>& identity);

  /// Writes a new key with a certificate that only its owner vouches for. Returns 0 or an error code.
  static int Create(const std::string& path, const std::string& name, const std::string& password);

  /// Those of a folder whose files open without a password.
  static std::vector<std::unique_ptr<DKIdentity>> FindInFolder(const std::string& folder);
  /// Those on the cards that are in a reader now. They can't sign before they are unlocked.
  static std::vector<std::unique_ptr<DKIdentity>> FindOnCards();
  bool IsLocked() const;
  /// The reader has keys of its own for the PIN.
  bool HasOwnKeys() const;
  /// Returns 0, `VNK_PERMISSION` for a wrong PIN, or another error code.
  int Unlock(const std::string& pin);

  DKCertificate Describe() const;

  struct Keys;  ///< OpenSSL's
  const Keys& Get() const { return *keys_; }

 private:
  DKIdentity();
  std::unique_ptr<Keys> keys_;
};
