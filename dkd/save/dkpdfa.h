// PDF/A, the form of PDF files for archives: what a document says about itself there.
#pragma once

struct DKDoc;

/// The document says that it is a PDF/A file.
bool dkDocIsPDFA(DKDoc* doc);

/// Takes that back, in its output intents and in its metadata. Part of the save of an edited document, of which nobody
/// knows any more whether it is true.
void dkDocDropPDFAIntent(DKDoc* doc);
