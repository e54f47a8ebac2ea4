// Commands that tell and change formats of text.
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <vector>

#include "corvan2/flow/frames/beginedit.h"
#include "corvan2/flow/stories.h"
#include "dkd/document/dkpage.h"
#include "dkd/edit/dkselformat.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkvispaint.h"
#include "global/vnkerror.h"
#include "global/vnkutils.h"
#include "tests/driver/commands.h"

namespace {

// ---- Telling

std::string colourText(const DKTLPaint& paint) {
  // readPaint understands both forms, so a colour that `formats` prints can be given back to
  // `format`.
  return paint.on ? "#" + writeColour(paint.colour.rgb()) : "none";
}

// Font and size, and all else that isn't the usual.
std::string letterText(const DKTLFormat& format) {
  // Builds " key=value" pieces with the keys and units that readKey takes. A value that the format
  // doesn't hold is left out, as is one that equals the usual.
  std::string text;
  const auto add = [&](const char* key, const std::string& value) { text += std::string(" ") + key + "=" + value; };
  const auto addNumber = [&](const char* key, const std::optional<double>& value, double usual, double unit) {
    // The difference is measured in the unit that is shown, and 0.05 is half of the one decimal
    // that is printed. A letter space of 0.00004 is 0.04 thousandths and is left out; 0.02 is
    // shown as 20.
    if (value && std::abs(*value - usual) * unit >= 0.05) add(key, vnkFtoa(*value * unit, 1));
  };
  if (format.font) {
    // The tag of an embedded subset is cut off, so ABCDEF+Times is listed as Times. A font without
    // a base name shows as "-".
    const DKName name = (*format.font)->baseFont();
    add("font", name ? std::string(stripSubsetTag(name->view())) : "-");
  }
  if (format.size) add("size", vnkFtoa(*format.size, 1));
  if (format.bold.value_or(false)) add("bold", "1");
  if (format.italic.value_or(false)) add("italic", "1");
  if (format.underline && format.underline->on) add("underline", "1");
  if (format.strike && format.strike->on) add("strike", "1");
  if (format.script.value_or(0) != 0) add("script", std::to_string(*format.script));
  // The rise is told only for letters that are neither raised nor lowered as a script; for those
  // the script entry stands alone.
  if (format.script.value_or(0) == 0) addNumber("rise", format.rise, 0, 100);
  addNumber("letterspace", format.letterSpace, 0, 1000);
  addNumber("wordspace", format.wordSpace, 0, 1000);
  addNumber("scale", format.scale, 1, 100);
  if (format.fill && colourText(*format.fill) != "#000000") add("fill", colourText(*format.fill));
  if (format.stroke && format.stroke->on) add("stroke", colourText(*format.stroke));
  addNumber("linewidth", format.lineWidth, 1, 1);
  return text;
}

// Each run of words that look alike, in a line below its paragraph, without the label of a list. Only words have
// letters that are set wide.
void printLetters(DKTLStory& story, std::uint32_t first, std::uint32_t end) {
  while (first < end && story.chars[first].flags & DKTL_LABEL) ++first;
  // from is where the run that isn't printed yet begins, and look is its format. print writes the
  // run up to its argument and moves from there, so a call with nothing in between writes no line.
  std::uint32_t from = first;
  std::string look;
  const auto print = [&](std::uint32_t to) {
    if (to > from) std::printf(" %s\t%s\n", look.c_str(), istrtoUTF8(dkTLGetStr(story, from, to)).c_str());
    from = to;
  };
  constexpr std::uint16_t kWhite = DKTL_GAP | DKTL_BLANK;
  for (std::uint32_t at = first; at < end;) {
    std::uint32_t next = at + 1;
    // A piece goes on while the style stays the same and ends behind the first white character:
    // "red fox" in one style gives "red " and "fox". Each piece can then be asked for its own
    // format.
    while (next < end && story.chars[next].style == story.chars[at].style && !(story.chars[next - 1].flags & kWhite))
      ++next;
    DKTLFormat format = dkTLSelectGetFormat({&story, at, next});
    // Must come before letterText, or a difference in word space alone would split a run.
    format.wordSpace.reset();
    const std::string now = letterText(format);
    // A piece that begins with white never starts a new run; it stays with the word before it.
    // Otherwise blanks of another format would break up words that look alike.
    if (now != look && !(story.chars[at].flags & kWhite)) {
      print(at);
      look = now;
    }
    at = next;
  }
  print(end);
}

int formats(DKDoc* doc, const Options&, const Words& words) {
  return forEachPage(doc, words, 1, [&](DKPage* page, int index) {
    std::vector<DKTLStory*> stories;
    if (const int error = vnkPageBeginEdit(page, stories)) return error;
    for (DKTLStory* story : stories) {
      std::uint32_t first = 0;
      // The step moves first to the end of the paragraph just handled, which is where the next one
      // begins. It runs after continue as well, so skipped paragraphs don't upset the positions.
      for (std::size_t para = 0; para < story->paras.size(); first = story->paras[para++].end) {
        const DKTLLine& line = story->lines[dkTLLineOf(*story, {first, false})];
        // A paragraph is listed with the page on which its first line lies. Those that begin on
        // another page are passed over here.
        if (story->galleys[line.galley].page != page) continue;
        std::printf("%d paragraph\n", index + 1);
        // The end given here leaves out the paragraph's last character.
        printLetters(*story, first, story->paras[para].end - 1);
      }
    }
    return 0;
  });
}

// ---- Changing

DKTLPaint readPaint(DKPage* page, const std::string& value) {
  if (value == "none") return {false, {}};
  // The "#" may be missing. Digits are read as hex, and a value without any gives 0, which is
  // black.
  const unsigned long rgb = std::strtoul(value.substr(value.starts_with("#") ? 1 : 0).c_str(), nullptr, 16);
  // Takes the three bytes apart and brings them to 0 to 1: FF8000 gives 1, 128 / 255 = 0.502 and
  // 0.
  const double values[] = {static_cast<double>(rgb >> 16 & 255) / 255, static_cast<double>(rgb >> 8 & 255) / 255,
                           static_cast<double>(rgb & 255) / 255};
  return {true, dkPageMakeColour(page, DKColourSpace::Family::RGB, values)};
}

// False for a key that letters don't have.
bool readKey(DKPage* page, const std::string& key, const std::string& value, DKTLFormat& format) {
  double number = 0;
  // When the value doesn't begin with a number, from_chars leaves the 0 from above. That is
  // harmless for fonts and colours, which read the value themselves, but "bold=yes" switches bold
  // off.
  std::from_chars(value.data(), value.data() + value.size(), number);
  if (key == "font") {
    format.font = dkDocGetFontByName(page->doc, value);
  } else if (key == "size") {
    format.size = number;
  } else if (key == "bold") {
    format.bold = number != 0;
  } else if (key == "italic") {
    format.italic = number != 0;
  } else if (key == "underline") {
    format.underline = {.on = number != 0};
  } else if (key == "strike") {
    format.strike = {.on = number != 0};
  } else if (key == "script") {
    format.script = static_cast<int>(number);
  } else if (key == "rise") {
    // Undoes the units of letterText: rise and scale are in hundredths, the spaces in thousandths.
    // "rise=20" is stored as 0.2.
    format.rise = number / 100;
  } else if (key == "letterspace") {
    format.letterSpace = number / 1000;
  } else if (key == "wordspace") {
    format.wordSpace = number / 1000;
  } else if (key == "scale") {
    format.scale = number / 100;
  } else if (key == "fill") {
    format.fill = readPaint(page, value);
  } else if (key == "stroke") {
    format.stroke = readPaint(page, value);
  } else if (key == "linewidth") {
    format.lineWidth = number;
  } else {
    return false;
  }
  return true;
}

int format(DKDoc* doc, const Options&, const Words& words) {
  DKTLSelection range;
  if (const int error = selectWords(doc, words, range)) return error;
  DKPage* page = findPage(doc, words[2]);
  for (std::size_t i = 4; i < words.size(); ++i) {  // one after the other, as people do it
    const auto [key, value] = readKeyValue(words[i]);
    // Starts empty for each word, so one step sets one property and leaves the others of the
    // letters alone.
    DKTLFormat letters;
    if (!readKey(page, key, value, letters)) return usage();
    // The outer test asks if the key was "font", the inner one if a font was found; readKey stores
    // the result of the lookup even when it is null.
    if (letters.font && !*letters.font) return vnkErrorSet(VNK_NOT_AVAILABLE, "Font %s not available", value.c_str());
    istr missing;
    const auto set = [&](DKTLStory&) { return dkTLSelectSetFormat(range, letters, &missing); };
    // Each key is a change of its own on the same range. An error ends the command before saving,
    // even if earlier keys were already applied in memory.
    if (const int error = vnkChangeStory(*range.story, set)) return error;
  }
  return dkDocSave(doc, words[1]);
}

const DriverCommand kFormats("formats FILE [FIRST [LAST]]", 1, 3, formats);
const DriverCommand kFormat(
    "format IN OUT PAGE WORDS KEY=VALUE ...\n"
    "         font size bold italic underline strike script rise letterspace wordspace scale fill stroke linewidth",
    5, 99, format);

}  // namespace
