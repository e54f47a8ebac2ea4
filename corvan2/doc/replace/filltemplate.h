// Templates: pages whose text has places in brackets, such as "[customer]", and pictures that others stand for.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "global/ichar.h"

struct DKDoc;
class VNKProgress;

struct VNKTemplateValues {
  /// What comes in the place of "[customer]", with its brackets; nothing: it stays.
  std::function<std::optional<istr>(istrview place)> text;
  /// The file that takes the place of a picture, by its name; an empty path: it goes; nothing: it stays. Pictures are
  /// named by the file that they stand for, else as the page names them ("Im1").
  std::function<std::optional<std::string>(const std::string& name)> picture;
};
struct VNKTemplateDone {
  int texts = 0, pictures = 0;
};
/// Fills in the first page of a document. Returns 0 or an error code.
int vnkDocFillTemplate(DKDoc* doc, const VNKTemplateValues& values, VNKTemplateDone& done);
