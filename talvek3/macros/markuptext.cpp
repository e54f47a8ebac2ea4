#include "talvek3/macros/markuptext.h"

using namespace std::string_view_literals;

namespace {

constexpr ichar kFirstPrinted = 0x20, kDelete = 0x7F;

// Half a pair says nothing; U+FFFE and U+FFFF are no characters.
bool isWritten(char32_t c) {
  return (c >= kFirstPrinted || c == '\t' || c == '\n') && c != kDelete && (c < 0xD800 || c >= 0xE000) &&
         (c & 0xFFFE) != 0xFFFE;
}

// The byte that a letter has in Windows-1252; 0 for none.
int byteOf(ichar c) {
  constexpr int kFirst = 0x80, kFirstSame = 0xA1;
  constexpr istrview kOthers =
      u"\u20AC\0\u201A\u0192\u201E\u2026\u2020\u2021\u02C6\u2030\u0160\u2039\u0152\0\u017D\0"
      u"\0\u2018\u2019\u201C\u201D\u2022\u2013\u2014\u02DC\u2122\u0161\u203A\u0153\0\u017E\u0178"sv;
  if (c >= kFirstSame && c <= 0xFF) return c;
  const std::size_t at = c ? kOthers.find(c) : istr::npos;
  return at == istr::npos ? 0 : kFirst + static_cast<int>(at);
}

// One or two code units, each with what programs show that know nothing but Windows-1252: the letter itself or a "*".
// That stands there by its code, too: some programs take letters behind a plain one for a part of it.
void appendRTFUnits(std::string& out, istrview units) {
  constexpr char kDigits[] = "0123456789abcdef";
  for (const ichar c : units) {
    const int own = byteOf(c), byte = own ? own : '*';
    out += "\\u" + std::to_string(static_cast<std::int16_t>(c)) + "\\'" + kDigits[byte >> 4] + kDigits[byte & 15];
  }
}

void appendRTF(std::string& out, istrview units, char32_t c) {
  if (c == '\\' || c == '{' || c == '}') out += '\\';
  if (c == '\t')
    out += "\\tab ";
  else if (c == '\n')
    out += ' ';
  else if (c < kDelete)
    out += static_cast<char>(c);
  else if (c == 0xA0)
    out += "\\~";
  else
    appendRTFUnits(out, units);
}

const char* entityOf(char32_t c) {
  return c == '&'    ? "&amp;"
         : c == '<'  ? "&lt;"
         : c == '>'  ? "&gt;"
         : c == '"'  ? "&quot;"
         : c == 0xA0 ? "&nbsp;"
                     : nullptr;
}

}  // namespace

MarkupForm markupFindForm(std::string_view name) {
  return name == "HTML" ? MarkupForm::HTML : name == "RTF" ? MarkupForm::RTF : MarkupForm::Plain;
}

void markupAppendText(std::string& out, istrview text, MarkupForm form) {
  std::size_t plain = 0;  // where the letters begin that stay as they are
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t start = at;
    const char32_t c = istrNext(text, at);
    const char* entity = form == MarkupForm::HTML ? entityOf(c) : nullptr;
    if (isWritten(c) && !entity && form != MarkupForm::RTF) continue;
    out += istrtoUTF8(text.substr(plain, start - plain));
    plain = at;
    if (entity)
      out += entity;
    else if (isWritten(c))
      appendRTF(out, text.substr(start, at - start), c);
  }
  out += istrtoUTF8(text.substr(plain));
}

std::string markupText(istrview text, MarkupForm form) {
  std::string out;
  markupAppendText(out, text, form);
  return out;
}
