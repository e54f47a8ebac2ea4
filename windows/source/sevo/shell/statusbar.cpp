#include "sevo/shell/statusbar.h"

#include <QCursor>
#include <QEvent>
#include <QLabel>
#include <QPainter>
#include <QStyle>
#include <utility>

#include "commandnames.h"
#include "dkd/document/dkpage.h"
#include "dkd/document/dksettings.h"
#include "dkd/security/dkprotection.h"
#include "platform/busy.h"
#include "platform/command.h"
#include "platform/icons.h"
#include "platform/lockkeys.h"
#include "platform/resource.h"
#include "platform/typednumber.h"
#include "utils/pagenumber.h"
#include "utils/prefs.h"

namespace {

constexpr int kShortestTime = 250;  // milliseconds that a text stands at least
constexpr int kTimeToRead = 8000;
constexpr char kCommand[] = "command";

/// Ends a long text in dots, and shows all of it as its tip.
class MessageLabel : public QLabel {
 public:
  using QLabel::QLabel;

 protected:
  void paintEvent(QPaintEvent*) override {
    const QString shown = fontMetrics().elidedText(text(), Qt::ElideRight, width());
    QPainter painter(this);
    style()->drawItemText(&painter, rect(), Qt::AlignLeft | Qt::AlignVCenter, palette(), isEnabled(), shown,
                          foregroundRole());
  }
  bool event(QEvent* event) override {
    if (event->type() == QEvent::ToolTip)
      setToolTip(fontMetrics().horizontalAdvance(text()) > width() ? text() : QString());
    return QLabel::event(event);
  }
};

}  // namespace

MainStatusBar::MainStatusBar() : security_(new QLabel), message_(new MessageLabel(translated("Ready"))) {
  security_->setProperty(kCommand, Cmd::DocumentSecurity);
  security_->installEventFilter(this);
  addWidget(security_);
  addWidget(message_, 1);
  // A long text doesn't widen the window.
  message_->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
  objectSize_ = addField(0, "Object Size");
  pageLabel_ = addField(100, "Double-click to edit page labels", Cmd::PageLabels);
  pageSize_ = addField(110, "Page Size");
  outlines_ = addField(70, "Double-click to show Outlines/Preview", Cmd::ShowObjectsAsOutlines);
  const char* keys[] = {"Caps Lock", "Num Lock", "Scroll Lock"};
  const char* names[] = {"CAP", "NUM", "SCRL"};
  for (int i = 0; i < 3; ++i) {
    locks_[i] = addField(0, keys[i]);
    locks_[i]->setText(translated(names[i]));
  }
  read_.callOnTimeout([this] {
    if (!CBusyScope::busy() && QCursor::pos() != pointer_) rest();
  });
  Refresh();
}

QLabel* MainStatusBar::addField(int width, const char* tip, int command) {
  auto* field = new QLabel;
  field->setMinimumWidth(width);
  field->setContentsMargins(6, 0, 6, 0);
  field->setToolTip(translated(tip));
  field->setProperty(kCommand, command);
  field->installEventFilter(this);
  addPermanentWidget(field);
  return field;
}

bool MainStatusBar::eventFilter(QObject* watched, QEvent* event) {
  const int command = watched->property(kCommand).toInt();
  if (event->type() != QEvent::MouseButtonDblClick || !command) return false;
  CommandRouter::get().Run(command);
  Refresh();
  return true;
}

void MainStatusBar::SetHint(const QString& hint) {
  if (std::exchange(hint_, hint) != hint) rest();
}

void MainStatusBar::rest() {
  text_.clear();
  next_.clear();
  read_.stop();
  const char* idle = GetTalvekPreferences().diagnostic ? "Diagnostic Mode" : "Ready";
  message_->setText(hint_.isEmpty() ? translated(idle) : hint_);
}

bool MainStatusBar::SetStatusText(const QString& text) {
  if (text == text_) return next_.clear(), false;
  if (text.isEmpty()) {
    rest();
    return false;
  }
  if (shown_.isValid() && shown_.elapsed() < kShortestTime) {  // the last of several comes in the end
    next_ = text;
    QTimer::singleShot(kShortestTime, this, [this] {
      if (!next_.isEmpty()) SetStatusText(QString(next_));
    });
    return false;
  }
  next_.clear();
  shown_.start();
  text_ = text;
  message_->setText(text);
  message_->repaint();  // what follows may take long
  read_.start(kTimeToRead);
  pointer_ = QCursor::pos();
  return true;
}

void MainStatusBar::ShowDocument(DKDoc* doc) {
  security_->setVisible(doc != nullptr);
  outlines_->setVisible(doc != nullptr);
  if (!doc) return SetHint({});
  const bool secured = dkDocGetEncryptionVersion(doc) > 0;
  security_->setPixmap(themedIcon(secured ? "lock" : "unlock").pixmap(16));
  security_->setToolTip(translated(secured ? "Secured document. Double-click to view security settings"
                                           : "Unsecured document. Double-click to modify security settings"));
}

void MainStatusBar::ShowPage(int index, const DKPage* page) {
  pageLabel_->setText(
      page ? translated("Page %1 of %2").arg(GetPageName(page->doc, index)).arg(dkDocGetPageCount(page->doc))
           : QString());
  pageSize_->setText(page ? GetSizeText({dkPageGetShownWidth(page), dkPageGetShownHeight(page)}) : QString());
}

QString MainStatusBar::GetSizeText(QSizeF points) {
  const UnitName& unit = kUnitNames[GetTalvekPreferences().GetUnitIndex()];
  return translated(unit.sizeFormat)
      .arg(WriteNumber(points.width() / unit.points, unit.decimals))
      .arg(WriteNumber(points.height() / unit.points, unit.decimals));
}

void MainStatusBar::ShowObjects(const QString& text) {
  objectSize_->setVisible(!text.isEmpty());
  objectSize_->setText(text);
}

void MainStatusBar::Refresh() {
  outlines_->setText(translated(dkSettings().outlineView ? "Outlines" : "Preview"));
  const LockKeys keys = readLockKeys().value_or(LockKeys());
  const bool on[] = {keys.caps, keys.num, keys.scroll};
  for (int i = 0; i < 3; ++i) locks_[i]->setVisible(on[i]);
}
