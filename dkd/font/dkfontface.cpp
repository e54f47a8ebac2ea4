/*
 * Opens font programs with FreeType, from memory or from a mapped file, and answers questions
 * about their glyphs: numbers by name, character, code or CID, outlines, widths, parts, and
 * whether a glyph keeps its form under its own instructions. Both ways of opening end in read,
 * which keeps the bytes alive beside the face. Lookups select a character map in the face and
 * loads overwrite its one glyph slot, so each method sets up what it needs and copies results out
 * at once. Outlines, CIDs, characters and glyph places are read on first demand and kept. Lengths
 * are given in parts of the em.
 */
#include "dkd/font/dkfontface.h"

#include <fcntl.h>
#include <ft2build.h>
#include FT_MODULE_H
#include FT_FREETYPE_H
#include FT_ADVANCES_H
#include FT_CID_H
#include FT_MULTIPLE_MASTERS_H
#include FT_OUTLINE_H
#include FT_PARAMETER_TAGS_H
#include FT_TRUETYPE_TABLES_H

#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cmath>
#include <mutex>
#include <vector>

namespace {

// FreeType's library record may be used by one thread at a time to make and to end faces; faces are independent.
std::mutex& libraryMutex() {
  static std::mutex mutex;
  return mutex;
}
// Made at first use, and once even when several threads come together, as the language promises
// for a static local.
FT_Library library() {
  static const FT_Library library = [] {
    FT_Library made = nullptr;
    FT_Init_FreeType(&made);
    return made;
  }();
  return library;
}

// The points of a closed line, in pixels.
using Contour = std::vector<Point>;

// Returns on-curve points and control points alike, and no contours when the glyph cannot be
// loaded. With FT_LOAD_NO_SCALE the numbers are font units divided by 64, not pixels; that does
// for hangsOnChance, which only asks whether they are equal.
std::vector<Contour> contoursOf(FT_Face face, unsigned glyph, FT_Int32 flags) {
  constexpr double kUnits = 64;  // of a pixel
  std::vector<Contour> contours;
  if (FT_Load_Glyph(face, glyph, flags | FT_LOAD_NO_BITMAP | FT_LOAD_NO_AUTOHINT) != 0) return contours;
  const FT_Outline& outline = face->glyph->outline;
  int point = 0;
  for (int i = 0; i < outline.n_contours; ++i) {
    Contour& contour = contours.emplace_back();
    // FreeType gives the index of the last point of each contour, so `point` runs on from one to
    // the next: ends of 3 and 7 make the points 0 to 3 and 4 to 7.
    for (; point <= outline.contours[i]; ++point)
      contour.push_back({static_cast<double>(outline.points[point].x) / kUnits,
                         static_cast<double>(outline.points[point].y) / kUnits});
  }
  return contours;
}

// But for what small letters are rounded by. Else a point could come from nothing.
bool areAboutAsLarge(const Contour& a, const Contour& b) {
  constexpr double kMost = 0.5, kRounded = 1;  // the second one in pixels
  if (a.empty() || b.empty()) return a.empty() == b.empty();
  const auto boxOf = [](const Contour& contour) {
    // Begins as the first point and not at zero, or the box of a contour far from the origin would
    // reach back to it.
    Rect box{contour[0].y, contour[0].x, contour[0].y, contour[0].x};
    for (const Point each : contour) rectAddPoint(box, each);
    return box;
  };
  // Widths of 10 and 17 pixels are near, as 7 is within 0.5 * 17 + 1 = 9.5; 10 and 23 are not, as
  // 13 is more than 12.5. From nothing a side may grow to 2 pixels at most.
  const auto isNear = [](double x, double y) { return std::fabs(x - y) <= kMost * std::max(x, y) + kRounded; };
  const Rect one = boxOf(a), other = boxOf(b);
  return isNear(one.width(), other.width()) && isNear(one.height(), other.height());
}

// Other fonts can throw dice.
bool hangsOnChance(FT_Face face, unsigned glyph) {
  constexpr FT_Int32 kThrows = 30;
  std::vector<Contour> first;
  bool same = true;
  for (FT_Int32 seed = 1; seed <= kThrows; ++seed) {
    // The seeds are fixed, so the answer is the same on every run. The largest, 30 * 1234567 =
    // 37037010, fits the type.
    FT_Int32 start = seed * 1'234'567;
    FT_Parameter parameter{FT_PARAM_TAG_RANDOM_SEED, &start};
    // A face that does not take the seed counts as one without chance.
    if (FT_Face_Properties(face, 1, &parameter) != 0) return false;
    const std::vector<Contour> drawn = contoursOf(face, glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING);
    if (seed == 1) first = drawn;
    same &= std::ranges::equal(first, drawn, [](const Contour& a, const Contour& b) {
      return std::ranges::equal(a, b, [](Point p, Point q) { return p.x == q.x && p.y == q.y; });
    });
  }
  return !same;
}

// Instructions can ask for the size, for greys, and for the program that follows them, and make another letter then.
bool keepsItsFormAlways(FT_Face face, unsigned glyph) {
  constexpr unsigned kUsual[] = {8, 10, 12, 14, 16, 18, 20, 28, 36, 58, 117};  // pixels
  constexpr double kFar = 0.12, kPixels = 2, kMost = 0.5;                      // of the size; of the points
  constexpr std::pair<FT_UInt, FT_Int32> kWays[] = {{35, FT_LOAD_TARGET_MONO}, {35, FT_LOAD_TARGET_NORMAL}};
  const FT_Library library = face->glyph->library;
  // The interpreter's version belongs to the library and not to this face. It is remembered here
  // and put back before the return; otherwise the test would change how other faces are hinted.
  FT_UInt usual = 40;
  FT_Property_Get(library, "truetype", "interpreter-version", &usual);
  bool same = true;
  for (const auto& [version, flags] : kWays) {
    FT_Property_Set(library, "truetype", "interpreter-version", &version);
    for (const unsigned size : kUsual) {
      // After the first size that differs the rest is skipped, but the loops run to their end, so
      // that the version is still put back.
      if (!same || FT_Set_Pixel_Sizes(face, 0, size) != 0) continue;
      const std::vector<Contour> drawn = contoursOf(face, glyph, FT_LOAD_NO_HINTING),
                                 moved = contoursOf(face, glyph, flags);
      std::size_t points = 0, far = 0;
      for (std::size_t i = 0; i < std::min(drawn.size(), moved.size()); ++i)
        for (std::size_t k = 0; k < std::min(drawn[i].size(), moved[i].size()); ++k, ++points)
          far += pointsDistance(drawn[i][k], moved[i][k]) > std::max(kPixels, kFar * size);
      // Only points found in both drawings are counted. With none of them 0 <= 0 holds, and a
      // blank glyph counts as the same.
      same = static_cast<double>(far) <= kMost * static_cast<double>(points);
    }
  }
  FT_Property_Set(library, "truetype", "interpreter-version", &usual);
  return same;
}

// Collects what FT_Outline_Decompose reports, piece by piece, as the operations and points of a
// DKGlyphOutline. FreeType reports no end of a contour, so `open` tells whether a Close is still
// due before the next Move or after the last piece. The callbacks return 0, since another value
// would stop the walk.
struct OutlineBuilder {
  DKGlyphOutline& out;
  double scale;
  Point last;
  bool open = false;

