#include "sevo/shell/updates.h"

#include <unicode/uloc.h>

#include <QDate>
#include <QDesktopServices>
#include <QHostAddress>
#include <QLineEdit>
#include <QLocale>
#include <QNetworkReply>
#include <QPlainTextEdit>
#include <QVersionNumber>

#include "commandnames.h"
#include "dkd/document/dksettings.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"
#include "platform/dialog.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/help.h"
#include "sevo/shell/languages.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/oemdll.h"
#include "utils/appservices.h"
#include "utils/msgbox.h"
#include "utils/prefs.h"
#include "utils/taskdialog.h"
#include "utils/webaccess.h"

namespace {

constexpr int kPatience = 15'000;        // milliseconds
constexpr qint64 kLongestReply = 1'000;  // bytes
constexpr char kIgnored[] = "Update/Ignore", kChecked[] = "Update/Checked", kReported[] = "FirstBoot/Notified";

// What somebody else could read or change on its way says nothing for sure.
bool isPrivate(const QUrl& address) {
  return address.scheme() == u"https" || (address.scheme() == u"http" && QHostAddress(address.host()).isLoopback());
}

using Fields = std::vector<std::pair<const char*, QString>>;

QByteArray encode(const Fields& fields) {
  QByteArray form;
  for (const auto& [name, value] : fields)
    form += (form.isEmpty() ? "" : "&") + QByteArray(name) + '=' + QUrl::toPercentEncoding(value);
  return form;
}

// Who built the program can say so in a file beside it.
QString buildText() {
  std::string text;
  const std::string path = vnkPathJoin(GetDataFolder(), "build.txt");
  if (!vnkFileExists(path) || vnkReadFile(path, text)) return QStringLiteral("Unknown");
  return QString::fromStdString(text).section(u'\n', 0, 0).trimmed().left(63);
}

// What servers tell editions apart by. They know languages by number: ten bits for the language, six for its kind.
Fields aboutThisProgram(const QString& product) {
  const std::uint32_t language = uloc_getLCID(QLocale::system().name().toLatin1().constData());
  return {{"product", product},
          {"plang", QString::number(language & 0x3FF)},
          {"slang", QString::number(language >> 10 & 0x3F)},
          {"type", GetRestrictions().GetText("InstallationType")},
          {"platform", QString::fromStdString(dkSettings().appPlatform)}};
}

QNetworkRequest requestFor(const QUrl& address) {
  QNetworkRequest request(address);
  request.setHeader(QNetworkRequest::UserAgentHeader, QLatin1String(kProductName));  // Qt would name a browser
  request.setTransferTimeout(kPatience);
  return request;
}

class SuggestionDialog : public CDialog {
 public:
  explicit SuggestionDialog(QWidget* parent) : CDialog("Suggestion", parent) {
    Bind("text", text);
    Bind("email", email);
    const auto enable = [this] { Enable({"ok"}, !Item<QPlainTextEdit>("text")->toPlainText().trimmed().isEmpty()); };
    OnUser("text", enable);
    enable();
  }
  QString text, email;
};

}  // namespace

UpdateCheck::UpdateCheck(CMainFrame& frame) : frame_(frame) {
  using Me = UpdateCheck;
  Command(Cmd::CheckForUpdates, &Me::OnCheck, &Me::OnUpdateCheck);
  Command(Cmd::Suggestions, &Me::OnSuggest, &Me::OnUpdateSuggest);
  // Notices go with their document.
  QObject::connect(
      &frame.GetActiveDocument(), &CTalvekSevoDoc::ContentLoaded, &network_, [this] { notify(); },
      Qt::QueuedConnection);
}

QUrl UpdateCheck::GetAddress() {
  const QUrl address(GetRestrictions().GetText("CheckForUpgradeURL"), QUrl::StrictMode);
  return isPrivate(address) ? address : QUrl();
}

QString UpdateCheck::GetNewer(const QByteArray& reply) {
  const QString named = QString::fromUtf8(reply).section(u':', 0, 0).trimmed();
  qsizetype end = 0;
  const QVersionNumber version = QVersionNumber::fromString(named, &end);
  const QVersionNumber own = QVersionNumber::fromString(QLatin1String(kProductVersion));
  return !version.isNull() && end == named.size() && version > own ? named : QString();
}

