// Each text becomes a form of the size of its place. Its entry VelnoFields leads to what all forms of the text have in
// common, by which they are found again, and it knows its Bates number.
#include "dkd/form/dkheaderfooter.h"

#include <algorithm>
#include <array>
#include <map>
#include <tuple>

#include "dkd/content/dkformcreate.h"
#include "dkd/content/dkpageplace.h"
#include "dkd/content/dkpagestream.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfontcodes.h"
#include "dkd/font/dkfontembed.h"
#include "dkd/font/dkfontfind.h"
#include "dkd/font/dkfontlookup.h"
#include "dkd/font/dkfontnames.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/form/dkboxtext.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dktextchars.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

// The size that the place of a text has on a usual page. dkHeaderFooterGetRect takes less where
// the margins leave less.
constexpr double kWidth = 400, kHeight = 200;  // of a place, where the page has room
// Limits the zeros in front of a Bates number: batesDigits is clamped to it, so that an absurd
// setting can't make a text of millions of characters.
constexpr int kMostDigits = 100;
constexpr istrview kDigits = u"0123456789";

const DKName kFields = dkNameCreate("VelnoFields"), kBates = dkNameCreate("VelnoBates"),
             kPosition = dkNameCreate("Position");

// Relies on the order of the enum: the top positions are 2 to 4 and the bottom ones 5 to 7. A new
// position has to stand on its own side of BottomLeft.
bool isBottom(HeaderFooterItem::Position position) {
  return position >= HeaderFooterItem::BottomLeft;
}
// As Q has it: 0 left, 1 centred, 2 right.
int alignOf(HeaderFooterItem::Position position) {
  using Item = HeaderFooterItem;
  if (position == Item::TopCentre || position == Item::BottomCentre) return 1;
  return position == Item::TopRight || position == Item::BottomRight ? 2 : 0;
}

istr numberText(std::int64_t number) {
  return utf8toistr(std::to_string(number));
}

// ---- Macros

// What macros stand for on one page.
struct PageFacts {
  std::int64_t number;
  int pageCount;
  istr bates;
};

// A date of 0 means the present moment. The result is empty when the time can't be converted or
// the formatted date doesn't fit into the 100 bytes, because strftime then returns 0.
istr dateOf(const HeaderFooterRun& run) {
  const std::time_t now = run.date ? run.date : std::time(nullptr);
  std::tm local{};
  char text[100];
  const std::size_t length =
      localtime_r(&now, &local) ? std::strftime(text, sizeof text, run.dateFormat.c_str(), &local) : 0;
  return utf8toistr({text, length});
}

// Goes through the pieces once and appends the values to the result, so macros inside a value are
// not replaced again: a Bates prefix "[DATE]" stays as it is written. Brackets with an unknown
// name are kept as plain text.
istr textOn(const PageFacts& page, const HeaderFooterRun& run, istrview date, istrview text) {
  istr result;
  for (const istr& piece : dkHeaderSplitTextIntoMacros(text)) {
    if (piece == u"[PAGENUM]")
      result += vnkFieldMacroPageNumber(run, page.number, page.pageCount);
    else if (piece == u"[PAGECOUNT]")
      result += numberText(page.pageCount);
    else if (piece == u"[BATES]")
      result += page.bates;
    else if (piece == u"[DATE]")
      result += date;
    else if (piece == u"[DOCNUM]")
      result += numberText(run.docNumber);
    else if (piece == u"[DOCCOUNT]")
      result += numberText(run.docCount);
    else
      result += piece;
  }
  return result;
}

bool has(istrview text, istrview macro) {
  return text.find(macro) != text.npos;
}
// Whether it reads otherwise when pages were moved.
bool isNumbered(istrview text) {
  // Bates numbers, dates and document numbers don't count here. A text with none but these is
  // passed over by vnkFieldMacrosUpdate.
  return has(text, u"[PAGENUM]") || has(text, u"[PAGECOUNT]");
}

