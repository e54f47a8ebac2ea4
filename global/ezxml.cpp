#include "global/ezxml.h"

#include <algorithm>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"

namespace {

constexpr std::size_t kDeepestIndent = 12;

// White space with a line's end between two elements is layout, which the writer makes anew.
bool isLayout(std::string_view text) {
  return text.find('\n') != std::string_view::npos && text.find_first_not_of(" \t\r\n") == std::string_view::npos;
}

void appendEscaped(std::string& out, std::string_view text, bool attribute) {
  for (const char c : text) {
    const char* escape = c == '&'     ? "&amp;"
                         : c == '<'   ? "&lt;"
                         : c == '>'   ? "&gt;"
                         : c == '\r'  ? "&#xD;"
                         : !attribute ? nullptr
                         : c == '"'   ? "&quot;"
                         : c == '\n'  ? "&#xA;"
                         : c == '\t'  ? "&#x9;"
                                      : nullptr;
    escape ? out += escape : out += c;
  }
}

void appendElement(std::string& out, const ezxml& element, std::size_t depth) {
  const std::string indent(std::min(depth, kDeepestIndent), '\t');
  out.append(indent).append("<").append(element.name);
  for (const ezxml::Attribute& attribute : element.attributes) {
    out.append(" ").append(attribute.name).append("=\"");
    appendEscaped(out, attribute.value, true);
    out += '"';
  }
  out += '>';
  const std::string_view text = element.text;
  if (element.children.empty()) {
    appendEscaped(out, text, false);
  } else {
    std::size_t done = 0;
    const auto appendText = [&](std::size_t end) {
      end = std::clamp(end, done, text.size());
      const std::string_view piece = text.substr(done, end - done);
      if (!isLayout(piece)) appendEscaped(out, piece, false);
      done = end;
    };
    out += '\n';
    for (const auto& child : element.children) {
      appendText(child->offset);
      appendElement(out, *child, depth + 1);
    }
    appendText(text.size());
    out += indent;
  }
  out.append("</").append(element.name).append(">\n");
}

template <class Matches>
const std::string* findAttribute(const ezxml* element, Matches matches) {
  if (!element) return nullptr;
  for (const ezxml::Attribute& attribute : element->attributes) {
    if (matches(attribute)) return &attribute.value;
  }
  return nullptr;
}

}  // namespace

std::unique_ptr<ezxml_root> ezxml_parse_file(const std::string& path) {
  std::string text;
  return vnkReadFile(path, text) == 0 ? ezxml_parse_str(text) : nullptr;
}

const ezxml* ezxml_child(const ezxml* element, std::string_view name) {
  if (!element) return nullptr;
  for (const auto& child : element->children) {
    if (child->name == name) return child.get();
  }
  return nullptr;
}

const ezxml* ezxml_next(const ezxml* element) {
  if (!element || !element->parent) return nullptr;
  const auto& siblings = element->parent->children;
  for (std::size_t i = element->index + 1; i < siblings.size(); ++i) {
    if (siblings[i]->name == element->name) return siblings[i].get();
  }
  return nullptr;
}

const ezxml* ezxml_get(const ezxml* element, std::initializer_list<std::pair<std::string_view, int>> way) {
  for (const auto& [name, number] : way) {
    element = ezxml_child(element, name);
    for (int i = 0; i < number && element; ++i) element = ezxml_next(element);
  }
  return element;
}

const std::string* ezxml_attr(const ezxml* element, std::string_view name) {
  return findAttribute(element, [name](const ezxml::Attribute& a) { return a.name == name; });
}
const std::string* ezxml_own_attr(const ezxml* element, std::string_view name) {
  return findAttribute(element, [name](const ezxml::Attribute& a) { return a.name == name && !a.isDefault; });
}
const std::string* ezxml_attr_nocase(const ezxml* element, std::string_view name) {
  return findAttribute(element, [name](const ezxml::Attribute& a) { return vnkStricmp(a.name, name) == 0; });
}

std::unique_ptr<ezxml_root> ezxml_new(std::string_view name) {
  auto root = std::make_unique<ezxml_root>();
  root->name = name;
  return root;
}

ezxml* ezxml_add_child(ezxml* parent, std::string_view name, std::size_t offset) {
  auto child = std::make_unique<ezxml>();
  ezxml* const added = child.get();
  added->name = name;
  added->offset = offset;
  added->parent = parent;
  auto& siblings = parent->children;
  auto place = siblings.end();
  while (place != siblings.begin() && (*std::prev(place))->offset > offset) --place;
  place = siblings.insert(place, std::move(child));
  for (; place != siblings.end(); ++place) (*place)->index = static_cast<std::size_t>(place - siblings.begin());
  return added;
}

std::string ezxml_toxml(const ezxml& element) {
  std::string out;
  appendElement(out, element, 0);
  return out;
}

std::string ezxml_toxml(const ezxml_root& root) {
  std::string before, behind;
  for (const ezxml_root::Instruction& each : root.instructions) {
    const std::string text = "<?" + each.target + (each.text.empty() ? "" : " ") + each.text + "?>";
    each.beforeRoot ? before.append(text).append("\n") : behind.append("\n").append(text);
  }
  return before + ezxml_toxml(static_cast<const ezxml&>(root)) + behind;
}
