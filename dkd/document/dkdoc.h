// The PDF document: an open file with its objects, its pages and what belongs to the document as a whole.
//
// One document belongs to one thread at a time. Caches of other rooms hang on it by their type, see dkDocCache.
#pragma once

#include <memory>
#include <set>
#include <string>
#include <typeindex>
#include <unordered_map>
#include <vector>

#include "dkd/file/dkxref.h"
#include "dkd/object/dkobj.h"

class VNKSource;
struct DKPage;
struct DKSecurity;
struct DKSecuritySettings;

struct DKPageSlot {
  DKRef ref = 0;
  DKRef parent = 0;              ///< the node of the page tree that lists it; it inherits from there
  std::unique_ptr<DKPage> page;  ///< made when it is first asked for, and again after dkPageRelease
  std::uint32_t changeCount = 0, savedChangeCount = 0;  ///< while there is no record; else that one counts
  DKPageSlot();
  DKPageSlot(DKPageSlot&&) noexcept;
  DKPageSlot& operator=(DKPageSlot&&) noexcept;
  ~DKPageSlot();
};

struct DKDoc {
  DKDoc();
  ~DKDoc();
  DKDoc(const DKDoc&) = delete;
  DKDoc& operator=(const DKDoc&) = delete;

  VNKChain pool{1 << 16};
  std::string path;
  std::shared_ptr<VNKSource> source;
  std::uint64_t headerOffset = 0;  ///< of "%PDF-"; the file's offsets count from there
  int version = 14;                ///< 14 for "%PDF-1.4"
  DKXRef xref;

  std::unique_ptr<DKSecurity> security;              ///< decrypts the file; empty for an open one
  std::unique_ptr<DKSecuritySettings> saveSecurity;  ///< when the user chose other protection for the next save
  DKRef encryptRef = 0;
  std::string id[2];
  istr password;  ///< that the user gave for opening

  DKDict* catalog = nullptr;
  std::vector<DKPageSlot> pages;
  mutable std::unordered_map<std::uint32_t, int> pageNumbers;  ///< by object number; made when a page is looked up
  bool pagesChanged = false;                                   ///< the page tree has to be rebuilt
  bool loaded = false;        ///< the trailer and the catalogue stay what they are, even when the table is repaired
  std::uint64_t changes = 0;  ///< by the user; a cache that names them knows whether it still holds
  std::uint64_t savedChanges = 0;  ///< those that the file has
  bool modifyLocked = false;       ///< what happens now does not count as a change by the user
  const std::uint64_t serial;      ///< no other document of this process has it

  std::unordered_map<std::type_index, std::shared_ptr<void>> caches;
};

/// Opens and loads a file. Error 29 asks for a password, or for another one.
int dkDocOpen(const std::string& path, istrview password, std::unique_ptr<DKDoc>& doc);
int dkDocOpenSource(std::shared_ptr<VNKSource> source, istrview password, std::unique_ptr<DKDoc>& doc);

/// A document with one blank page of this size, in points.
std::unique_ptr<DKDoc> dkDocCreate(double width, double height);

/// The document's one record of a type, made when it is first asked for; it lives as long as the document.
template <class T>
T& dkDocCache(DKDoc* doc) {
  std::shared_ptr<void>& place = doc->caches[std::type_index(typeid(T))];
  if (!place) place = std::make_shared<T>();
  return *static_cast<T*>(place.get());
}

// ---- Document information

/// A text of the Info dictionary ("Title", "Author", ...).
istr dkDocGetInfo(DKDoc* doc, std::string_view key);
/// Sets it, or removes it when the text is empty.
void dkDocSetInfo(DKDoc* doc, std::string_view key, istrview text);
DKDict* dkDocGetInfoDict(DKDoc* doc, bool create);
/// The keys of the texts that were removed since the document was opened.
const std::set<std::string, std::less<>>& dkDocGetRemovedInfo(DKDoc* doc);

/// The destination that a text or name stands for: an array that begins with the page; nullptr when there is none.
/// An array is its own destination.
DKArray* dkDocFindDest(DKDoc* doc, const DKObj& dest);

/// The permission bits of the file (DKPermission); all are set for the owner and for open files.
bool dkDocIsAllowed(const DKDoc* doc, std::int32_t permission);

/// Whether the document differs from its file.
inline bool dkDocIsModified(const DKDoc* doc) {
  return doc->changes != doc->savedChanges;
}
/// Counts a change.
inline void dkDocSetModified(DKDoc* doc) {
  if (!doc->modifyLocked) ++doc->changes;
}
/// From here on the document counts as what its file is.
inline void dkDocSetUnmodified(DKDoc* doc) {
  doc->savedChanges = doc->changes;
}

/// Within its block nothing counts as a change of the document.
class DKModifyLock {
 public:
  explicit DKModifyLock(DKDoc* doc) : doc_(doc), before_(doc->modifyLocked) { doc->modifyLocked = true; }
  ~DKModifyLock() { doc_->modifyLocked = before_; }
  DKModifyLock(const DKModifyLock&) = delete;
  DKModifyLock& operator=(const DKModifyLock&) = delete;

 private:
  DKDoc* doc_;
  bool before_;
};
