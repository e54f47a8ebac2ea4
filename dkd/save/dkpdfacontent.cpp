// What pages, forms, patterns, glyphs and the looks of comments draw, read operator by operator: pages needn't become
// objects for that, and what is sound stays to the byte.
#include <algorithm>
#include <array>
#include <bitset>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "dkd/content/dkinterpreter.h"
#include "dkd/document/dkpage.h"
#include "dkd/file/dkfilters.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/file/dkstream.h"
#include "dkd/font/dkfont.h"
#include "dkd/object/dknames.h"
#include "dkd/save/dkpdfarun.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"
#include "global/vnkprogress.h"
#include "global/vnkutils.h"

namespace {

// The 29th nested q in one program refuses the page. walk() keeps its own stack, so a form starts
// counting from zero again.
constexpr int kDeepestSaves = 28, kDeepestForms = 24;
// As a limit this holds for reals in part 1 only, but integers that are too large are replaced by
// it in every part.
constexpr double kLargestReal = 32767;  // of part 1
constexpr std::int64_t kLargestInteger = 2147483647;

// All operators, with how many operands they need at least.
const std::unordered_map<std::string_view, std::size_t>& operators() {
  // These are least counts: surplus operands are accepted, and scn needs only one because colour
  // spaces differ in their number of components. BI is missing because walk() handles it before
  // looking here; a stray ID or EI counts as unknown and is dropped.
  static const std::unordered_map<std::string_view, std::size_t> table = {
      {"b", 0},  {"B", 0},  {"b*", 0}, {"B*", 0}, {"BDC", 2}, {"BMC", 1}, {"BT", 0}, {"BX", 0},  {"c", 6},   {"cm", 6},
      {"CS", 1}, {"cs", 1}, {"d", 2},  {"d0", 2}, {"d1", 6},  {"Do", 1},  {"DP", 2}, {"EMC", 0}, {"ET", 0},  {"EX", 0},
      {"f", 0},  {"F", 0},  {"f*", 0}, {"G", 1},  {"g", 1},   {"gs", 1},  {"h", 0},  {"i", 1},   {"j", 1},   {"J", 1},
      {"K", 4},  {"k", 4},  {"l", 2},  {"M", 1},  {"m", 2},   {"MP", 1},  {"n", 0},  {"q", 0},   {"Q", 0},   {"re", 4},
      {"RG", 3}, {"rg", 3}, {"ri", 1}, {"s", 0},  {"S", 0},   {"SC", 1},  {"sc", 1}, {"SCN", 1}, {"scn", 1}, {"sh", 1},
      {"T*", 0}, {"Tc", 1}, {"Td", 2}, {"TD", 2}, {"Tf", 2},  {"Tj", 1},  {"TJ", 1}, {"TL", 1},  {"Tm", 6},  {"Tr", 1},
      {"Ts", 1}, {"Tw", 1}, {"Tz", 1}, {"v", 4},  {"w", 1},   {"W", 0},   {"W*", 0}, {"y", 4},   {"'", 1},   {"\"", 3}};
  return table;
}

bool isIntent(DKName name) {
  static const std::array kIntents = {dkNameCreate("RelativeColorimetric"), dkNameCreate("AbsoluteColorimetric"),
                                      dkNameCreate("Perceptual"), DKN.Saturation};
  return std::ranges::find(kIntents, name) != kIntents.end();
}

// The part of the graphics state that decides under which font, and whether as visible or hidden,
// codes are noted. walk() takes it by value, so a form inherits the font of its caller but can't
// change it there.
struct TextState {
  DKDict* font = nullptr;
  int mode = 0;
};

// Run() goes through the pages; walk() scans one program, run() judges each operator, and whatever
// an operator draws comes back to walk() through drawForm(). Fonts, colours and resources met on
// the way are noted in run_. One object has to serve the whole document, because seen_, shown_ and
// used_ carry over from page to page.
class ContentWalk {
 public:
  explicit ContentWalk(DKPDFARun& run) : run_(run), doc_(run.doc) {}

