/*
 * Decodes dictionaries of symbols into shared bitmaps, and places such symbols on a bitmap as
 * text. Both decoders fetch their numbers through a helper that picks prefix codes or the
 * arithmetic coder; each read moves the place in the data, so the order of reads must not change.
 * A dictionary appends new symbols behind the known ones. Later symbols can refine an earlier one
 * or, by way of the text decoder, combine several, and at the end runs of the list are exported.
 * The learnt contexts and the budget are passed through all of this.
 */
#include "dkd/file/dkjbig2symbols.h"

#include <algorithm>

#include "dkd/file/dkfilters.h"

namespace {

// Rows of one bit a pixel, padded to bytes, 1 for black.
void unpack(std::string_view rows, JBBitmap& bitmap) {
  const std::size_t stride = (static_cast<std::size_t>(bitmap.width) + 7) / 8;
  for (int y = 0; y < bitmap.height; ++y) {
    const std::size_t start = static_cast<std::size_t>(y) * stride;
    for (int x = 0; x < bitmap.width; ++x) {
      const std::size_t at = start + static_cast<std::size_t>(x) / 8;
      // Rows can be cut short; pixels without data are left as they are. The highest bit of a byte
      // is the leftmost pixel.
      if (at < rows.size()) bitmap.Row(y)[x] = static_cast<std::uint8_t>(rows[at]) >> (7 - x % 8) & 1;
    }
  }
}

// Reads a region strip by strip: the step to the strip, the place of its first letter, then
// letters and distances in turn until "out of band". It only refers to what it is given, so all of
// that must outlive it.
class TextDecoder {
 public:
  TextDecoder(JBSource data, JBLearnt& learnt, const JBTextRegion& region, const JBSymbols& symbols, JBBudget& budget,
              JBBitmap& bitmap)
      : data_(data), learnt_(learnt), region_(region), symbols_(symbols), budget_(budget), bitmap_(bitmap) {}

  bool Run() {
    // One step comes before all strips and counts with the opposite sign. With stripBits 2, the
    // steps 3 and 5 put the first strip at -12 + 20 = 8.
    std::int64_t strip = -stripDelta(), first = 0;
    for (std::uint32_t done = 0; done < region_.instances;) {
      strip += stripDelta();
      // Counted from the first letter of the strip before, not from its last, so it is kept apart
      // from `along`.
      first += read(learnt_.first, region_.first).value_or(0);
      for (std::int64_t along = first;;) {
        // A strip has at least one letter, and a letter more than announced is a failure. The
        // place in the strip is read before put() reads the identifier.
        if (exhausted() || done++ >= region_.instances || !put(strip + inStrip(), along)) return false;
        const std::optional<int> distance = read(learnt_.next, region_.next);
        // The end of a strip is read even behind the last letter.
        if (!distance) break;
        // put() has already moved `along` to the end of the letter, so the distance is only the
        // gap.
        along += std::int64_t{*distance} + region_.offset;
      }
    }
    return true;
  }

 private:
  // Prefix codes need the table and leave the contexts alone; the arithmetic coder does the
  // opposite, so tables can be null with it.
  std::optional<int> read(JBContexts& contexts, const JBTable* table) {
    return data_.bits ? table->Read(*data_.bits) : data_.arithmetic->Number(contexts);
  }
  bool exhausted() const { return data_.bits ? data_.bits->exhausted() : data_.arithmetic->exhausted(); }
  std::int64_t stripDelta() {
    return std::int64_t{read(learnt_.stripDelta, region_.stripDelta).value_or(0)} << region_.stripBits;
  }
  int inStrip() {
    // A strip one pixel wide leaves no choice, and the data hold nothing for it.
    if (region_.stripBits == 0) return 0;
    return data_.bits ? static_cast<int>(data_.bits->Read(region_.stripBits))
                      : data_.arithmetic->Number(learnt_.inStrip).value_or(0);
  }

