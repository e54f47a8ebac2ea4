// Paragraphs of a page: each story tells them, and each is written whole where it begins, over lines, columns and
// pages.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <unordered_map>
#include <utility>
#include <vector>

#include "corvan2/page/basics/covered.h"
#include "dkd/layout/dkdrawnbullets.h"
#include "global/quad.h"

class VNKRunReader;
struct DItem;
struct DKTLLine;
struct DKTLParaProps;
struct DKTLStory;
struct ParaInfo;
struct VNKPageItems;
struct VNKReadOptions;

/// Of one page. `pages`: for each page of the document whether it is read.
class VNKParaReader {
 public:
  VNKParaReader(VNKPageItems& items, VNKRunReader& runs, const std::vector<bool>& pages);

  /// Adds what begins on the page to its items. In layouts it is what each of its frames has.
  void Read(DKTLStory& story);
  /// Whether there were paragraphs of several lines.
  bool wraps() const { return wraps_; }

 private:
  int pageOf(const DKTLStory& story, const DKTLLine& line) const;
  bool beginsPara(const DKTLStory& story, const DKTLLine& above, const DKTLLine& line) const;
  void readFrames(DKTLStory& story);
  void readPara(DKTLStory& story, std::uint32_t para, const std::vector<const DKTLLine*>& lines);
  void readLines(DKTLStory& story, const std::vector<const DKTLLine*>& lines, const DKMatrix& turn, ParaInfo& info);
  void addRunningParts(DKTLStory& story, const DKTLLine& line, double scale, const DItem& whole);
  double findRoom(const Rect& line) const;
  void partInitial(const DItem& item, ParaInfo& info, Point start);
  bool isCovered(const DKTLLine& line, bool byPictures) const;
  bool isAcrossPage(const DItem& item) const;
  bool isBeyondPage(const Rect& box) const;
  void countFromColumn(const Rect& frame, const Rect& box, std::size_t lines, DKTLParaProps& props) const;
  void keepDistance(const DItem& item, double base);

  VNKPageItems& items_;
  const VNKReadOptions& options_;
  VNKRunReader& runs_;
  const std::vector<bool>& pages_;
  std::map<std::pair<const DKTLStory*, std::uint32_t>, int> frames_;  ///< their numbers
  std::vector<DKTLDrawnBullet> bullets_;                              ///< of the story that is read
  const std::unordered_map<const DKVisual*, VNKCover> covered_;
  bool wraps_ = false;
  double lastBase_ = 0;  ///< of the last item's last line, on the shown page
};