  Point at(const FT_Vector* v) const { return {static_cast<double>(v->x) * scale, static_cast<double>(v->y) * scale}; }
  void close() {
    if (open) out.ops.push_back(DKGlyphOutline::Close);
    open = false;
  }
  void add(DKGlyphOutline::Op op, std::initializer_list<Point> points) {
    out.ops.push_back(op);
    out.points.insert(out.points.end(), points);
    // conic needs the point where the line stands, which FreeType does not pass to it.
    last = *(points.end() - 1);
  }
  static int move(const FT_Vector* to, void* user) {
    auto* b = static_cast<OutlineBuilder*>(user);
    b->close();
    b->add(DKGlyphOutline::Move, {b->at(to)});
    b->open = true;
    return 0;
  }
  static int line(const FT_Vector* to, void* user) {
    auto* b = static_cast<OutlineBuilder*>(user);
    b->add(DKGlyphOutline::Line, {b->at(to)});
    return 0;
  }
  static int conic(const FT_Vector* control, const FT_Vector* to, void* user) {
    auto* b = static_cast<OutlineBuilder*>(user);
    const Point c = b->at(control), end = b->at(to), start = b->last;
    // The outline has cubic curves only. A quadratic one becomes the same curve when both control
    // points lie two thirds of the way from an end to the old one: start 0, control 3 and end 6
    // give 2 and 4.
    b->add(DKGlyphOutline::Curve, {{start.x + (c.x - start.x) * 2 / 3, start.y + (c.y - start.y) * 2 / 3},
                                   {end.x + (c.x - end.x) * 2 / 3, end.y + (c.y - end.y) * 2 / 3},
                                   end});
    return 0;
  }
  static int cubic(const FT_Vector* one, const FT_Vector* two, const FT_Vector* to, void* user) {
    auto* b = static_cast<OutlineBuilder*>(user);
    b->add(DKGlyphOutline::Curve, {b->at(one), b->at(two), b->at(to)});
    return 0;
  }
};

// The library takes places below zero on the axes of a variable font for high ones, so slanted instances stood upright.
void correctInstance(FT_Face face, int instance) {
  FT_MM_Var* axes = nullptr;
  // Instances are counted from 1, and 0 means the font as it is, with nothing to correct.
  if (instance <= 0 || FT_Get_MM_Var(face, &axes) != 0) return;
  if (static_cast<FT_UInt>(instance) <= axes->num_namedstyles) {
    const FT_Fixed* read = axes->namedstyle[instance - 1].coords;
    std::vector<FT_Fixed> places;
    // The cast brings the sign back: -10 in 16.16 is -655360, which read without a sign is
    // 4294311936 and is cut to 32 bits here. Where no place changes, the instance is left as
    // FreeType set it.
    for (FT_UInt i = 0; i < axes->num_axis; ++i) places.push_back(static_cast<std::int32_t>(read[i]));
    if (!std::equal(places.begin(), places.end(), read))
      FT_Set_Var_Design_Coordinates(face, axes->num_axis, places.data());
  }
  FT_Done_MM_Var(library(), axes);
}

}  // namespace

