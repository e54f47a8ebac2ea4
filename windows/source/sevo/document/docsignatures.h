// The signatures of the open document: checked behind its pages, and asked before edits and saves, which would break
// them.
#pragma once

#include <QObject>
#include <atomic>
#include <functional>
#include <memory>
#include <vector>

#include "dkd/security/dksignature.h"
#include "sevo/document/docedit.h"

class QThread;
class VNKSource;

/// Where the user keeps certificates with keys that open without a password.
std::string GetCertificateFolder();

class DocSignatures : public QObject {
  Q_OBJECT
 public:
  DocSignatures();
  ~DocSignatures() override;

  /// Another document is open, nullptr for none, or the same one in another state. What is known of the bytes stays.
  void SetDocument(DKDoc* doc);
  /// Checks them on a thread of its own, unless that is done; `Checked` follows.
  void Start();

  /// Those of the open document, as far as they are known: none before they were checked.
  const std::vector<DKSignature>& Get() const { return signatures_; }
  /// Whether there are any, as far as that is known.
  bool HasAny() const { return source_ && !(checked_ && signatures_.empty()); }
  /// Whether signatures are there that an edit would break. Waits for the check.
  bool AreIntact();

  /// Before an edit that needs this permission and changes this: asks whether signatures may lose their value, once for
  /// each opening. What they allow needs no question.
  bool AllowEdit(int permission, const DocChange& what = {});
  /// Whether all edits were such as the signatures allow, so that a save may keep them.
  bool AreKept() { return !givenUp_ && AreIntact(); }

  /// Whom the user trusts.
  const SignatureTrust& GetTrust();
  /// Changes that, for this and all later documents. `change` returns 0 or an error code, and so does this.
  int ChangeTrust(const std::function<int(SignatureTrust&)>& change);

 Q_SIGNALS:
  /// Others than before, or others are trusted.
  void Checked();

 private:
  bool allow(int permission, const DocChange& what) const;
  void stop();
  void wait();

  DKDoc* doc_ = nullptr;
  std::shared_ptr<VNKSource> source_;  ///< where they are; nullptr when the document has none
  istr password_;
  std::vector<DKSignature> signatures_, found_;
  std::unique_ptr<QThread> worker_;  ///< while it fills `found_`
  std::atomic<bool> stopped_ = false;
  bool checked_ = false, givenUp_ = false;
  std::unique_ptr<SignatureTrust> trust_;
};