void UpdateCheck::ask(Answered answered) {
  QString product = GetProductName();
  GetOEMDLL().GetInstalledProductName(product);
  const QStringList version = QString::fromLatin1(kProductVersion).split(u'.');
  const QString level = GetRestrictions().GetText("FeatureLevel");
  Fields form{{"major", version.value(0)}, {"minor", version.value(1)}, {"build", version.value(2)}};
  for (const auto& each : aboutThisProgram(product)) form.push_back(each);
  form.insert(form.end(), {{"featureLevel", level.isEmpty() ? QStringLiteral("0") : level},
                           {"buildTxt", buildText()},
                           {"lang", QLatin1String(GetUILanguage().shortCode)}});
  QNetworkRequest request = requestFor(GetAddress());
  request.setHeader(QNetworkRequest::ContentTypeHeader, "application/x-www-form-urlencoded");
  QNetworkReply* reply = network_.post(request, encode(form));
  QObject::connect(reply, &QNetworkReply::finished, &network_, [reply, answered = std::move(answered)] {
    reply->deleteLater();
    const bool failed = reply->error() != QNetworkReply::NoError;
    answered(failed ? QString() : GetNewer(reply->read(kLongestReply)), failed ? reply->errorString() : QString());
  });
}

void UpdateCheck::ReportInstallation() {
  QUrl address(GetRestrictions().GetText("InstallationURL"), QUrl::StrictMode);
  if (!isPrivate(address) || profile().value(kReported).toBool()) return;
  profile().setValue(kReported, true);
  Fields report{{"version", QLatin1String(kProductVersion)}, {"build", buildText()}};
  for (const auto& each : aboutThisProgram(GetProductName())) report.push_back(each);
  report.emplace_back("mac", GetComputerNumber());
  address.setQuery(QString::fromLatin1(encode(report)), QUrl::StrictMode);
  QNetworkReply* reply = network_.get(requestFor(address));
  QObject::connect(reply, &QNetworkReply::finished, reply, &QObject::deleteLater);
}

void UpdateCheck::CheckDaily() {
  const QString today = QDate::currentDate().toString(Qt::ISODate);
  if (GetAddress().isEmpty() || GetTalvekPreferences().updateCheck || profile().value(kChecked) == today) return;
  profile().setValue(kChecked, today);
  ask([this](const QString& newer, const QString&) {
    if (newer.isEmpty() || profile().value(kIgnored) == newer) return;
    found_ = newer;
    notify();
  });
}

void UpdateCheck::notify() {
  if (found_.isEmpty()) return;
  ShowNotice(translated("A newer version is available."),
             {{translated("Version %1...").arg(found_), [this] { offer(std::exchange(found_, {})); }}});
}

void UpdateCheck::offer(const QString& version) {
  constexpr int kDownload = 601, kLater = 602, kSkip = 603;
  const int answer = runTaskDialog(
      &frame_, translated("A newer version is available."),
      translated("You are currently running version %1.\nWould you like to download version %2?")
          .arg(QLatin1String(kProductVersion), version),
      {{kDownload, translated("&Download"), translated("Opens the web page where the new version is.")},
       {kLater, translated("Download &Later"), translated("Ask me again next time.")},
       {kSkip, translated("&Skip this update"),
        translated("Ignore this update and don't ask me to update again until a newer version is released")}});
  if (answer == kSkip) profile().setValue(kIgnored, version);
  if (answer == kDownload && !QDesktopServices::openUrl(GetServicePage(Cmd::CheckForUpdates)))
    showMessage(
        translated("The page could not be opened: %1").arg(GetServicePage(Cmd::CheckForUpdates).toDisplayString()));
}

void UpdateCheck::OnUpdateCheck(CCmdUI& ui) {
  ui.SetVisible(!GetAddress().isEmpty() || !GetServicePage(Cmd::CheckForUpdates).isEmpty());
  ui.Enable(ui.visible());
}

// Some editions only have a page that tells.
void UpdateCheck::OnCheck() {
  if (GetAddress().isEmpty()) return void(QDesktopServices::openUrl(GetServicePage(Cmd::CheckForUpdates)));
  SetStatusText(translated("Looking for a newer version..."));
  ask([this](const QString& newer, const QString& error) {
    SetStatusText({});
    if (!newer.isEmpty()) return offer(newer);
    showMessage(error.isEmpty() ? translated("You have the latest version of the software.")
                                : translated("Nobody could be asked for newer versions: %1").arg(error));
  });
}

void UpdateCheck::OnUpdateSuggest(CCmdUI& ui) {
  ui.SetVisible(!GetServicePage(Cmd::Suggestions).isEmpty());
  ui.Enable(ui.visible());
}

void UpdateCheck::OnSuggest() {
  const QUrl address = GetServicePage(Cmd::Suggestions);
  if (address.scheme() == u"mailto") return void(QDesktopServices::openUrl(address));
  SuggestionDialog dialog(&frame_);
  if (dialog.DoModal() != QDialog::Accepted) return;
  const QByteArray form = encode({{"Suggestion", dialog.text},
                                  {"email", dialog.email},
                                  {"Product", GetProductName()},
                                  {"lang", QLatin1String(GetUILanguage().code)}});
  if (CWebAccess(&frame_).Post(address, form))
    showErrorMessage(translated("Your suggestion could not be sent."));
  else
    SetStatusText(translated("Your suggestion was sent. Thank you."));
}
