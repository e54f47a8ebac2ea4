/*
 * Reads an analysed page into words that can be compared with those of another document. Reader
 * goes through the galleys line by line, splits the text at blanks and where the size of the
 * letters changes, and joins what a hyphen has parted at a line end. Words refer to the shared
 * letters by place and length, and to the list of looks by index. Running lines are taken out of
 * the words into a list of their own. The keys ignore what programs tend to write differently,
 * such as hyphens and ligatures.
 */
#include "corvan2/doc/compare/comparedwords.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <unordered_map>

#include "corvan2/page/basics/vnkpage.h"
#include "corvan2/page/readpage.h"
#include "corvan2/page/vnkpagetext.h"
#include "dkd/font/dkfont.h"
#include "dkd/font/dkfontface.h"
#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/icharexpand.h"
#include "global/ichartype.h"

namespace {

bool isSameColour(const DKRGB& a, const DKRGB& b) {
  // Lets one step of 255 pass, but not two, so that rounding makes no difference.
  constexpr float kSeen = 1.5f / 255;
  return std::fabs(a.r - b.r) < kSeen && std::fabs(a.g - b.g) < kSeen && std::fabs(a.b - b.b) < kSeen;
}

// Signs that other programs write in another way.
ichar plainOf(ichar c) {
  return c == 0x02C6 ? u'^' : c == 0x02DC ? u'~' : c;
}

bool isHyphen(ichar c) {
  return c == u'-' || c == 0x00AD || c == 0x2010 || c == 0x2011;
}

class Reader {
 public:
  explicit Reader(const VNKPage& page) : page_(page), texts_(vnkPageGetLineTexts(page)) {}

  VNKComparedPage Run() {
    std::uint32_t para = 0;
    for (const VNKGalley& galley : page_.galleys) {
      auto end = galley.paras.begin();
      for (std::uint32_t i = 0; i < galley.lines.size(); ++i) {
        const VNKLine& line = page_.lines[galley.lines[i]];
        if (galley.running || line.running)
          addRunning(line, galley.lines[i], para);
        else
          add(line, galley.lines[i], para);
        for (; end != galley.paras.end() && end->end <= i + 1; ++end) ++para;
      }
      ++para;
      // A hyphen at the end of a galley does not reach into the next one, which may be another
      // text.
      parted_ = false;
    }
    out_.words.shrink_to_fit();
    out_.letters.shrink_to_fit();
    return std::move(out_);
  }

 private:
  // The line is added like any other, then its words are moved to the running entry, together with
  // the index at which they stood. Their letters stay in `out_.letters`, because the words still
  // point there.
  void addRunning(const VNKLine& line, std::uint32_t number, std::uint32_t para) {
    const DKPageText& text = texts_[number];
    if (text.text.empty()) return;
    const std::size_t before = out_.words.size();
    parted_ = false;
    add(line, number, para);
    // Its words leave the list below, so a hyphen at its end would join the next line to a wrong
    // word.
    parted_ = false;
    const auto first = out_.words.begin() + static_cast<std::ptrdiff_t>(before);
    out_.running.push_back(
        {text.text, boxOf(text, 0, text.text.size()), static_cast<std::uint32_t>(before), {first, out_.words.end()}});
    out_.words.erase(first, out_.words.end());
  }

  void add(const VNKLine& line, std::uint32_t number, std::uint32_t para) {
    const DKPageText& text = texts_[number];
    for (std::size_t first = 0; first < text.text.size();) {
      const std::size_t end = std::min(text.text.find(u' ', first), text.text.size());
      std::size_t last = end;  // the first dot of a dotted line may stand at the word before it
      while (line.leader && last > first && isLeader(text.text, last - 1, last)) --last;
      // Empty between two blanks, and for a run of nothing but leader dots; neither gives a word.
      while (first < last) {
        const std::size_t part = findPartEnd(text, first, last);
        addWord(text, first, part, line, number, para);
        first = part;
      }
      first = end + 1;
    }
    // A line that gave no word of its own must not open the last word of an earlier line for
    // joining.
    parted_ = line.hyphen && !out_.words.empty() && out_.words.back().line == number;
  }

