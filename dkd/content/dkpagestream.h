// Page objects back to a content stream.
#pragma once

struct DKPage;

/// Writes a changed page's objects as its one content stream, with the resources that they need. Content that was not
/// read to its end stays as it is, and the error says so. Returns 0 or an error code.
int dkPageStreamModify(DKPage* page);

/// Writes only the forms among a page's objects that were changed, each as a new object of the document. Returns 0 or
/// an error code.
int dkPageWriteForms(DKPage* page);
