// Page objects back to a content stream.
#pragma once

#include <string>

struct DKPage;

/// Writes a changed page's objects as its one content stream, with the resources that they need. Content that was not
/// read to its end stays as it is, and the error says so. Returns 0 or an error code.
int dkPageStreamModify(DKPage* page);

/// Takes the points out of a content stream that tell which texts were edited. False when there are none.
bool dkContentDropChanges(std::string& content);
