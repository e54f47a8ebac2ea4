/*
 * Checks the signatures of a document on a thread of low priority and answers whether an edit
 * would cost them their validity. SetDocument ends a running check and forgets old results, Start
 * begins a new one, and wait joins the thread, takes the results over and has them judged against
 * the trust lists. The worker puts its results into found_, which wait reads after the join, so no
 * lock is needed.
 */
#include "sevo/document/docsignatures.h"

#include <QThread>
#include <algorithm>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocoptions.h"
#include "dkd/security/dkidentity.h"
#include "dkd/security/dksecurity.h"
#include "dkd/security/dksign.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkprogress.h"
#include "platform/resource.h"
#include "sevo/document/docedit.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"

namespace {

std::string trustFile() {
  return vnkPathJoin(GetUserDataFolder(), "signaturetrust.xml");
}

// Users who have changed nothing yet begin with the lists that came with the program.
int loadTrust(SignatureTrust& trust) {
  const std::string own = trustFile();
  return trust.Load(vnkFileExists(own) ? own : vnkPathJoin(GetDataFolder(), "signaturetrust.xml.template"));
}

}  // namespace

std::string GetCertificateFolder() {
  return vnkPathJoin(GetUserDataFolder(), "certificates");
}

DocSignatures::DocSignatures() = default;

DocSignatures::~DocSignatures() {
  stop();
}

void DocSignatures::SetDocument(DKDoc* doc) {
  doc_ = doc;
  std::shared_ptr<VNKSource> source = doc && dkDocIsSigned(doc) ? doc->source : nullptr;
  // The same source means the same signed bytes, so the results and givenUp_ stay.
  if (source == source_) return;
  stop();
  source_ = std::move(source);
  password_ = doc ? doc->password : istr();
  checked_ = givenUp_ = false;
  signatures_.clear();
  Q_EMIT Checked();
}

void DocSignatures::Start() {
  if (!source_ || checked_ || worker_) return;
  stopped_ = false;
  worker_.reset(QThread::create([this, source = source_, password = password_] {
    VNKProgress progress;
    progress.SetCallbacks({{}, {}, [this] { return stopped_.load(); }});
    // Who vouches for them is asked on the main thread, which the trusted certificates belong to.
    if (dkSourceValidateSignatures(source, password, SignatureTrust(), &progress, found_)) found_.clear();
  }));
  connect(worker_.get(), &QThread::finished, this, [this] {
    if (worker_ && worker_->isFinished()) wait();  // the signal can come late, when somebody has waited already
  });
  worker_->start(QThread::LowPriority);
}

void DocSignatures::stop() {
  if (!worker_) return;
  // The flag makes the worker's progress report a stop. The join can't be left out, since the
  // worker writes into this object.
  stopped_ = true;
  worker_->wait();
  worker_.reset();
}

void DocSignatures::wait() {
  if (!worker_) return;
  worker_->wait();
  worker_.reset();
  checked_ = true;
  signatures_ = std::exchange(found_, {});
  dkSignaturesCheckTrust(GetTrust(), signatures_);
  Q_EMIT Checked();
}

// Blocks until the check is done. Without signatures the answer is false.
bool DocSignatures::AreIntact() {
  Start();
  wait();
  return std::ranges::any_of(signatures_, &DKSignature::IsIntact);
}

// Values and comments can be put behind the signed bytes, if the file takes an addition.
bool DocSignatures::allow(int permission, const DocChange& what) const {
  const bool fills = permission == DK_PERM_FILL_FORMS && what.what == DocChange::Values;
  const bool comments = permission == DK_PERM_ANNOTATE && what.what == DocChange::Annots;
  // A signature that is broken already forbids nothing. An intact one must permit this field or
  // comments, and the file must take an addition besides.
  const auto allows = [&](const DKSignature& each) {
    return !each.IsIntact() || (fills && each.MayFill(what.field)) || (comments && each.mayComment);
  };
  return (fills || comments) && std::ranges::all_of(signatures_, allows) &&
         dkDocGetSignRoad(doc_, signatures_) == DKSignRoad::Append;
}

bool DocSignatures::AllowEdit(int permission, const DocChange& what) {
  // Permission 0 raises no question, nor does a change that the signatures allow.
  if (!permission || !AreKept() || allow(permission, what)) return true;
  givenUp_ = askToGoOn(translated("Editing this document will invalidate its signature."),
                       translated("&Keep the Signature"), translated("&Edit Anyway"));
  return givenUp_;
}

const SignatureTrust& DocSignatures::GetTrust() {
  if (trust_) return *trust_;
  trust_ = std::make_unique<SignatureTrust>();
  if (loadTrust(*trust_)) vnkErrorClear();  // nobody is trusted then
  trust_->AddSystemAnchors();
  for (const auto& own : DKIdentity::FindInFolder(GetCertificateFolder()))
    trust_->Add(own->Describe().der, DKTrustGroup::Personal);
  return *trust_;
}

// Changes the lists as they are on the disk and saves them. If the change or the saving fails,
// they are loaded again, so that memory doesn't keep what the file lacks, and the signatures are
// judged anew.
int DocSignatures::ChangeTrust(const std::function<int(SignatureTrust&)>& change) {
  GetTrust();
  // Another window may have changed it too.
  if (const int error = loadTrust(*trust_)) return error;
  int error = change(*trust_);
  if (!error) error = trust_->Save(trustFile());
  if (error) {
    const VNKErrorGuard guard;
    loadTrust(*trust_);
  }
  dkSignaturesCheckTrust(*trust_, signatures_);
  Q_EMIT Checked();
  return error;
}
