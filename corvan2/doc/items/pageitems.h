// What has been read of a document, while its pages are read one after the other.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <optional>
#include <utility>
#include <vector>

#include "corvan2/doc/items/ditem.h"
#include "corvan2/doc/items/plainboxes.h"
#include "corvan2/doc/items/readoptions.h"
#include "corvan2/page/basics/grids.h"
#include "dkd/content/dkcolour.h"
#include "global/quad.h"

struct DKPage;
struct DKTLLine;
struct DKTLStory;
struct VNKPage;

/// Points of white that stay between texts. Where more is, something was drawn there.
constexpr double kVNKMostWhite = 36;

/// A coloured or framed area of a page that may have text on it.
struct VNKTextGround {
  int page = 0;
  Rect box;
  std::optional<DKRGB> colour = {};
  std::optional<ParaRule> frame = {};  ///< the line around it
  double left = 0;                     ///< of the column in which it stands
  std::optional<ParaRule> above = {};  ///< a line along its head, where there is none around it
  bool round = false;                  ///< its corners are
};

/// Something of which only the whole document tells whether items show it.
struct VNKBackdropPart {
  int page = 0, number = 0;  ///< the latter as in vnkPageListDrawn
  Rect box;                  ///< of the shown page
  bool white = false;
  std::optional<VNKPlainBox> plain = {};  ///< where it is one
  bool image = false;
};

/// Text in letters of one width whose lines have parts that stand apart.
struct VNKListing {
  Rect box;      ///< of the shown page
  double pitch;  ///< the width of a letter
};

/// A sign that only its own font shows.
struct VNKIcon {
  int page = 0;
  Rect box;  ///< of the shown page
  ichar sign = 0;
};

/// The items of a content, and the page whose turn it is: its items are the last ones. Each step of reading a page
/// finds here what those before it have made, and leaves it for those behind it.
struct VNKPageItems {
  VNKContent& content;
  const VNKReadOptions& options;
  std::vector<Point> starts = {};      ///< of each item's first line, in page space; kNowhere for what isn't text
  std::vector<DItem> running = {};     ///< headers and footers of all pages
  std::vector<DItem> watermarks = {};  ///< that are written across them
  std::vector<DItem> numbers = {};     ///< of lines, in the margins of all pages
  std::vector<VNKTextGround> grounds = {};
  std::vector<VNKBackdropPart> backdrops = {};
  std::vector<std::pair<int, Rect>> frames = {};  ///< lines around texts, by page
  std::vector<VNKIcon> icons = {};
  int frameCount = 0;
  std::vector<Rect> lastColumns = {};  ///< of running text, the last ones that stood beside each other

  // The page.
  DKPage* page = nullptr;
  int index = 0;
  std::size_t before = 0;  ///< items of other pages
  DKMatrix shown = {};     ///< from page space to the page as it is shown
  Rect text = {};          ///< inside of its margins
  std::vector<Rect> columns = {};
  std::vector<VNKListing> listings = {};
  std::vector<Rect> crops = {}, images = {};  ///< boxes that people have marked
  std::vector<Rect> charts = {};              ///< within boxes of text
  std::vector<VNKTableArea> tables = {};      ///< of which those that were read are items
  std::vector<DKMatrix> turns = {};           ///< as tables name them
  bool goesOn = false;                        ///< its text began on the page before

  static constexpr Point kNowhere{HUGE_VAL, HUGE_VAL};

  /// Goes to the next page: nothing is known of it yet.
  void Begin(DKPage* next, int number);

  std::size_t size() const { return content.items.size(); }
  DItem& operator[](std::size_t i) { return content.items[i]; }
  const DItem& operator[](std::size_t i) const { return content.items[i]; }
  ParaInfo* GetPara(std::size_t i) { return std::get_if<ParaInfo>(&content.items[i].what); }

  void Add(DItem item, Point start);
  void Insert(std::size_t place, DItem item, Point start = kNowhere);
  /// Behind what stands above it on its page, with the white that is around it there.
  void InsertByHeight(DItem item);
  void Erase(std::size_t i);
  /// Takes items of the page for whose numbers `goes` is true out of the list, and tells where the first of them stood,
  /// or the end.
  template <typename Goes>
  std::pair<std::vector<DItem>, std::size_t> Take(const Goes& goes) {
    std::vector<DItem> taken;
    std::size_t to = before, place = size();
    for (std::size_t i = before; i < size(); ++i) {
      if (goes(i)) {
        if (taken.empty()) place = to;
        taken.push_back(std::move(content.items[i]));
        continue;
      }
      if (to != i) content.items[to] = std::move(content.items[i]);
      starts[to++] = starts[i];
    }
    content.items.resize(to);
    starts.resize(to);
    return {std::move(taken), std::min(place, to)};
  }

  /// Of its first letters.
  double GetSize(const ParaInfo& para) const;
  /// All boxes of items are those of the shown page.
  Rect GetShownBox(const VNKPage& analysed, const Rect& box) const;
  Rect GetShownBox(const DKTLStory& story, const DKTLLine& line) const;
  /// That something stands in, within the margins; empty for none.
  Rect GetColumn(const Rect& box) const;
  bool IsInTable(const Rect& box) const;
};

/// Lines are higher than their letters, and have this white above them.
double vnkItemGetWhiteAbove(const DItem& item);
