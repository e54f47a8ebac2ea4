// Forms have their values twice when other programs build them from XML data: in their fields, and there.
#pragma once

#include <set>
#include <string>

#include "dkd/object/dkobj.h"

/// The texts of fields that were filled in, before that and now.
struct DKFilledTexts {
  std::set<std::string> before, now;

  /// Notes the value of a field, whatever kind that is.
  void Note(const DKObj& value, std::set<std::string>& texts) const;
};

/// Whether the XML data of a form (its entry XFA, of each document) say the same but for what was filled in.
bool dkXFAFollowsFields(const DKObj& before, const DKObj& now, const DKFilledTexts& filled);
