/*
 * Reads the optional content of a PDF document: it lists the layers with their levels and decides
 * whether content that hangs on them is seen. The states of the groups are read from the default
 * configuration once per document and cached; from then on dkLayerSetState changes the cache
 * alone, and the file's settings stay as they are. Questions about a chain, a membership or an
 * expression all come down to groupIsOn, which asks that cache.
 */
#include "dkd/form/dklayer.h"

#include <unordered_map>
#include <unordered_set>

#include "dkd/document/dkdoc.h"
#include "dkd/object/dknames.h"

namespace {

constexpr int kDeepestList = 100;
constexpr int kDeepestExpression = 32;
// The depth alone is no sufficient limit: an array that holds itself twice doubles the work at
// each of the 32 levels.
constexpr int kLongestExpression = 1000;  // operands; arrays that hold themselves would never end

// Goes through a nested array of groups: an array behind a group holds what is below that group, and a text at the
// start of an array is the heading of the rest. Arrays that are met again, as in circles, are passed over.
template <class Visit>
class ListWalk {
 public:
  explicit ListWalk(Visit visit) : visit_(std::move(visit)) {}

  void Walk(const DKArray* array, int level = 0, int depth = 0) {
    if (!array || depth > kDeepestList || !seen_.insert(array).second) return;
    bool parent = false;  // there is a line in this array that can have others below it
    for (std::uint32_t i = 0; i < array->count; ++i) {
      const DKObj item = dkArrayGet(array, i);
      // An array moves one level in only if a listed group came before it: in [A [B C] D], B and C
      // are at level 1 and D is at 0 again.
      if (item.type == DKType::Array)
        Walk(item.array, level + parent, depth + 1);
      else if (item.type == DKType::Dict)
        parent |= visit_(item, level);
      else if (item.type == DKType::String && i == 0)
        level += visit_(item, level);
    }
  }

 private:
  Visit visit_;
  std::unordered_set<const DKArray*> seen_;
};

const DKDict* configuration(const DKDoc* doc) {
  return dkDictGetDict(dkDictGetDict(doc->catalog, DKN.OCProperties), DKN.D);
}

// What the file says at first, and then the user. Groups that neither names follow the base state.
struct LayerStates {
  bool read = false, base = true;
  std::unordered_map<const DKDict*, bool> on;
};

LayerStates& states(DKDoc* doc) {
  LayerStates& s = dkDocCache<LayerStates>(doc);
  if (s.read) return s;
  s.read = true;
  const DKDict* settings = configuration(doc);
  // Everything but OFF counts as on, a missing entry too.
  s.base = !dkDictGet(settings, DKN.BaseState).isName(DKN.OFF);
  // OFF is read after ON and overwrites it, so a group in both lists is off.
  for (const auto& [key, on] : {std::pair{DKN.ON, true}, {DKN.OFF, false}}) {
    const auto set = [&s, on = on](const DKObj& item, int) {
      if (item.type == DKType::Dict) s.on[item.dict] = on;
      return false;
    };
    ListWalk(set).Walk(dkDictGetArray(settings, key));
  }
  return s;
}

bool groupIsOn(DKDoc* doc, const DKDict* group) {
  const LayerStates& s = states(doc);
  const auto known = s.on.find(group);
  return known == s.on.end() ? s.base : known->second;
}

// Visibility expressions: [/And ...], [/Or ...], [/Not ...] over groups and expressions.
bool expressionHolds(DKDoc* doc, const DKObj& value, int depth, int& operands) {
  const DKArray* array = value.asArray();
  if (!array) return !value.asDict() || groupIsOn(doc, value.asDict());
  if (depth > kDeepestExpression || array->count == 0) return true;
  const DKName word = dkArrayGet(array, 0).asName();
  const std::string_view operation = word ? word->view() : "";
  if (operation == "Not") return !expressionHolds(doc, dkArrayGet(array, 1), depth + 1, operands);
  const bool any = operation == "Or";
  for (std::uint32_t i = 1; i < array->count && operands < kLongestExpression; ++i) {
    ++operands;
    // Or ends at the first operand that holds, And at the first that doesn't. Unknown words are
    // treated as And. If the loop runs out, the opposite is true: [/Or A B] with both off gives
    // false.
    if (expressionHolds(doc, dkArrayGet(array, i), depth + 1, operands) == any) return any;
  }
  return !any;
}

bool membershipHolds(DKDoc* doc, const DKDict* dict) {
  int operands = 0;
  // An expression goes before the list of groups and its policy.
  if (const DKObj expression = dkDictGet(dict, DKN.VE); expression.asArray())
    return expressionHolds(doc, expression, 0, operands);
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
  // With one of two groups on, AnyOn and AnyOff hold, AllOn and AllOff don't. Unknown policies
  // count as AnyOn.
  return policy == "AllOn" ? on == total : policy == "AnyOff" ? on < total : policy == "AllOff" ? on == 0 : on > 0;
}

istr nameOf(const DKDict* layer) {
  const DKObj name = dkDictGet(layer, DKN.Name);
  return name.type == DKType::String ? dkString2ichar(name.asString()) : u"OCMD";
}

}  // namespace

