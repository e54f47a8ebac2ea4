/*
 * Shows the three dialogs of the online service, which leave their answers in public fields for
 * the caller. The login dialog starts from the remembered account and tries it at the server
 * before it closes, so after OK its service is logged in. The export dialog suggests a pair of
 * languages from that of the text and from the last choice. The upload dialog tells to which host
 * the chosen file will go. What is remembered is written in OnOK just before End, so a cancelled
 * dialog leaves it as it was.
 */
#include "editor/translate/onlinedialogs.h"

#include <QComboBox>
#include <QDesktopServices>
#include <QFileInfo>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QUrl>
#include <algorithm>

#include "editor/translate/autotranslatedlg.h"
#include "editor/translate/secrets.h"
#include "editor/translate/translationsetup.h"
#include "global/vnkhttp.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/document/restrictions.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"

// Both languages are stored by their display names and not by their codes, and the export dialog
// looks them up by name again.
static const char kUser[] = "GeneralInfo/DovraUserName", kFrom[] = "GeneralInfo/SourceLang",
                  kTo[] = "GeneralInfo/TargetLang", kLastFile[] = "UploadXLF/Last XLF";
static const QString kSecret = QStringLiteral("online account");

// ---- Login

DovraOnlineLogin::DovraOnlineLogin(const QString& named, QWidget* parent)
    : CDialog("OnlineLogin", parent),
      user_(profile().value(kUser).toString()),
      server_(named.isEmpty() ? GetOnlineAddress() : named),
      remember_(!user_.isEmpty() || !CanKeepSecrets()) {
  const auto hostOf = [](const QString& address) { return vnkHttpGetHost(vnkHttpComplete(address.toStdString())); };
  // Hosts are compared and not whole addresses, so another path still counts as the same server.
  // For a different host the password stays empty, and AutoLogin then returns without trying.
  if (hostOf(server_) == hostOf(GetOnlineAddress())) password_ = ReadSecret(kSecret);
  Bind("user", user_);
  Bind("password", password_);
  Bind("server", server_);
  Bind("remember", remember_);
  Item<QLabel>("wrong")->hide();
  OnUser("reset", [this] { Item<QLineEdit>("server")->setText(GetRestrictions().GetText("DovraOnlineURL")); });
  const auto open = [this](const char* page) {
    // Read brings the typed address into server_, so the page opens at the server that is in the
    // field now, not at the one the dialog began with.
    Read();
    const std::string address = OnlineService(server_.toStdString()).address() + page;
    QDesktopServices::openUrl(QUrl(QString::fromStdString(address)));
  };
  OnUser("forgotten", [=] { open("/accounts/password/reset/"); });
  OnUser("account", [=] { open("/accounts/register/"); });
  item(user_.isEmpty() ? "user" : "password")->setFocus();
  Item<QPushButton>("ok")->setText(translated("&Login"));
  const auto enable = [this] {
    Enable({"ok"}, !Item<QLineEdit>("user")->text().isEmpty() && !Item<QLineEdit>("password")->text().isEmpty());
  };
  for (const char* field : {"user", "password"}) connect(Item<QLineEdit>(field), &QLineEdit::textChanged, this, enable);
  // textChanged says nothing while a field stays empty, so the button gets its first state here.
  enable();
}

bool DovraOnlineLogin::login() {
  service = std::make_unique<OnlineService>(server_.trimmed().toStdString());
  const std::string key = GetRestrictions().GetText("DovraOnlineAPIKey").toStdString();
  return service->Login(user_.trimmed().toStdString(), password_.toStdString(), key) == 0;
}

bool DovraOnlineLogin::AutoLogin() {
  if (user_.isEmpty() || password_.isEmpty() || server_.isEmpty()) return false;
  if (login()) return true;
  lastErrorText();
  return false;
}

void DovraOnlineLogin::OnOK() {
  if (!login()) {
    auto* wrong = Item<QLabel>("wrong");
    // The message may hold text from the server. As plain text, tags in it are shown and not
    // interpreted.
    wrong->setTextFormat(Qt::PlainText);
    wrong->setText(lastErrorText());
    wrong->setWordWrap(true);
    wrong->show();
    return Item<QLineEdit>("password")->setFocus();
  }
  // Without the check mark the name is overwritten with an empty one, and the empty password below
  // makes StoreSecret forget what an earlier login stored.
  profile().setValue(kUser, remember_ ? user_ : QString());
  if (remember_) profile().setValue("GeneralInfo/DovraUserName3", server_);
  StoreSecret(kSecret, remember_ ? password_ : QString());
  End(Accepted);
}

