#include "global/xmltext.h"

namespace {

// Control characters, halves of a pair, and two that are no characters.
bool isForbidden(char32_t c) {
  return (c < 0x20 && c != '\t' && c != '\n' && c != '\r') || (c >= 0xD800 && c < 0xE000) || c == 0xFFFE || c == 0xFFFF;
}

const char* entityOf(char32_t c) {
  switch (c) {
    case '&':
      return "&amp;";
    case '<':
      return "&lt;";
    case '>':
      return "&gt;";
    case '"':
      return "&quot;";
    default:
      return nullptr;
  }
}

}  // namespace

void xmlAppendText(std::string& markup, istrview text) {
  std::size_t plain = 0;  // where the letters begin that need no care
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t start = at;
    const char32_t c = istrNext(text, at);
    const char* entity = entityOf(c);
    if (!entity && !isForbidden(c)) continue;
    markup += istrtoUTF8(text.substr(plain, start - plain));
    if (entity) markup += entity;
    plain = at;
  }
  markup += istrtoUTF8(text.substr(plain));
}

std::string xmlText(std::string_view text) {
  std::string markup;
  xmlAppendText(markup, utf8toistr(text));
  return markup;
}
