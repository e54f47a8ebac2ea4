#include "corvan2/doc/items/contentlooks.h"

#include <algorithm>

#include "corvan2/doc/items/ditem.h"
#include "corvan2/doc/items/docfonts.h"
#include "corvan2/doc/items/grounds.h"

void vnkParaHide(VNKContent& content, ParaInfo& para) {
  const auto hide = [&content](int& style) {
    CharStyle look = content.styles[static_cast<std::size_t>(style)];
    look.unseen = true;
    look.underline = look.strike = false;
    style = vnkContentAddStyle(content, look);
  };
  for (TextRun& run : para.runs) hide(run.style);
  if (para.labelStyle >= 0) hide(para.labelStyle);
}

void vnkItemsDropWhite(const VNKContent& content, const VNKGrounds& grounds, std::vector<DItem>& items) {
  std::erase_if(items, [&](const DItem& item) {
    const auto* para = std::get_if<ParaInfo>(&item.what);
    return para && !para->runs.empty() &&
           std::ranges::all_of(para->runs,
                               [&](const TextRun& run) {
                                 return run.picture < 0 && run.field.empty() &&
                                        vnkIsWhite(content.styles[static_cast<std::size_t>(run.style)].colour);
                               }) &&
           grounds.IsPaper(item.box);
  });
}

void vnkContentDropSpaces(VNKContent& content) {
  for (DItem& item : content.items) {
    if (auto* para = std::get_if<ParaInfo>(&item.what)) para->props.spaceAfter = 0;
    if (auto* table = std::get_if<VNKTable>(&item.what)) table->spaceAfter = 0;
  }
}

bool vnkIsLight(const DKRGB& colour) {
  constexpr float kLight = 0.85F;
  return 0.3F * colour.r + 0.59F * colour.g + 0.11F * colour.b > kLight;
}

void vnkContentDarkenLetters(VNKContent& content) {
  const std::size_t count = content.styles.size();
  std::vector<int> dark(count, -1);
  for (std::size_t i = 0; i < count; ++i) {
    if (!vnkIsLight(content.styles[i].colour) || content.styles[i].ground) continue;
    CharStyle style = content.styles[i];
    style.colour = {};
    dark[i] = vnkContentAddStyle(content, style);
  }
  const auto darken = [&dark](std::vector<DItem>& items, const auto& self) -> void {
    for (DItem& item : items) {
      if (auto* para = std::get_if<ParaInfo>(&item.what)) {
        for (TextRun& run : para->runs)
          if (const int style = dark[static_cast<std::size_t>(run.style)]; style >= 0) run.style = style;
      } else if (auto* table = std::get_if<VNKTable>(&item.what)) {
        for (auto& row : table->rows)
          for (VNKTableCell& cell : row)
            if (!cell.ground || vnkIsLight(*cell.ground)) self(cell.items, self);
      } else {
        self(std::get<PictureInfo>(item.what).captions, self);
      }
    }
  };
  for (std::vector<DItem>* items : vnkContentListTexts(content)) darken(*items, darken);
  for (std::vector<DItem>& note : content.notes) darken(note, darken);
}
