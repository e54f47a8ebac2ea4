// XML files as trees: product configuration, trust store, translations, marked-up text from the clipboard.
//
// The parser takes what people write, XHTML's named characters included, and checks no more than it needs for a tree.
// It loads nothing from outside the text. Entities may grow a text only so far, and elements nest only so deep.
//
// The writer puts each element on a line of its own. Text that stands between elements gains white space by that, and
// named characters are decoded even where the text had escaped their ampersand: for exact texts, use elements without
// children.
#pragma once

#include <functional>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

class VNKProgress;

struct ezxml {
  struct Attribute {
    std::string name, value;
    bool isDefault = false;  ///< not written in the element but declared for it
  };

  std::string name;
  std::vector<Attribute> attributes;
  std::string text;                              ///< all that stands directly in the element, joined
  std::vector<std::unique_ptr<ezxml>> children;  ///< in document order

  std::size_t offset = 0;  ///< where the element stands in its parent's text
  ezxml* parent = nullptr;
  std::size_t index = 0;  ///< among its parent's children
};

struct ezxml_root : ezxml {
  struct Instruction {
    std::string target, text;
    bool beforeRoot;
  };
  std::vector<Instruction> instructions;
  std::string error;  ///< what ended the parse and near which line; empty when all went well
};

/// The tree of a UTF-8 text, or of a UTF-16 text with its byte-order mark. After an error, and when `progress` stops
/// it, it holds what came before. With `take`, each child of the root goes there when it is complete, and the tree
/// keeps none of them: so a large file needs little memory, and nobody waits for that to be given back.
std::unique_ptr<ezxml_root> ezxml_parse_str(std::string_view text, VNKProgress* progress = nullptr,
                                            const std::function<void(const ezxml& child)>& take = {});
/// nullptr when the file cannot be read.
std::unique_ptr<ezxml_root> ezxml_parse_file(const std::string& path);

// Look-ups take nullptr for "no such element" and give it back.

const ezxml* ezxml_child(const ezxml* element, std::string_view name);  ///< the first of that name
const ezxml* ezxml_next(const ezxml* element);                          ///< the next sibling of the same name
/// Goes down by names and numbers: {{"row", 2}, {"cell", 0}} is the first cell of the third row.
const ezxml* ezxml_get(const ezxml* element, std::initializer_list<std::pair<std::string_view, int>> way);

const std::string* ezxml_attr(const ezxml* element, std::string_view name);  ///< declared defaults included
const std::string* ezxml_own_attr(const ezxml* element, std::string_view name);
const std::string* ezxml_attr_nocase(const ezxml* element, std::string_view name);

std::unique_ptr<ezxml_root> ezxml_new(std::string_view name);
/// Adds a child at an offset of the parent's text, behind those that stand there already.
ezxml* ezxml_add_child(ezxml* parent, std::string_view name, std::size_t offset = 0);

/// The element with all that is in it as indented text; for a root with its processing instructions.
std::string ezxml_toxml(const ezxml& element);
std::string ezxml_toxml(const ezxml_root& root);
