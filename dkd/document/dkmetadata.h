// The metadata of a document (XMP): what it says in XML of its title, author and dates for file managers, archives and
// search programs. The document information says the same for readers of PDF files, and is what users change.
#pragma once

#include <set>
#include <string>

#include "dkd/document/dkdoc.h"

/// Lets the metadata say what the document information says. Values that agree, and all other properties, stay to the
/// byte. Nothing happens to a document without metadata, or where these are no XML.
void dkDocUpdateMetadata(DKDoc* doc);

/// What the metadata say, each with its name: title, author, subject and keywords, and all beyond the history of the
/// file, such as which of the attached files is the invoice.
std::set<std::string> dkDocGetMetadataTexts(DKDoc* doc);

/// What metadata say of the standard for archives that a file follows: part 2 and "B". The part is 0 when they say
/// nothing.
struct DKArchiveClaim {
  int part = 0;
  char conformance = 'B';
  bool operator==(const DKArchiveClaim&) const = default;
};
DKArchiveClaim dkDocGetArchiveClaim(DKDoc* doc);

/// New metadata with this claim and the document information. Of the old ones it keeps whatever stands in schemas that
/// the standard knows. Texts and dates of the document information are mended where the standard refuses them.
/// With `keep` those that have a claim of this part already stay, and only what differs changes.
void dkDocMakeArchiveMetadata(DKDoc* doc, const DKArchiveClaim& claim, bool keep = false);
/// Takes the claim out of the metadata.
void dkDocDropArchiveClaim(DKDoc* doc);