// ---- Fonts

// A font of that name which the document has may know a few letters only: an installed one of the same widths is
// better.
DKFont* fontOf(DKDoc* doc, const HeaderFooterItem& item) {
  const std::string name = item.font.empty() ? "Arial" : item.font, key = dkFontNameKey(name);
  DKFont* font = nullptr;
  if (dkInstalledFontsByFamily(key).empty() && dkInstalledFontsByName(key).empty()) {
    for (const std::string& family : dkFontStandInFamilies(name)) {
      if (!font) font = dkDocGetFontByName(doc, family, false);
    }
  }
  if (!font) font = dkDocGetFontByName(doc, name, false);
  // Text is laid out in horizontal lines, so a vertical font is replaced by the default one, just
  // like a font that was not found.
  return font && !font->vertical() ? font : dkDocGetDefaultFont(doc);
}

// ---- Forms

// The operators that say how letters are painted.
std::string paintOf(const std::string& fill, std::string stroke, double width) {
  if (stroke.empty()) return fill;
  // In PDF the operator in capitals sets the colour of outlines: "1 0 0 rg" becomes "1 0 0 RG".
  // After it come the line width and the mode, 1 Tr for outlines alone and 2 Tr for filled letters
  // with outlines.
  for (char& c : stroke) c = vnkToUpper(c);
  stroke += ' ';
  vnkAppendFixed(stroke, width, 3);
  return fill + '\n' + stroke + (fill.empty() ? " w 1 Tr" : " w 2 Tr");
}

class FormMaker {
 public:
  explicit FormMaker(DKDoc* doc) : doc_(doc) {}

  struct Style {
    DKFont* font;
    double size;
    std::string colour, stroke;
    double strokeWidth;
    HeaderFooterItem::Position position;
  };

  DKLookContent Lay(istrview text, const Style& style, Point size) const {
    DKBoxText how;
    // Without a width of its own the outline grows with the letters: at size 12 it is 0.4 points
    // wide.
    const double width = style.strokeWidth > 0 ? style.strokeWidth : style.size / 30;
    how.style = {"F", style.size, paintOf(style.colour, style.stroke, width)};
    how.font = style.font;
    how.align = alignOf(style.position);
    how.several = true;
    how.low = isBottom(style.position);
    DKLookContent look;
    constexpr double kOwnMargin = 2;  // that a text keeps from its box
    // The box is larger than the form by the margin on all four sides. The margin that the text
    // keeps thus falls outside, and the letters begin at the edge of the place itself.
    dkBoxTextAdd(doc_, text, how, {size.y + kOwnMargin, -kOwnMargin, -kOwnMargin, size.x + kOwnMargin}, look);
    return look;
  }

  // Adds a new form object on every call; sharing is up to the callers, who keep the returned
  // references in maps. The Bates number is stored as finished text, because vnkFieldMacrosUpdate
  // has to repeat it and can't work it out from the page.
  DKRef Store(const DKLookContent& look, Point size, DKRef fields, const istr& bates) {
    DKStream* form = dkFormCreate(doc_, {size.y, 0, 0, size.x}, {}, DKObj::Ref(ResourcesFor(look.fonts)), look.content);
    if (fields) dkDictPut(form->dict, kFields, DKObj::Ref(fields));
    if (!bates.empty()) dkDictPut(form->dict, kBates, DKObj(dkStringCreateText(doc_->pool, bates)));
    dkFormSetPlaced(form, DKPlaced::Header);
    return dkDocAddObj(doc_, DKObj(form));
  }

