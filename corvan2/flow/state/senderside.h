// What letters have at their side: address, telephone, account. It stays there when they get longer.
#pragma once

#include <optional>

struct VNKPage;

/// Where such a column begins, at the right of the text. Its lines have their own distance, and an address for mail.
std::optional<double> vnkPageFindSenderSide(const VNKPage& page);
