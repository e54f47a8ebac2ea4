// Pictures of a page that is read: images, and what is drawn.
#pragma once

#include <cmath>
#include <cstddef>
#include <cstdint>
#include <set>
#include <vector>

#include "corvan2/doc/items/ditem.h"
#include "global/quad.h"

struct DKFont;
struct DKVisual;
struct VNKBlock;
struct VNKColumn;
struct VNKPage;
struct VNKPageItems;
struct VNKTableArea;

/// The blocks of the analysed page are known.
class VNKPagePictures {
 public:
  explicit VNKPagePictures(VNKPageItems& items) : items_(items) {}

  /// Images in its cells become items as its texts are, before it becomes a table. Those that lie under texts are
  /// grounds.
  void AddToCells(const VNKPage& page, const VNKTableArea& area);
  /// Pictures stand where people come upon them: before what follows them in their column.
  void Read(const VNKPage& page);
  /// Images and drawings that no item shows, and no text stands on: they stood within a text, or it ran around them.
  void AddMissed(const VNKPage& page);
  /// The image that fills a page without text. Returns whether there is one.
  bool AddScan();
  /// What a scan shows beside its recognised words.
  void AddScanMarks(const VNKPage& page);
  /// Text that nobody can read, in these fonts, is seen at least.
  void DrawUnreadable(const VNKPage& page, const std::set<const DKFont*>& fonts);
  /// The frame of a field shows what is filled in, which is text already.
  bool IsField(const Rect& box) const;

 private:
  bool isLogo(const DKVisual* visual) const;
  std::vector<Rect> imagesIn(const Rect& area) const;
  void addImagesAround(const Rect& table, const Rect& column);
  std::vector<DItem> takeCaptions(const VNKPage& page, const VNKBlock& block);
  Rect pictureBox(const VNKPage& page, const VNKBlock& block) const;
  bool isInCells(const Rect& box) const;
  bool isGroundOfCells(const VNKBlock& block, const Rect& box) const;
  bool isTiny(const DItem& item) const;
  static bool isFigure(const VNKBlock& block);
  static bool isUnread(const VNKBlock& block);
  bool isPicture(const Rect& box, bool captioned = false) const;
  PictureInfo showing(std::vector<DItem> texts) const;
  PictureInfo takeShown(const Rect& box);
  void drawText(const VNKPage& page, const VNKColumn& column, std::size_t at);
  void drawFormula(const VNKPage& page, const VNKColumn& column, std::size_t at);
  std::size_t placeBehind(const VNKPage& page, const VNKColumn& column, std::size_t block, const Rect& picture) const;
  bool isTextBeside(const Rect& ink, const Rect& picture) const;
  int findImage(const Rect& box) const;
  void addPicture(const Rect& box, std::size_t place, const Rect& column, PictureInfo info);

  VNKPageItems& items_;
  std::vector<Rect> inCells_;  ///< pictures that tables have
};

/// What the lines in a box of the shown page say.
istr vnkItemsGetWords(const VNKPageItems& items, const VNKPage& page, const Rect& box);
