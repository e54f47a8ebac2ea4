// The editor's own data in a document: the private dictionary of the catalogue, and the change log that lies in it.
//
// The change log has one entry for each time that the document was opened and then saved: when, by whom, and which
// pages were changed.
#pragma once

#include <string>
#include <vector>

#include "dkd/object/dkobj.h"

struct DKDoc;

/// The dictionary /Dovra of the catalogue; nullptr when there is none and it is not to be made.
DKDict* dkDocGetPrivateDict(DKDoc* doc, bool create);

/// Whether page objects of this document may be locked without limits.
bool dkDocLockingAllowed(DKDoc* doc);
void dkDocSetLockingAllowed(DKDoc* doc, bool allowed);

// ---- The change log

struct DKChange {
  std::string date;   ///< as PDF files hold it
  istr user;          ///< "(unknown)" when nobody is named
  std::string pages;  ///< "1,3-5,9"
};
std::vector<DKChange> dkDocGetChanges(DKDoc* doc);

/// A text for a list: the first 96 characters of long ones, and "...".
std::string dkChangeGetPages(const DKChange& change);

/// The number of this session's entry, from 1 on; what is edited in it is marked with that.
std::uint16_t dkDocGetChangeNumber(DKDoc* doc);

/// Notes the pages that were changed in the entry of this session. Part of every save.
void dkDocAddChangeInfo(DKDoc* doc);

/// The page numbers, from 0 and ascending, of a text like "1,3-5,9"; and the text for ascending numbers.
std::vector<int> dkChangePagesRead(std::string_view text);
std::string dkChangePagesWrite(const std::vector<int>& pages);
