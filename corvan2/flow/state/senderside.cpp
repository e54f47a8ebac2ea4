#include "corvan2/flow/state/senderside.h"

#include <algorithm>
#include <cmath>

#include "corvan2/flow/state/flowcolumns.h"
#include "corvan2/page/basics/alike.h"
#include "corvan2/page/basics/vnkpage.h"

namespace {

// Whether the lines that begin there are the sender's: they have their own distance. Those of a table stand on lines
// with the rest of its rows.
bool isSenderSide(const VNKPage& page, double left) {
  constexpr std::ptrdiff_t kFewest = 6;  // lines
  constexpr double kWidest = 0.6;        // of the text beside it
  const auto isRead = [&page](const VNKLine& line) { return !line.running && line.turn == page.mainTurn; };
  std::ptrdiff_t lines = 0, level = 0;
  double own = 0, text = 0;  // widths
  for (const VNKLine& line : page.lines) {
    if (!isRead(line)) continue;
    if (line.right < left) text = std::max(text, line.right - line.left);
    if (!vnkIsSamePlace(line.left, left)) continue;
    ++lines;
    own = std::max(own, line.right - left);
    level += std::ranges::any_of(page.lines, [&](const VNKLine& other) {
      return isRead(other) && other.right < left && vnkIsAligned(other.base, line.base, line.size);
    });
  }
  return lines >= kFewest && 2 * level < lines && own < kWidest * text;
}

}  // namespace

void vnkFlowAddSenderSide(const VNKPage& page, double edited, VNKFlowSheet& sheet) {
  const auto isOfSender = [&page](const VNKLine& line) {  // an address for mail is always there
    return !line.running && line.turn == page.mainTurn && vnkLineText(page, line).find(u'@') != istr::npos &&
           isSenderSide(page, line.left);
  };
  const auto line = std::ranges::find_if(page.lines, isOfSender);
  if (line == page.lines.end() || edited > line->left - kFlowSameLeft) return;
  const Rect& paper = sheet.paper;
  sheet.rooms.push_back(
      {VNKRoomKind::Aside, nullptr, {paper.top, line->left - kFlowSameLeft, paper.bottom, paper.right}, {}});
}

bool vnkFlowStandsAside(const VNKFlowSheet& sheet, double left) {
  return std::ranges::any_of(
      sheet.rooms, [left](const VNKPageRoom& room) { return room.kind == VNKRoomKind::Aside && left > room.box.left; });
}
