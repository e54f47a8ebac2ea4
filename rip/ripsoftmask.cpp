// Soft masks: a form is drawn by itself, and its luminosity or opacity tells how much others show through it.
#include <algorithm>

#include "dkd/content/dkfunction.h"
#include "dkd/document/dkdoc.h"
#include "dkd/object/dknames.h"
#include "rip/rippainter.h"

void RipPainter::addSoftMask(const DKGState& state, RipClip& clip) {
  if (const auto mask = softMask(state)) clip.masks.push_back(mask);
}

std::shared_ptr<const RipMask> RipPainter::softMask(const DKGState& state) {
  const DKMatrix m = dkMatrixConcat(state.softMaskMatrix, matrix_);
  const RipShared::MaskKey key{state.softMask, {m.a, m.b, m.c, m.d, m.e, m.f}};
  if (const auto found = shared_.softMasks.find(key); found != shared_.softMasks.end()) {
    const RipBox &made = found->second.made, needed = ripBoxIntersect(made, clip_.box);
    if (needed.width() == clip_.box.width() && needed.height() == clip_.box.height()) return found->second.mask;
  }
  DKStream* form = dkDictGet(state.softMask, DKN.G).asStream();
  const RipNesting nesting(shared_, form, 0, clip_.box);
  if (!form || !nesting) return nullptr;
  const auto transfer = DKFunction::Load(dkDictGet(state.softMask, DKN.TR));
  std::uint8_t table[256];
  for (int i = 0; i < 256; ++i) {
    double in = i / 255.0, out[kMostFunctionOutputs] = {in};
    if (transfer) transfer->Evaluate({&in, 1}, out);
    table[i] = ripByte(out[0]);
  }
  const bool luminosity = dkDictGet(state.softMask, DKN.S).isName(DKN.Luminosity);
  const auto value = [&](const std::uint8_t* pixel) {
    return table[luminosity ? (77 * pixel[0] + 151 * pixel[1] + 28 * pixel[2]) >> 8 : pixel[3]];
  };
  RipColour back{0, 0, 0, 255};
  if (luminosity) {
    double values[kMostComponents] = {};
    const DKColourSpace* space =
        dkColourLoadSpace(shared_.doc, dkDictGet(dkDictGetDict(form->dict, DKN.Group), DKN.CS), nullptr);
    if (space &&
        dkArrayGetReals(dkDictGetArray(state.softMask, DKN.BC), values, space->components) == space->components)
      back = ripPrepareColour(RipPixel::RGB, space, values);
  }
  const auto content = dkContentFromForm(shared_.doc, form, resources_, state.softMaskMatrix, {});
  // The mask may serve other objects too, so it is made for the whole surface; but where the form does not reach and
  // nothing shows through, no mask is needed.
  const std::uint8_t empty[4] = {back.r, back.g, back.b, 0};
  RipBox box = surface_.box();
  if (value(empty) == 0 && content->root->first)
    box = ripBoxAround(ripDeviceRect(content->root->first->bbox, matrix_), box);
  RipSurface surface(box, false, RipPixel::RGB, shared_.progress);
  if (luminosity) surface.Box(box, {box, {}}, back, DKBlend::Normal);
  RipPainter inner(shared_, surface, {box, {}});
  inner.Draw(content->root, matrix_, ripResourcesOf(form, resources_));
  shared_.insides.clear();  // the mask's groups go with its content, and others may then stand at their addresses
  auto mask = std::make_shared<RipMask>();
  mask->box = box;
  mask->data.resize(static_cast<std::size_t>(box.width()) * static_cast<std::size_t>(box.height()));
  for (int y = box.top; y < box.bottom && !stop(true); ++y) {
    const std::uint8_t* pixel = surface.at(box.left, y);
    std::uint8_t* row = mask->row(y);
    for (int x = 0; x < box.width(); ++x, pixel += 4) row[x] = value(pixel);
  }
  // Masks in use stay; the others can be made again.
  if (shared_.softMaskBytes > kMostMaskBytes) {
    shared_.softMasks.clear();
    shared_.softMaskBytes = 0;
  }
  shared_.softMaskBytes += mask->data.size();
  shared_.softMasks[key] = {surface_.box(), mask};
  return mask;
}
