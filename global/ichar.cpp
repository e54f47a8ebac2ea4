#include "global/ichar.h"

#include <unicode/uchar.h>
#include <unicode/ucnv.h>

#include <cstdio>

#include "global/vnkerror.h"

namespace {

void appendUTF8(std::string& out, char32_t c) {
  if (c < 0x80) {
    out += static_cast<char>(c);
  } else if (c < 0x800) {
    out += static_cast<char>(0xC0 | (c >> 6));
    out += static_cast<char>(0x80 | (c & 0x3F));
  } else if (c < 0x10000) {
    out += static_cast<char>(0xE0 | (c >> 12));
    out += static_cast<char>(0x80 | ((c >> 6) & 0x3F));
    out += static_cast<char>(0x80 | (c & 0x3F));
  } else {
    out += static_cast<char>(0xF0 | (c >> 18));
    out += static_cast<char>(0x80 | ((c >> 12) & 0x3F));
    out += static_cast<char>(0x80 | ((c >> 6) & 0x3F));
    out += static_cast<char>(0x80 | (c & 0x3F));
  }
}

// The length of a sequence by its first byte, 0 for a byte that begins none.
std::size_t sequenceLength(unsigned char lead) {
  if (lead < 0x80) return 1;
  if (lead >= 0xC2 && lead < 0xE0) return 2;
  if (lead >= 0xE0 && lead < 0xF0) return 3;
  if (lead >= 0xF0 && lead < 0xF5) return 4;
  return 0;
}

class Converter {
 public:
  explicit Converter(const char* name) {
    UErrorCode status = U_ZERO_ERROR;
    converter_ = ucnv_open(name, &status);
    if (U_FAILURE(status))
      error_ = vnkErrorSet(VNK_NO_SUCH_OBJECT, "Encoding converter '%s' ICU_ERRCODE %d", name, status);
  }
  ~Converter() {
    if (converter_) ucnv_close(converter_);
  }
  Converter(const Converter&) = delete;
  Converter& operator=(const Converter&) = delete;
  int error() const { return error_; }
  UConverter* get() const { return converter_; }

 private:
  UConverter* converter_ = nullptr;
  int error_ = 0;
};

}  // namespace

void istrAppend(istr& text, char32_t c) {
  if (c < 0x10000) {
    text += static_cast<ichar>(c);
  } else if (c <= 0x10FFFF) {
    text += static_cast<ichar>(0xD7C0 + (c >> 10));
    text += static_cast<ichar>(0xDC00 + (c & 0x3FF));
  } else {
    text += u'\uFFFD';
  }
}

char32_t istrNext(istrview text, std::size_t& at) {
  const ichar c = text[at++];
  if (isHighSurrogate(c) && at < text.size() && isLowSurrogate(text[at]))
    return 0x10000 + ((static_cast<char32_t>(c) - 0xD800) << 10) + (text[at++] - 0xDC00);
  return c;
}

std::string istrtoUTF8(istrview text) {
  std::string out;
  out.reserve(text.size());
  for (std::size_t at = 0; at < text.size();) appendUTF8(out, istrNext(text, at));
  return out;
}

istr utf8toistr(std::string_view text) {
  istr out;
  out.reserve(text.size());
  for (std::size_t at = 0; at < text.size();) {
    const auto lead = static_cast<unsigned char>(text[at]);
    const std::size_t length = sequenceLength(lead);
    bool sound = length > 0 && at + length <= text.size();
    char32_t c = length > 1 ? lead & (0x7F >> length) : lead;
    for (std::size_t i = 1; sound && i < length; ++i) {
      const auto next = static_cast<unsigned char>(text[at + i]);
      sound = (next & 0xC0) == 0x80;
      c = (c << 6) | (next & 0x3F);
    }
    if (sound && !(length == 3 && c < 0x800) && !(length == 4 && (c < 0x10000 || c > 0x10FFFF))) {
      istrAppend(out, c);
      at += length;
    } else {
      out += lead;
      ++at;
    }
  }
  return out;
}

istr istrFromBytes(std::string_view bytes) {
  const auto byte = [&](std::size_t i) { return static_cast<unsigned char>(bytes[i]); };
  const bool big = bytes.size() >= 2 && byte(0) == 0xFE && byte(1) == 0xFF;
  const bool little = bytes.size() >= 2 && byte(0) == 0xFF && byte(1) == 0xFE;
  if (!big && !little) return istrFromLatin1(bytes);
  istr out;
  out.reserve(bytes.size() / 2);
  for (std::size_t i = 2; i + 1 < bytes.size(); i += 2)
    out += static_cast<ichar>(big ? byte(i) << 8 | byte(i + 1) : byte(i + 1) << 8 | byte(i));
  return out;
}

istr istrFromLatin1(std::string_view bytes) {
  istr out;
  out.reserve(bytes.size());
  for (const char c : bytes) out += static_cast<unsigned char>(c);
  return out;
}

std::string istrtoDump(istrview text) {
  std::string out;
  for (const ichar c : text) {
    if (c >= 0x20 && c < 0x7F) {
      out += static_cast<char>(c);
    } else if (c != 0xE000) {  // marks a line's end inside laid-out text
      char code[8];
      std::snprintf(code, sizeof code, "<%04x>", static_cast<unsigned>(c));
      out += code;
    }
  }
  return out;
}

int istrFromEncoding(std::string_view bytes, const char* encoding, istr& text) {
  const Converter converter(encoding);
  if (converter.error()) return converter.error();
  text.resize(bytes.size() * 2 + 1);  // no encoding yields more than two units a byte
  UErrorCode status = U_ZERO_ERROR;
  const int32_t length = ucnv_toUChars(converter.get(), text.data(), static_cast<int32_t>(text.size()), bytes.data(),
                                       static_cast<int32_t>(bytes.size()), &status);
  text.resize(U_FAILURE(status) ? 0 : static_cast<std::size_t>(length));
  return U_FAILURE(status) ? vnkErrorSet(VNK_INVALID_DATA, "Text is not in '%s'", encoding) : 0;
}

// The small letter, and one for those that are the same letter to who searches: the two sigmas, and the i with and
// without a dot, whose capitals differ between languages.
static int foldCase(ichar unit) {
  constexpr ichar kDottedCapital = 0x130, kDotless = 0x131;
  return unit == kDottedCapital || unit == kDotless ? u'i' : static_cast<int>(u_foldCase(unit, U_FOLD_CASE_DEFAULT));
}

int istricmp(istrview a, istrview b) {
  for (std::size_t i = 0; i < a.size() && i < b.size(); ++i) {
    const int difference = foldCase(a[i]) - foldCase(b[i]);
    if (difference) return difference;
  }
  return a.size() == b.size() ? 0 : a.size() < b.size() ? -1 : 1;
}

bool istrEqualNoCase(istrview a, istrview b) {
  return a.size() == b.size() && istricmp(a, b) == 0;
}

std::size_t istristr(istrview text, istrview part, std::size_t from) {
  if (part.empty()) return istrview::npos;
  for (std::size_t at = from; at + part.size() <= text.size(); ++at) {
    if (istricmp(text.substr(at, part.size()), part) == 0) return at;
  }
  return istrview::npos;
}