// ---- Languages

DovraOnlineExport::DovraOnlineExport(std::vector<OnlineLanguage> languages, const OnlineService& service,
                                     const std::string& textIn, QWidget* parent)
    : CDialog("OnlineExport", parent), languages_(std::move(languages)) {
  Item<QPushButton>("ok")->setText(translated("&Export"));
  auto* where = Item<QLabel>("where");
  where->setWordWrap(true);
  where->setText(translated("Your document will be uploaded to %1, where the XLIFF will be generated from it and "
                            "returned to you immediately.")
                     .arg(QString::fromStdString(vnkHttpGetHost(service.address()))));
  // known, languages_ and both lists have the same order, so one index serves them all. Sorting
  // just one of them would make OnOK return the wrong languages.
  std::vector<TransLanguage> known;
  for (const OnlineLanguage& each : languages_) known.push_back({each.code, each.displayName, each.nativeName});
  auto *from = Item<QComboBox>("from"), *to = Item<QComboBox>("to");
  for (const OnlineLanguage& each : languages_) {
    from->addItem(QString::fromStdString(each.GetText()));
    to->addItem(QString::fromStdString(each.GetText()));
  }
  if (known.empty()) return;
  const auto lastOf = [](const char* key) { return profile().value(key).toString().toStdString(); };
  // What the text is in, else the last choice.
  auto source = std::ranges::find_if(known, [&](const TransLanguage& each) { return IsLanguage(each, textIn); });
  if (source == known.end()) source = std::ranges::find(known, lastOf(kFrom), &TransLanguage::name);
  from->setCurrentIndex(source == known.end() ? -1 : static_cast<int>(source - known.begin()));
  // The country is cut off: "pt-BR" gives "pt". Without a dash find returns npos, and substr keeps
  // the whole code.
  const std::string code = source == known.end() ? textIn : source->code.substr(0, source->code.find('-'));
  to->setCurrentIndex(ChooseTargetLanguage(known, code, lastOf(kTo)));
}

void DovraOnlineExport::OnOK() {
  const int source = Item<QComboBox>("from")->currentIndex(), target = Item<QComboBox>("to")->currentIndex();
  // An index of -1 means that nothing is chosen, as when the list is empty. It must not reach the
  // casts below, which would turn it into a huge index.
  if (source < 0 || target < 0 || source == target)
    return void(showMessage(translated("Please choose two different languages.")));
  from = languages_[static_cast<std::size_t>(source)];
  to = languages_[static_cast<std::size_t>(target)];
  profile().setValue(kFrom, QString::fromStdString(from.displayName));
  profile().setValue(kTo, QString::fromStdString(to.displayName));
  End(Accepted);
}

// ---- Files

DovraOnlineUploadXLIFF::DovraOnlineUploadXLIFF(QWidget* parent)
    : CDialog("OnlineUpload", parent), file(profile().value(kLastFile).toString()) {
  if (!QFileInfo(file).isFile()) file.clear();
  Item<QPushButton>("ok")->setText(translated("&Import"));
  Bind("file", file);
  const auto tell = [this] {
    const std::string named = onlineFindServer(Item<QLineEdit>("file")->text().toStdString());
    const std::string address = vnkHttpComplete(named.empty() ? GetOnlineAddress().toStdString() : named);
    Item<QLabel>("where")->setText(
        translated("The file is sent to %1").arg(QString::fromStdString(vnkHttpGetHost(address))));
  };
  OnUser("file", tell);
  OnUser("browse", [this, tell] {
    const QString chosen =
        askOpenFile(this, translated("Select translated XLIFF"), "XLIFF (*.xlf *.xliff *.xlif);;All Files (*)");
    if (chosen.isEmpty()) return;
    Item<QLineEdit>("file")->setText(chosen);
    tell();
  });
  // Show puts the remembered path into the field, from which tell reads it, so the order matters.
  Show();
  tell();
}

void DovraOnlineUploadXLIFF::OnOK() {
  // isFile is false for an empty path and for a folder too, so one test covers them.
  if (!QFileInfo(file).isFile()) return void(showMessage(translated("Please choose a translated file to import")));
  profile().setValue(kLastFile, file);
  End(Accepted);
}
