#include "sevo/shell/noticebar.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QPainter>
#include <QPushButton>
#include <QToolButton>

#include "platform/command.h"
#include "platform/icons.h"
#include "platform/resource.h"

NoticeBar::NoticeBar() : text_(new QLabel), help_(new QPushButton) {
  text_->setTextFormat(Qt::PlainText);
  text_->setWordWrap(true);
  auto* close = new QToolButton;
  close->setIcon(themedIcon("close"));
  close->setAutoRaise(true);
  close->setFocusPolicy(Qt::NoFocus);
  close->setToolTip(translated("Close"));
  auto* row = new QHBoxLayout(this);
  row->setContentsMargins(10, 4, 4, 4);
  row->addWidget(text_, 1);
  row->addWidget(help_, 0, Qt::AlignTop);
  row->addWidget(close, 0, Qt::AlignTop);
  help_->setFocusPolicy(Qt::NoFocus);
  connect(help_, &QPushButton::clicked, this, [this] { CommandRouter::get().Run(command_); });
  connect(close, &QToolButton::clicked, this, &NoticeBar::Clear);
  hide();
}

void NoticeBar::paintEvent(QPaintEvent*) {
  QColor tint = palette().highlight().color();
  tint.setAlpha(50);
  QPainter(this).fillRect(rect(), tint);
}

void NoticeBar::Add(const QString& text, int command) {
  if (notices_.contains(text)) return;
  if (command) {
    command_ = command;
    help_->setText(CommandRouter::get().Action(command)->text().remove(u'&'));
  }
  help_->setVisible(command_ != 0);
  notices_ << text;
  text_->setText(notices_.join(u'\n'));
  show();
}

void NoticeBar::Clear() {
  notices_.clear();
  command_ = 0;
  hide();
}
