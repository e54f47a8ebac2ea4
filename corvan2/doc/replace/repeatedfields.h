// Fields that repeat what their page says below them, as forms do whose amounts are known. Both would be seen, one
// printed over the other, if only one of them changed.
#pragma once

#include <functional>
#include <vector>

#include "dkd/document/dkpage.h"
#include "dkd/visual/dkpagetext.h"

class VNKRepeatedFields {
 public:
  VNKRepeatedFields(DKPage* page, const DKPageText& text);

  /// Behind a change of the page's text. `changed` gives what a value has become by it; where the page says that now,
  /// the field says so, too. Returns 0 or an error code.
  int Follow(const std::function<istr(const istr& value)>& changed) const;

 private:
  struct Field {
    DKDict* widget;
    Rect box;
    istr value;
  };
  DKPage* page_;
  std::vector<Field> fields_;
};
