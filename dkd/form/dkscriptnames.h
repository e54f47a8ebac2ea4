// The names of fields in scripts. Scripts are read as text here, never run.
#pragma once

#include <functional>

#include "global/ichar.h"

/// The script with other names, where it calls a function that takes names of fields. `renamed` answers a new name, or
/// nothing for one that stays. `all` takes the place of the names in a call that means every field; as the script has
/// it, it's a list of texts.
istr dkScriptRenameFields(istrview script, const std::function<istr(istrview name)>& renamed,
                          const std::function<istr()>& all);
/// A text as scripts have it, in quotes.
istr dkScriptQuote(istrview text, char16_t quote = u'"');
