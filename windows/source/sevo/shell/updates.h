// Newer versions of the program, as the server of an edition names them, and what its maker hears: suggestions, and
// once that it was installed. Without an address in the product configuration nobody is asked and nothing is sent.
#pragma once

#include <QNetworkAccessManager>
#include <QUrl>
#include <functional>

#include "platform/command.h"

class CMainFrame;

class UpdateCheck : public CCmdTarget {
 public:
  explicit UpdateCheck(CMainFrame& frame);

  /// Where the edition asks for newer versions; empty when it doesn't.
  static QUrl GetAddress();
  /// Asks once a day, when the user wants that.
  void CheckDaily();

  /// Tells, at the first start, what was installed.
  void ReportInstallation();

  /// The version that a server has named, when it is higher than this one; else empty.
  static QString GetNewer(const QByteArray& reply);

 private:
  void OnCheck();
  void OnUpdateCheck(CCmdUI& ui);
  void OnSuggest();
  void OnUpdateSuggest(CCmdUI& ui);

  using Answered = std::function<void(const QString& newer, const QString& error)>;
  void ask(Answered answered);
  void notify();
  void offer(const QString& version);

  CMainFrame& frame_;
  QNetworkAccessManager network_;
  QString found_;  ///< a newer version, until the user has answered
};
