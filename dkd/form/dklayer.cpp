#include "dkd/form/dklayer.h"

#include <unordered_map>
#include <unordered_set>

#include "dkd/document/dkdoc.h"
#include "dkd/object/dknames.h"

namespace {

constexpr int kDeepestExpression = 32;

// The layers that the configuration switches, by their dictionaries.
struct LayerStates {
  bool read = false, baseOff = false;
  std::unordered_set<const DKDict*> on, off;
};

const LayerStates& states(DKDoc* doc) {
  LayerStates& s = dkDocCache<LayerStates>(doc);
  if (s.read) return s;
  s.read = true;
  const DKDict* settings = dkDictGetDict(dkDictGetDict(doc->catalog, DKN.OCProperties), DKN.D);
  s.baseOff = dkDictGet(settings, DKN.BaseState).isName(DKN.OFF);
  for (const auto& [key, set] : {std::pair{DKN.ON, &s.on}, {DKN.OFF, &s.off}}) {
    const DKArray* list = dkDictGetArray(settings, key);
    for (std::uint32_t i = 0; list && i < list->count; ++i) set->insert(dkArrayGet(list, i).asDict());
  }
  return s;
}

bool groupIsOn(DKDoc* doc, const DKDict* group) {
  const LayerStates& s = states(doc);
  if (s.off.count(group)) return false;
  return !s.baseOff || s.on.count(group);
}

// Visibility expressions: [/And ...], [/Or ...], [/Not ...] over groups and expressions.
bool expressionHolds(DKDoc* doc, const DKObj& value, int depth) {
  const DKArray* array = value.asArray();
  if (!array) return !value.asDict() || groupIsOn(doc, value.dict);
  if (depth > kDeepestExpression || array->count == 0) return true;
  const DKName word = dkArrayGet(array, 0).asName();
  const std::string_view operation = word ? word->view() : "";
  if (operation == "Not") return !expressionHolds(doc, dkArrayGet(array, 1), depth + 1);
  const bool any = operation == "Or";
  for (std::uint32_t i = 1; i < array->count; ++i) {
    if (expressionHolds(doc, dkArrayGet(array, i), depth + 1) == any) return any;
  }
  return !any;
}

bool membershipHolds(DKDoc* doc, const DKDict* dict) {
  if (const DKObj expression = dkDictGet(dict, DKN.VE); expression.asArray())
    return expressionHolds(doc, expression, 0);
  const DKObj groups = dkDictGet(dict, DKN.OCGs);
  const DKName rule = dkDictGetName(dict, DKN.P);
  const std::string_view policy = rule ? rule->view() : "AnyOn";
  std::size_t on = 0, total = 0;
  const auto count = [&](const DKObj& group) {
    if (group.type != DKType::Dict) return;
    ++total;
    on += groupIsOn(doc, group.dict);
  };
  if (const DKArray* array = groups.asArray()) {
    for (std::uint32_t i = 0; i < array->count; ++i) count(dkArrayGet(array, i));
  } else {
    count(groups);
  }
  if (total == 0) return true;
  return policy == "AllOn" ? on == total : policy == "AnyOff" ? on < total : policy == "AllOff" ? on == 0 : on > 0;
}

}  // namespace

bool dkLayerIsVisible(DKDoc* doc, const DKLayerLink* layer) {
  for (; layer; layer = layer->outer) {
    const DKDict* dict = layer->layer.asDict();
    const bool membership = dkDictGet(dict, DKN.Type).isName(DKN.OCMD) || dkDictFind(dict, DKN.OCGs);
    if (membership ? !membershipHolds(doc, dict) : !groupIsOn(doc, dict)) return false;
  }
  return true;
}
