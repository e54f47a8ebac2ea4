// A column of text belongs to the nearest headline that stands above it, over however many columns that goes. One
// without a headline goes on the column before it. What stands above a headline without text between them is its own.
#include "corvan2/page/columns/pagestories.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "corvan2/page/basics/vnkpage.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"

namespace {

constexpr std::size_t kMostWords = 30;         // of what says who wrote an article
// With text of 10 points a headline must be larger than 13.
constexpr double kHeadline = 1.3;              // times the size of the text
constexpr double kBetween = 1.5;               // ems between headlines side by side
constexpr double kGap = 2.5, kSameHeight = 3;  // ems; the second: a heading may stand above one of the texts
constexpr double kNearHeadline = 6;            // ems between it and its text
constexpr double kNearPicture = 108;           // points from an article to a picture of it

// Headlines are collected first, then each column hands its text to the article of a headline,
// then the blocks get their names, and pictures come last. `owner_` carries the result from step
// to step, and Confidence reads it, so Run must come before it.
class StoryFinder {
 public:
  StoryFinder(VNKPage& page, double size, const VNKStoryLimits& limits) : page_(page), size_(size), limits_(limits) {}

  void Run() {
    page_.stories.clear();
    // Taken before the loop, as addHeadlines appends the parts of a split headline to the blocks.
    // These are entered as headlines there and must not be looked at again.
    const std::size_t count = page_.blocks.size();
    for (std::uint32_t i = 0; i < count; ++i)
      if (isHeadline(block(i))) addHeadlines(i);
    // Only now is the number of blocks final; from here on each block, parts included, has a place
    // in `owner_`.
    owner_.resize(page_.blocks.size());
    for (std::size_t i = 0; i < page_.columns.size(); ++i) readColumn(i);
    for (std::size_t i = 0; i < page_.stories.size(); ++i) nameBlocks(i);
    // After the naming, so that distances are measured to headlines and remaining body text, no
    // longer to bylines and break outs.
    for (std::uint32_t i = 0; i < page_.blocks.size(); ++i) housePicture(i);
  }

  // In percent.
  double Confidence() const {
    // The worse of two shares counts. With 900 words in articles and 45 astray the text gives 95;
    // with one of four pictures astray these give 75, and the result is 75.
    double words = 0, strayWords = 0, pictures = 0, strayPictures = 0;
    for (std::uint32_t i = 0; i < page_.blocks.size(); ++i) {
      const VNKBlock& each = block(i);
      const auto count = static_cast<double>(wordsOf(each));
      if (owner_[i] && each.kind != VNKBlockKind::Picture)
        words += count;
      else if (isBody(each) && count > 10)
        strayWords += count;
      // Pictures without a caption, outside the columns or in advertisements tell nothing about
      // how well the articles were found.
      if (each.captions.empty() || each.kind != VNKBlockKind::Picture || each.column < 0 || isAdvertisement(each))
        continue;
      ++pictures;
      strayPictures += !owner_[i];
    }
    // Stray words are measured against those that have an article, not against the sum: 100 with
    // one and 150 without give -50, hence the clamp.
    const double text = words > 0 ? std::clamp(100 - 100 / words * strayWords, 0.0, 100.0) : 100;
    return std::min(text, pictures > 0 ? 100 - 100 / pictures * strayPictures : 100);
  }

 private:
  VNKBlock& block(std::uint32_t i) { return page_.blocks[i]; }
  const VNKBlock& block(std::uint32_t i) const { return page_.blocks[i]; }
  // Needs a block that has lines.
  const VNKLine& firstLine(const VNKBlock& each) const { return page_.lines[each.lines.front()]; }
  // The space after each line keeps its last word apart from the first one of the next line, and
  // leaves one space at the end.
  istr textOf(const VNKBlock& each) const {
    istr text;
    for (const std::uint32_t i : each.lines) text += vnkLineText(page_, page_.lines[i]) + u' ';
    return text;
  }
  std::size_t wordsOf(const VNKBlock& each) const {
    std::size_t words = 0;
    for (const std::uint32_t i : each.lines)
      for (const std::uint32_t word : page_.lines[i].words) words += !page_.words[word].blank;
    return words;
  }

