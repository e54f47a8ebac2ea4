// Pages whose layout is mirrored, for text that is read from the other side.
#pragma once

#include <optional>

struct DKPage;

/// What stood on the left of the page as it is shown stands on its right, and the other way round. Drawings are
/// mirrored; texts, pictures, links, fields and comments only change their places. Twice gives the page that it was.
/// `turned`: text that is read from the right (true) or left has just been turned to that, and begins there already.
/// Returns 0 or an error code.
int vnkPageFlip(DKPage* page, std::optional<bool> turned = {});
