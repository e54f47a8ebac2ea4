#include "dkd/font/dkfontremap.h"

#include <atomic>

#include "dkd/document/dksettings.h"
#include "dkd/font/dkfontlist.h"
#include "global/vnkerror.h"

void DKFontEncodingMap::touch() {
  static std::atomic<std::uint64_t> last = 0;
  version_ = ++last;
}

void DKFontEncodingMap::Set(const std::string& font, std::uint32_t code, istrview text) {
  fonts_[font][code] = text;
  touch();
}

void DKFontEncodingMap::Remove(const std::string& font) {
  fonts_.erase(font);
  touch();
}

const DKCodeTexts* DKFontEncodingMap::Find(const std::string& font) const {
  const auto found = fonts_.find(font);
  return found == fonts_.end() ? nullptr : &found->second;
}

int dkFontUpdateEncoding(DKFont* font) {
  const DKFontEncodingMap* map = dkSettings().fontEncodingMap.get();
  if (!map || !map->Find(dkFontGetName(font))) return VNK_CANCEL;
  if (font->kind() == DKFont::Kind::Simple && !font->face())
    return vnkErrorSet(VNK_DOES_NOT_EXIST, "RawFont not loaded for font");
  dkFontRefreshToUnicode(font);
  return 0;
}