std::shared_ptr<DKFontFace> DKFontFace::read(std::shared_ptr<const void> memory, std::string_view program, int index) {
  std::shared_ptr<DKFontFace> made(new DKFontFace);
  // FreeType does not copy the program but reads from it as long as the face lives, so the owner
  // of the bytes is kept with the face.
  made->memory_ = std::move(memory);
  made->program_ = program;
  made->index_ = index;
  // Has to stay below `made`. When opening fails, locals end in reverse order: the lock is
  // released first, and then the destructor of `made` can take the same mutex. The other way round
  // it would wait for itself.
  const std::scoped_lock lock(libraryMutex());
  if (FT_New_Memory_Face(library(), reinterpret_cast<const FT_Byte*>(program.data()),
                         static_cast<FT_Long>(program.size()), index, &made->face_) != 0) {
    made->face_ = nullptr;
    return nullptr;
  }
  // The upper half of the index is the number of a named instance, the lower half that of the
  // face: 0x20000 asks for the second instance of face 0.
  correctInstance(made->face_, index >> 16);
  return made;
}

std::shared_ptr<DKFontFace> DKFontFace::FromMemory(std::string program, int index) {
  // The string is moved to its lasting place before a view of it is taken. A short string holds
  // its characters in itself, so a view taken earlier would point to the old place.
  const auto kept = std::make_shared<const std::string>(std::move(program));
  return read(kept, *kept, index);
}