  int Run() {
    // Has to come before dropUnused(), which would otherwise take away fonts that no page shows
    // yet.
    spare(dkDictGetDict(dkDictGetDict(doc_->catalog, DKN.AcroForm), DKN.DR));
    const double total = dkDocGetPageCount(doc_);
    const auto convert = [&](DKPage* page, int index) {
      if (run_.progress)
        run_.progress->Status(0, "Converting page %d of %d to PDF/A", index + 1, static_cast<int>(total));
      return convertPage(page, index);
    };
    // On an error or cancel this leaves before dropUnused(), as used_ is then incomplete and names
    // of later pages would look unused.
    if (const int error = dkDocForEachPage(doc_, dkDocGetAllPages(doc_), run_.progress, convert, 0.5)) return error;
    if (!run_.edited) dropUnused();
    return 0;
  }

 private:
  int convertPage(DKPage* page, int index) {
    page_ = index;
    std::string program;
    if (!dkPageGetProgram(page, program))
      return run_.Refuse(index, vnkErrorSet(VNK_INVALID_DATA, "Page %d could not be read to its end", index + 1));
    if (run_.part > 1 && !hasFittingSize(page))
      return run_.Refuse(index, vnkErrorSet(VNK_LIMIT, "Page %d is smaller or larger than PDF/A allows", index + 1));
    // Resources may be inherited from a parent node; the page gets its own entry, by reference
    // where the dictionary is an object of its own.
    if (page->resources && !dkDictFind(page->dict, DKN.Resources))
      dkDictPut(page->dict, DKN.Resources, own(page->resources));
    std::string changed;
    // Only a changed program gets a new stream. It replaces whatever Contents held, be it one
    // stream or an array, and leaves the old streams untouched for other pages that may share
    // them.
    if (walk(program, page->resources, {}, changed, 0)) {
      DKStream* stream = dkStreamCreate(doc_, doc_->pool, nullptr, changed);
      dkDictPut(page->dict, DKN.Contents, DKObj::Ref(dkDocAddObj(doc_, DKObj(stream))));
    }
    const DKArray* annots = dkDictGetArray(page->dict, DKN.Annots);
    for (std::uint32_t i = 0; i < dkArrayGetCount(annots); ++i) {
      // N is either one stream or a dictionary with a stream for each state, such as on and off.
      // Each state is walked, since a viewer may switch to it later.
      const DKObj look = dkDictGet(dkDictGetDict(dkArrayGet(annots, i).asDict(), DKN.AP), DKN.N);
      if (look.type == DKType::Stream) drawForm(look.stream, page->resources, {}, 0);
      if (look.type != DKType::Dict) continue;
      for (const DKDictEntry& entry : *look.dict)
        drawForm(dkDocResolve(doc_, entry.value).asStream(), page->resources, {}, 0);
    }
    if (run_.progress && run_.progress->CheckCancel()) return VNK_CANCEL;
    return refused_;
  }

  // The other boxes only tell printers where to cut.
  static bool hasFittingSize(DKPage* page) {
    constexpr double kSmallest = 3, kLargest = 14400;
    const auto fits = [](const Rect& box) {
      // Both sides have to fit: a box of 600 by 2 fails because its smaller side is below 3.
      return std::min(box.width(), box.height()) >= kSmallest && std::max(box.width(), box.height()) <= kLargest;
    };
    // These three are optional and have defaults, so one that doesn't fit can go without refusing
    // the page.
    for (const DKName key : {DKN.TrimBox, DKN.BleedBox, DKN.ArtBox}) {
      Rect box;
      if (dkArrayToRect(dkDictGetArray(page->dict, key), box) && !fits(box)) dkDictRemove(page->dict, key);
    }
    Rect crop;  // only what lies on the page counts
    // The raw CropBox may be far larger than the page, say 20000 wide, while page->cropBox is a
    // fitting 600. Then the fitting box is written to the page itself, which overrides an
    // inherited one without touching other pages.
    if (dkArrayToRect(dkPageGetInherited(page, DKN.CropBox).asArray(), crop) && !fits(crop) && fits(page->cropBox))
      dkDictPut(page->dict, DKN.CropBox, DKObj(dkRectToArray(page->doc, page->cropBox)));
    return fits(page->mediaBox) && fits(page->cropBox);
  }

