/*
 * Finds web pages for help topics and for commands of the Help menu, and opens the former.
 * ShowHelpTopic takes the online page when it answers in time, else the local file, and passes the
 * address to the desktop. GetServicePage looks up the address of a command in the configuration
 * without opening it.
 */
#include "sevo/shell/help.h"

#include <QDeadlineTimer>
#include <QFileInfo>
#include <QUrl>

#include "commandnames.h"
#include "global/vnkerror.h"
#include "global/vnkhttp.h"
#include "global/vnkprogress.h"
#include "platform/busy.h"
#include "platform/resource.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/mainframe.h"
#include "utils/appservices.h"
#include "utils/desktop.h"
#include "utils/msgbox.h"

namespace {

// Pages of the program under its own name have a folder for each version; other firms arrange theirs as they like.
QUrl onlineAddress(const QString& topic) {
  QString address = GetRestrictions().GetText("URL");
  if (address.isEmpty()) return {};
  if (GetProductName() == QLatin1String(kProductName)) {
    // Version "7.2" gives the folder "7".
    const QString major = QString::fromLatin1(kProductVersion).section(u'.', 0, 0);
    return QStringLiteral("%1/help/%2/%3/en/%4.html").arg(address, GetProductName(), major, topic);
  }
  // An address that is a page itself gets the topic as its query; another is taken for a folder of
  // pages.
  const bool page = address.contains(QStringLiteral(".htm"), Qt::CaseInsensitive);
  return page ? address + u'?' + topic : address + u'/' + topic + QStringLiteral(".html");
}

// Those on the web are newer, but people who want help don't wait for them.
bool answers(const QUrl& address) {
  constexpr int kPatience = 3000;  // milliseconds
  const QDeadlineTimer patience(kPatience);
  CBusyScope busy(*GetMainFrame());
  VNKProgress progress;
  // The request is broken off once Poll returns true or three seconds are over.
  progress.SetCallbacks({{}, {}, [&] { return busy.Poll() || patience.hasExpired(); }});
  std::string page;
  if (vnkHttpGet(address.toEncoded().toStdString(), page, &progress) == 0) return true;
  // The caller answers the failure with the local page, so no error may stay behind.
  vnkErrorClear();
  return false;
}

}  // namespace

QUrl GetServicePage(int command) {
  constexpr struct {
    int command;
    const char* element;
  } kPages[] = {{Cmd::Tutorials, "TutorialsURL"},
                {Cmd::FrequentlyAskedQuestions, "FAQURL"},
                {Cmd::CheckForUpdates, "UpdatesURL"},
                {Cmd::Suggestions, "SuggestionsURL"}};
  for (const auto& page : kPages) {
    if (page.command != command) continue;
    // Strict parsing leaves a malformed address without a scheme, so it is refused like one with
    // an unlisted scheme.
    const QUrl address(GetRestrictions().GetText(page.element), QUrl::StrictMode);
    const QStringList schemes{"http", "https", "mailto"};
    return schemes.contains(address.scheme()) ? address : QUrl();
  }
  return {};
}

void ShowHelpTopic(const QString& topic) {
  if (topic.isEmpty()) return;
  const QFileInfo page(QString::fromStdString(GetDataFolder()) + QStringLiteral("/help/en/%1.html").arg(topic));
  QUrl address = onlineAddress(topic);
  // Without a local page there is nothing to fall back on, so the online address is opened
  // untested.
  if (page.exists() && (address.isEmpty() || !answers(address))) address = QUrl::fromLocalFile(page.absoluteFilePath());
  const QString refused = translated("The help page could not be opened: %1")
                              .arg(address.isEmpty() ? topic : address.toDisplayString(QUrl::PreferLocalFile));
  address.isEmpty() ? void(showMessage(refused)) : OpenOnDesktop(address, refused);
}
