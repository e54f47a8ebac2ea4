// The list is text, a font a line: its installed name, a colon, its other name. A file "ecnames.txt" in the folder for
// CMaps adds to it.

#include "dkd/font/dkfontaliases.h"

#include <algorithm>
#include <map>
#include <memory>

#include "dkd/document/dksettings.h"
#include "global/ichar.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"

namespace {

constexpr std::string_view kNames =
    "SimSun: 宋体\nNSimSun: 新宋体\nSimHei: 黑体\nKaiTi: 楷体\nKaiTi_GB2312: 楷体_GB2312\nFangSong: 仿宋\n"
    "FangSong_GB2312: 仿宋_GB2312\nMicrosoftYaHei: 微软雅黑\nDengXian: 等线\nLiSu: 隶书\nYouYuan: 幼圆\n"
    "STSong: 华文宋体\nSTHeiti: 华文黑体\nSTKaiti: 华文楷体\nSTFangsong: 华文仿宋\nSTZhongsong: 华文中宋\n"
    "STXihei: 华文细黑\nSTXingkai: 华文行楷\nSTXinwei: 华文新魏\nSTLiti: 华文隶书\n"
    "MingLiU: 細明體\nPMingLiU: 新細明體\nDFKai-SB: 標楷體\nMicrosoftJhengHei: 微軟正黑體\n"
    "MS-Mincho: ＭＳ 明朝\nMS-PMincho: ＭＳ Ｐ明朝\nMS-Gothic: ＭＳ ゴシック\nMS-PGothic: ＭＳ Ｐゴシック\n"
    "MS-UIGothic: MS UI Gothic\nMeiryo: メイリオ\nYuMincho: 游明朝\nYuGothic: 游ゴシック\n"
    "HiraMinPro-W3: ヒラギノ明朝 Pro W3\nHiraKakuPro-W3: ヒラギノ角ゴ Pro W3\n"
    "Batang: 바탕\nGulim: 굴림\nDotum: 돋움\nGungsuh: 궁서\nMalgunGothic: 맑은 고딕\n";

// Blanks may be written or left out.
istr withoutBlanks(istrview text) {
  istr result;
  std::copy_if(text.begin(), text.end(), std::back_inserter(result), [](ichar c) { return !vnkIsSpace(c); });
  return result;
}

class Aliases {
 public:
  explicit Aliases(const std::string& folder) : folder(folder) {
    read(kNames);
    std::string lines;
    if (!folder.empty() && vnkReadFile(vnkPathJoin(folder, "ecnames.txt"), lines) == 0) read(lines);
  }

  std::string_view Find(istrview alias) const {
    const auto found = installed_.find(withoutBlanks(alias));
    return found == installed_.end() ? std::string_view() : found->second;
  }

  const std::string folder;

 private:
  void read(std::string_view lines) {
    while (!lines.empty()) {
      const std::size_t end = std::min(lines.find('\n'), lines.size()), colon = lines.find(':');
      if (colon < end) {
        const std::string_view name = lines.substr(0, colon), alias = lines.substr(colon + 1, end - colon - 1);
        installed_.try_emplace(withoutBlanks(utf8toistr(alias)), name);
      }
      lines.remove_prefix(std::min(end + 1, lines.size()));
    }
  }

  std::map<istr, std::string> installed_;
};

const Aliases& aliases() {
  thread_local std::unique_ptr<const Aliases> known;
  const std::string& folder = dkSettings().cmapFolder;
  if (!known || known->folder != folder) known = std::make_unique<const Aliases>(folder);
  return *known;
}

}  // namespace

std::string dkECNameLookup(std::string_view alias) {
  return std::string(aliases().Find(utf8toistr(alias)));
}

bool dkECNameIsAlias(std::string_view name) {
  return !dkECNameLookup(stripSubsetTag(name)).empty();
}

std::string dkFontConvertCJKName(std::string_view name) {
  const auto isPlain = [](char c) { return static_cast<unsigned char>(c) < 0x7F; };
  if (std::all_of(name.begin(), name.end(), isPlain)) return std::string(name);
  const VNKErrorGuard guard;  // most attempts fail
  for (const char* encoding : {"GBK", "windows-31j", "Big5", "windows-949"}) {
    istr text;
    if (istrFromEncoding(name, encoding, text) != 0) continue;
    const std::string decoded = istrtoUTF8(text);
    if (dkECNameIsAlias(decoded.substr(0, decoded.find(',')))) return decoded;  // the style stands behind the comma
  }
  return std::string(name);
}
