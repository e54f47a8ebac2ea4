/*
 * Builds a second content tree from that of a page, keeping its groups and texts and leaving out
 * everything else. The copies are shallow: links and graphics states are new and live in the new
 * content's pool, while fonts, text and clip paths are still those of the page.
 */
#include "dkd/visual/dkfontpreview.h"

#include <unordered_map>

#include "dkd/font/dkfontlist.h"
#include "dkd/font/dkfontnames.h"

namespace {

constexpr double kFaint = 0.2;

class Preview {
 public:
  Preview(DKPageContent& content, std::string_view family) : content_(content), key_(dkFontNameKey(family)) {}

  // Groups stay for what they clip.
  DKGroup* Copy(const DKGroup* from) {
    auto* group = content_.pool.New<DKGroup>(*from);
    group->first = group->last = nullptr;
    // Groups get full opacity, or faint texts would fade twice: 0.2 within a group of 0.5 would
    // show as 0.1.
    group->gstate = from->gstate ? stateOf(from->gstate, false, 1) : nullptr;
    for (const DKVisual* each = from->first; each; each = each->next) {
      DKVisual* copy = nullptr;
      if (each->kind == DKVisualKind::Group) copy = Copy(static_cast<const DKGroup*>(each));
      if (each->kind == DKVisualKind::Text) copy = this->copy(static_cast<const DKText*>(each));
      if (!copy) continue;
      // The copied record still points at its neighbours on the page; these links must go before
      // it joins the new group.
      copy->parent = nullptr;
      copy->prev = copy->next = nullptr;
      dkGroupAppend(group, copy);
    }
    return group;
  }

 private:
  DKText* copy(const DKText* from) {
    auto* text = content_.pool.New<DKText>(*from);
    const bool shown = isWanted(text->font);
    // Mode 0 fills the letters, so that texts which are invisible or only outlined on the page
    // show up here.
    if (shown) text->mode = 0;
    text->gstate = stateOf(from->gstate, shown, shown ? 1 : kFaint);
    return text;
  }

  // Blending and soft masks could hide the text.
  const DKGState* stateOf(const DKGState* from, bool black, double alpha) {
    // Changes a copy, as one state can serve many objects of the page.
    DKGState state = *from;
    if (black) state.fill = {};
    state.fillAlpha = state.strokeAlpha = alpha;
    state.blend = DKBlend::Normal;
    state.softMask = nullptr;
    return content_.pool.New<DKGState>(state);
  }

  // Matches the font's full name or its family, both as keys, and remembers the answer for each
  // font.
  bool isWanted(const DKFont* font) {
    const auto [place, fresh] = wanted_.try_emplace(font);
    if (fresh) {
      const std::string name = dkFontGetName(font);
      place->second = dkFontNameKey(name) == key_ || dkFontFamilyKey(name) == key_;
    }
    return place->second;
  }

  DKPageContent& content_;
  const std::string key_;
  std::unordered_map<const DKFont*, bool> wanted_;
};

}  // namespace

std::unique_ptr<DKPageContent> dkPageShowFontFamily(DKPage* page, std::string_view family) {
  auto content = std::make_unique<DKPageContent>();
  content->root = Preview(*content, family).Copy(dkPageGetContent(page)->root);
  return content;
}
