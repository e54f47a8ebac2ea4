#include "dkd/layout/dkdrawnbullets.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "dkd/form/dkannotlist.h"
#include "dkd/form/dkfield.h"
#include "dkd/layout/dkpagepaths.h"
#include "dkd/layout/dktlplace.h"
#include "dkd/visual/dkpathgeom.h"

static constexpr istrview kToTick = u"\u2610";

// The letter that a path looks like; empty when it is no bullet.
static istrview signOf(const DKPathObject* path) {
  const std::uint8_t* end = path->path.ops + path->path.opCount;
  const bool round = std::find(path->path.ops, end, DKPath::Curve) != end;
  if (path->fill) return round ? u"\u2022" : dkPathIsRectangle(path->path) ? u"\u25AA" : u"";
  if (!path->stroke) return {};
  return round ? u"\u25E6" : dkPathIsRectangle(path->path) ? kToTick : u"";
}

// Fields that are drawn stay where they are.
static bool hasField(DKPage* page, const Rect& place) {
  return std::ranges::any_of(dkPageGetWidgets(page), [&place](const DKDict* widget) {
    Rect box;
    return dkAnnotGetRect(widget, box) && rectOverlap(box, place);
  });
}

std::vector<DKTLDrawnBullet> dkTLFindDrawnBullets(const DKTLStory& story) {
  constexpr double kSmallest = 0.15, kLargest = 0.6, kFarthest = 2.5;  // ems; the last: from its text
  constexpr double kLeastToTick = 0.6, kLargestToTick = 1.2;           // likewise
  constexpr double kLowest = 0.1, kHighest = 0.6;                      // its middle over the baseline
  constexpr double kSame = 0.5, kStep = 2;                             // points
  std::vector<DKTLDrawnBullet> found;
  std::set<std::uint32_t> notHanging;  // paragraphs whose other lines begin elsewhere
  for (std::uint32_t para = 0; para < story.paras.size(); ++para) {
    if (story.paras[para].props.list != DKTLList::None) continue;
    const std::size_t number = dkTLLineOf(story, {dkTLParaStart(story, para), false});
    const DKTLLine& line = story.lines[number];
    const DKTLGalley& galley = story.galleys[line.galley];
    const double size = line.size;
    DKMatrix upright;
    if (line.texts.empty() || line.flags & DKTL_LINE_OVERSET || !calcInverseMatrix(upright, galley.turn)) continue;
    for (DKPathObject* path : dkPageGetPaths(galley.page)) {
      const istrview sign = signOf(path);
      const bool toTick = sign == kToTick;
      const Rect box = dkRectTransform(toTick ? dkPathGetBounds(path->path) : path->bbox, upright);
      const double middle = (box.top + box.bottom) / 2 - line.y;
      if (box.right > line.x || box.right < line.x - kFarthest * size || middle < kLowest * size ||
          middle > kHighest * size || box.width() < (toTick ? kLeastToTick : kSmallest) * size ||
          box.width() > (toTick ? kLargestToTick : kLargest) * size || std::fabs(box.width() - box.height()) > kSame ||
          path->hidden || sign.empty() || (toTick && hasField(galley.page, path->bbox)))
        continue;
      found.push_back({para, path, sign, box.left - galley.box.left, line.x - galley.box.left});
      if (number + 1 < story.lines.size() && story.lines[number + 1].first < story.paras[para].end &&
          story.lines[number + 1].galley == line.galley && std::fabs(story.lines[number + 1].x - line.x) > kSame)
        notHanging.insert(para);
      break;
    }
  }
  const std::vector<DKTLDrawnBullet> all = found;
  std::erase_if(found, [&](const DKTLDrawnBullet& each) {
    int alike = 0;
    for (const DKTLDrawnBullet& other : all) {
      if (each.sign != other.sign || std::fabs(each.first - other.first) > kSame ||
          std::fabs(each.text - other.text) > kSame)
        continue;
      if (notHanging.contains(other.para)) return true;
      ++alike;
    }
    return alike < 2;
  });
  std::set<long> levels;
  for (const DKTLDrawnBullet& each : found) levels.insert(std::lround(each.first / kStep));
  for (DKTLDrawnBullet& each : found)
    each.level =
        static_cast<std::uint8_t>(1 + std::distance(levels.begin(), levels.find(std::lround(each.first / kStep))));
  return found;
}

void dkTLTakeDrawnBullet(const DKTLDrawnBullet& bullet, DKTLParaProps& props) {
  props.list = DKTLList::Bullets;
  props.level = bullet.level;
  props.first = bullet.first;
  props.start = bullet.text;
}