 private:
  DKRef ResourcesFor(const std::vector<DKLookContent::Font>& fonts) {
    // The key joins the resource names and object numbers of the fonts, as in "F 12 ". Looks with
    // the same fonts get the same resource dictionary instead of one per form.
    std::string key;
    for (const auto& font : fonts) key += font.name + ' ' + std::to_string(font.font->dict()->ref) + ' ';
    DKRef& ref = resources_[key];
    if (!ref) {
      DKDict* resources = dkDictCreate(doc_, doc_->pool);
      for (const auto& [name, font] : fonts) {
        DKDict* dict = font->dict();
        const DKRef own = dict->ref ? dict->ref : dkDocAddObj(doc_, DKObj(dict));
        dkDictPut(dkDictMakeDict(resources, DKN.Font), dkNameCreate(name), DKObj::Ref(own));
      }
      ref = dkDocAddObj(doc_, DKObj(resources));
    }
    return ref;
  }

  DKDoc* doc_;
  std::map<std::string, DKRef> resources_;
};

// ---- What the forms of a text have in common

// Each is read and written by the same name.
struct Fields {
  istr text, date;
  HeaderFooterRun run;
  FormMaker::Style style;
};

// The one list of names for writeFields and readFields, so that both keep to the same keys. A
// field of a new type needs a branch in both of their lambdas. Position and font are not in the
// list, as they need a conversion of their own.
template <class Entry>
void forEachField(Fields& fields, const Entry& entry) {
  entry("Text", fields.text);
  entry("Date", fields.date);
  entry("Format", fields.run.pageFormat);
  entry("Start", fields.run.startNumber);
  entry("DocNum", fields.run.docNumber);
  entry("DocCount", fields.run.docCount);
  entry("Size", fields.style.size);
  entry("Colour", fields.style.colour);
  entry("Stroke", fields.style.stroke);
  entry("StrokeWidth", fields.style.strokeWidth);
}

// Takes the fields by value, since forEachField wants them changeable for the sake of readFields.
// The date goes in as the text of the run's day, so a later update repeats that day.
DKRef writeFields(DKDoc* doc, Fields fields) {
  DKDict* dict = dkDictCreate(doc, doc->pool);
  const auto put = [&](const char* key, const auto& value) {
    using Value = std::decay_t<decltype(value)>;
    const DKName name = dkNameCreate(key);
    if constexpr (std::is_same_v<Value, istr>)
      dkDictPut(dict, name, DKObj(dkStringCreateText(doc->pool, value)));
    else if constexpr (std::is_same_v<Value, std::string>)
      dkDictPut(dict, name, DKObj(dkStringCreate(doc->pool, value)));
    else
      dkDictPut(dict, name, DKObj(value));
  };
  forEachField(fields, put);
  dkDictPut(dict, kPosition, DKObj(static_cast<int>(fields.style.position)));
  DKDict* font = fields.style.font->dict();
  dkDictPut(dict, DKN.Font, DKObj::Ref(font->ref ? font->ref : dkDocAddObj(doc, DKObj(font))));
  return dkDocAddObj(doc, DKObj(dict));
}

bool readFields(DKDoc* doc, const DKDict* dict, Fields& fields) {
  const auto get = [&](const char* key, auto& value) {
    using Value = std::decay_t<decltype(value)>;
    const DKObj found = dkDictGet(dict, dkNameCreate(key));
    if constexpr (std::is_same_v<Value, istr>)
      value = dkString2ichar(found.asString());
    else if constexpr (std::is_same_v<Value, std::string>)
      value = found.asString();
    else if constexpr (std::is_same_v<Value, double>)
      value = found.asReal();
    else
      value = static_cast<Value>(found.asInt());
  };
  forEachField(fields, get);
  for (std::string* colour : {&fields.style.colour, &fields.style.stroke}) {
    if (!colour->empty()) *colour = dkTextStyleRead(*colour).colour;  // operators from a file go no further
  }
  // The number comes from the file and may be anything. It is clamped before the cast, so that 0
  // becomes TopLeft and 99 becomes BottomCentre.
  const std::int64_t position = dkDictGetInt(dict, kPosition);
  fields.style.position = static_cast<HeaderFooterItem::Position>(
      std::clamp<std::int64_t>(position, HeaderFooterItem::TopLeft, HeaderFooterItem::BottomCentre));
  const DKObj* font = dkDictFind(dict, DKN.Font);
  fields.style.font = font ? dkDocGetFont(doc, *font) : nullptr;
  // Without a font or a text there is nothing to lay out, and the caller passes the form over.
  return fields.style.font && !fields.text.empty();
}