  bool isText(const VNKBlock& each) const {
    return each.column >= 0 && !each.lines.empty() && each.entity != "Caption" &&
           (each.kind == VNKBlockKind::Text || each.kind == VNKBlockKind::Heading || each.kind == VNKBlockKind::Box);
  }
  bool isHeadline(const VNKBlock& each) const {
    // isText comes first because it makes sure that there is a first line. Break outs have large
    // letters too and are told apart last.
    return isText(each) && firstLine(each).size > kHeadline * size_ &&
           static_cast<double>(wordsOf(each)) <= limits_.headlineWords && !isBreakOut(each);
  }
  // Also what stands among the text: lists, formulas, small headings.
  bool isBody(const VNKBlock& each) const {
    // A block with parts is left out, as the lines of a split headline are in its parts as well.
    return !each.lines.empty() && each.column >= 0 && each.entity != "Caption" && !isHeadline(each) &&
           each.kind != VNKBlockKind::Picture && each.kind != VNKBlockKind::Running && each.parts.empty();
  }

  // Its caption is the name of the file that the press had.
  bool isAdvertisement(const VNKBlock& picture) const {
    return !picture.captions.empty() && textOf(block(picture.captions[0])).find(u".eps") != istr::npos;
  }

  // Large letters between quotation marks, in the middle of a column.
  bool isBreakOut(const VNKBlock& each) const {
    if (each.lines.size() < 2 || static_cast<double>(each.lines.size()) > limits_.breakOutLines ||
        static_cast<double>(wordsOf(each)) > limits_.breakOutWords || firstLine(each).size < 1.06 * size_)
      return false;
    istr text = textOf(each);
    while (!text.empty() && text.back() == u' ') text.pop_back();
    // What is tested is that neither a letter nor a digit stands at either end, so other signs
    // than quotation marks pass too.
    if (text.empty() || vnkIsAlnum(char32_t{text.front()}) || vnkIsAlnum(char32_t{text.back()})) return false;
    // The column must not be negative here; isText and isBody check that before a block gets this
    // far.
    const std::vector<std::uint32_t>& column = page_.columns[static_cast<std::size_t>(each.column)].blocks;
    // Compared by address, so `each` must be a block of the page itself and no copy. Parts of a
    // split headline are not in the column's list and so are no break outs.
    const auto place = std::find_if(column.begin(), column.end(), [&](std::uint32_t i) { return &block(i) == &each; });
    const auto isPlain = [&](std::uint32_t i) {
      return block(i).kind == VNKBlockKind::Text && firstLine(block(i)).size < 1.06 * size_;
    };
    return place != column.begin() && place != column.end() && place + 1 != column.end() && isPlain(*(place - 1)) &&
           isPlain(*(place + 1));
  }

  // ---- Which article

  static double overlapOf(const Rect& a, const Rect& b) {
    // Negative when they stand apart, by the width of the gap.
    return std::min(a.right, b.right) - std::max(a.left, b.left);
  }

  // Headlines side by side are blocks of their own.
  void addHeadlines(std::uint32_t number) {
    struct Title {
      Rect box;
      std::vector<std::uint32_t> lines;
    };
    std::vector<Title> titles;
    std::vector<std::uint32_t> lines = block(number).lines;
    // From left to right, so that the lines of one headline come before those of the one at its
    // right, and comparing with the last title is enough.
    std::stable_sort(lines.begin(), lines.end(),
                     [this](std::uint32_t a, std::uint32_t b) { return page_.lines[a].left < page_.lines[b].left; });
    for (const std::uint32_t i : lines) {
      const VNKLine& line = page_.lines[i];
      for (const std::uint32_t at : line.words) {
        const VNKWord& word = page_.words[at];
        if (word.blank) continue;
        const Rect box{line.base + 0.7 * line.size, word.left, line.base - 0.2 * line.size, word.right};
        // At 20 points a gap of more than 30 begins a new title: after one that ends at 250, a
        // word at 290 does, one at 275 does not.
        if (titles.empty() || word.left > titles.back().box.right + kBetween * line.size) titles.push_back({box, {}});
        titles.back().box = rectUnion(titles.back().box, box);
        if (titles.back().lines.empty() || titles.back().lines.back() != i) titles.back().lines.push_back(i);
      }
    }
    // A single title needs no parts; the block itself is the headline.
    if (titles.size() < 2) return headlines_.push_back(number);
    for (Title& title : titles) {
      VNKBlock part;
      part.kind = VNKBlockKind::Heading;
      part.column = block(number).column;
      part.galleys = block(number).galleys;
      part.box = title.box;
      // Back into reading order, from top to bottom, after the sort by left edges.
      std::sort(title.lines.begin(), title.lines.end(),
                [this](std::uint32_t a, std::uint32_t b) { return page_.lines[a].base > page_.lines[b].base; });
      part.lines = std::move(title.lines);
      headlines_.push_back(static_cast<std::uint32_t>(page_.blocks.size()));
      // Before the push_back below, which may move the blocks. For the same reason the block is
      // looked up by its number each time and no reference to it is kept.
      block(number).parts.push_back(headlines_.back());
      page_.blocks.push_back(std::move(part));
    }
  }

