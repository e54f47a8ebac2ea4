/*
 * A tinted bar that shows messages one below the other until it is closed. Add collects them in
 * notices_ and shows the bar; Clear, which the close button calls too, empties and hides it.
 */
#include "sevo/noticebar.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QPainter>
#include <QToolButton>

#include "platform/icons.h"
#include "platform/resource.h"

NoticeBar::NoticeBar() : text_(new QLabel) {
  // Keeps characters such as < in a message from being read as markup.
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
  row->addWidget(close, 0, Qt::AlignTop);
  connect(close, &QToolButton::clicked, this, &NoticeBar::Clear);
  hide();
}

void NoticeBar::paintEvent(QPaintEvent*) {
  QColor tint = palette().highlight().color();
  tint.setAlpha(50);
  QPainter(this).fillRect(rect(), tint);
}

void NoticeBar::Add(const QString& text) {
  // A repeated message stays a single line.
  if (notices_.contains(text)) return;
  notices_ << text;
  text_->setText(notices_.join(u'\n'));
  show();
}

void NoticeBar::Clear() {
  notices_.clear();
  hide();
}