// ---- A run

bool isMeant(const HeaderFooterRun& run, int index) {
  // The index counts from 0 but even and odd go by page numbers from 1: index 1 is page 2 and thus
  // even.
  return run.pages == HeaderFooterRun::All || (index % 2 == 1) == (run.pages == HeaderFooterRun::Even);
}

class Stamper {
 public:
  // Members are set up in the order of their declaration: pages_ is copied first, and then the
  // parameter is moved into placer_. Were pages_ declared after placer_, it would copy an emptied
  // vector.
  Stamper(DKDoc* doc, HeaderFooterRun& run, std::vector<int> pages)
      : doc_(doc), run_(run), pages_(pages), placer_(doc, std::move(pages), DKPlaced::Header), maker_(doc) {}

  int Run(VNKProgress* progress) {
    if (const int error = placer_.Prepare(true, progress)) return error;
    date_ = dateOf(run_);
    for (const HeaderFooterItem& item : run_.items) {
      DKFont* font = fontOf(doc_, item);
      if (!font) return vnkErrorSet(VNK_NOT_AVAILABLE, "Font %s not available", item.font.c_str());
      // All that the texts of the run may need is embedded before the first one is laid out. The
      // names of macros are in it too, which costs a few letters at most; the digits are added
      // because numbers are not known yet.
      istr letters = item.text + date_ + run_.batesPrefix + run_.batesSuffix + utf8toistr(run_.pageFormat);
      if (dkFontIsFromFile(font)) dkFontEmbedCharacters(font, letters.append(kDigits));
      // One style per item in the same order, as Page looks it up by the item's index.
      styles_.push_back({font, item.size, item.colour, item.stroke, item.strokeWidth, item.position});
    }
    // Earlier forms go only after a font was found for all items, so that a missing font ends the
    // run with the old headers still there. The pages are prepared again because the removal has
    // changed them.
    if (TakeEarlierOnes()) {
      if (const int error = placer_.Prepare(true, nullptr)) return error;
    }
    for (const int index : pages_) {
      if (const int error = Page(index)) return error;
      // Counts after the page is done and whether or not a text shows the number. The count lives
      // in the caller's run: three pages from 7 on get 7, 8 and 9, and 10 is left for the next
      // document.
      ++run_.batesNumber;
    }
    return 0;
  }

 private:
  // Who corrects a header means the one at the same place, and who numbers pages again those numbers, wherever they
  // stand. Bates numbers name pages for good.
  bool TakeEarlierOnes() {
    const auto isMeant = [this](const DKStream* form) {
      const DKDict* common = dkDictGetDict(form->dict, kFields);
      if (!common) return false;
      const istr text = dkString2ichar(dkDictGet(common, dkNameCreate("Text")).asString());
      const bool numbers = isNumbered(text);
      // Old and new text must both be without Bates numbers and be of one kind, numbered or not. A
      // title at the top left thus survives a new "[PAGENUM]" there, while an old "[PAGENUM]" at
      // the bottom left goes when the same text is put at the bottom right.
      return !has(text, u"[BATES]") && std::ranges::any_of(run_.items, [&](const HeaderFooterItem& item) {
        const bool samePlace = dkDictGetInt(common, kPosition) == item.position;
        return !has(item.text, u"[BATES]") && isNumbered(item.text) == numbers &&
               (samePlace || (numbers && text == item.text));
      });
    };
    int count = 0;
    dkDocRemovePlaced(doc_, DKPlaced::Header, count, &pages_, isMeant);
    return count > 0;
  }

