/*
 * Hashes go through OpenSSL's EVP interface, while RC4 is written out by hand. For AES, sealing
 * pads the text, encrypts it and puts the vector in front; opening splits the vector off, decrypts
 * and cuts the padding. Both directions end in one helper that works on whole blocks. No state
 * outlives a call, and a failure in the library shows as an empty digest or cipher result, not as
 * an error code.
 */
#include "dkd/security/dkcrypto.h"

#include <openssl/evp.h>

#include <memory>
#include <numeric>
#include <utility>

#include "global/vnkutils.h"

namespace {

constexpr std::size_t kBlock = 16;

const unsigned char* raw(std::string_view bytes) {
  return reinterpret_cast<const unsigned char*>(bytes.data());
}

std::string digest(const EVP_MD* kind, std::string_view bytes) {
  std::string result(EVP_MAX_MD_SIZE, '\0');
  unsigned length = 0;
  if (EVP_Digest(bytes.data(), bytes.size(), reinterpret_cast<unsigned char*>(result.data()), &length, kind, nullptr) !=
      1)
    length = 0;
  result.resize(length);
  return result;
}

std::string aes(std::string_view key, std::string_view vector, std::string_view bytes, bool encrypt) {
  // Drops what fills no block: of 37 bytes, 37 / 16 * 16 = 32 remain.
  bytes = bytes.substr(0, bytes.size() / kBlock * kBlock);
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                EVP_CIPHER_CTX_free);
  // A key of 32 bytes selects AES-256. Any other length from 16 up uses its first 16 bytes for
  // AES-128, and shorter keys give an empty result. The vector has to hold 16 bytes, since only
  // its pointer is passed on.
  const EVP_CIPHER* cipher = key.size() == 32 ? EVP_aes_256_cbc() : EVP_aes_128_cbc();
  std::string result(bytes.size() + kBlock, '\0');
  int total = 0;
  if (key.size() < 16 || EVP_CipherInit_ex(context.get(), cipher, nullptr, raw(key), raw(vector), encrypt ? 1 : 0) != 1)
    return {};
  // With padding on, decryption would hold back the last block for a final call, which is never
  // made here.
  EVP_CIPHER_CTX_set_padding(context.get(), 0);
  // The library counts in int; large streams go through in pieces.
  constexpr std::size_t kPiece = std::size_t{1} << 30;
  // The pieces are multiples of the block size, so input and output share one offset, and the
  // context carries the chaining from piece to piece.
  for (std::size_t at = 0; at < bytes.size(); at += kPiece) {
    const std::string_view piece = bytes.substr(at, kPiece);
    int length = 0;
    if (EVP_CipherUpdate(context.get(), reinterpret_cast<unsigned char*>(result.data()) + at, &length, raw(piece),
                         static_cast<int>(piece.size())) != 1)
      return {};
    total += length;
  }
  result.resize(bytes.size());
  return total < 0 ? std::string() : result;
}

}  // namespace

std::string dkMD5(std::string_view bytes) {
  return digest(EVP_md5(), bytes);
}
std::string dkSHA(int bits, std::string_view bytes) {
  return digest(bits == 256 ? EVP_sha256() : bits == 384 ? EVP_sha384() : EVP_sha512(), bytes);
}

void dkRC4(std::string_view key, std::string& bytes) {
  // An empty key leaves the bytes as they are; the modulo below would divide by zero.
  if (key.empty()) return;
  unsigned char state[256];
  std::iota(std::begin(state), std::end(state), static_cast<unsigned char>(0));
  for (unsigned i = 0, j = 0; i < 256; ++i) {
    j = (j + state[i] + static_cast<unsigned char>(key[i % key.size()])) & 255;
    std::swap(state[i], state[j]);
  }
  unsigned i = 0, j = 0;
  for (char& c : bytes) {
    i = (i + 1) & 255;
    j = (j + state[i]) & 255;
    std::swap(state[i], state[j]);
    c = static_cast<char>(c ^ state[(state[i] + state[j]) & 255]);
  }
}

std::string dkAESEncrypt(std::string_view key, std::string_view vector, std::string_view bytes) {
  return aes(key, vector, bytes, true);
}
std::string dkAESDecrypt(std::string_view key, std::string_view vector, std::string_view bytes) {
  return aes(key, vector, bytes, false);
}

std::string dkAESSeal(std::string_view key, std::string_view bytes) {
  std::string vector(kBlock, '\0');
  vnkRandomBytes(vector.data(), vector.size());
  // From 1 to 16, so that the last byte can always tell the length: 20 bytes get 12 more, and 32
  // bytes get a whole block of 16.
  const std::size_t fill = kBlock - bytes.size() % kBlock;
  std::string padded(bytes);
  padded.append(fill, static_cast<char>(fill));
  return vector + dkAESEncrypt(key, vector, padded);
}

std::string dkAESOpen(std::string_view key, std::string_view bytes, bool* forgave) {
  // Only ever turned on, so one flag can gather the result of several calls if the caller starts
  // it as false.
  if (forgave) *forgave |= bytes.size() % kBlock != 0;  // some write nothing but the vector for an empty text
  if (bytes.size() < 2 * kBlock) return {};
  std::string plain = dkAESDecrypt(key, bytes.substr(0, kBlock), bytes.substr(kBlock));
  const std::size_t fill = plain.empty() ? 0 : static_cast<unsigned char>(plain.back());
  // The last byte alone decides what is cut: 12 removes 12 bytes, while 0 or 200 removes nothing
  // and the text stays whole.
  const bool padded = fill >= 1 && fill <= kBlock && fill <= plain.size();
  if (forgave) *forgave |= !padded || !plain.ends_with(std::string(fill, plain.back()));
  if (padded) plain.resize(plain.size() - fill);
  return plain;
}
