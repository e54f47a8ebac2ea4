// Signing: a field on a page, and a signature over the whole file that is made when the file is complete.
#pragma once

#include <memory>
#include <string>

#include "dkd/document/dkpage.h"
#include "dkd/security/dktrust.h"

class VNKProgress;

/// A certificate with its key, and the certificates that vouch for it.
class DKIdentity {
 public:
  ~DKIdentity();
  DKIdentity(const DKIdentity&) = delete;
  DKIdentity& operator=(const DKIdentity&) = delete;

  /// From a .p12 or .pfx file. Returns 0, `VNK_PERMISSION` for a wrong password, or another error code.
  static int Load(const std::string& path, const std::string& password, std::unique_ptr<DKIdentity>& identity);

  DKCertificate Describe() const;

  struct Keys;  ///< OpenSSL's
  const Keys& Get() const { return *keys_; }

 private:
  DKIdentity();
  std::unique_ptr<Keys> keys_;
};

/// How a document has to be saved when it is signed.
enum class DKSignRoad : std::uint8_t {
  Whole,   ///< there is no signature that could suffer
  Append,  ///< the earlier signatures stay valid
  Lose,    ///< they can't: ask first
};
DKSignRoad dkDocGetSignRoad(DKDoc* doc);

/// Signs the document with a field on a page (`rect` in the page's own space) and saves it. When that fails the file is
/// what it was, and the field is gone. Returns 0 or an error code.
int dkDocSign(DKPage* page, const Rect& rect, const DKIdentity& identity, const std::string& path,
              VNKProgress* progress = nullptr);