  int Page(int index) {
    const DKPage* page = dkDocGetPage(doc_, index);
    const double width = dkPageGetShownWidth(page), height = dkPageGetShownHeight(page);
    DKMatrix toPage;
    // The place is reckoned on the page as it is shown, turned if need be. The inverse matrix
    // leads from there back to the page's own coordinates.
    calcInverseMatrix(toPage, dkPageGetMatrix(page));
    // With a startNumber of 5 the page at index 2 is number 7. The page count is that of the whole
    // document, not of the run.
    const PageFacts facts{index + run_.startNumber, dkDocGetPageCount(doc_), vnkFieldMacroGenBatesNumber(run_)};
    for (std::size_t i = 0; i < run_.items.size(); ++i) {
      const HeaderFooterItem& item = run_.items[i];
      const Rect place = dkHeaderFooterGetRect(item, width, height);
      if (rectIsEmpty(place)) continue;
      const istr text = textOn(facts, run_, date_, item.text);
      // The finished text is part of the key, so a plain title is one form for all pages of a
      // size, while a page number makes one for each number. The item's index keeps equal texts of
      // different items apart, as their styles may differ.
      DKRef& form = forms_[{i, text, place.width(), place.height()}];
      if (!form) {
        const Point size{place.width(), place.height()};
        form = maker_.Store(maker_.Lay(text, styles_[i], size), size, FieldsOf(i),
                            has(item.text, u"[BATES]") ? facts.bates : istr());
      }
      // The form has its origin at its lower left corner: it is first moved to its place on the
      // shown page and then taken into the page's coordinates.
      const DKMatrix matrix = dkMatrixConcat(dkMatrixTranslation(place.left, place.bottom), toPage);
      if (const int error = placer_.Place(index, form, matrix, false, static_cast<int>(i))) return error;
    }
    return 0;
  }

  // Written when the first form of the item needs it, then shared by all of them. An item whose
  // place is empty on every page leaves nothing in the file.
  DKRef FieldsOf(std::size_t item) {
    DKRef& ref = fields_[item];
    if (!ref) ref = writeFields(doc_, {run_.items[item].text, date_, run_, styles_[item]});
    return ref;
  }

  DKDoc* doc_;
  HeaderFooterRun& run_;
  std::vector<int> pages_;
  DKPagePlacer placer_;
  FormMaker maker_;
  istr date_;
  std::vector<FormMaker::Style> styles_;
  std::map<std::size_t, DKRef> fields_;
  std::map<std::tuple<std::size_t, istr, double, double>, DKRef> forms_;
};

}  // namespace

// Joined again, the pieces give the text unchanged. "Page [PAGENUM] of" becomes "Page ",
// "[PAGENUM]" and " of". A second opening bracket starts a new piece, so "[[DATE]" gives "[" and
// "[DATE]"; brackets without a partner stay plain text.
std::vector<istr> dkHeaderSplitTextIntoMacros(istrview text) {
  std::vector<istr> pieces;
  std::size_t begin = 0;
  bool inside = false;
  const auto take = [&](std::size_t end) {
    if (end > begin) pieces.emplace_back(text.substr(begin, end - begin));
    begin = end;
  };
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (text[at] == u'[') {
      take(at);
      inside = true;
    } else if (text[at] == u']' && inside) {
      take(at + 1);
      inside = false;
    }
  }
  take(text.size());
  return pieces;
}

istr vnkFieldMacroGenBatesNumber(const HeaderFooterRun& run) {
  istr number = numberText(run.batesNumber);
  const auto digits = static_cast<std::size_t>(std::clamp(run.batesDigits, 0, kMostDigits));
  // Only fills up, never cuts: with 6 digits 42 becomes 000042, and 1234567 stays whole.
  if (number.size() < digits) number.insert(0, digits - number.size(), u'0');
  return run.batesPrefix + number + run.batesSuffix;
}