  // Puts the next letter; `along` goes on to its end.
  bool put(std::int64_t across, std::int64_t& along) {
    // Without a matching code the -1 becomes the largest unsigned number, which the next test
    // refuses.
    const auto id = data_.bits ? static_cast<std::uint32_t>(region_.identifiers->Read(*data_.bits).value_or(-1))
                               : data_.arithmetic->Identifier(learnt_.identifiers, region_.codeLength);
    if (id >= symbols_.size() || !symbols_[id]) return false;
    const JBBitmap* letter = symbols_[id].get();
    JBBitmap refined;
    if (region_.refines && isRefined()) {
      if (!refine(*letter, refined)) return false;
      letter = &refined;
    }
    if (!budget_.Take(letter->width, letter->height)) return false;
    const int width = letter->width - 1, height = letter->height - 1;
    const bool right = region_.corner == JBTextRegion::BottomRight || region_.corner == JBTextRegion::TopRight;
    const bool bottom = region_.corner == JBTextRegion::BottomRight || region_.corner == JBTextRegion::BottomLeft;
    // `along` has to be at the chosen corner when the letter is put, and at its far end
    // afterwards. So the length is added before or after, but never twice. A letter 8 wide at 10
    // covers 10 to 17 either way: from the left it is put at 10 and `along` then becomes 17; from
    // the right `along` becomes 17 first, and 17 - 7 is 10 again.
    const bool before = region_.transposed ? bottom : right;
    const int length = region_.transposed ? height : width;
    if (before) along += length;
    const std::int64_t x = region_.transposed ? across : along, y = region_.transposed ? along : across;
    JBPut(bitmap_, *letter, right ? x - width : x, bottom ? y - height : y, region_.combine);
    if (!before) along += length;
    return true;
  }

  bool isRefined() {
    return data_.bits ? data_.bits->Read(1) != 0 : data_.arithmetic->Number(learnt_.refined).value_or(0) != 0;
  }

  // The first two numbers are differences from the size of the old letter, the others move it.
  bool refine(const JBBitmap& letter, JBBitmap& refined) {
    const int width = read(learnt_.refinedWidth, region_.refinedWidth).value_or(0),
              height = read(learnt_.refinedHeight, region_.refinedHeight).value_or(0),
              dx = read(learnt_.refinedX, region_.refinedX).value_or(0),
              dy = read(learnt_.refinedY, region_.refinedY).value_or(0);
    // Summed in 64 bits, since a difference can be close to INT_MAX; the int sums follow only when
    // the budget has agreed.
    if (!budget_.Take(std::int64_t{letter.width} + width, std::int64_t{letter.height} + height)) return false;
    JBRefinement how;
    how.width = letter.width + width;
    how.height = letter.height + height;
    how.pattern = region_.refinementPattern;
    how.old = &letter;
    // Half of the growth goes to each side. The shift rounds down for negative numbers too: -3
    // gives -2, where a division would give -1.
    how.dx = (width >> 1) + std::clamp(dx, -kFar, kFar);
    how.dy = (height >> 1) + std::clamp(dy, -kFar, kFar);
    std::copy_n(region_.moved, 2, how.moved);
    if (!data_.bits) return JBDecodeRefinement(*data_.arithmetic, learnt_.refinement, how, refined);
    // Among prefix codes each refined letter begins a new coder, which goes on with what is learnt.
    const int size = region_.refinedSize->Read(*data_.bits).value_or(0);
    JBArithmetic arithmetic(data_.bits->Rest());
    const bool whole = JBDecodeRefinement(arithmetic, learnt_.refinement, how, refined);
    // Rest() has gone to a whole byte but not past the data. The stated size decides where reading
    // goes on, however much the coder took.
    data_.bits->SkipBytes(static_cast<std::size_t>(std::max(size, 0)));
    return whole;
  }

  // Half a difference in size is at most 2^30, so with this limit the sum still fits an int.
  static constexpr int kFar = 1 << 24;

  JBSource data_;
  JBLearnt& learnt_;
  const JBTextRegion& region_;
  const JBSymbols& symbols_;
  JBBudget& budget_;
  JBBitmap& bitmap_;
};

// Symbols come in classes of one height, from low to high.
class SymbolDecoder {
 public:
  // Both coders start on the same bytes, each with a place of its own, and only the one in data_
  // is read. As data_ points to members, the object must not be copied or moved.
  SymbolDecoder(std::string_view data, JBLearnt& learnt, const JBSymbolDictionary& dictionary, const JBSymbols& known,
                JBBudget& budget)
      : bits_(data), arithmetic_(data), learnt_(learnt), dictionary_(dictionary), symbols_(known), budget_(budget) {
    data_ = dictionary.prefixCodes ? JBSource{nullptr, &bits_} : JBSource{&arithmetic_, nullptr};
    known_ = known.size();
  }

  bool Run(JBSymbols& exported) {
    const std::size_t all = known_ + dictionary_.fresh;
    // Counts the new symbols too, though they aren't there yet, so the length is the same for the
    // whole dictionary.
    codeLength_ = JBCodeLength(all);
    // A single symbol would need no bits, but prefix codes take at least one.
    if (dictionary_.prefixCodes) codeLength_ = std::max(codeLength_, 1);
    for (std::int64_t height = 0; symbols_.size() < all;) {
      // Each class states only how its height differs from the one before.
      height += read(learnt_.height, dictionary_.height).value_or(0);
      if (exhausted() || !budget_.Take(0, 0) || !readClass(height, all)) return false;  // a class can be empty
    }
    return takeExported(exported);
  }

