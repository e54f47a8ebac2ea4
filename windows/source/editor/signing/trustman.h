// The certificates that the user trusts: those that vouch for others, and those that stand for themselves. Nothing
// changes before OK, but for the public lists, which are brought up to date at once.
#pragma once

#include "dkd/security/dktrust.h"
#include "platform/dialog.h"

class DocSignatures;
class QTreeWidget;

/// Where files of certificates were chosen last.
constexpr char kCertificateFolder[] = "DigitalSig/LastFolder";

class CDigitalSigTrustMan : public CDialog {
 public:
  CDigitalSigTrustMan(DocSignatures& signatures, QWidget* parent);

 protected:
  void OnOK() override;

 private:
  struct List {
    QTreeWidget* rows;
    DKTrustGroup group;
  };
  const List& current() const;
  static bool add(const List& list, const DKCertificate& certificate);
  void addFile();
  void removeSelected();
  void updateButtons();
  void showTime();
  void updateLists();

  DocSignatures& signatures_;
  const List lists_[2];
};
