#include "sevo/shell/startpage.h"

#include <QCommandLinkButton>
#include <QDir>
#include <QFileInfo>
#include <QLabel>
#include <QPushButton>
#include <QTimer>
#include <QVBoxLayout>

#include "commandnames.h"
#include "platform/icons.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "utils/appservices.h"

StartPage::StartPage(CMainFrame& frame) : frame_(frame), files_(new QVBoxLayout) {
  auto* column = new QVBoxLayout;
  auto* title = new QLabel(GetApplicationTitle());
  QFont large = title->font();
  large.setPointSizeF(large.pointSizeF() * 2);
  title->setFont(large);
  auto* hint = new QLabel(translated("Open a PDF document, or drop one here."));
  hint->setForegroundRole(QPalette::PlaceholderText);
  auto* open = new QPushButton(themedIcon("open"), translated("&Open..."));
  connect(open, &QPushButton::clicked, this, [] { CommandRouter::get().Run(Cmd::Open); });
  column->addWidget(title);
  column->addWidget(hint);
  column->addSpacing(12);
  column->addWidget(open, 0, Qt::AlignLeft);
  column->addSpacing(12);
  column->addLayout(files_);

  auto* outer = new QVBoxLayout(this);
  auto* middle = new QHBoxLayout;
  middle->addStretch();
  middle->addLayout(column);
  middle->addStretch();
  outer->addStretch(2);
  outer->addLayout(middle);
  outer->addStretch(3);
}

// Mostly the program starts with a document, and nobody sees this.
void StartPage::showEvent(QShowEvent* event) {
  // Later: mostly the program is started with a document, which takes the page's place at once.
  QTimer::singleShot(0, this, [this] {
    if (isVisible()) listFiles();
  });
  QWidget::showEvent(event);
}

void StartPage::listFiles() {
  while (QLayoutItem* item = files_->takeAt(0)) {
    delete item->widget();
    delete item;
  }
  for (const QString& path : frame_.GetRecentFiles()) {
    const QFileInfo info(path);
    if (!info.exists()) continue;
    QString folder = info.absolutePath();
    if (folder.startsWith(QDir::homePath())) folder.replace(0, QDir::homePath().size(), u'~');
    auto* button = new QCommandLinkButton(info.fileName().replace(u'&', QStringLiteral("&&")), folder);
    button->setIcon(themedIcon("dovra"));
    connect(
        button, &QPushButton::clicked, this, [this, path] { frame_.OpenFile(path); }, Qt::QueuedConnection);
    files_->addWidget(button);
  }
}