// Replaces the text by hand instead of passing the format to printf, so other percent signs and a
// third "%d" stay as they are. With 3 and 12, "%d / %d" becomes "3 / 12"; the search goes on
// behind the inserted digits.
istr vnkFieldMacroPageNumber(const HeaderFooterRun& run, std::int64_t number, int pageCount) {
  istr text = utf8toistr(run.pageFormat);
  std::size_t at = 0;
  for (const std::int64_t value : {number, std::int64_t{pageCount}}) {
    at = text.find(u"%d", at);
    if (at == text.npos) break;
    const istr digits = numberText(value);
    text.replace(at, 2, digits);
    at += digits.size();
  }
  return text;
}

Rect dkHeaderFooterGetRect(const HeaderFooterItem& wish, double width, double height) {
  // On a receipt the margins may be all there is: they leave room for a line and a few letters.
  constexpr double kLine = 1.5, kLetters = 4;  // sizes
  HeaderFooterItem item = wish;
  // Shrinks two opposite margins in proportion until they fit. On a page 60 high, with size 10 and
  // margins of 36, the room is 45: the factor is 0.625, both become 22.5, and 15 points are left
  // for a line.
  const auto squeeze = [](double& one, double& other, double room) {
    if (one + other <= room) return;
    const double factor = std::max(room, 0.0) / (one + other);
    one *= factor;
    other *= factor;
  };
  squeeze(item.top, item.bottom, height - kLine * item.size);
  squeeze(item.left, item.right, width - kLetters * item.size);
  const int align = alignOf(item.position);
  // Centred texts disregard the margins at the sides and sit in the middle of the page: at a width
  // of 595 the left edge is 97.5. The others have to fit between the margins.
  const double room = align == 1 ? width : width - item.left - item.right;
  const double w = std::clamp(kWidth, 0.0, std::max(room, 0.0));
  const double h = std::clamp(kHeight, 0.0, std::max(height - item.top - item.bottom, 0.0));
  const double left = align == 0 ? item.left : align == 1 ? (width - w) / 2 : width - item.right - w;
  const double bottom = isBottom(item.position) ? item.bottom : height - item.top - h;
  return {bottom + h, left, bottom, left + w};
}

// Indices from 0, in rising order. A last page beyond the end does no harm, since the page count
// ends the loop too.
static std::vector<int> pagesOf(DKDoc* doc, const HeaderFooterRun& run) {
  std::vector<int> pages;
  for (int i = std::max(run.first, 0); i < dkDocGetPageCount(doc) && i <= run.last; ++i) {
    if (isMeant(run, i)) pages.push_back(i);
  }
  return pages;
}

int dkDocAddHeaderFooter(DKDoc* doc, HeaderFooterRun& run, VNKProgress* progress) {
  return Stamper(doc, run, pagesOf(doc, run)).Run(progress);
}

// Compares the ink of texts only; pictures and lines are not looked at. A text belongs to a header
// if it or something around it was placed as one, whichever run that was.
static bool hasHeaderOnText(DKPage* page) {
  std::vector<Rect> headers, others;
  const DKGroup* root = dkPageGetContent(page)->root;
  for (const DKVisual* each = root->first; each; each = dkVisGetNextInTree(each, root)) {
    Rect ink;
    if (each->kind != DKVisualKind::Text || !dkTextGetInk(static_cast<const DKText*>(each), ink)) continue;
    const DKVisual* form = each;
    while (form && !dkVisIsPlaced(form, DKPlaced::Header)) form = form->parent;
    (form ? headers : others).push_back(ink);
  }
  return std::ranges::any_of(headers, [&](const Rect& header) {
    Rect both;
    return std::ranges::any_of(others, [&](const Rect& other) { return rectIntersect(both, header, other); });
  });
}

int dkDocFindHeaderOnText(DKDoc* doc, const HeaderFooterRun& run) {
  constexpr std::size_t kMost = 20;
  std::vector<int> pages = pagesOf(doc, run);
  // Reading and comparing whole pages takes time, so 20 have to do. The result -1 therefore says
  // nothing about the pages after them.
  pages.resize(std::min(pages.size(), kMost));
  const auto found = std::ranges::find_if(pages, [doc](int page) { return hasHeaderOnText(dkDocGetPage(doc, page)); });
  return found == pages.end() ? -1 : *found;
}

