/*
 * Builds requests for a form or a file and sends both through one function, which shows progress
 * and returns the error code. The text of the reply is dropped.
 */
#include "utils/webaccess.h"

#include <QUrl>

#include "global/vnkhttp.h"
#include "platform/resource.h"
#include "utils/progress.h"

int CWebAccess::Post(const QUrl& address, const QByteArray& form) const {
  // The body goes out as given, so the caller must have encoded names and values already.
  return send({.address = address.toEncoded().toStdString(),
               .headers = {"Content-Type: application/x-www-form-urlencoded"},
               .post = true,
               .body = form.toStdString()});
}

// All files go as PDF, whatever they hold: that is what the servers of forms expect.
int CWebAccess::UploadFile(const QUrl& address, const QString& path, const QString& name) const {
  return send({.address = address.toEncoded().toStdString(),
               .post = true,
               .fields = {{"filename", name.toStdString(), path.toStdString(), "application/pdf"}, {"submitted", ""}}});
}

int CWebAccess::send(VNKHttpRequest request) const {
  request.movesBar = true;
  // Has to outlive the request, which reports to its progress object until it returns.
  CProgressDialog dialog(translated("Sending..."), window_);
  std::string reply;
  return vnkHttpAsk(request, reply, &dialog.progress());
}