// Of some megabytes only the tables and glyphs that are asked for come into memory.
static std::shared_ptr<const void> mapFile(const std::string& path, std::size_t& size) {
  // Without O_NONBLOCK, opening a pipe would wait for a writer. Whether it is a regular file can
  // be asked only afterwards.
  const int descriptor = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
  if (descriptor < 0) return nullptr;
  struct stat status;
  void* start = MAP_FAILED;
  // An empty file is left out here because a mapping of no bytes fails.
  if (fstat(descriptor, &status) == 0 && S_ISREG(status.st_mode) && status.st_size > 0) {
    size = static_cast<std::size_t>(status.st_size);
    start = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, descriptor, 0);
  }
  // The mapping outlives the descriptor, so it can be closed at once, whether mmap succeeded or
  // not.
  close(descriptor);
  if (start == MAP_FAILED) return nullptr;
  return {start, [size](const void* begin) { munmap(const_cast<void*>(begin), size); }};
}

std::shared_ptr<DKFontFace> DKFontFace::FromFile(const std::string& path, int index) {
  // Each thread has faces of its own, because even lookups change the selected character map and
  // the glyph slot. The table keeps them until the thread ends. A file that could not be opened
  // leaves a null entry, so the next call tries again.
  thread_local std::unordered_map<std::string, std::shared_ptr<DKFontFace>> faces;
  std::shared_ptr<DKFontFace>& face = faces[path + '#' + std::to_string(index)];
  if (face) return face;
  std::size_t size = 0;
  if (auto memory = mapFile(path, size)) {
    // The view is taken before `memory` is moved away on the next line.
    const std::string_view program(static_cast<const char*>(memory.get()), size);
    face = read(std::move(memory), program, index);
  }
  return face;
}

DKFontFace::~DKFontFace() {
  // The face is ended in this body, before the members go and with them the bytes that it reads.
  const std::scoped_lock lock(libraryMutex());
  if (face_) FT_Done_Face(face_);
}

bool DKFontFace::isTrueType() const {
  // With no buffer and a length of 0 FreeType only reports how long the table is, so nothing is
  // loaded; success means that the table is there.
  FT_ULong length = 0;
  return FT_IS_SFNT(face_) && FT_Load_Sfnt_Table(face_, FT_MAKE_TAG('g', 'l', 'y', 'f'), 0, nullptr, &length) == 0;
}

bool DKFontFace::isCidKeyed() const {
  return FT_IS_CID_KEYED(face_);
}
unsigned DKFontFace::glyphCount() const {
  return static_cast<unsigned>(face_->num_glyphs);
}

unsigned DKFontFace::GlyphByName(std::string_view name) const {
  // The copy adds the zero at the end that a view need not have. The answer is 0 for an unknown
  // name as well.
  return name.empty() || !FT_HAS_GLYPH_NAMES(face_) ? 0 : FT_Get_Name_Index(face_, std::string(name).c_str());
}

unsigned DKFontFace::GlyphByUnicode(char32_t character) const {
  // Selected anew on each call, since GlyphByTable and GlyphByOwnCode leave another map selected.
  if (FT_Select_Charmap(face_, FT_ENCODING_UNICODE) != 0) return 0;
  return FT_Get_Char_Index(face_, character);
}

// Only tables that the font has: FreeType adds one for Unicode that it makes of the names of glyphs.
static FT_CharMap findTable(FT_Face face, int platform, int encoding) {
  for (int i = 0; i < face->num_charmaps; ++i) {
    const FT_CharMap table = face->charmaps[i];
    if (table->platform_id == platform && table->encoding_id == encoding && FT_Get_CMap_Format(table) >= 0)
      return table;
  }
  return nullptr;
}

bool DKFontFace::HasTable(int platform, int encoding) const {
  return findTable(face_, platform, encoding) != nullptr;
}

unsigned DKFontFace::GlyphByTable(int platform, int encoding, std::uint32_t code) const {
  const FT_CharMap table = findTable(face_, platform, encoding);
  return table && FT_Set_Charmap(face_, table) == 0 ? FT_Get_Char_Index(face_, code) : 0;
}