  // The number of a note is a word of its own, wherever it stands.
  static std::size_t findPartEnd(const DKPageText& text, std::size_t first, std::size_t end) {
    constexpr double kOtherSize = 0.8;
    for (std::size_t i = first + 1; i < end; ++i) {
      const DKText *before = text.owners[i - 1], *after = text.owners[i];
      if (before == after || !before || !after || before->size == after->size) continue;
      const double one = dkTextGetSize(before), other = dkTextGetSize(after);
      // A 7 point number at a 12 point word is split off, as 7 is less than 9.6; 10 points beside
      // 12 are not.
      if (std::min(one, other) < kOtherSize * std::max(one, other)) return i;
    }
    return end;
  }

  static bool isLeader(istrview text, std::size_t first, std::size_t end) {
    return std::all_of(text.begin() + static_cast<std::ptrdiff_t>(first),
                       text.begin() + static_cast<std::ptrdiff_t>(end),
                       [](ichar c) { return c == u'.' || c == u'…' || c == u'·'; });
  }

  // What a line end has parted is one word again.
  void addWord(const DKPageText& text, std::size_t first, std::size_t end, const VNKLine& line, std::uint32_t number,
               std::uint32_t para) {
    const istrview letters = istrview(text.text).substr(first, end - first);
    const Rect place = boxOf(text, first, end);
    if (parted_) {
      parted_ = false;
      VNKComparedWord& word = out_.words.back();
      // The last letter stored is always the end of the last word, so this hits the right one.
      // "exam-" at 40 ends at 45; without the hyphen and with "ple" it ends at 47, so the length
      // is 7.
      out_.letters.pop_back();  // the hyphen
      out_.letters += letters;
      word.length = static_cast<std::uint32_t>(out_.letters.size()) - word.first;
      word.key = vnkComparedKey(istrview(out_.letters).substr(word.first));
      // The word keeps the line, look and shape of its first part; only the place of the second is
      // noted.
      word.rest = place;
      return;
    }
    VNKComparedWord word;
    word.first = static_cast<std::uint32_t>(out_.letters.size());
    word.length = static_cast<std::uint32_t>(letters.size());
    word.key = vnkComparedKey(letters);
    word.line = number;
    word.para = para;
    word.leader = line.leader;
    word.place = place;
    word.look = lookOf(text.owners[first]);
    word.shape = shapeOf(text, first, end);
    out_.letters += letters;
    out_.words.push_back(word);
  }

  // Copies by other programs may say that a sign is another letter, and show the same one: numbers of notes, mostly. So
  // words at the beginning of an object are known by their outlines too. 0 for all others.
  static std::uint32_t shapeOf(const DKPageText& text, std::size_t first, std::size_t end) {
    // The word begins within an object, so it has no shape.
    if (first > 0 && text.owners[first - 1] == text.owners[first]) return 0;
    std::uint32_t sum = 1;
    while (first < end) {
      const DKText* owner = text.owners[first];
      std::size_t count = 0;
      while (first < end && text.owners[first] == owner) ++first, ++count;
      // One letter without an owner or an outline leaves the whole word without a shape, since a
      // sum over a part of it could match by chance.
      if (!owner || !addShape(owner, count, sum)) return 0;
    }
    return sum;
  }

  // Of the first letters that an object shows.
  static bool addShape(const DKText* text, std::size_t count, std::uint32_t& sum) {
    const auto mix = [&sum](double value) {
      // Multiplying after each value makes the order count, so the same glyphs in another order
      // give another sum.
      sum = (sum ^ static_cast<std::uint32_t>(std::lround(value))) * 0x01000193;
    };
    for (std::uint32_t i = 0; i < text->pieceCount; ++i) {
      const std::string_view bytes(text->pieces[i].bytes, text->pieces[i].length);
      for (std::size_t at = 0; at < bytes.size() && count > 0; --count) {
        const DKFontChar c = text->font->Next(bytes, at);
        const DKFontGlyph glyph = text->font->Glyph(c.code, c.length);
        if (!glyph.face) return false;
        // Begins inside out, so that the first point between -1 and 1 sets all four sides. A glyph
        // without points keeps these values and still counts.
        Rect box{-1, 1, 1, -1};
        for (const Point& point : glyph.face->Outline(glyph.glyph).points)
          box = {std::max(box.top, point.y), std::min(box.left, point.x), std::min(box.bottom, point.y),
                 std::max(box.right, point.x)};
        // Rounded to hundredths, so that small differences between copies of a font mostly vanish.
        for (const double side : {box.top, box.left, box.bottom, box.right}) mix(side * 100);
      }
    }
    // Fails when the object shows fewer codes than it has letters here, since they cannot be
    // matched one to one then.
    return count == 0;
  }

