// Whether what draws a page is described as the format has it: fonts, pictures, forms, patterns, colours and comments.
// Each program makes up for what is missing or wrong there in a way of its own.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string_view>
#include <tuple>

#include "dkd/object/dkobj.h"

class DKFont;
struct DKPage;
struct DKPageContent;
struct DKText;

class DKPlainParts {
 public:
  explicit DKPlainParts(DKDoc* doc) : doc_(doc) {}

  /// Parts that were looked at on one page are known on the next.
  bool Has(DKPage* page);

 private:
  bool is(const DKObj& value, std::string_view type);
  bool isOne(const DKObj& value, std::string_view type);
  bool isList(const DKArray* list, std::string_view type);
  bool isPart(const DKObj& value, std::string_view kind);
  bool isSound(const DKObj& value, std::string_view kind);
  bool isColourSpace(const DKObj& value);
  bool areInksAsNamed(const DKArray* space) const;
  bool hasAllColours(const DKArray* indexed) const;
  bool isProfile(const DKArray* space) const;
  bool isMask(const DKDict* mask);
  static bool isTile(const DKDict* tile);
  bool isProgram(DKStream* stream, std::string_view kind);
  bool isDrawnAlike(const DKPageContent* content, std::string_view kind);
  bool hasLetters(const DKText* text, bool heaped);
  bool isFont(const DKDict* font);
  bool isLayer(const DKDict* layer);
  bool isFrame(DKStream* look);
  bool isMarker(const DKDict* annot);
  bool isButton(const DKDict* widget);
  bool isAnnot(const DKDict* annot);

  DKDoc* doc_;
  bool turned_ = false;                 // the page that is looked at
  int depth_ = 0;                       // of parts within parts
  const DKDict* lettersUse_ = nullptr;  // resources of the font that is looked at
  std::map<std::tuple<const DKDict*, std::string_view, const DKDict*>, bool> known_;  // with what letters use
  std::map<std::tuple<const DKFont*, std::uint32_t, int>, bool> letters_;             // by their codes
  std::map<const DKArray*, std::set<const DKDict*>> lists_;                           // of layers
};
