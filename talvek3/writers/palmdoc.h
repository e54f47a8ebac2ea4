// Books for the first pocket readers: plain text in pieces of 4,096 bytes, which many programs still open.
#pragma once

#include "talvek3/writers/export.h"

int exportWritePalmDoc(DKDoc* doc, const VNKContent& content, const ExportSettings& settings, const std::string& path,
                       VNKProgress& progress);

/// A book with this text. Signs for machines are left out, and each line ends with a line feed.
std::string palmDocMake(std::string_view title, std::string_view text);
