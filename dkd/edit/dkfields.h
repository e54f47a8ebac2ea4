// Fields of the text: letters with a number, whose dictionary in the document says what they stand for. The number goes
// with them wherever they are copied.
#pragma once

#include "dkd/edit/dksel.h"

/// A new field of this name. Its dictionary takes whatever else there is to say of it.
DKDict* dkTLFieldCreate(DKDoc* doc, std::string_view name);
/// The field of a number, when it has this name; else nullptr.
const DKDict* dkDocFindField(DKDoc* doc, std::uint32_t id, std::string_view name);

/// Makes the selected letters those of a field. dkTLShow brings that to the page.
int dkTLSelectSetField(DKTLSelection& range, std::uint32_t id);

/// What is typed beside a field doesn't belong to it: takes its number from the letter that typed ones are to look
/// like.
void dkTLLeaveField(DKTLStory& story, DKTLChar& model);
