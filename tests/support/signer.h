// People with keys and certificates, made for a test.
#pragma once

#include <memory>
#include <string>

#include "dkd/security/dkx509.h"

struct Person {
  std::unique_ptr<EVP_PKEY, DKRelease<EVP_PKEY_free>> key;
  X509Ptr certificate;

  std::string GetDer() const;
  /// As a .p12 file.
  void Write(const std::string& path, const char* password) const;
};

/// `usage` is what the certificate may serve for; "CA" vouches for others, "CA,serverAuth" for
/// servers only.
Person makePerson(const char* name, bool curve, const Person* issuer = nullptr, const char* usage = nullptr,
                  long days = 30);
