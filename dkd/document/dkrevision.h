// What happened to a document since an earlier revision of its file, as far as it matters for a signature over that
// one.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <vector>

#include "dkd/document/dkdoc.h"

class VNKProgress;

/// A field that was filled in later.
struct DKFilledField {
  istr name;              ///< the whole one, which can be anything
  int page = 0;           ///< that shows it, counted from 1; 0 where none does
  bool hadValue = false;  ///< another one, or showed words
};

/// Comments that were there already, each with its page and its words.
struct DKLostComments {
  std::string gone;       ///< taken away or hidden
  std::string rewritten;  ///< changed in any way, as they were
  std::string under;      ///< what lay under those
};

struct DKRevisionChanges {
  bool comments = false;  ///< were added, changed or taken away
  bool other = false;     ///< anything that signing, filling in and commenting don't do
  bool unclear = false;   ///< already the earlier revision can be read in more than one way
  std::string where;      ///< the first such place: "Root/Pages/0/Contents", or a page with what stood there
  std::set<int> notes;    ///< pages with comments that came later, counted from 1
  std::string noted;      ///< what they show, if they are more than marks and icons: words with their pages
  std::string covered;    ///< words under or beside what came later, with their pages
  DKLostComments lost;
  std::vector<DKFilledField> fields;
  std::set<DKRef> signatures;  ///< fields of signatures that show something and were not there, or not signed
};

/// Compares the first `length` bytes of a file, as a document, with the whole, which nobody has edited since it was
/// opened. Both are read as pages are, and drawn where new objects could show something else. Returns 0 or an error
/// code, `VNK_CANCEL` when the progress object stopped it.
int dkDocCompareRevision(DKDoc* file, std::uint64_t length, DKRevisionChanges& changes,
                         VNKProgress* progress = nullptr);

/// The objects of a document that differ from its file: what a save by appending has to write. Returns 0 or an error
/// code.
int dkDocGetChangedObjects(DKDoc* doc, std::vector<DKRef>& changed, VNKProgress* progress = nullptr);