unsigned DKFontFace::GlyphByOwnCode(std::uint32_t code) const {
  // The first of the three that the font has stays selected, and the next ones are not tried: its
  // own encoding goes before the standard and the expert one.
  if (FT_Select_Charmap(face_, FT_ENCODING_ADOBE_CUSTOM) != 0 &&
      FT_Select_Charmap(face_, FT_ENCODING_ADOBE_STANDARD) != 0 &&
      FT_Select_Charmap(face_, FT_ENCODING_ADOBE_EXPERT) != 0)
    return 0;
  return FT_Get_Char_Index(face_, code);
}

unsigned DKFontFace::GlyphByCid(std::uint32_t cid) const {
  // FreeType takes the CID itself for the glyphs of a bare CFF program.
  if (!isCidKeyed() || !FT_IS_SFNT(face_)) return cid < glyphCount() ? cid : 0;
  // Asks every glyph for its CID once and keeps the reverse. The flag is set first, so that a font
  // that yields none is not searched again.
  if (!cidsRead_) {
    cidsRead_ = true;
    for (unsigned glyph = 0; glyph < glyphCount(); ++glyph) {
      FT_UInt found;
      if (FT_Get_CID_From_Glyph_Index(face_, glyph, &found) == 0) cids_.emplace(found, glyph);
    }
  }
  const auto found = cids_.find(cid);
  // With a table, a CID that is not in it has no glyph. Only when no glyph gave a CID is the
  // number taken for the glyph's own.
  return found != cids_.end() ? found->second : cids_.empty() && cid < glyphCount() ? cid : 0;
}

std::uint32_t DKFontFace::CidOfGlyph(unsigned glyph) const {
  FT_UInt cid = glyph;
  return isCidKeyed() && FT_Get_CID_From_Glyph_Index(face_, glyph, &cid) == 0 ? cid : glyph;
}

std::string DKFontFace::name() const {
  const char* name = FT_Get_Postscript_Name(face_);
  return name ? name : "";
}

std::string DKFontFace::family() const {
  return face_->family_name ? face_->family_name : "";
}

DKFaceMetrics DKFontFace::metrics() const {
  DKFaceMetrics metrics;
  const double scale = 1.0 / (face_->units_per_EM ? face_->units_per_EM : 1000);
  metrics.ascent = face_->ascender * scale;
  metrics.descent = face_->descender * scale;
  // What the line height has beyond ascent and descent; the descent is negative. A height of 1200
  // with 800 and -200 leaves 200 units, or 0.2 of an em of 1000.
  metrics.gap = (face_->height - face_->ascender + face_->descender) * scale;
  // A guess, which holds unless the OS/2 table has a height above zero.
  metrics.capHeight = metrics.ascent * 0.8;
  if (const auto* os2 = static_cast<const TT_OS2*>(FT_Get_Sfnt_Table(face_, FT_SFNT_OS2)); os2 && os2->sCapHeight > 0)
    metrics.capHeight = os2->sCapHeight * scale;
  if (const auto* post = static_cast<const TT_Postscript*>(FT_Get_Sfnt_Table(face_, FT_SFNT_POST)))
    metrics.italicAngle = static_cast<double>(post->italicAngle) / 65536;
  metrics.box.left = static_cast<double>(face_->bbox.xMin) * scale;
  metrics.box.bottom = static_cast<double>(face_->bbox.yMin) * scale;
  metrics.box.right = static_cast<double>(face_->bbox.xMax) * scale;
  metrics.box.top = static_cast<double>(face_->bbox.yMax) * scale;
  metrics.fixed = FT_IS_FIXED_WIDTH(face_);
  return metrics;
}

std::string DKFontFace::GlyphName(unsigned glyph) const {
  // Stays empty for a font without names, on which dkFontProgramEmpty relies. FreeType cuts names
  // that do not fit.
  char name[128] = "";
  if (FT_HAS_GLYPH_NAMES(face_)) FT_Get_Glyph_Name(face_, glyph, name, sizeof name);
  return name;
}

