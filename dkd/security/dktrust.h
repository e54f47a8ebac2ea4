// Whom the user trusts: certificates that vouch for others, and those that stand for themselves.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "global/ichar.h"

/// Where trust in a certificate comes from.
enum class DKTrustGroup : std::uint8_t {
  None = 0,
  TrustList = 1,  ///< a public list
  EuropeanList = 2,
  UserAnchor = 3,
  System = 4,  ///< the system's certificates
  UserSelfSigned = 5,
  Personal = 6,  ///< the user's own
};

struct DKCertificate {
  std::string der;
  istr name, organisation, issuer;  ///< plain text, whatever it looks like
  std::int64_t from = 0, to = 0;    ///< seconds since 1970, UTC
  DKTrustGroup group = DKTrustGroup::None;
};

class SignatureTrust {
 public:
  SignatureTrust();
  ~SignatureTrust();
  SignatureTrust(const SignatureTrust&) = delete;
  SignatureTrust& operator=(const SignatureTrust&) = delete;

  /// Certificates from a file: DER, PEM or PKCS#7, whatever its name says. Returns 0 or an error code.
  int AddFile(const std::string& path, DKTrustGroup group);
  /// One certificate; false when the bytes are none.
  bool Add(std::string_view der, DKTrustGroup group);
  /// Those of a group, in the order in which they came.
  std::vector<DKCertificate> List(DKTrustGroup group) const;
  void Remove(DKTrustGroup group);
  /// A list of certificates that were taken back. It counts where its issuer is among those of a chain.
  bool AddRevocationList(std::string_view der);
  void ClearRevocationLists();
  void AddSystemAnchors();

  /// The lists that are kept in an XML file; what is not kept there stays. A missing file is one with empty lists, and
  /// after an error nothing has changed. Returns 0 or an error code.
  int Load(const std::string& path);
  int Save(const std::string& path) const;
  std::int64_t updated = 0;  ///< when the public lists were last brought up to date; 0: never

  struct Certificates;  ///< OpenSSL's
  const Certificates& Get() const { return *certificates_; }

 private:
  std::unique_ptr<Certificates> certificates_;
};
