// Redacted words in the strings of a document: titles, bookmarks, comments, field values.
//
// Redacting text on a page removes it there. The same words are remembered with the document, so that every save also
// takes them out of the strings and the metadata that it writes.
#pragma once

#include <memory>
#include <string>

#include "global/icharfind.h"

struct DKDoc;

void dkDocAddRedaction(DKDoc* doc, istrview text, const IstrFindOptions& options);
bool dkDocHasRedactions(DKDoc* doc);
/// All of them as they are now, to be given to another state of the document.
std::shared_ptr<void> dkDocCopyRedactions(DKDoc* doc);
void dkDocSetRedactions(DKDoc* doc, const std::shared_ptr<void>& redactions);

/// Replaces the redacted words of a PDF text string by "XXXX". False when it has none.
bool dkStringRedact(DKDoc* doc, std::string& bytes);
/// The same for UTF-8.
bool dkUTF8Redact(DKDoc* doc, std::string& text);
