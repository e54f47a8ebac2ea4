#include "utils/clipboardformats.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <optional>

namespace {

// Not every screen tells of what is copied elsewhere, but nobody copies there without leaving this program.
class Formats : public QObject {
 public:
  Formats() {
    connect(QGuiApplication::clipboard(), &QClipboard::dataChanged, this, [this] { known_.reset(); });
    connect(qGuiApp, &QGuiApplication::applicationStateChanged, this, [this] { known_.reset(); });
  }
  const QStringList& Get() {
    if (!known_) {
      const QMimeData* data = QGuiApplication::clipboard()->mimeData();
      known_ = data ? data->formats() : QStringList();
    }
    return *known_;
  }

 private:
  std::optional<QStringList> known_;
};

Formats& formats() {
  static auto* shared = new Formats;  // goes with the program
  return *shared;
}

}  // namespace

bool ClipboardOffers(const QString& format) {
  return formats().Get().contains(format);
}

bool ClipboardOffersPicture() {
  return ClipboardOffers(QStringLiteral("application/x-qt-image"));
}