 private:
  std::optional<int> read(JBContexts& contexts, const JBTable* table) {
    return data_.bits ? table->Read(bits_) : arithmetic_.Number(contexts);
  }
  bool exhausted() const { return data_.bits ? bits_.exhausted() : arithmetic_.exhausted(); }

  bool readClass(std::int64_t height, std::size_t all) {
    std::vector<int> widths;
    std::int64_t width = 0, total = 0;
    // Widths are differences too and start from 0 in each class; "out of band" ends it.
    while (const std::optional<int> more = read(learnt_.width, dictionary_.width)) {
      width += *more;
      total += width;
      // Refuses a symbol more than announced before anything is stored, and asks the budget before
      // the sizes are made int.
      if (exhausted() || symbols_.size() + widths.size() >= all || !budget_.Take(width, height)) return false;
      // Here the pixels come behind all widths of the class, as one picture, so the widths are
      // only collected.
      if (dictionary_.prefixCodes && !dictionary_.refines) {
        widths.push_back(static_cast<int>(width));
        continue;
      }
      auto symbol = std::make_shared<JBBitmap>();
      if (!readSymbol(static_cast<int>(width), static_cast<int>(height), *symbol)) return false;
      symbols_.push_back(std::move(symbol));
    }
    return widths.empty() || readTogether(widths, total, static_cast<int>(height));
  }

  bool readSymbol(int width, int height, JBBitmap& symbol) {
    if (!dictionary_.refines) {
      const JBGenericRegion region{width, height, dictionary_.pattern, false, dictionary_.moved};
      return JBDecodeGeneric(arithmetic_, learnt_.pixels, region, symbol);
    }
    // A single instance has a shorter form without places in strips; none at all is an error.
    const int instances = read(learnt_.instances, dictionary_.instances).value_or(0);
    if (instances < 1) return false;
    return instances == 1 ? refineOne(width, height, symbol) : composeSeveral(width, height, instances, symbol);
  }

  // A symbol that is another one with changes.
  bool refineOne(int width, int height, JBBitmap& symbol) {
    const JBTable& offsets = JBTable::Standard(15);
    const std::uint32_t id =
        data_.bits ? bits_.Read(codeLength_) : arithmetic_.Identifier(learnt_.identifiers, codeLength_);
    JBRefinement how;
    how.width = width;
    how.height = height;
    how.pattern = dictionary_.refinementPattern;
    how.dx = std::clamp(read(learnt_.refinedX, &offsets).value_or(0), -kFar, kFar);
    how.dy = std::clamp(read(learnt_.refinedY, &offsets).value_or(0), -kFar, kFar);
    std::copy_n(dictionary_.refinementMoved, 2, how.moved);
    // Only symbols already decoded can be used, while the bits can name more: 3 known and 2 new
    // ones give 3 bits, so 0 to 7.
    if (id >= symbols_.size() || !symbols_[id]) return false;
    how.old = symbols_[id].get();
    if (!data_.bits) return JBDecodeRefinement(arithmetic_, learnt_.refinement, how, symbol);
    const int size = JBTable::Standard(1).Read(bits_).value_or(0);
    JBArithmetic arithmetic(bits_.Rest());
    const bool whole = JBDecodeRefinement(arithmetic, learnt_.refinement, how, symbol);
    bits_.SkipBytes(static_cast<std::size_t>(std::max(size, 0)));
    return whole;
  }

  // A symbol made of several others, like a small text.
  bool composeSeveral(int width, int height, int instances, JBBitmap& symbol) {
    // What isn't set keeps its default: strips one pixel wide, the top left corner, and Or.
    JBTextRegion text;
    text.width = width;
    text.height = height;
    text.instances = static_cast<std::uint32_t>(instances);
    text.codeLength = codeLength_;
    text.refines = true;
    text.refinementPattern = dictionary_.refinementPattern;
    std::copy_n(dictionary_.refinementMoved, 2, text.moved);
    // Stands outside the block because the text refers to it until it is decoded.
    JBTable identifiers;
    if (data_.bits) {
      text.first = &JBTable::Standard(6);
      text.next = &JBTable::Standard(8);
      text.stripDelta = &JBTable::Standard(11);
      text.refinedWidth = text.refinedHeight = text.refinedX = text.refinedY = &JBTable::Standard(15);
      text.refinedSize = &JBTable::Standard(1);
      // Codes of one length are given out in order from 0, so each code is the index itself: with
      // 3 bits, 101 is symbol 5.
      std::vector<JBTable::Line> lines(symbols_.size());
      for (std::size_t i = 0; i < lines.size(); ++i)
        lines[i] = {static_cast<std::uint8_t>(codeLength_), 0, static_cast<std::int32_t>(i)};
      identifiers = JBTable(std::move(lines));
      text.identifiers = &identifiers;
    }
    symbol = JBBitmap(width, height);
    // With the arithmetic coder this shares the contexts for identifiers, offsets and refinement
    // with refineOne, so what one learns changes how the other reads.
    return JBDecodeText(data_, learnt_, text, symbols_, budget_, symbol);
  }