char32_t DKFontFace::UnicodeOfGlyph(unsigned glyph) const {
  if (!charactersRead_) {
    charactersRead_ = true;
    if (FT_Select_Charmap(face_, FT_ENCODING_UNICODE) == 0) {
      FT_UInt index;
      // Characters come in rising order and the first one for a glyph is kept: if the space and
      // U+00A0 share a glyph, it stands for U+0020. Index 0 ends the walk.
      for (FT_ULong c = FT_Get_First_Char(face_, &index); index; c = FT_Get_Next_Char(face_, c, &index))
        characters_.emplace(index, static_cast<char32_t>(c));
    }
  }
  const auto found = characters_.find(glyph);
  return found == characters_.end() ? 0 : found->second;
}

const DKGlyphOutline& DKFontFace::Outline(unsigned glyph) {
  const auto [place, fresh] = outlines_.try_emplace(glyph);
  DKGlyphOutline& outline = place->second;
  // A glyph that fails to load keeps its empty entry, so it is not tried again.
  if (!fresh || FT_Load_Glyph(face_, glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP) != 0)
    return outline;
  const double scale = 1.0 / (face_->units_per_EM ? face_->units_per_EM : 1000);
  // Set before the format is looked at, so that a glyph without an outline still has its width.
  outline.advance = static_cast<double>(face_->glyph->metrics.horiAdvance) * scale;
  if (face_->glyph->format != FT_GLYPH_FORMAT_OUTLINE) return outline;
  // FreeType counts in whole units: finer ones keep the points exact that it puts between two control points.
  constexpr int kFiner = 6;
  // FreeType shifts each point left by 6 bits, and the scale takes that out again. Between 1 and 2
  // the middle is (64 + 128) / 2 = 96, which is 1.5, where whole units would give 1.
  OutlineBuilder builder{outline, scale / (1 << kFiner), {}};
  FT_Outline_Funcs functions{
      OutlineBuilder::move, OutlineBuilder::line, OutlineBuilder::conic, OutlineBuilder::cubic, kFiner, 0};
  FT_Outline_Decompose(&face_->glyph->outline, &functions, &builder);
  builder.close();
  return outline;
}

// How many lines a glyph of a TrueType font has; -1 where others are its parts, and for other fonts. Loading all glyphs
// of a large one would be felt.
int DKFontFace::contourCount(unsigned glyph) const {
  constexpr FT_ULong kPlaces = FT_MAKE_TAG('l', 'o', 'c', 'a'), kGlyphs = FT_MAKE_TAG('g', 'l', 'y', 'f');
  if (!placesRead_) {
    placesRead_ = true;
    const auto* head = static_cast<const TT_Header*>(FT_Get_Sfnt_Table(face_, FT_SFNT_HEAD));
    FT_ULong length = 0;
    if (head && isTrueType() && FT_Load_Sfnt_Table(face_, kPlaces, 0, nullptr, &length) == 0) {
      places_.resize(length);
      if (FT_Load_Sfnt_Table(face_, kPlaces, 0, places_.data(), &length) != 0) places_.clear();
      placeBytes_ = head->Index_To_Loc_Format ? 4 : 2;
    }
  }
  const std::size_t at = std::size_t{glyph} * placeBytes_;
  // A glyph's length is the distance to the next place, so two entries are needed: glyph 3 with
  // places of two bytes begins at byte 6 and needs 10 bytes.
  if (places_.size() < at + 2 * placeBytes_) return -1;
  const auto place = [this](std::size_t from) {
    std::int64_t value = 0;
    // The bytes come highest first. Places of two bytes are stored halved: 0x00 0x32 is 50 and
    // means byte 100.
    for (std::size_t i = 0; i < placeBytes_; ++i) value = value << 8 | places_[from + i];
    return placeBytes_ == 2 ? 2 * value : value;
  };
  const std::int64_t begin = place(at), length = place(at + placeBytes_) - begin;
  // Two equal places mean a glyph without an outline, such as a space.
  if (length == 0) return 0;
  unsigned char count[2];
  FT_ULong size = sizeof count;
  if (length < 0 || FT_Load_Sfnt_Table(face_, kGlyphs, begin, count, &size) != 0) return -1;
  // The count is signed, and a negative one marks a glyph made of others: 0x00 0x02 gives 2, 0xFF
  // 0xFF gives -1.
  return count[0] & 0x80 ? -1 : count[0] << 8 | count[1];
}