istr dkHeaderFooterGetMissing(DKDoc* doc, const HeaderFooterRun& run) {
  istr missing;
  for (const HeaderFooterItem& item : run.items) {
    DKFont* font = fontOf(doc, item);
    const istr text = item.text + run.batesPrefix + run.batesSuffix;
    for (std::size_t at = 0; at < text.size();) {
      const std::size_t begin = at;
      const char32_t character = istrNext(text, at);
      // A character may take two units of the text. They are cut out together, so that the search
      // for repeats and the result never hold half a character.
      const istrview units = istrview(text).substr(begin, at - begin);
      if (vnkIsSpace(character) || character < U' ' || missing.find(units) != missing.npos) continue;
      // A font from a file is asked by embedding the character: an empty answer means that nothing
      // is missing. Other fonts are only looked up. What neither can show still counts as present
      // if a substitute font has it.
      if (font &&
          (dkFontIsFromFile(font) ? dkFontEmbedCharacters(font, units).empty() : dkFontCheckChar(font, character)))
        continue;
      if (!font || !dkFontFindSubstitute(doc, font, character)) missing += units;
    }
  }
  return missing;
}

int vnkFieldMacrosUpdate(DKDoc* doc, int& count) {
  FormMaker maker(doc);
  std::map<std::tuple<DKRef, istr, istr, double, double>, DKRef> made;  // pages that read the same share a form
  count = 0;
  for (int i = 0; i < dkDocGetPageCount(doc); ++i) {
    DKPage* page = dkDocGetPage(doc, i);
    const DKDict* objects = dkDictGetDict(page->resources, DKN.XObject);
    // The new forms wait here until the page's dictionary has been gone through, because putting
    // them in changes the entries that the loop reads.
    std::vector<std::pair<DKName, DKRef>> fresh;
    for (std::uint32_t k = 0; objects && k < objects->count; ++k) {
      const DKStream* form = dkDocResolve(doc, objects->entries[k].value).asStream();
      const DKDict* common = form ? dkDictGetDict(form->dict, kFields) : nullptr;
      Fields fields;
      Rect box;
      if (!common || !readFields(doc, common, fields) || !isNumbered(fields.text) ||
          !dkArrayToRect(dkDictGetArray(form->dict, DKN.BBox), box))
        continue;
      const istr bates = dkString2ichar(dkDictGet(form->dict, kBates).asString());
      // The number follows from where the page is now, while the date and the Bates number are
      // those stored with the form. With a startNumber of 1, a page moved from index 4 to index 2
      // now reads 3 instead of 5.
      const istr text =
          textOn({i + fields.run.startNumber, dkDocGetPageCount(doc), bates}, fields.run, fields.date, fields.text);
      const Point size{box.width(), box.height()};
      const DKLookContent look = maker.Lay(text, fields.style, size);
      DKStreamData before;
      dkStreamDecode(form, before);
      // Equal content means that the number is still right; such a form is neither replaced nor
      // counted.
      if (before.bytes == look.content) continue;
      DKRef& shared = made[{common->ref, text, bates, size.x, size.y}];
      // The new form points to the same common entry as the old one, so the next update finds it
      // again.
      if (!shared) shared = maker.Store(look, size, common->ref, bates);
      fresh.emplace_back(objects->entries[k].key, shared);
    }
    if (fresh.empty()) continue;
    // Changes that are still in memory are written to the page's stream first, as reading the page
    // anew below would lose them. An error ends the update here, with the earlier pages already
    // renewed.
    if (page->changed) {
      if (const int error = dkPageStreamModify(page)) return error;
    }
    for (const auto& [name, form] : fresh) dkPagePutForm(page, name, form);
    dkPageReadAnew(page);
    dkPageCountChange(page);
    count += static_cast<int>(fresh.size());
  }
  return 0;
}