  // Letters with an empty box are passed over, so that they do not stretch the result. It is empty
  // if all of them are.
  static Rect boxOf(const DKPageText& text, std::size_t first, std::size_t end) {
    Rect box;
    for (; first < end; ++first) {
      if (!rectIsEmpty(text.boxes[first]))
        box = rectIsEmpty(box) ? text.boxes[first] : rectUnion(box, text.boxes[first]);
    }
    return box;
  }

  // The answer is kept for each text object, and family and style for each font, as many words
  // share them. Text without an owner gets the default look.
  std::uint16_t lookOf(const DKText* text) {
    const auto [known, fresh] = looks_.try_emplace(text, std::uint16_t{0});
    if (!fresh) return known->second;
    VNKComparedLook look;
    if (text) {
      const auto [font, newFont] = fonts_.try_emplace(text->font);
      if (newFont) {
        const std::string& name = dkFontGetName(text->font);
        // What else the file says of its fonts is written anew by each program.
        font->second = {dkFontFamilyKey(name), static_cast<int>(dkFontGetStyleCode(std::string_view(name)))};
      }
      std::tie(look.family, look.style) = font->second;
      look.size = dkTextGetSize(text);
      // Mode 2 does both. Modes above it count as neither, and then vnkIsSameLook compares no
      // colours.
      look.filled = text->mode == 0 || text->mode == 2;
      look.stroked = text->mode == 1 || text->mode == 2;
      look.fill = text->gstate->fill.rgb();
      look.stroke = text->gstate->stroke.rgb();
    }
    // Sameness allows for small differences, so the looks cannot be found by a key and are
    // searched from the first on.
    const auto same = std::find_if(out_.looks.begin(), out_.looks.end(),
                                   [&](const VNKComparedLook& each) { return vnkIsSameLook(each, look); });
    const auto place = static_cast<std::size_t>(same - out_.looks.begin());
    if (same == out_.looks.end()) out_.looks.push_back(std::move(look));
    // The index has 16 bits; looks beyond its range all share the last value instead of wrapping
    // round to the first ones.
    return known->second = static_cast<std::uint16_t>(std::min<std::size_t>(place, UINT16_MAX));
  }

  const VNKPage& page_;
  std::vector<DKPageText> texts_;
  std::unordered_map<const DKText*, std::uint16_t> looks_;
  std::unordered_map<const DKFont*, std::pair<std::string, int>> fonts_;  // family and style
  VNKComparedPage out_;
  // The last word ends in a line-end hyphen and waits for its other half.
  bool parted_ = false;
};

}  // namespace

// Not transitive: sizes 10 and 10.08 are the same, as are 10.08 and 10.16, but 10 and 10.16 are
// not. Colours count only where they are painted.
bool vnkIsSameLook(const VNKComparedLook& a, const VNKComparedLook& b) {
  return a.filled == b.filled && a.stroked == b.stroked && a.style == b.style && std::fabs(a.size - b.size) <= 0.1 &&
         a.family == b.family && (!a.filled || isSameColour(a.fill, b.fill)) &&
         (!a.stroked || isSameColour(a.stroke, b.stroke));
}

// "co-operate" and "cooperate" have the same key, and a ligature counts as its letters. Capitals
// still differ from small letters. A word of hyphens alone keeps the start value.
std::uint64_t vnkComparedKey(istrview letters) {
  std::uint64_t key = 0xCBF29CE484222325;
  const auto add = [&key](ichar c) { key = (key ^ c) * 0x100000001B3; };
  for (const ichar c : letters) {
    if (isHyphen(c) || vnkIsSpace(char32_t{c})) continue;
    const istrview parts = c >= 0xFB00 && c < 0xFB07 ? ligatureText(char32_t{c}) : istrview();
    for (const ichar each : parts) add(each);
    if (parts.empty()) add(plainOf(c));
  }
  return key;
}

VNKComparedPage vnkPageReadCompared(DKPage* page) {
  // Reader only refers to the analysed page, which is a temporary and lives until the end of this
  // statement. So Run has to be called within it.
  VNKComparedPage read = Reader(vnkPageAnalyse(page)).Run();
  const DKPageContent* content = dkPageGetContent(page);
  read.complete = content->complete;
  // Objects but no text at all; a page without objects is empty, not scanned.
  read.scanned = read.words.empty() && read.running.empty() && content->root->first;
  return read;
}