std::vector<DKLayer> dkDocGetLayers(DKDoc* doc) {
  std::vector<DKLayer> layers;
  const auto add = [&](const DKObj& item, int level) {
    DKDict* group = item.asDict();
    istr name = group ? nameOf(group) : dkString2ichar(item.asString());
    // Nameless entries are left out, and what is below them is not moved in.
    if (name.empty()) return false;
    layers.push_back({group, level, std::move(name)});
    return true;
  };
  const DKArray* order = dkDictGetArray(configuration(doc), DKN.Order);
  const DKArray* all = dkDictGetArray(dkDictGetDict(doc->catalog, DKN.OCProperties), DKN.OCGs);
  ListWalk(add).Walk(order ? order : all);
  return layers;
}

bool dkLayerIsOffFor(const DKDict* group, DKName use, DKName state) {
  return dkDictGet(dkDictGetDict(dkDictGetDict(group, DKN.Usage), use), state).isName(DKN.OFF);
}

bool dkLayerIsGroup(const DKDict* layer) {
  // A dictionary with a list of groups is a membership even if its type is missing.
  return !dkDictGet(layer, DKN.Type).isName(DKN.OCMD) && !dkDictFind(layer, DKN.OCGs);
}

bool dkLayerIsVisible(DKDoc* doc, const DKDict* layer) {
  if (!layer) return true;
  return dkLayerIsGroup(layer) ? groupIsOn(doc, layer) : membershipHolds(doc, layer);
}

void dkLayerSetState(DKDoc* doc, const DKDict* group, bool on) {
  // Going through states() has the file read first; otherwise a later reading could overwrite the
  // user's choice.
  states(doc).on[group] = on;
}

void dkLayerSetName(DKDoc* doc, DKDict* layer, istrview name) {
  if (name.empty()) return;
  dkDictPut(layer, DKN.Name, DKObj(dkStringCreateText(*layer->pool, name)));
  dkDocSetModified(doc);
}

void dkDocRemoveLayers(DKDoc* doc) {
  if (!dkDictRemove(doc->catalog, DKN.OCProperties)) return;
  // Clears the read mark too, so the next question starts from the catalog without layers, where
  // groups are on.
  states(doc) = {};
  dkDocSetModified(doc);
}

// Content is seen only if all layers around it are; one hidden layer is enough to hide it.
bool dkLayerChainIsVisible(DKDoc* doc, const DKLayerLink* layer) {
  if (layer && !dkDictFind(doc->catalog, DKN.OCProperties)) return true;
  for (; layer; layer = layer->outer) {
    if (!dkLayerIsVisible(doc, layer->layer.asDict())) return false;
  }
  return true;
}

// Looks through the enclosing layers too, and finds the group directly or in the OCGs of a
// membership, be that a single group or an array. Visibility expressions are not searched.
bool dkLayerIsMember(const DKDict* group, const DKLayerLink* layer) {
  for (; layer; layer = layer->outer) {
    const DKDict* dict = layer->layer.asDict();
    const DKObj groups = dkDictGet(dict, DKN.OCGs);
    if (dict == group || groups.asDict() == group) return true;
    for (std::uint32_t i = 0; i < dkArrayGetCount(groups.asArray()); ++i) {
      if (dkArrayGet(groups.asArray(), i).asDict() == group) return true;
    }
  }
  return false;
}
