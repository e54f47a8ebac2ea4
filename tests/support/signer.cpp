/*
 * Makes a key and an X.509 certificate in memory, signed by the key of the issuer or, without one,
 * by its own. An issuer therefore has to be made before those it vouches for. The result can be
 * handed out as DER bytes or as a file with a password.
 */
#include "tests/support/signer.h"

#include <openssl/pkcs12.h>
#include <openssl/rsa.h>
#include <openssl/x509v3.h>

std::string Person::GetDer() const {
  return dkX509Describe(certificate.get()).der;
}

void Person::Write(const std::string& path, const char* password) const {
  PKCS12* file = PKCS12_create(password, "", key.get(), certificate.get(), nullptr, 0, 0, 0, 0, 0);
  const BIOPtr out(BIO_new_file(path.c_str(), "wb"));
  i2d_PKCS12_bio(out.get(), file);
  PKCS12_free(file);
  BIO_flush(out.get());
}

Person makePerson(const char* name, bool curve, const Person* issuer, const char* usage, long days) {
  Person person;
  person.key.reset(curve ? EVP_EC_gen("P-256") : EVP_RSA_gen(2048));
  person.certificate.reset(X509_new());
  X509* x = person.certificate.get();
  static long serial = 0;
  // Counted from zero: 2 means version 3, which extensions need.
  X509_set_version(x, 2);
  ASN1_INTEGER_set(X509_get_serialNumber(x), ++serial);
  // The start lies 60 days back, so negative days above -60 make a certificate that has run out:
  // -10 ended ten days ago.
  X509_gmtime_adj(X509_getm_notBefore(x), -60 * 24 * 3600);
  X509_gmtime_adj(X509_getm_notAfter(x), days * 24 * 3600);
  X509_set_pubkey(x, person.key.get());
  X509_NAME_add_entry_by_txt(X509_get_subject_name(x), "CN", MBSTRING_UTF8,
                             reinterpret_cast<const unsigned char*>(name), -1, -1, 0);
  // Without an issuer this copies its own subject, which must be set by now.
  X509_set_issuer_name(x, X509_get_subject_name(issuer ? issuer->certificate.get() : x));
  const bool vouches = usage && std::string_view(usage).starts_with("CA");
  const auto extend = [&](int nid, const char* value) {
    X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, nid, value);
    X509_add_ext(x, extension, -1);
    X509_EXTENSION_free(extension);
  };
  if (vouches) extend(NID_basic_constraints, "critical,CA:TRUE");
  if (usage && !vouches) extend(NID_ext_key_usage, usage);
  // After "CA" comes either the end of the text or a comma; "CA,serverAuth" from its fourth
  // character is "serverAuth".
  if (vouches && usage[2]) extend(NID_ext_key_usage, usage + 3);
  // Comes last, since the signature covers all that was set before.
  X509_sign(x, issuer ? issuer->key.get() : person.key.get(), EVP_sha256());
  return person;
}
