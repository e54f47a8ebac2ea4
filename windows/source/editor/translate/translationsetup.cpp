/*
 * Decides who translates and with what address and key, and offers the preferences page where
 * people set this. A user's own entry comes first, then what the edition's restrictions bring.
 * GetTranslator puts address and key together into a translator on the web, or falls back to the
 * one on this computer. The page writes to the same profile entries and secret that the getters
 * read, so a change counts from the next call.
 */
#include "editor/translate/translationsetup.h"

#include <QLabel>

#include "editor/translate/secrets.h"
#include "global/vnkhttp.h"
#include "platform/dialog.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/oemdll.h"
#include "talvek3/translate/apertium.h"
#include "talvek3/translate/webtranslator.h"
#include "utils/prefs.h"

namespace {

constexpr char kOnWeb[] = "AutoTrans/OnWeb", kAddress[] = "AutoTrans/Address", kServer[] = "GeneralInfo/DovraUserName3";

// A key for this run only, where nobody can keep it.
QString& keyOfThisRun() {
  static QString key;
  return key;
}

// OnApply stores the address trimmed, so one made of blanks becomes empty and the edition's
// address applies again.
QString getAddress() {
  const QString own = profile().value(kAddress).toString();
  return own.isEmpty() ? GetRestrictions().GetText("AutoTransURL") : own;
}

// The key of this run comes first, because it is set when the secret store would not take it. Next
// is the stored secret, and last the edition's key, which the OEM library can replace through the
// reference.
QString getKey() {
  if (!keyOfThisRun().isEmpty()) return keyOfThisRun();
  if (const QString own = ReadSecret("translator"); !own.isEmpty()) return own;
  QString key = GetRestrictions().GetText("AutoTransPassword");
  GetOEMDLL().GetTranslationKey(key);
  return key;
}

class TranslationPage : public CPropertyPage {
 public:
  // The key field shows the user's own stored key and not the result of getKey, so a key of the
  // edition is neither shown here nor stored as the user's.
  explicit TranslationPage(TalvekPreferences& preferences)
      : CPropertyPage("PrefsTranslation"),
        preferences_(preferences),
        onWeb_(profile().value(kOnWeb).toBool() ? 1 : 0),
        address_(getAddress()),
        key_(ReadSecret("translator")),
        server_(GetOnlineAddress()),
        xml_(QString::fromStdString(preferences.transXMLConfig)),
        text_(QString::fromStdString(preferences.transTextConfig)) {
    Bind("translator", onWeb_);
    Bind("address", address_);
    Bind("key", key_);
    Bind("server", server_);
    Bind("xml", xml_);
    Bind("text", text_);
    auto* note = Item<QLabel>("keyNote");
    note->setWordWrap(true);
    note->setText(translated("The key is forgotten at the end: install libsecret-tools to keep it."));
    note->setVisible(!CanKeepSecrets());
    OnUser("address", [this] {
      // Typing an address chooses the web translator. Read must come before Show, which would
      // otherwise put the old values over what was just typed.
      Read();
      onWeb_ = 1;
      Show();
    });
  }

  bool OnOK() override {
    preferences_.transXMLConfig = xml_.toStdString();
    preferences_.transTextConfig = text_.toStdString();
    return true;
  }
  void OnApply() override {
    profile().setValue(kOnWeb, onWeb_ == 1);
    profile().setValue(kAddress, address_.trimmed());
    profile().setValue(kServer, server_.trimmed());
    if (!StoreSecret("translator", key_)) keyOfThisRun() = key_;
  }

 private:
  TalvekPreferences& preferences_;
  int onWeb_;
  QString address_, key_, server_, xml_, text_;
};

}  // namespace

ChosenTranslator GetTranslator(bool page) {
  const QString address = getAddress();
  // The web needs both the user's choice and an address; if either is missing, the text stays on
  // this computer.
  if (!profile().value(kOnWeb).toBool() || address.isEmpty())
    return {std::make_unique<Apertium>(), translated("Apertium, on this computer")};
  // Translator and notice use the same completed address, so the host named to the user is the one
  // the text goes to.
  const std::string complete = vnkHttpComplete(address.toStdString());
  const QString host = QString::fromStdString(vnkHttpGetHost(complete));
  return {std::make_unique<WebTranslator>(complete, getKey().toStdString()),
          translated(page ? "The text of this page is sent to %1" : "The text of these pages is sent to %1").arg(host)};
}

QString GetOnlineAddress() {
  const QString own = profile().value(kServer).toString();
  return own.isEmpty() ? GetRestrictions().GetText("DovraOnlineURL") : own;
}

void AddTranslationPreferences(CMainFrame& frame) {
  frame.AddPreferences([](TalvekPreferences& preferences) { return new TranslationPage(preferences); });
}