  // Without a number of its own the dictionary is embedded as the same object in memory, not as a
  // copy.
  static DKObj own(DKDict* dict) { return dict->ref ? DKObj::Ref(dict->ref) : DKObj(dict); }

  // ---- Resources

  DKObj resource(DKDict* resources, DKName category, DKName name) {
    DKDict* dict = dkDictGetDict(resources, category);
    if (!dict || !name) return {};
    // Lookups of names that a program uses have to go through here, for dropUnused() removes what
    // isn't marked. Marks belong to the category's dictionary, so resources that share one Font
    // dictionary share its marks too.
    used_[dict].insert(name);
    return dkDictGet(dict, name);
  }

  // Those of the form: fields that are filled in later need them.
  void spare(const DKDict* resources) {
    // A value that is no dictionary puts null into the set, which does no harm: dropUnused()
    // passes over null before it asks.
    for (std::uint32_t i = 0; resources && i < resources->count; ++i)
      spared_.insert(dkDictGetDict(resources, resources->entries[i].key));
  }

  // Fonts and pictures that nothing shows needn't be mended, and some readers look at them all the same.
  void dropUnused() {
    static const std::array kCategories = {DKN.Font,    DKN.XObject,    DKN.Pattern,   DKN.ExtGState,
                                           DKN.Shading, DKN.ColorSpace, DKN.Properties};
    // Holds each resource dictionary that walk() was given, those of forms and glyphs included.
    // Used names are complete only after the last page, hence the call at the end of Run().
    for (DKDict* resources : run_.resources) {
      dkDictRemove(resources, DKN.ProcSet);
      for (const DKName category : kCategories) {
        DKDict* dict = dkDictGetDict(resources, category);
        if (!dict || spared_.contains(dict)) continue;
        // For a dictionary from which nothing was drawn this makes an empty set, so all its
        // entries go except the Default ones.
        const std::unordered_set<DKName>& used = used_[dict];
        std::vector<DKName> unused;
        for (const DKDictEntry& entry : *dict) {
          // DefaultGray, DefaultRGB and DefaultCMYK take effect without any operator naming them,
          // so a missing mark says nothing about them. Names are gathered first because removing
          // entries would disturb the loop over the dictionary.
          if (!used.contains(entry.key) && !entry.key->view().starts_with("Default")) unused.push_back(entry.key);
        }
        for (const DKName name : unused) dkDictRemove(dict, name);
        if (dict->count == 0) dkDictRemove(resources, category);
      }
    }
  }

  // ---- What is drawn within something else

  void drawForm(DKStream* form, DKDict* resources, const TextState& state, int depth, double glyphWidth = -1) {
    // Each stream is walked once, which also ends the recursion when a form draws itself. The
    // depth is tested before the insertion, so a form that was met too deep isn't marked and is
    // still walked when something shallower draws it.
    if (!form || depth > kDeepestForms || !seen_.insert(form).second) return;
    DKStreamData data;
    // What can't be decoded, or decodes to picture data, is no program. The form is emptied rather
    // than removed, so references to it still hold.
    if (dkStreamDecode(form, data) != 0 || data.imageFilter) {
      dkStreamSetContent(form, "");
      return;
    }
    // A form without resources of its own looks up its names in those of whatever draws it.
    DKDict* own = dkDictGetDict(form->dict, DKN.Resources);
    const double outer = glyphWidth_;
    // A form drawn inside a glyph comes here with -1, so the glyph's width isn't applied to it;
    // the outer value is put back afterwards for the rest of the glyph.
    glyphWidth_ = glyphWidth;
    std::string changed;
    if (walk(data.bytes, own ? own : resources, state, changed, depth + 1)) dkStreamSetContent(form, changed);
    glyphWidth_ = outer;
  }

  void drawObject(DKDict* resources, DKName name, const TextState& state, int depth) {
    DKStream* stream = resource(resources, DKN.XObject, name).asStream();
    if (!stream) return;
    if (dkDictGet(stream->dict, DKN.Subtype).isName(DKN.Image)) {
      noteColours(resources, dkDictGet(stream->dict, DKN.ColorSpace));
      // Marked as seen so that drawForm() won't read its samples as operators if the same stream
      // is also reached as a pattern or a look.
      seen_.insert(stream);
      return;
    }
    if (!dkDictFind(stream->dict, DKN.Subtype)) dkDictPut(stream->dict, DKN.Subtype, DKObj(DKN.Form));
    drawForm(stream, resources, state, depth);
  }

