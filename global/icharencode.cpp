#include "global/icharencode.h"

#include <unicode/ucnv.h>
#include <unicode/ucnv_cb.h>

#include <memory>

#include "global/vnkerror.h"

namespace {

// ICU asks for what it can't write; other reasons are its own.
void writeLacking(const void* context, UConverterFromUnicodeArgs* arguments, const UChar*, int32_t, UChar32 character,
                  UConverterCallbackReason reason, UErrorCode* status) {
  if (reason > UCNV_IRREGULAR) return;
  *status = U_ZERO_ERROR;
  const istr text = utf8toistr(
      (*static_cast<const std::function<std::string(char32_t)>*>(context))(static_cast<char32_t>(character)));
  const UChar* start = text.data();
  ucnv_cbFromUWriteUChars(arguments, &start, start + text.size(), 0, status);
}

}  // namespace

int istrToEncoding(std::string_view utf8, const char* encoding, const std::function<std::string(char32_t)>& lacking,
                   std::string& bytes) {
  UErrorCode status = U_ZERO_ERROR;
  const std::unique_ptr<UConverter, void (*)(UConverter*)> converter(ucnv_open(encoding, &status), ucnv_close);
  if (U_FAILURE(status)) return vnkErrorSet(VNK_NOT_AVAILABLE, "Encoding '%s'", encoding);
  ucnv_setFromUCallBack(converter.get(), writeLacking, &lacking, nullptr, nullptr, &status);
  const istr text = utf8toistr(utf8);
  const UChar* from = text.data();
  char part[1 << 14];
  do {
    status = U_ZERO_ERROR;
    char* to = part;
    ucnv_fromUnicode(converter.get(), &to, part + sizeof part, &from, text.data() + text.size(), nullptr, true,
                     &status);
    bytes.append(part, static_cast<std::size_t>(to - part));
  } while (status == U_BUFFER_OVERFLOW_ERROR);
  return U_FAILURE(status) ? vnkErrorSet(VNK_INVALID_DATA, "Text can't be written in '%s'", encoding) : 0;
}
