// Asks for the account at the online translation service, for languages, and for translated files.
#pragma once

#include <memory>

#include "platform/dialog.h"
#include "talvek3/translate/onlineservice.h"

class DovraOnlineLogin : public CDialog {
 public:
  /// `named`: a server that a file names; it gets no password that was remembered for another one.
  DovraOnlineLogin(const QString& named, QWidget* parent);

  /// Without the dialog, when everything is remembered.
  bool AutoLogin();

  std::unique_ptr<OnlineService> service;  ///< after OK

 protected:
  void OnOK() override;

 private:
  bool login();

  QString user_, password_, server_;
  bool remember_;
};

class DovraOnlineExport : public CDialog {
 public:
  /// `textIn`: the language of the text, as "en"; empty when nobody knows.
  DovraOnlineExport(std::vector<OnlineLanguage> languages, const OnlineService& service, const std::string& textIn,
                    QWidget* parent);

  OnlineLanguage from, to;  ///< after OK

 protected:
  void OnOK() override;

 private:
  const std::vector<OnlineLanguage> languages_;
};

class DovraOnlineUploadXLIFF : public CDialog {
 public:
  explicit DovraOnlineUploadXLIFF(QWidget* parent);
  QString file;

 protected:
  void OnOK() override;
};
