/*
 * Shows notices as lines in a strip that is visible only while it has at least one. Add builds a
 * line and gives back its number, and Remove takes that number, whether it comes from the caller,
 * the cross or Clear. The map of notices decides whether the strip is shown, so lines have to come
 * and go through these methods.
 */
#include "sevo/shell/noticebar.h"

#include <QLabel>
#include <QPainter>
#include <QPushButton>
#include <QToolButton>
#include <QVBoxLayout>

#include "platform/accesskeys.h"
#include "platform/command.h"
#include "platform/icons.h"
#include "platform/resource.h"

constexpr std::size_t kButtons = 2;  // that stand beside a notice

// The command needs an action already, for its text is read here; the command itself is looked up
// again at the click.
NoticeButton::NoticeButton(int command)
    : text(PlainCaption(CommandRouter::get().Action(command)->text())),
      run([command] { CommandRouter::get().Run(command); }) {}

NoticeBar::NoticeBar() : lines_(new QVBoxLayout(this)) {
  lines_->setContentsMargins(10, 4, 4, 4);
  lines_->setSpacing(4);
  hide();
}

void NoticeBar::paintEvent(QPaintEvent*) {
  QColor tint = palette().highlight().color();
  tint.setAlpha(50);
  QPainter(this).fillRect(rect(), tint);
}

// Each link carries its index as its address: the second of three has href 1, and a click runs
// links[1]. The lambda holds its own copy of the list, because the caller's may be gone by then.
QLabel* NoticeBar::createLinks(const std::vector<NoticeButton>& links) {
  QStringList texts;
  for (const NoticeButton& each : links)
    texts << QStringLiteral("<a href='%1'>%2</a>")
                 .arg(texts.size())
                 .arg(each.text.toHtmlEscaped().replace(' ', "&nbsp;"));
  auto* label = new QLabel(texts.join(QStringLiteral(" &nbsp; &nbsp; ")));
  label->setWordWrap(true);
  label->setFocusPolicy(Qt::NoFocus);
  connect(
      label, &QLabel::linkActivated, this, [links](const QString& number) { links[number.toUInt()].run(); },
      Qt::QueuedConnection);
  return label;
}

// A text that is already shown gives back its old number, and the new buttons are ignored. Numbers
// start at 1 and are not used again after a removal.
int NoticeBar::Add(const QString& text, const std::vector<NoticeButton>& buttons) {
  for (const auto& [number, notice] : notices_) {
    if (notice.text == text) return number;
  }
  const int number = ++last_;
  auto* line = new QWidget;
  auto* row = new QHBoxLayout(line);
  row->setContentsMargins({});
  auto* label = new QLabel(text);
  label->setTextFormat(Qt::PlainText);
  label->setWordWrap(true);
  row->addWidget(label, 1);
  // What the user may read or do besides stands below as links, for many buttons would make the window wide.
  const bool asLinks = buttons.size() > kButtons;
  // Two buttons stay beside the text; with three, the label moves into a column and all three
  // become links below it.
  if (asLinks) {
    row->removeWidget(label);
    auto* column = new QVBoxLayout;
    row->addLayout(column, 1);
    column->addWidget(label);
    column->addWidget(createLinks(buttons));
  }
  for (const NoticeButton& each : asLinks ? std::vector<NoticeButton>() : buttons) {
    auto* button = new QPushButton(each.text);
    button->setFocusPolicy(Qt::NoFocus);
    // What it does may take the notice away, and the button with it.
    connect(button, &QPushButton::clicked, this, each.run, Qt::QueuedConnection);
    row->addWidget(button, 0, Qt::AlignTop);
  }
  auto* close = new QToolButton;
  close->setIcon(themedIcon("close"));
  close->setAutoRaise(true);
  close->setFocusPolicy(Qt::NoFocus);
  close->setToolTip(translated("Close"));
  connect(close, &QToolButton::clicked, this, [this, number] { Remove(number); });
  row->addWidget(close, 0, Qt::AlignTop);
  lines_->addWidget(line);
  notices_.emplace(number, Notice{text, line});
  show();
  return number;
}

// An unknown number is ignored, so a notice may be removed twice. The line is hidden at once but
// deleted later, since the call can come from the cross inside it.
void NoticeBar::Remove(int number) {
  const auto found = notices_.find(number);
  if (found == notices_.end()) return;
  found->second.line->hide();
  found->second.line->deleteLater();
  notices_.erase(found);
  setVisible(!notices_.empty());
}

void NoticeBar::Clear() {
  while (!notices_.empty()) Remove(notices_.begin()->first);
}
