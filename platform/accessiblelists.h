// What screen readers are told of drop-down lists.
#pragma once

/// From now on these have the name that their label gives them, and what is chosen is their value. The toolkit tells
/// the value as the name.
void nameAccessibleLists();