// Compares a TrueType glyph drawn plainly with the same glyph moved by its instructions, at a
// small and a large size, and then leaves the rest to keepsItsFormAlways. Other fonts are only
// asked about chance. The pixel size set here stays in the face; the other methods load glyphs
// unscaled and do not depend on it.
bool DKFontFace::KeepsItsForm(unsigned glyph) {
  constexpr struct {
    unsigned size;
    double farthest;  // that a point moves, in pixels: of a large letter it can be an accent
  } kSizes[] = {{24, 4}, {600, 50}};
  if (!isTrueType()) return !hangsOnChance(face_, glyph);
  for (const auto& [size, farthest] : kSizes) {
    if (FT_Set_Pixel_Sizes(face_, 0, size) != 0) continue;
    const std::vector<Contour> drawn = contoursOf(face_, glyph, FT_LOAD_NO_HINTING),
                               moved = contoursOf(face_, glyph, FT_LOAD_TARGET_MONO);
    const auto isSame = [most = farthest](const Contour& a, const Contour& b) {
      return areAboutAsLarge(a, b) &&
             std::ranges::equal(a, b, [most](Point p, Point q) { return pointsDistance(p, q) <= most; });
    };
    // Contours and points must match in number as well as in place. A hinted drawing without
    // contours, from a blank glyph or a failed load, is not held against the glyph.
    if (!moved.empty() && !std::ranges::equal(drawn, moved, isSame)) return false;
  }
  return keepsItsFormAlways(face_, glyph);
}

bool DKFontFace::HasInk(unsigned glyph) const {
  // The quick answer from the tables is enough for most plain glyphs; at -1 the glyph has to be
  // loaded. One that is not an outline then counts as ink.
  if (const int count = contourCount(glyph); count >= 0) return count > 0;
  return FT_Load_Glyph(face_, glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP) == 0 &&
         (face_->glyph->format != FT_GLYPH_FORMAT_OUTLINE || face_->glyph->outline.n_points > 0);
}

double DKFontFace::Advance(unsigned glyph) {
  // Widths of all letters are often asked for where few are drawn, and most files have a table of them.
  FT_Fixed advance;
  // Once the outline is there its advance is at hand, so the table is not asked.
  if (FT_IS_SFNT(face_) && !outlines_.contains(glyph) && FT_Get_Advance(face_, glyph, FT_LOAD_NO_SCALE, &advance) == 0)
    return static_cast<double>(advance) / (face_->units_per_EM ? face_->units_per_EM : 1000);
  return Outline(glyph).advance;
}

std::vector<unsigned> DKFontFace::GetParts(unsigned glyph) const {
  std::vector<unsigned> parts;
  // FT_LOAD_NO_RECURSE keeps a composed glyph as a list of its parts instead of merging them. Only
  // direct parts are listed: those of a part have to be asked for with its own number.
  if (FT_Load_Glyph(face_, glyph, FT_LOAD_NO_SCALE | FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP | FT_LOAD_NO_RECURSE) !=
          0 ||
      face_->glyph->format != FT_GLYPH_FORMAT_COMPOSITE)
    return parts;
  for (FT_UInt i = 0; i < face_->glyph->num_subglyphs; ++i) {
    FT_Int index, arg1, arg2;
    FT_UInt flags;
    FT_Matrix transform;
    if (FT_Get_SubGlyph_Info(face_->glyph, i, &index, &flags, &arg1, &arg2, &transform) == 0)
      parts.push_back(static_cast<unsigned>(index));
  }
  return parts;
}
