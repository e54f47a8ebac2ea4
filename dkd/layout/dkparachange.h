// Paragraphs get other properties, and their lines move by just as much as these differ. So lines keep the small
// differences that the file gave them, and stand where they stood when the old properties come back.
#pragma once

#include "dkd/layout/dktlstory.h"

/// Gives one paragraph other properties and moves its lines by what that makes them differ. They are broken anew by
/// dkTLReflow afterwards.
void dkTLParaSetProps(DKTLStory& story, std::uint32_t para, const DKTLParaProps& props);

/// The lines of a paragraph make room for letters of another size than it had `before`; see dkTLParaGetSize.
void dkTLParaResize(DKTLStory& story, std::uint32_t number, double before);
