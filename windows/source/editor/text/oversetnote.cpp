#include "editor/text/oversetnote.h"

#include <QApplication>
#include <QLabel>

#include "platform/busy.h"
#include "platform/dialog.h"
#include "platform/profile.h"
#include "sevo/shell/help.h"

namespace {

constexpr int kRest = 1500;  // milliseconds without an edit
constexpr char kDontAskAgain[] = "OversetWarning/DontAskAgain";

class OversetWarning : public CDialog {
 public:
  explicit OversetWarning(QWidget* parent) : CDialog("OversetWarning", parent) {
    auto* title = Item<QLabel>("title");
    QFont font = title->font();
    font.setPointSizeF(font.pointSizeF() * 1.3);
    font.setBold(true);
    title->setFont(font);
    const struct {
      const char *name, *topic;
    } links[] = {{"bigger", "Oversettext"}, {"smaller", "Oversettext"}, {"fitting", "TextFitting"}};
    for (const auto& each : links) {
      auto* link = Item<QLabel>(each.name);
      link->setTextFormat(Qt::RichText);
      link->setText(QStringLiteral("<a href='%1'>%2</a>").arg(each.topic, link->text().toHtmlEscaped()));
      connect(link, &QLabel::linkActivated, this, &ShowHelpTopic);
    }
    Bind("again", silent_);
    adjustSize();  // below the text that it is about
    move(parent->mapToGlobal(QPoint((parent->width() - width()) / 2, parent->height() - 2 * height())));
  }
  bool silent() const { return silent_; }

 private:
  bool silent_ = true;
};

}  // namespace

OversetNote::OversetNote(QWidget& window, std::function<bool()> holds) : window_(window), holds_(std::move(holds)) {
  timer_.setSingleShot(true);
  timer_.setInterval(kRest);
  QObject::connect(&timer_, &QTimer::timeout, &timer_, [this] { show(); });
}

void OversetNote::Request() {
  if (!profile().value(kDontAskAgain).toInt()) timer_.start();
}

void OversetNote::show() {
  if (CBusyScope::busy() || QApplication::activeModalWidget() || QApplication::mouseButtons()) return timer_.start();
  if (!holds_()) return;
  OversetWarning dialog(&window_);
  if (dialog.DoModal() == QDialog::Accepted && dialog.silent()) profile().setValue(kDontAskAgain, 1);
}
