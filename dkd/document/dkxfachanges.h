// Forms have their values twice when other programs build them from XML data: in their fields, and there.
#pragma once

#include <set>
#include <string>
#include <string_view>

#include "dkd/object/dkobj.h"

/// The texts of fields that were filled in, before that and now.
struct DKFilledTexts {
  std::set<std::string> before, now;
  std::set<std::string> filled, kept;  ///< names of fields, as the data call them

  /// Notes the value of a field, whatever kind that is.
  void Note(const DKObj& value, std::set<std::string>& texts) const;
  /// Notes whether a field was filled in. `name` is its own, without those of the fields above it.
  void NoteField(std::string_view name, bool isFilled);
};

/// Whether the XML data of a form (its entry XFA, of each document) say the same but for what was filled in.
bool dkXFAFollowsFields(const DKObj& before, const DKObj& now, const DKFilledTexts& filled);
