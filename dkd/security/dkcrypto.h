// The ciphers and digests that encrypted PDF files use.
#pragma once

#include <string>
#include <string_view>

std::string dkMD5(std::string_view bytes);
std::string dkSHA(int bits, std::string_view bytes);  ///< 256, 384 or 512

/// RC4 encrypts and decrypts alike. The system's library no longer offers it by default.
void dkRC4(std::string_view key, std::string& bytes);

/// AES in CBC mode without padding; a last part that fills no block is dropped.
std::string dkAESEncrypt(std::string_view key, std::string_view vector, std::string_view bytes);
std::string dkAESDecrypt(std::string_view key, std::string_view vector, std::string_view bytes);

/// AES data of strings and streams: a random vector, then the padded text. `forgave` is set where other programs may
/// keep odd padding, or more than it.
std::string dkAESSeal(std::string_view key, std::string_view bytes);
std::string dkAESOpen(std::string_view key, std::string_view bytes, bool* forgave = nullptr);