  void noteColours(DKDict* resources, const DKObj& space) {
    // Only the device spaces count, by full or short name. Arrays and names of resources fall
    // through without a note.
    const bool inks = space.isName(DKN.DeviceCMYK) || space.isName(DKN.CMYK);
    run_.inks |= inks;
    if (resources && inks) run_.inkColoured.insert(resources);
    if (resources && (space.isName(DKN.DeviceRGB) || space.isName(DKN.RGB))) run_.screenColoured.insert(resources);
  }

  void setState(DKDict* resources, DKName name, TextState& state, int depth) {
    const DKDict* values = resource(resources, DKN.ExtGState, name).asDict();
    // The entry is an array of font and size. Without it the font set by Tf stays in force.
    if (DKDict* font = dkArrayGet(dkDictGetArray(values, DKN.Font), 0).asDict()) state.font = font;
    if (const DKDict* mask = dkDictGetDict(values, DKN.SMask)) {
      DKStream* group = dkDictGet(mask, DKN.G).asStream();
      // This must precede drawForm(): the group then owns the resources its names are looked up
      // in, and the marks land in the same dictionaries.
      if (group && !dkDictGetDict(group->dict, DKN.Resources) && resources)
        dkDictPut(group->dict, DKN.Resources, own(resources));
      drawForm(group, resources, {}, depth);
    }
  }

  void usePattern(DKDict* resources, DKName name, int depth) {
    const DKObj pattern = resource(resources, DKN.Pattern, name);
    // Tiling patterns are streams with a program. Shading patterns are plain dictionaries, for
    // which the mark set by resource() is enough.
    if (pattern.type == DKType::Stream) drawForm(pattern.stream, resources, {}, depth);
  }

  void showText(const TextState& state, std::string_view text, int depth) {
    if (!state.font || text.empty()) return;
    // Successive pieces of text mostly share a font, so the last record is kept and the map is
    // asked only when the font changes.
    if (!last_ || last_->dict != state.font) {
      last_ = &shown_[state.font];
      if (!last_->dict) *last_ = {state.font, dkDocGetFont(doc_, DKObj(state.font))};
      if (last_->font && !last_->use) last_->use = &run_.fonts[state.font];
    }
    // Bound to the record itself, not to last_: drawGlyphs() below can come back into this method
    // and point last_ at another font.
    ShownFont& shown = *last_;
    if (!shown.font) return;
    // A negative page means the font hasn't been shown yet. The page is set before the glyphs are
    // drawn, so a glyph that shows text in its own font doesn't start them again. It also stays
    // the first page, which dkPDFAConvertFonts() names in its messages.
    if (shown.use->page < 0) {
      shown.use->page = page_;
      if (shown.font->kind() == DKFont::Kind::Type3) drawGlyphs(shown.font, state.font, depth);
    }
    // Mode 3 neither fills nor strokes, as in the text layer of scanned pages.
    const bool hidden = state.mode == 3;
    std::map<std::uint32_t, int>& codes = hidden ? shown.use->hidden : shown.use->visible;
    if (shown.font->kind() == DKFont::Kind::Composite) {
      for (std::size_t at = 0; at < text.size();) {
        // Codes of composite fonts can differ in length, so Next() moves the position on and the
        // length is kept with the code.
        const DKFontChar c = shown.font->Next(text, at);
        codes.emplace(c.code, c.length);
      }
      return;
    }
    for (const char c : text) {
      // char may be signed: byte 0xE9 would be -23 and index outside the bitset.
      const auto code = static_cast<unsigned char>(c);
      if (!shown.known[hidden][code]) codes.emplace(code, 1);
      shown.known[hidden][code] = true;
    }
  }

