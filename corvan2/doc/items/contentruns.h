// Letters of stories, as exports write them: runs of one look.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <unordered_map>
#include <vector>

#include "corvan2/doc/items/docfonts.h"
#include "corvan2/doc/items/drawnunderscores.h"
#include "corvan2/doc/items/lettergrounds.h"
#include "corvan2/doc/items/standins.h"
#include "corvan2/doc/items/tickboxes.h"
#include "corvan2/page/basics/straysigns.h"
#include "dkd/layout/dktlstory.h"
#include "global/ichar.h"

class VNKLinks;
struct DKFont;
struct DKPage;
struct LinePlace;
struct ParaInfo;
struct VNKContent;
struct VNKFontRule;
struct VNKReadOptions;

class VNKRunReader {
 public:
  VNKRunReader(const VNKReadOptions& options, VNKLinks& links, VNKContent& content);

  /// Before anything of a page is read. What was found out about its stories on the pages before is kept.
  void Begin(DKPage* page, int index, const std::vector<DKTLStory*>& stories);
  /// Those of the page that stand among its words, and are written with them.
  VNKTickBoxes& boxes() { return boxes_; }
  const VNKLetterGrounds& grounds() const { return grounds_; }
  /// Fonts of the page whose letters nobody can read as text.
  const std::set<const DKFont*>& unreadable() const { return unreadable_; }

  void Add(DKTLStory& story, std::uint32_t first, std::uint32_t end, ParaInfo& para);
  /// Of a letter, into VNKContent::styles.
  int GetStyle(DKTLStory& story, std::uint32_t at);
  /// The same of the label that begins there. Bullets have the font of their item, for their own may show other signs.
  int GetLabelStyle(DKTLStory& story, std::uint32_t at, bool bullet);
  /// Where a line and its words stand. `turn` leads to the shown page. `letters`: how many the paragraph has before it.
  LinePlace GetPlace(const DKTLStory& story, const DKTLLine& line, const DKMatrix& turn, std::uint32_t letters) const;
  /// What the user says of the font of a letter; nullptr for nothing.
  const VNKFontRule* FindRule(const DKTLStory& story, std::uint32_t at) const;
  /// When all pages were read: looks get their CharStyle::stretch.
  void StretchStyles();

 private:
  // What is known of a story while its pages are read.
  struct Known {
    std::shared_ptr<DKTLFollowers> life;  ///< a new one means another story, or other links
    std::vector<int> styles;              ///< into VNKContent::styles; -1 for those that nobody asked for yet
    struct Link {
      std::uint32_t first, end;
      int link;
    };
    std::vector<Link> links;
  };

  // How wide the letters of a look are, and would be in the font that others take, in ems.
  struct Widths {
    VNKStandIn standIn;
    double own = 0, others = 0;
  };

  Known know(DKTLStory& story);
  std::size_t countMoreBlanks(DKTLStory& story, std::uint32_t at);
  void measure(const DKTLStory& story, std::uint32_t at, istrview text, int style);
  void addBoxes(DKTLStory& story, std::uint32_t at, bool behind, ParaInfo& para);
  static int linkAt(const Known& known, std::uint32_t at);
  int styleAt(DKTLStory& story, std::uint32_t at);
  int withSmallCapitals(int style);
  int withGround(int style, const std::optional<DKRGB>& ground);
  bool isLined(int style) const;
  bool showsNothing(const DKFont* font);
  bool isUnreadable(const DKTLStory& story, std::uint32_t at) const;
  bool isNamelessIcon(const DKTLStory& story, std::uint32_t at) const;
  const istr& straySignAt(const DKTLStory& story, std::uint32_t at) const;
  bool isTinyMark(const DKTLStory& story, std::uint32_t at) const;
  bool isRead(const DKTLStory& story, std::uint32_t at) const;
  istr textAt(const DKTLStory& story, std::uint32_t at) const;
  istr glyphAt(const DKTLStory& story, std::uint32_t at, const VNKFontRule& rule) const;

  const VNKReadOptions& options_;
  VNKLinks& links_;
  VNKContent& content_;
  VNKDocFonts fonts_;
  std::unordered_map<const DKTLStory*, Known> known_;
  std::set<const DKFont*> unreadable_;
  VNKTickBoxes boxes_;
  VNKLetterGrounds grounds_;
  VNKUnderscores underscores_;
  mutable VNKStraySigns strays_;
  mutable std::unordered_map<const DKFont*, const VNKFontRule*> rules_;
  std::map<int, Widths> widths_;                   ///< by style, where a font is replaced
  std::unordered_map<const DKFont*, bool> empty_;  ///< fonts, as showsNothing found them
};
