#include "dkd/document/dkdictattributes.h"

#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "global/ezxml.h"
#include "global/vnkerror.h"
#include "global/vnknumbers.h"

namespace {

const DKName kType = dkNameCreate("VelnoTypeName");
constexpr char kTrue[] = "True", kFalse[] = "False";

DKType typeOf(std::string_view word) {
  constexpr std::pair<std::string_view, DKType> kTypes[] = {{"Boolean", DKType::Bool},
                                                            {"Name", DKType::Name},
                                                            {"String", DKType::String},
                                                            {"Integer", DKType::Int},
                                                            {"Float", DKType::Real}};
  const auto* type = std::ranges::find(kTypes, word, &std::pair<std::string_view, DKType>::first);
  return type == std::end(kTypes) ? DKType::Null : type->second;
}

double numberOf(std::string_view text) {
  double value = 0;
  vnkReadReal(text, value);
  return value;
}

// Definitions write yes as a word or as a number.
std::string asText(DKType type, const std::string& written) {
  return type != DKType::Bool ? written : written == kTrue || numberOf(written) != 0 ? kTrue : kFalse;
}

std::string textOf(const DKObj& value) {
  std::string text;
  switch (value.type) {
    case DKType::Name:
      return std::string(value.asName()->view());
    case DKType::String:
      return istrtoUTF8(dkString2ichar(value.asString()));
    case DKType::Bool:
      return value.boolean ? kTrue : kFalse;
    case DKType::Int:
      vnkAppendInteger(text, value.integer);
      return text;
    default:
      vnkAppendReal(text, value.asReal());
      return text;
  }
}

DKObj valueOf(VNKChain& pool, const DKDictAttrib& attribute) {
  switch (attribute.type) {
    case DKType::Name:
      return DKObj(dkNameCreate(attribute.value));
    case DKType::String:
      return DKObj(dkStringCreateText(pool, utf8toistr(attribute.value)));
    case DKType::Bool:
      return DKObj(attribute.value == kTrue);
    case DKType::Int:
      return DKObj(static_cast<std::int64_t>(std::clamp(numberOf(attribute.value), -1e15, 1e15)));
    default:
      return DKObj(numberOf(attribute.value));
  }
}

std::string attributeOf(const ezxml& element, std::string_view name) {
  const std::string* value = ezxml_attr(&element, name);
  return value ? *value : std::string();
}

// An element of an unknown type is nothing that could be shown or stored.
bool read(const ezxml& element, const DKDict* values, DKDictAttrib& attribute) {
  const bool choice = element.name == "Enum";
  attribute.key = attributeOf(element, "key");
  attribute.label = attributeOf(element, "name");
  attribute.type = typeOf(choice ? attributeOf(element, "type") : element.name);
  if (attribute.key.empty() || attribute.label.empty() || attribute.type == DKType::Null) return false;
  attribute.value = choice ? std::string() : asText(attribute.type, element.text);
  for (const ezxml* each = choice ? ezxml_child(&element, "Value") : nullptr; each; each = ezxml_next(each)) {
    attribute.choices.push_back({asText(attribute.type, each->text), attributeOf(*each, "name")});
    if (attribute.value.empty() && ezxml_attr(each, "selected")) attribute.value = attribute.choices.back().value;
  }
  const DKObj known = dkDictGet(values, dkNameCreate(attribute.key));
  const bool number = attribute.type == DKType::Real && known.isNumber();
  if (known.type == attribute.type || number) attribute.value = textOf(known);
  return true;
}

}  // namespace

std::vector<std::string> dkDictAttribsGetTypes(const DKDict* owner, const ezxml* definition, std::string_view section,
                                               std::size_t& own) {
  const DKName known = dkDictGetName(dkDictGetDict(owner, dkNameCreate(section)), kType);
  std::vector<std::string> types;
  own = 0;
  for (const ezxml* each = ezxml_child(definition, section); each; each = ezxml_next(each)) {
    const std::string name = attributeOf(*each, "name");
    if (known && known->view() == name) own = types.size();
    types.push_back(name.empty() ? std::string(section) : name);
  }
  return types;
}

std::vector<DKDictAttrib> dkDictGetAttribsArray(const DKDict* owner, const ezxml* definition, std::string_view section,
                                                std::string_view type, std::string_view ownName) {
  const DKDict* values = dkDictGetDict(owner, dkNameCreate(section));
  if (const DKName known = dkDictGetName(values, kType); known && type.empty()) type = known->view();
  const ezxml* found = ezxml_child(definition, section);
  for (const ezxml* each = type.empty() ? nullptr : found; each; each = ezxml_next(each)) {
    if (attributeOf(*each, "name") == type) found = each;
  }
  std::vector<DKDictAttrib> attributes;
  for (std::size_t i = 0; found && i < found->children.size(); ++i) {
    DKDictAttrib attribute;
    if (!read(*found->children[i], values, attribute)) continue;
    if (attribute.type == DKType::Name && attribute.value.empty()) attribute.value = ownName;
    attributes.push_back(std::move(attribute));
  }
  if (attributes.empty())
    vnkErrorSet(VNK_INVALID_DATA, "Your product.xml file has an invalid/missing Attributes dictionary section");
  return attributes;
}

int dkDictAttribsApply(DKDict* owner, std::string_view section, const std::vector<DKDictAttrib>& attributes,
                       std::string_view type) {
  if (!owner || section.empty()) return vnkErrorSet(VNK_MISSING_ARGUMENTS, "There is nothing to give attributes to");
  DKDict* values = dkDictMakeDict(owner, dkNameCreate(section));
  if (!type.empty()) dkDictPut(values, kType, DKObj(dkNameCreate(type)));
  for (const DKDictAttrib& each : attributes) dkDictPut(values, dkNameCreate(each.key), valueOf(*values->pool, each));
  dkDocSetModified(owner->doc);
  return 0;
}