  // All of them, also those that no text shows: they stay in the file.
  void drawGlyphs(DKFont* font, DKDict* dict, int depth) {
    // Gives drawForm() a dictionary to fall back on for glyphs, so their names aren't looked up in
    // the page that happens to show them first.
    if (!dkDictGetDict(dict, DKN.Resources)) dkDictPut(dict, DKN.Resources, DKObj(dkDictCreate(doc_, doc_->pool)));
    for (std::uint32_t code = 0; code < 256; ++code) {
      const char byte = static_cast<char>(code);
      std::size_t at = 0;
      // d0 and d1 state widths in glyph space, so the width is divided by the matrix: 0.5 with a
      // factor of 0.001 gives 500. With a factor of 0 there is no such width, and -1 turns the
      // comparison off.
      const double width =
          font->matrix().a != 0 ? font->Next(std::string_view(&byte, 1), at).width / font->matrix().a : -1;
      drawForm(font->CharProc(code), dkDictGetDict(dict, DKN.Resources), {}, depth, width);
    }
  }

  // ---- Operators

  struct Operand {
    DKObj value;
    std::size_t begin, end;
  };

  // A program with changes: what stands there otherwise is copied as it is.
  struct Program {
    std::string_view text;
    std::string& out;
    std::size_t done = 0;
    bool changed = false;
    // Replacements have to come in ascending order, as everything before done has already been
    // copied. To drop bytes 9 to 11 of a program, it copies 0 to 9, adds nothing and goes on from
    // 11.
    void Replace(std::size_t begin, std::size_t end, std::string_view by) {
      begin = std::max(begin, done);  // a number of it may have been replaced already
      out.append(text, done, begin - done).append(by);
      done = end;
      changed = true;
    }
  };

  // False when it stays as it is.
  bool walk(std::string_view text, DKDict* resources, TextState state, std::string& changed, int depth) {
    if (resources) run_.resources.insert(resources);
    // Takes what the scanner builds for operands. It ends with this call, so operand values must
    // not be stored in the document.
    VNKChain scratch;
    DKScanner scanner(text);
    scanner.SetTarget(doc_, scratch);
    Program program{text, changed};
    std::vector<Operand> operands;
    std::vector<TextState> saved;
    while (scanner.SkipSpace()) {
      const std::size_t begin = scanner.position();
      DKObj value;
      if (!scanner.Value(value, false)) break;
      if (value.type != DKType::Word) {
        operands.push_back({value, begin, scanner.position()});
        continue;
      }
      const std::string_view word = value.name->view();
      // Has to be caught before the table: pairs of keys and raw bytes follow, which the scanner
      // can't read as operands.
      if (word == "BI") {
        picture(program, scanner, scratch, begin, resources);
      } else {
        // run() is only reached with enough operands, so it may index them without checks. An
        // unknown operator, one with too few operands or one that run() rejects is cut together
        // with its operands.
        const auto known = operators().find(word);
        if (known == operators().end() || operands.size() < known->second ||
            !run(word, operands, resources, state, saved, program, depth))
          program.Replace(operands.empty() ? begin : operands[0].begin, scanner.position(), "");
      }
      operands.clear();
      // The half-written program is discarded: callers store it only when this returns true.
      if (refused_) return false;
    }
    // Operands that no operator follows are cut, together with all that comes after the first of
    // them.
    if (!operands.empty()) program.Replace(operands[0].begin, text.size(), "");
    // Copies the rest after the last replacement. Without a change nothing is appended, and the
    // caller keeps the original bytes.
    if (program.changed) changed.append(text, std::min(program.done, text.size()));
    return program.changed;
  }

