// Requests to web servers. The window stays alive meanwhile, and the user can stop them.
#pragma once

#include <QByteArray>
#include <QString>

class QUrl;
class QWidget;
struct VNKHttpRequest;

class CWebAccess {
 public:
  explicit CWebAccess(QWidget* window) : window_(window) {}

  // Each returns 0 when the server has taken what it was sent, else an error code.

  /// Sends a form as browsers do: "name=Oslo+7&way=land".
  int Post(const QUrl& address, const QByteArray& form) const;
  /// Sends a file, by this name.
  int UploadFile(const QUrl& address, const QString& path, const QString& name) const;

 private:
  int send(VNKHttpRequest request) const;

  QWidget* window_;
};
