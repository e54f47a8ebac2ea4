// The signatures of a document: whether what was signed is still there, what came later, and who vouches for the
// signer.
//
// All is read from the file that the document was opened from, so what is checked is what is shown.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "dkd/document/dkrevision.h"
#include "dkd/object/dkobj.h"
#include "dkd/security/dktrust.h"

class VNKProgress;
class VNKSource;

enum class DKSigned : std::uint8_t {
  Whole,      ///< what was appended shows nothing
  Cosigned,   ///< others have signed since, and their signatures are seen
  Filled,     ///< fields were filled in or comments added, and nothing forbids it
  Changed,    ///< anything else was changed, or the bytes don't match
  Unchecked,  ///< unreadable, or of an unknown kind
};

/// Fields that a signature keeps as they are.
struct DKLockedFields {
  enum class Which : std::uint8_t { All, Named, Others } which = Which::All;
  std::set<istr> names;  ///< each stands for the fields below it too

  bool Has(istrview field) const;
};

/// What somebody shows who has signed later: his name, and anything else that he likes. Nobody who signed before has
/// seen it.
struct DKShownLater {
  DKRef field = 0;
  istr signer;
  int page = 0;       ///< counted from 1
  std::string words;  ///< that he shows there, with the page
};

struct DKSignature {
  DKRef field = 0;
  istr fieldName;
  DKSigned content = DKSigned::Unchecked;
  bool stamp = false;       ///< it only tells that the document was as it is at that time
  bool formFilled = false;  ///< only fields were filled in, as the certification of the document allows
  bool mayFill = false;     ///< it stays valid when fields are filled in that aren't locked
  bool mayComment = false;  ///< it stays valid when comments are added
  bool closed = false;      ///< the document was certified against any change, a further signature too
  bool trusted = false;
  std::vector<DKLockedFields> locked;
  /// Why it is not trusted, was changed or could not be checked; or that trust rests on the time the signer claims.
  std::string reason;
  std::set<int> notes;              ///< pages with comments that came later, counted from 1
  std::string noted;                ///< words that they show, and their page
  std::string covered;              ///< words under or beside what came later, and their page
  DKLostComments lost;              ///< that were signed, and are no longer what they were
  std::map<int, std::string> seen;  ///< words that it shows, by their pages, counted from 1
  std::vector<DKShownLater> shown;  ///< later signatures that are seen
  std::set<int> printedOtherwise;   ///< pages that show something on paper or on the screen alone, counted from 1
  std::vector<DKFilledField> filled;
  std::int64_t signedOn = 0;         ///< what the signer claims, or the time stamp tells
  std::vector<DKCertificate> chain;  ///< the signer first

  /// What came with it, DER: the signer's certificate first, lists of those that were taken back, and what issuers have
  /// answered about single ones.
  std::vector<std::string> certificates, revoked, answers;

  /// Whether it stays valid when this field is filled in; without a name, when any is.
  bool MayFill(istrview field) const;
  bool IsIntact() const { return content <= DKSigned::Filled; }
};

/// For the document as a whole.
enum class DKSignedState : std::uint8_t {
  Certified,
  Cosigned,  ///< the same, but not all who signed have seen all that is shown
  Problems,
  Invalid
};

/// Checks all signatures and time stamps. Returns 0 or an error code, `VNK_CANCEL` when the progress object stopped it.
int dkDocValidateSignatures(DKDoc* doc, const SignatureTrust& trust, VNKProgress* progress,
                            std::vector<DKSignature>& signatures);
/// The same for the bytes of a document, on any thread.
int dkSourceValidateSignatures(std::shared_ptr<VNKSource> source, istrview password, const SignatureTrust& trust,
                               VNKProgress* progress, std::vector<DKSignature>& signatures);

/// Asks again who vouches for the signers, after the user has changed whom to trust. The bytes stay what they are.
void dkSignaturesCheckTrust(const SignatureTrust& trust, std::vector<DKSignature>& signatures);

/// What the worst signature says. Time stamps vouch for nobody, and don't count.
DKSignedState dkSignaturesGetState(const std::vector<DKSignature>& signatures);