  // False when the operator has to go.
  bool run(std::string_view word, const std::vector<Operand>& operands, DKDict* resources, TextState& state,
           std::vector<TextState>& saved, Program& program, int depth) {
    const DKObj last = operands.empty() ? DKObj() : operands.back().value;
    // Goes in order of position, which Replace() relies on. Only the text changes: the values stay
    // as read, so a name that gets shortened is still looked up by its long form below.
    for (const Operand& operand : operands) mendOperand(operand, program);
    if (word == "q") {
      saved.push_back(state);
      if (saved.size() > kDeepestSaves)
        refused_ =
            run_.Refuse(page_, vnkErrorSet(VNK_LIMIT, "The drawings of page %d are nested too deeply", page_ + 1));
    } else if (word == "Q") {
      // A Q without its q has nothing to restore, so it is dropped and the state stays.
      if (saved.empty()) return false;
      state = saved.back();
      saved.pop_back();
    } else if (word == "Tf") {
      // The font is the operand before the size, counted from the end so that surplus operands in
      // front don't matter. An unknown font leaves null, and showText() then notes nothing.
      state.font = resource(resources, DKN.Font, operands[operands.size() - 2].value.asName()).asDict();
    } else if (word == "Tr") {
      state.mode = static_cast<int>(last.asInt());
    } else if (word == "Tj" || word == "'" || word == "\"") {
      // An empty Tj does nothing and can go, while the two quote operators also move to the next
      // line and have to stay.
      if (last.asString().empty() && word == "Tj") return false;
      showText(state, last.asString(), depth);
    } else if (word == "TJ") {
      for (std::uint32_t i = 0; i < dkArrayGetCount(last.asArray()); ++i)
        showText(state, dkArrayGet(last.array, i).asString(), depth);
    } else if (word == "Do") {
      const DKObj object = resource(resources, DKN.XObject, last.asName());
      if (object.type != DKType::Stream || dkDictGet(object.stream->dict, DKN.Subtype).isName(DKN.PS)) return false;
      drawObject(resources, last.asName(), state, depth);
    } else if (word == "gs") {
      if (!resource(resources, DKN.ExtGState, last.asName()).asDict()) return false;
      setState(resources, last.asName(), state, depth);
    } else if (word == "ri") {
      return isIntent(last.asName());
    } else if (word == "k" || word == "K") {
      noteColours(resources, DKObj(DKN.DeviceCMYK));
    } else if (word == "rg" || word == "RG") {
      noteColours(resources, DKObj(DKN.DeviceRGB));
    } else if (word == "cs" || word == "CS") {
      if (last.type != DKType::Name) return false;
      noteColours(resources, last);
      // Called for its mark alone; without it dropUnused() would remove the colour space.
      resource(resources, DKN.ColorSpace, last.asName());
    } else if (word == "scn" || word == "SCN") {
      // With a pattern the name comes last, after any colour components; otherwise the operands
      // are all numbers.
      if (last.type == DKType::Name) usePattern(resources, last.asName(), depth);
    } else if (word == "sh") {
      const DKDict* shading = resource(resources, DKN.Shading, last.asName()).asDict();
      if (!shading) return false;
      noteColours(resources, dkDictGet(shading, DKN.ColorSpace));
    } else if (word == "BDC" || word == "DP") {
      if (last.type == DKType::Name) resource(resources, DKN.Properties, last.name);
    } else if ((word == "d0" || word == "d1") && glyphWidth_ >= 0) {
      // The font's own list of widths is what texts are set by.
      if (std::abs(operands[0].value.asReal() - glyphWidth_) > 0.0005 * std::max(1.0, std::abs(glyphWidth_)))
        replaceNumber(operands[0], glyphWidth_, program);
    }
    return true;
  }

  void mendOperand(const Operand& operand, Program& program) {
    const DKObj& value = operand.value;
    if (value.type == DKType::Name && dkPDFAShortName(value.name) != value.name && operand.begin >= program.done) {
      std::string text;
      dkAppendName(text, dkPDFAShortName(value.name));
      program.Replace(operand.begin, operand.end, text);
    }
    // "." and "-" stand for 0 in some files.
    if (value.isNumber() &&
        program.text.substr(operand.begin, operand.end - operand.begin).find_first_of("0123456789") ==
            std::string_view::npos)
      replaceNumber(operand, value.asReal(), program);
    // 3000000000 becomes 32767, in every part. The checks in this method can't replace an operand
    // twice, as replaceNumber() skips what lies before done.
    if (value.type == DKType::Int && std::abs(value.integer) > kLargestInteger)
      replaceNumber(operand, value.integer < 0 ? -kLargestReal : kLargestReal, program);
    if (value.type == DKType::Real && run_.part == 1 && std::abs(value.real) > kLargestReal)
      replaceNumber(operand, value.real < 0 ? -kLargestReal : kLargestReal, program);
  }

  static void replaceNumber(const Operand& operand, double value, Program& program) {
    if (operand.begin < program.done) return;
    std::string text;
    vnkAppendFixed(text, value, 4);
    program.Replace(operand.begin, operand.end, text);
  }

