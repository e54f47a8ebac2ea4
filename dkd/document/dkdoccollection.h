// Portfolios: documents that hold other files, which are shown as a list in place of their own pages.
//
// A member that is a PDF file can be opened as a document of its own. It belongs to the portfolio: saving one of the
// two saves both, with the member's changes in the portfolio's file.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "dkd/document/dkdoc.h"

class DKKeptObjects;
class VNKProgress;
struct DKSaveOptions;

struct DKCollectionFile {
  enum class Kind { NoExtension, PDF, Image, Media, Other } kind = Kind::NoExtension;  ///< by its extension
  std::string name;                                                                    ///< the file's, without a folder
  DKDict* fileSpec = nullptr;                                                          ///< that names the file's data
  const DKDict* fields = nullptr;  ///< what the list shows of it, or nullptr
  std::shared_ptr<DKDoc> doc;      ///< made when the member is opened; whoever resets it forgets its changes
  bool selected = true;            ///< the next save takes its changes
};

/// The members in the order of their list, read when they are first asked for; none for other documents. They belong
/// to the document, and do not move.
std::vector<DKCollectionFile>& dkDocGetCollectionFiles(DKDoc* doc);
bool dkDocHasCollectionFiles(DKDoc* doc);
/// The member that is shown first; -1 for the portfolio's own pages.
int dkDocGetCollectionInitial(DKDoc* doc);

/// After the document's entries for its members have changed. Opened members stay with theirs; references to elements
/// of the list don't hold any more.
void dkDocReadCollectionAnew(DKDoc* doc);

/// Opens a PDF member. Returns 0, 29 when it needs another password, or another error code.
int dkDocOpenCollectionFile(DKDoc* portfolio, std::size_t index, istrview password, DKDoc*& member);
/// Puts another document in the place of a member, such as one of its earlier states.
void dkDocSetCollectionMember(DKDoc* portfolio, std::size_t index, std::shared_ptr<DKDoc> member);
/// The portfolio of an opened member; nullptr for any other document.
DKDoc* dkDocGetCollectionParent(const DKDoc* member);

/// The bytes of a member as they are in the portfolio. Returns 0 or an error code, also when only a part of them could
/// be read.
int dkDocReadCollectionFile(DKDoc* portfolio, std::size_t index, std::string& bytes);
/// Writes a member as a file. Returns 0 or an error code, also when only a part of it could be read and written.
int dkDocExtractCollectionFile(DKDoc* portfolio, std::size_t index, const std::string& path);

/// Whether an opened member was changed.
bool dkCollectionFileIsModified(const DKCollectionFile& file);
/// An opened member of the portfolio, or of the one that a member belongs to, was changed.
bool dkDocCollectionIsModified(DKDoc* doc);
/// The pages of all PDF members that open without a password; those of the document itself when it is no portfolio.
int dkDocCollectionPageCount(DKDoc* doc);

/// Puts a new document with the pages of all PDF members in the place of a portfolio. Any other document stays, and so
/// does a portfolio without such members, with its own pages. For those who take pages from a file. Returns 0 or an
/// error code.
int dkDocJoinCollection(std::unique_ptr<DKDoc>& doc);

/// Puts changed members into the portfolio. Part of every save. Where only a copy is written, `kept` takes them out
/// again: whoever saves may leave a member's changes out. Returns 0 or an error code.
int dkDocStoreCollection(DKDoc* portfolio, VNKProgress* progress, const DKSaveOptions& options,
                         DKKeptObjects* kept = nullptr);
