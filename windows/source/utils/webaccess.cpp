#include "utils/webaccess.h"

#include <QCoreApplication>
#include <QNetworkAccessManager>
#include <QNetworkReply>
#include <QTimer>
#include <memory>

#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "platform/resource.h"
#include "utils/progress.h"

namespace {

constexpr int kLongestSilence = 60'000;  // milliseconds until a server counts as gone
constexpr int kTick = 50;
constexpr char kBoundary[] = "CDE2A169B42C923ED7CDBF141AFAF823";

}  // namespace

int CWebAccess::Post(const QUrl& address, const QByteArray& form) const {
  return send(address, "application/x-www-form-urlencoded", form);
}

// All files go as PDF, whatever they hold: that is what the servers of forms expect.
int CWebAccess::UploadFile(const QUrl& address, const QString& path, QString name) const {
  std::string bytes;
  if (const int error = vnkReadFile(path.toStdString(), bytes)) return error;
  name.replace(u'"', QStringLiteral("%22")).replace(u'\r', u' ').replace(u'\n', u' ');
  const QByteArray border = QByteArray("--") + kBoundary;
  QByteArray data = border + "\r\nContent-Disposition: form-data; name=\"filename\"; filename=\"" + name.toUtf8() +
                    "\"\r\nContent-Type: application/pdf\r\nContent-Transfer-Encoding: binary\r\n\r\n";
  data.append(bytes.data(), static_cast<qsizetype>(bytes.size()));
  data += "\r\n" + border + "\r\nContent-Disposition: form-data; name=\"submitted\"\r\n\r\n\r\n" + border + "--\r\n";
  return send(address, QByteArray("multipart/form-data; boundary=") + kBoundary, data);
}

int CWebAccess::send(const QUrl& address, const QByteArray& kind, const QByteArray& data) const {
  QNetworkAccessManager network;
  QNetworkRequest request(address);
  request.setHeader(QNetworkRequest::ContentTypeHeader, kind);
  request.setTransferTimeout(kLongestSilence);
  CProgressDialog dialog(translated("Sending..."), window_);
  const std::unique_ptr<QNetworkReply> reply(network.post(request, data));
  QObject::connect(reply.get(), &QNetworkReply::uploadProgress, &dialog, [&](qint64 sent, qint64 all) {
    if (all > 0) dialog.SetPercent(static_cast<int>(100 * sent / all));
  });
  QTimer tick;  // a server that says nothing can be given up too
  tick.start(kTick);
  while (!reply->isFinished()) {
    QCoreApplication::processEvents(QEventLoop::AllEvents | QEventLoop::WaitForMoreEvents);
    if (dialog.progress().PollStep()) return VNK_CANCEL;
  }
  if (reply->error() == QNetworkReply::NoError) return 0;
  return vnkErrorSet(VNK_SYSTEM, "%s", reply->errorString().toUtf8().constData());
}