  // A picture that stands in the content itself. Its data may look like anything.
  void picture(Program& program, DKScanner& scanner, VNKChain& scratch, std::size_t begin, DKDict* resources) {
    DKDict* dict = dkDictCreate(doc_, scratch);
    DKObj key, value;
    std::string_view word;
    bool twice = false;  // one value of a key is enough
    std::set<DKName> abbreviated;
    // Reads pairs of key and value up to ID, or stops at the first thing that is no such pair.
    while (scanner.SkipSpace() && !(scanner.Keyword(word) && word == "ID")) {
      if (!scanner.Value(key, false) || key.type != DKType::Name || !scanner.Value(value, false)) break;
      const DKName full = dkInlineImageKey(key.name);
      const bool isShort = full != key.name;  // which counts where a key has both forms
      twice |= dkDictFind(dict, full) != nullptr;
      // The short form wins in either order: both "/W 10 /Width 20" and "/Width 20 /W 10" end with
      // a Width of 10.
      if (isShort || !abbreviated.contains(full)) dkDictPut(dict, full, value);
      if (isShort) abbreviated.insert(full);
    }
    // Exactly one white space after ID belongs to the syntax, with CR LF taken as one; any further
    // byte is already data.
    std::size_t start = scanner.position();
    if (program.text.substr(start, 2) == "\r\n")
      start += 2;
    else if (start < program.text.size())
      ++start;
    const DKObj filter = dkDictGet(dict, DKN.Filter), space = dkDictGet(dict, DKN.ColorSpace);
    // The first filter tells what the bytes in the content look like, since it is the first to be
    // undone when decoding.
    const DKName first = filter.type == DKType::Array ? dkArrayGet(filter.array, 0).asName() : filter.asName();
    const bool ascii = first && first->view().starts_with("A");
    // The length of plain samples goes along because they may contain the letters EI by chance.
    const std::size_t mark =
        dkContentFindImageEnd(program.text, start, start + rawLength(dict, filter, space), ascii, patience_);
    const std::size_t end = std::min(mark + 2, program.text.size());
    // Must happen before the early return below, or walk() would go on reading inside the samples.
    scanner.Seek(end);
    if (space.type == DKType::Name) {
      noteColours(resources, space);
      resource(resources, DKN.ColorSpace, space.name);
    }
    const bool smooth = dkDictGet(dict, DKN.Interpolate).asBool();
    const bool packed = hasLZW(filter);
    const bool intent = dkDictFind(dict, DKN.Intent) && !isIntent(dkDictGetName(dict, DKN.Intent));
    // Nothing to mend, so the picture stays to the byte; its colours and resource are noted by
    // now.
    if (!smooth && !packed && !intent && !twice) return;
    dkDictRemove(dict, DKN.Interpolate);
    if (intent) dkDictRemove(dict, DKN.Intent);
    std::string bytes(program.text.substr(start, mark - start));
    if (packed) {
      DKDict* coded = dkDictCreate(doc_, scratch);
      dkDictPut(coded, DKN.Filter, filter);
      dkDictPut(coded, DKN.DecodeParms, dkDictGet(dict, DKN.DecodeParms));
      const DKStream stream{coded, doc_, bytes.data(), 0, bytes.size(), 0};
      DKStreamData data;
      // All filters are undone at once, so the old DecodeParms no longer apply and a single
      // FlateDecode takes their place. If decoding fails or stops at a picture format, bytes and
      // filter stay as they were.
      if (dkStreamDecode(&stream, data) == 0 && !data.imageFilter) {
        bytes = dkFlateEncode(data.bytes);
        dkDictRemove(dict, DKN.DecodeParms);
        dkDictPut(dict, DKN.Filter, DKObj(DKN.FlateDecode));
      }
    }
    std::string text = "BI";
    for (const DKDictEntry& entry : *dict) {
      dkAppendName(text, entry.key);
      text += ' ';
      DKValueWriter().Append(text, entry.value);
    }
    // Covers everything from BI to EI. The line break keeps EI apart from the last byte of data.
    program.Replace(begin, end, text + " ID " + bytes + "\nEI");
  }