  void readColumn(std::size_t number) {
    const VNKColumn& column = page_.columns[number];
    std::optional<std::size_t> story;
    // So high that the first block counts as standing below a gap, which does no harm as no story
    // is set yet.
    double bottom = 1e9;  // of what is above
    for (const std::uint32_t i : column.blocks) {
      // Where a headline in the column beside it leaves white space here, another article begins.
      const bool headline = std::find(headlines_.begin(), headlines_.end(), i) != headlines_.end();
      if (headline || bottom - block(i).box.top > kGap * size_) story.reset();
      // Set for blocks that are no body text too, so a picture between two paragraphs is no white
      // space.
      bottom = block(i).box.bottom;
      if (!isBody(block(i))) continue;
      // From the surest sign to the weakest. Once found, the story holds for the blocks below
      // until a headline or a gap of more than 2.5 ems ends it.
      if (!story) story = storyAbove(i);
      if (!story) story = storyBeside(i);
      if (!story) story = last_;
      // Text before the first article of the page stays without an owner, and Confidence counts it
      // as stray if it is long enough.
      if (!story) continue;
      owner_[i] = last_ = story;
      page_.stories[*story].body.push_back(i);
    }
  }

  // The article goes on from the nearest text at the left that begins as high.
  std::optional<std::size_t> storyBeside(std::uint32_t i) const {
    const Rect& box = block(i).box;
    std::optional<std::size_t> story;
    double nearest = -1e9;
    for (std::uint32_t other = 0; other < owner_.size(); ++other) {
      const Rect& left = block(other).box;
      // Only blocks that have an owner by now can be found, which is why the order of the columns
      // matters. With text of 10 points the tops may differ by 30.
      if (!owner_[other] || !isBody(block(other)) || left.right > box.left || left.right < nearest ||
          std::abs(left.top - box.top) > kSameHeight * size_)
        continue;
      nearest = left.right;
      story = owner_[other];
    }
    return story;
  }

  // That of the headline right above it; a new one when that has none yet. Headlines directly over it are its own too.
  std::optional<std::size_t> storyAbove(std::uint32_t i) {
    const Rect& box = block(i).box;
    std::uint32_t nearest = 0;
    bool found = false;
    for (const std::uint32_t each : headlines_) {
      const Rect& other = block(each).box;
      // For text of 10 points whose top is at 500, the headline must end between 490 and 560 and
      // share at least 10 points of width with it.
      if (other.bottom < box.top - size_ || other.bottom > box.top + kNearHeadline * size_ ||
          overlapOf(other, box) < size_)
        continue;
      if (!found || other.bottom < block(nearest).box.bottom) nearest = each, found = true;
    }
    if (!found) return std::nullopt;
    // A headline over several columns gets its story from the first of them; the others join it
    // here.
    if (owner_[nearest]) return owner_[nearest];
    page_.stories.emplace_back();
    owner_[nearest] = page_.stories.size() - 1;
    VNKStory& story = page_.stories.back();
    story.headlines.push_back(nearest);
    // Starts over after each find, since the new headline is now the front one and the next is
    // sought above it. It ends because each find gets an owner and is then skipped.
    for (bool more = true; more;) {
      more = false;
      for (const std::uint32_t each : headlines_) {
        if (owner_[each] || !isDirectlyAbove(block(each).box, block(story.headlines.front()).box)) continue;
        story.headlines.insert(story.headlines.begin(), each);
        owner_[each] = owner_[nearest];
        more = true;
        break;
      }
    }
    return owner_[nearest];
  }
  bool isDirectlyAbove(const Rect& upper, const Rect& lower) const {
    // With widths of 300 and 100, more than 50 must be shared. The distance allowed is half of
    // that between a headline and its text.
    return upper.bottom > lower.top - size_ && upper.bottom - lower.top < 3 * size_ &&
           overlapOf(upper, lower) > std::min(upper.width(), lower.width()) / 2;
  }

  // ---- What its blocks are

  bool saysFromWhom(const VNKBlock& each) const {
    istr text;
    for (const ichar c : textOf(each)) text += vnkToLower(c);
    for (const istrview word : {istrview(u"by"), istrview(u"from")}) {
      const std::size_t at = text.find(word);
      // No letter may stand on either side, so "nearby" and "bygone" do not count. The space at
      // the end of textOf lets a word at the very end pass.
      const bool begins = at != istr::npos && (at == 0 || !vnkIsAlpha(char32_t{text[at - 1]}));
      if (begins && at + word.size() < text.size() && !vnkIsAlpha(char32_t{text[at + word.size()]})) return true;
    }
    return false;
  }

