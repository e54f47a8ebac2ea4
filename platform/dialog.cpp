#include "platform/dialog.h"

#include <QAbstractSpinBox>
#include <QButtonGroup>
#include <QDialogButtonBox>
#include <QGridLayout>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QRadioButton>
#include <QShortcut>
#include <QShowEvent>
#include <QStackedWidget>
#include <QVBoxLayout>
#include <QWindow>

#include "platform/accesskeys.h"
#include "platform/busy.h"
#include "platform/profile.h"
#include "platform/resource.h"
#include "platform/windowplace.h"

namespace {

std::function<void(const QString&)>& helpViewer() {
  static std::function<void(const QString&)> viewer;
  return viewer;
}

std::function<QRect()>& subjectFinder() {
  static std::function<QRect()> find;
  return find;
}

// While work is going on, what it is about may be in pieces.
QRect subject() {
  return subjectFinder() && !CBusyScope::busy() ? subjectFinder()() : QRect();
}

// The topic is asked for when help is wanted: pages of a sheet have their own.
void offerHelp(QDialog& dialog, QDialogButtonBox& buttons, std::function<QString()> topic) {
  if (!helpViewer()) return;
  const auto show = [topic = std::move(topic)] { helpViewer()(topic()); };
  QPushButton* button = buttons.addButton(QDialogButtonBox::Help);
  button->setText(translated(button->text()));
  button->setAutoDefault(false);
  QObject::connect(button, &QPushButton::clicked, &dialog, show);
  QObject::connect(new QShortcut(Qt::Key_F1, &dialog), &QShortcut::activated, &dialog, show);
}

}  // namespace

void CDialog::SetHelp(std::function<void(const QString& topic)> show) {
  helpViewer() = std::move(show);
}

void CDialog::SetSubject(std::function<QRect()> find) {
  subjectFinder() = std::move(find);
}

CDialog::CDialog(const QString& form, QWidget* parent) : QDialog(parent), Form(*this, form) {
  setWindowTitle(formTitle());
  setObjectName(form);
  if (!buttons()) return;
  connect(buttons(), &QDialogButtonBox::accepted, this, &QDialog::accept);
  connect(buttons(), &QDialogButtonBox::rejected, this, &QDialog::reject);
  if (!helpTopic().isEmpty()) offerHelp(*this, *buttons(), [this] { return helpTopic(); });
}

void CDialog::begin() {
  if (begun_) return;
  begun_ = true;
  Load();
  Show();
  OnInitDialog();
  SeparateAccessKeys(*this);
}

// Ready to type: the first field is marked whole, with the value that it shows now.
void CDialog::showEvent(QShowEvent* event) {
  begin();
  if (!event->spontaneous()) placeWindow(*this, objectName(), subject());
  QDialog::showEvent(event);
  // Else the button that closed the dialog last time would be the one for Enter.
  if (auto* pressed = qobject_cast<QPushButton*>(focusWidget()); pressed && buttons()) {
    pressed->clearFocus();
    if (QPushButton* ok = buttons()->button(QDialogButtonBox::Ok)) ok->setDefault(true);
  }
  if (!focusWidget()) focusNextChild();  // as the window would do when it becomes active, which is too late
  // The space bar would choose another one.
  if (auto* choice = qobject_cast<QRadioButton*>(focusWidget()); choice && choice->group()) {
    if (QAbstractButton* chosen = choice->group()->checkedButton()) chosen->setFocus();
  }
  if (auto* number = qobject_cast<QAbstractSpinBox*>(focusWidget())) number->selectAll();
  if (auto* field = qobject_cast<QLineEdit*>(focusWidget())) field->selectAll();
}

// A text that needs more lines than the one before it makes the window higher. Not while a window manager still takes a
// new window over: its size and place are reported in steps then, and would be set to one of these.
bool CDialog::event(QEvent* event) {
  const bool taken = QDialog::event(event);
  if (!isVisible() || !windowHandle() || !windowHandle()->isExposed()) return taken;
  if (event->type() == QEvent::LayoutRequest) makeRoomForText(*this);
  if (event->type() == QEvent::Resize && !event->spontaneous()) keepWindowOnScreen(*this);
  return taken;
}

int CDialog::DoModal() {
  begin();
  return exec();
}

void CDialog::accept() {
  if (!Check()) return;
  Read();
  OnOK();
}

// When two dialogs close at once, window managers may look for the next window while the second one still stands there,
// and give the keyboard to none.
void CDialog::done(int result) {
  const bool wasModal = isModal();
  QDialog::done(result);
  if (wasModal && parentWidget() && parentWidget()->window()->isVisible()) parentWidget()->window()->activateWindow();
}

