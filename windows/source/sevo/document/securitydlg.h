// How the document is protected when it is saved next: cipher, passwords, permissions.
//
// Whoever opened the document without the owner's password sees the settings and can change them after unlocking.
#pragma once

#include <QVariant>

#include "platform/dialog.h"

class CTalvekSevoDoc;
struct DKDoc;

class SecurityDlg : public CDialog {
 public:
  SecurityDlg(CTalvekSevoDoc& document, QWidget* parent);

 protected:
  void OnInitDialog() override;
  void OnOK() override;

 private:
  void showPermissions();
  void protect();
  void enableControls();
  void checkPasswords();
  void choosePassword(const char* field, bool needed);
  void fillChanges();
  void unlock();
  bool verify(const QString& password, const QString& before, const QString& prompt);
  void applyPermissions();
  QVariantMap choices() const;

  CTalvekSevoDoc& document_;
  DKDoc* doc_;
  QVariantMap shown_;  ///< the choices before the user made any
  int offered_ = 0;    ///< the revision whose kinds of changes the list has
  int level_ = 0, quality_ = 0;
  bool open_ = false, change_ = false, editing_ = true, printing_ = true;
  bool copying_ = true, accessibility_ = true, metadata_ = false, unlocking_ = false;
  QString user_, master_, oldUser_, oldMaster_;
  bool one_ = false;  ///< the file has a single password, which serves for both
};
