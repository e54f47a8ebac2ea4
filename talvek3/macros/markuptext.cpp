#include "talvek3/macros/markuptext.h"

namespace {

constexpr ichar kFirstPrinted = 0x20, kDelete = 0x7F;

// Half a pair says nothing; U+FFFE and U+FFFF are no characters.
bool isWritten(char32_t c) {
  return (c >= kFirstPrinted || c == '\t' || c == '\n') && c != kDelete && (c < 0xD800 || c >= 0xE000) &&
         (c & 0xFFFE) != 0xFFFE;
}

// One or two code units, each with a "*" for programs that know no others than those of Windows-1252. It stands there
// by its code: some programs take letters behind a plain one for a part of it.
void appendRTFUnits(std::string& out, istrview units) {
  for (const ichar c : units) out += "\\u" + std::to_string(static_cast<std::int16_t>(c)) + "\\'2a";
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