  static bool hasLZW(const DKObj& filter) {
    const auto isLZW = [](const DKObj& each) { return each.isName(DKN.LZW) || each.isName(DKN.LZWDecode); };
    if (filter.type != DKType::Array) return isLZW(filter);
    return std::any_of(filter.array->begin(), filter.array->end(), isLZW);
  }

  // Plain samples tell how long they are; 0 for others.
  static std::size_t rawLength(const DKDict* dict, const DKObj& filter, const DKObj& space) {
    const std::int64_t width = dkDictGetInt(dict, DKN.Width), height = dkDictGetInt(dict, DKN.Height);
    if (!filter.isNull() || width <= 0 || height <= 0 || width > 1 << 16 || height > 1 << 16) return 0;
    const bool mask = dkDictGet(dict, DKN.ImageMask).asBool();
    const std::int64_t bits = mask ? 1 : dkDictGetInt(dict, DKN.BitsPerComponent, 8);
    const bool rgb = space.isName(DKN.RGB) || space.isName(DKN.DeviceRGB);
    const bool cmyk = space.isName(DKN.CMYK) || space.isName(DKN.DeviceCMYK);
    // Rows are padded to whole bytes before they are multiplied: 10 RGB pixels of 8 bits take 30
    // bytes, so 5 rows take 150, while a mask 10 wide takes 2 bytes a row.
    return static_cast<std::size_t>((width * bits * (mask ? 1 : rgb ? 3 : cmyk ? 4 : 1) + 7) / 8 * height);
  }

  // What was noted already, for texts come in many small pieces.
  struct ShownFont {
    // Null marks a record that the map has just made and showText() still has to fill.
    DKDict* dict = nullptr;
    DKFont* font = nullptr;
    DKFontUse* use = nullptr;
    std::bitset<256> known[2] = {};  // codes of simple fonts, visible and hidden
  };

  DKPDFARun& run_;
  DKDoc* doc_;
  // last_ points into this map, which works because an unordered_map doesn't move its elements
  // when it grows.
  std::unordered_map<const DKDict*, ShownFont> shown_;
  ShownFont* last_ = nullptr;
  int page_ = 0, refused_ = 0;
  // Below 0 nothing is compared. Otherwise d0 and d1 may differ by 0.0005 of the width: for 500
  // that is 0.25, so 500.2 stays and 501 is replaced.
  double glyphWidth_ = -1;  ///< that the font gives the glyph which is drawn now
  std::size_t patience_ = std::size_t{64} << 20;
  std::unordered_set<const DKStream*> seen_;
  std::unordered_map<const DKDict*, std::unordered_set<DKName>> used_;
  std::unordered_set<const DKDict*> spared_;
};

}  // namespace

// Has to run before dkPDFAConvertFonts(), which works on the fonts and codes collected here.
int dkPDFAConvertContent(DKPDFARun& run) {
  return ContentWalk(run).Run();
}

int dkPDFAConvertFonts(DKPDFARun& run) {
  const DKFontArchiveRules rules{run.part == 1, run.unicode};
  for (const auto& [dict, use] : run.fonts) {
    if (run.progress && run.progress->CheckCancel()) return VNK_CANCEL;
    // Needs no test for null as far as showText() fills the list, for it enters a font only after
    // this same call has returned one.
    DKFont* font = dkDocGetFont(run.doc, DKObj(dict));
    // Read before archiving, so the note about a replaced font carries the name it came with.
    const istr name = utf8toistr(font->baseFont() ? stripSubsetTag(font->baseFont()->view()) : "Type 3");
    const DKFontArchived done = dkFontArchive(font, use, rules);
    if (done.what == DKFontArchived::NoLetters)
      return run.Refuse(use.page,
                        vnkErrorSet(VNK_NOT_AVAILABLE, "No font on this computer has the letters of page %d (%s)",
                                    use.page + 1, istrtoUTF8(name).c_str()));
    if (done.what == DKFontArchived::Replaced) run.Note(DKPDFAChange::FontReplaced, use.page, name);
    if (done.untold) run.Note(DKPDFAChange::Unseen, use.page, u"letters without a text in " + name);
  }
  return 0;
}