  void nameBlocks(std::size_t number) {
    VNKStory& story = page_.stories[number];
    for (const std::uint32_t i : story.headlines) block(i).entity = "Headline";
    std::vector<std::uint32_t> body;
    for (std::size_t at = 0; at < story.body.size(); ++at) {
      VNKBlock& each = block(story.body[at]);
      // One byline at most, and among the first two blocks, as a small heading or the like may
      // come before it.
      const bool begins = at < 2 && story.bylines.empty();
      const bool isBrief = each.lines.size() <= 4 && wordsOf(each) > 1 && wordsOf(each) <= kMostWords;
      // The last block is no byline, so that an article keeps some text.
      if (begins && isBrief && at + 1 < story.body.size() && saysFromWhom(each)) {
        each.entity = "Byline";
        story.bylines.push_back(story.body[at]);
      } else if (isBreakOut(each)) {
        each.entity = "BreakOut";
        story.breakOuts.push_back(story.body[at]);
      } else {
        // Small headings get a name but stay in the body, in their place among the text.
        if (each.kind == VNKBlockKind::Heading) each.entity = "SubHead";
        body.push_back(story.body[at]);
      }
    }
    // Replaced after the loop, which still goes by the places in the old list.
    story.body = std::move(body);
  }

  Rect boxOf(const VNKStory& story) const {
    // Needs a headline; storyAbove gives one to each story it makes. Pictures are left out, so
    // those housed before do not make the article larger for the next.
    Rect box = block(story.headlines.front()).box;
    for (const auto* list : {&story.headlines, &story.bylines, &story.breakOuts, &story.body})
      for (const std::uint32_t i : *list) box = rectUnion(box, block(i).box);
    return box;
  }

  // The article that it lies in for the most part, else the nearest one.
  void housePicture(std::uint32_t i) {
    const VNKBlock& picture = block(i);
    if (picture.kind != VNKBlockKind::Picture || picture.column < 0 || rectArea(picture.box) < size_ * size_) return;
    const bool isPart = std::any_of(page_.blocks.begin(), page_.blocks.end(), [i](const VNKBlock& each) {
      return std::find(each.parts.begin(), each.parts.end(), i) != each.parts.end();
    });
    // A picture that is a part of another block is not housed by itself.
    if (isPart) return;
    std::optional<std::size_t> best;
    // An article must cover more than half of the picture: of one of 200 by 100 points, more than
    // 10000 square points. Blocks 108 points away or further are not near.
    double most = 0.5 * rectArea(picture.box), nearest = kNearPicture;
    for (std::size_t each = 0; each < page_.stories.size(); ++each) {
      Rect common;
      if (rectIntersect(common, boxOf(page_.stories[each]), picture.box) && rectArea(common) > most)
        most = rectArea(common), best = each;
    }
    // An advertisement belongs to an article only by lying in it, not by being near.
    for (std::size_t each = 0; each < page_.stories.size() && !best && !isAdvertisement(picture); ++each) {
      const VNKStory& story = page_.stories[each];
      for (const auto* list : {&story.headlines, &story.body})
        for (const std::uint32_t other : *list) {
          const double off = distanceOf(block(other).box, picture.box);
          if (off < nearest) nearest = off, best = each;
        }
    }
    if (!best) return;
    page_.stories[*best].pictures.push_back(i);
    owner_[i] = best;
  }
  static double distanceOf(const Rect& a, const Rect& b) {
    const double across = std::max(a.left - b.right, b.left - a.right),
                 up = std::max(a.bottom - b.top, b.bottom - a.top);
    // Blocks that are apart in both directions count as far away, so a picture must be straight
    // above, below or beside. One 30 points below a block whose width it shares is 30 away; where
    // they overlap it is 0.
    return across > 0 && up > 0 ? 1e6 : std::max({across, up, 0.0});
  }

  VNKPage& page_;
  double size_;
  const VNKStoryLimits limits_;
  // Numbers of blocks; for a split headline those of its parts, not its own.
  std::vector<std::uint32_t> headlines_;
  std::vector<std::optional<std::size_t>> owner_;  ///< the story of each block
  // Kept from one column to the next, so that text can go on at the top of the next column.
  std::optional<std::size_t> last_;                ///< of the text that was read before
};

}  // namespace

int vnkPageFindStories(VNKPage& page, double size, const VNKStoryLimits& limits) {
  StoryFinder finder(page, size, limits);
  finder.Run();
  const double sure = finder.Confidence();
  // Below the limit the stories stay in the page all the same; only the result tells that they are
  // doubtful.
  if (sure >= limits.confidence) return 0;
  return vnkErrorSet(VNK_LOW_CONFIDENCE, "Low analysis confidence: %.2f", sure);
}