void CDialog::End(int result) {
  if (result == Accepted) Save();
  keepWindowPlace(*this, objectName());
  done(result);
}

// Pages are as high as the highest of them; rows stay at the top of the others.
CPropertyPage::CPropertyPage(const QString& form) : Form(*this, form) {
  setObjectName(form);
  auto* column = static_cast<QVBoxLayout*>(layout());
  if (!findChild<QAbstractScrollArea*>()) column->setAlignment(column->itemAt(0)->layout(), Qt::AlignTop);
}

CPropertySheet::CPropertySheet(const QString& title, const QString& key, QWidget* parent)
    : QDialog(parent), titles_(new QListWidget), pages_(new QStackedWidget), key_(key) {
  setWindowTitle(title);
  titles_->setAccessibleName(title);
  auto* grid = new QGridLayout(this);
  grid->addWidget(titles_, 0, 0);
  grid->addWidget(pages_, 0, 1);
  grid->setColumnStretch(1, 1);
  connect(titles_, &QListWidget::currentRowChanged, this, [this](int row) { showPage(row); });
  for (const auto& [key, step] : {std::pair("Ctrl+Tab", 1), {"Ctrl+Shift+Tab", -1}}) {
    connect(new QShortcut(QKeySequence(key), this), &QShortcut::activated, this, [this, by = step] {
      const int count = pages_->count();
      titles_->setCurrentRow((titles_->currentRow() + by + count) % count);
    });
  }
}

// Behind the pages, so that Tab comes to them last.
void CPropertySheet::addButtons() {
  auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
  for (QAbstractButton* button : buttons->buttons()) button->setText(translated(button->text()));
  offerHelp(*this, *buttons, [this] { return page(titles_->currentRow())->helpTopic(); });
  static_cast<QGridLayout*>(layout())->addWidget(buttons, 1, 0, 1, 2);
  connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
  connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
}

void CPropertySheet::AddPage(CPropertyPage* page) {
  titles_->addItem(page->formTitle());
  pages_->addWidget(page);
  shown_ << false;
  titles_->setFixedWidth(titles_->sizeHintForColumn(0) + 24);
}

CPropertyPage* CPropertySheet::page(int index) const {
  return static_cast<CPropertyPage*>(pages_->widget(index));
}

void CPropertySheet::showPage(int index) {
  if (index < 0) return;
  if (!shown_[index]) {
    shown_[index] = true;
    page(index)->Load();
    page(index)->Show();
    page(index)->OnInitDialog();
    SeparateAccessKeys(*page(index));
  }
  pages_->setCurrentIndex(index);
}

void CPropertySheet::showEvent(QShowEvent* event) {
  if (!event->spontaneous()) placeWindow(*this, key_, subject());
  QDialog::showEvent(event);
  QWidget* shown = pages_->currentWidget();
  QWidget* first = shown->nextInFocusChain();
  const auto takesFocus = [&](const QWidget* each) {
    return each->isEnabled() && each->isVisible() && each->focusPolicy() & Qt::TabFocus;
  };
  while (shown->isAncestorOf(first) && !takesFocus(first)) first = first->nextInFocusChain();
  // Ready to type where that begins with a text; elsewhere one chooses the page first.
  if (auto* field = shown->isAncestorOf(first) ? qobject_cast<QLineEdit*>(first) : nullptr) {
    field->setFocus();
    field->selectAll();
  }
}

int CPropertySheet::DoModal(const QString& first) {
  addButtons();
  const QString lastPage = key_ + QStringLiteral("/LastPane");
  const QString wanted = first.isEmpty() ? profile().value(lastPage).toString() : first;
  titles_->setCurrentRow(0);
  for (int i = 0; i < pages_->count(); ++i) {
    if (page(i)->objectName() == wanted) titles_->setCurrentRow(i);
  }
  const int result = exec();
  profile().setValue(lastPage, page(titles_->currentRow())->objectName());
  keepWindowPlace(*this, key_);
  return result;
}

void CPropertySheet::accept() {
  for (int i = 0; i < pages_->count(); ++i) {
    if (!shown_[i]) continue;
    const bool meant = page(i)->Check();
    page(i)->Read();
    if (!meant || !page(i)->OnOK()) return titles_->setCurrentRow(i);
  }
  for (int i = 0; i < pages_->count(); ++i) {
    if (!shown_[i]) continue;
    page(i)->Save();
    page(i)->OnApply();
  }
  QDialog::accept();
}