  // All symbols of a class as one picture, one beside the other.
  bool readTogether(const std::vector<int>& widths, std::int64_t total, int height) {
    const int size = dictionary_.size->Read(bits_).value_or(0);
    const std::string_view data = bits_.Rest();
    if (!budget_.Take(total, height) || size < 0) return false;
    JBBitmap together(static_cast<int>(total), height);
    std::size_t used = static_cast<std::size_t>(size);
    if (size == 0) {
      // Size 0 means plain rows, whose length follows from the picture: 20 pixels by 10 rows take
      // 3 * 10 = 30 bytes.
      used = (static_cast<std::size_t>(total) + 7) / 8 * static_cast<std::size_t>(height);
      unpack(data.substr(0, used), together);
    } else if (!JBDecodeFax(data.substr(0, used), together.width, height, together)) {
      return false;
    }
    // Goes on behind the stated size, not where the fax data happened to end.
    bits_.SkipBytes(used);
    int x = 0;
    for (const int width : widths) {
      symbols_.push_back(std::make_shared<JBBitmap>(together.Cut(x, width)));
      x += width;
    }
    return true;
  }

  // Runs of symbols that others may use take turns with runs that stay here.
  bool takeExported(JBSymbols& exported) {
    // The first run is of symbols that stay. With 3 known and 2 new ones, the runs 3 and 2 export
    // just the new ones.
    bool take = false;
    int empty = 0;
    for (std::size_t at = 0; at < symbols_.size(); take = !take) {
      const int run = read(learnt_.exported, &JBTable::Standard(1)).value_or(-1);
      // An empty run is needed to export from the very first symbol, but it brings nothing
      // forward, so the fifth in a row is refused.
      if (run < 0 || static_cast<std::size_t>(run) > symbols_.size() - at || (run == 0 && ++empty > 4)) return false;
      if (run > 0) empty = 0;
      const auto from = symbols_.begin() + static_cast<std::ptrdiff_t>(at);
      // Copies the pointers only; dictionaries share the bitmaps.
      if (take) exported.insert(exported.end(), from, from + run);
      at += static_cast<std::size_t>(run);
    }
    return true;
  }

  static constexpr int kFar = 1 << 24;

  JBBits bits_;
  JBArithmetic arithmetic_;
  JBSource data_;
  JBLearnt& learnt_;
  const JBSymbolDictionary& dictionary_;
  // The known ones first, then the new ones as they are decoded; the index is the identifier.
  JBSymbols symbols_;
  std::size_t known_;
  JBBudget& budget_;
  int codeLength_ = 0;
};

}  // namespace

// Draws on the bitmap as it is, so the caller makes it first. After a failure the letters put so
// far remain.
bool JBDecodeText(JBSource data, JBLearnt& learnt, const JBTextRegion& region, const JBSymbols& symbols,
                  JBBudget& budget, JBBitmap& bitmap) {
  return TextDecoder(data, learnt, region, symbols, budget, bitmap).Run();
}

// Appends to `exported`, which can already hold some symbols when the last step fails.
bool JBDecodeSymbols(std::string_view data, JBLearnt& learnt, const JBSymbolDictionary& dictionary,
                     const JBSymbols& known, JBBudget& budget, JBSymbols& exported) {
  return SymbolDecoder(data, learnt, dictionary, known, budget).Run(exported);
}

// The smallest length with 2^length >= count: 5 gives 3, while 0 and 1 give 0.
int JBCodeLength(std::uint64_t count) {
  int length = 0;
  while (std::uint64_t{1} << length < count) ++length;
  return length;
}

std::size_t JBDecodeFax(std::string_view data, int width, int height, JBBitmap& bitmap) {
  DKFaxParameters fax;
  // A negative k means purely two-dimensional coding, Group 4.
  fax.k = -1;
  fax.columns = width;
  fax.rows = height;
  // Makes the rows agree with unpack(), which takes 1 as black.
  fax.blackIs1 = true;
  std::string rows;
  std::size_t used = 0;
  const std::size_t size = (static_cast<std::size_t>(width) + 7) / 8 * static_cast<std::size_t>(height);
  dkFaxDecode(data, rows, size, fax, nullptr, &used);
  // The bitmap is replaced in any case, and rows that are missing stay as it was made.
  bitmap = JBBitmap(width, height);
  unpack(rows, bitmap);
  return used;
}
