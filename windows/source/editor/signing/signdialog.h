// Asks who signs and what the signature shows. Certificates from files that were used before, from the user's own
// folder and from cards stand in one list.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/dialog.h"

class DKIdentity;
struct DKSignLook;

/// Makes a certificate for people who have none.
class CreateCertificateDlg : public CDialog {
 public:
  explicit CreateCertificateDlg(QWidget* parent);

  QString path;  ///< of its file, after OK
  QString password;

 protected:
  void OnOK() override;

 private:
  QString name_, again_;
};

class SignDialog : public CDialog {
 public:
  explicit SignDialog(QWidget* parent);
  ~SignDialog() override;

  /// Who signs, after OK.
  const DKIdentity& GetIdentity() const { return *certificates_[static_cast<std::size_t>(current_)].identity; }
  DKSignLook GetLook() const;

 protected:
  void OnInitDialog() override;
  void OnOK() override;

 private:
  struct Certificate {
    QString path, name, organisation, from, to;
    std::unique_ptr<DKIdentity> identity = {};  ///< once it is open
    bool personal = false;                      ///< is found anew each time
  };
  static Certificate describe(const QString& path, std::unique_ptr<DKIdentity> identity);
  void readRemembered();
  void remember() const;
  void findPersonal();
  void fillList();
  void fillPictures();
  void showSelected();
  void browse();
  void create();
  void add(const QString& path, std::unique_ptr<DKIdentity> identity);
  bool open(const char* prompt, const std::function<int(const std::string& password)>& attempt);
  bool load(const QString& path, std::unique_ptr<DKIdentity>& identity);
  bool unlock(DKIdentity& identity);

  std::vector<Certificate> certificates_;
  int current_ = 0, appearance_ = 0;
  QString picture_;
};
