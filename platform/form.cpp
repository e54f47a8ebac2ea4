/*
 * Moves values between controls, members and profile, and passes the user's changes on. Bind()
 * chooses small functions by the type of the member and the class of the control and keeps them as
 * an Exchange; Load(), Show(), Read() and Save() run over these in the order of binding. Load()
 * comes before Show(), and Read() before Save(), since the profile exchanges values with the
 * members and not with the controls. FormBuilder makes the controls in the constructor, so names
 * can be looked up from then on.
 */
#include "platform/form.h"

#include <QButtonGroup>
#include <QComboBox>
#include <QDoubleSpinBox>
#include <QGroupBox>
#include <QLineEdit>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QScopedValueRollback>
#include <QSlider>
#include <QTabWidget>
#include <QTreeWidget>
#include <type_traits>

#include "platform/formbuilder.h"
#include "platform/profile.h"

// The window must be constructed already, as its layout and font are used here; CDialog and
// CPropertyPage therefore name their widget base before Form. Registered kinds that the form uses
// must be known by now.
Form::Form(QWidget& window, const QString& name) : window_(window), name_(name) {
  FormBuilder(*this, window).build(name);
}

void Form::RegisterKind(const QString& kind, std::function<QWidget*()> make) {
  registeredKinds()[kind] = std::move(make);
}

QWidget* Form::item(const char* name) const {
  QWidget* widget = items_.value(QLatin1String(name));
  if (!widget) qFatal("form %s has no control %s", qPrintable(name_), name);
  return widget;
}

void Form::wrongKind(const char* name) const {
  qFatal("form %s: %s is of another kind", qPrintable(name_), name);
}

// Unlike item(), this also finds the name of a set of radio buttons. With radio:Range.All in the
// form, both Range and Range.All are found, while item() knows only Range.All.
bool Form::Has(const char* control) const {
  return items_.contains(QLatin1String(control)) || sets_.contains(QLatin1String(control));
}

void Form::Load() {
  for (const Exchange& each : exchanges_) {
    // Only bindings with a key have this function; to call an empty std::function would throw.
    if (each.load) each.load();
  }
}

void Form::Show() {
  // Setting a control can emit the same signals as input by the user; the reactions of OnUser()
  // are held back while this is true.
  const QScopedValueRollback<bool> guard(showing_, true);
  for (const Exchange& each : exchanges_) each.show();
}

void Form::Read() {
  for (const Exchange& each : exchanges_) each.read();
}

void Form::Save() {
  for (const Exchange& each : exchanges_) {
    if (each.save) each.save();
  }
}

bool Form::Check() {
  for (QAbstractSpinBox* each : window_.findChildren<QAbstractSpinBox*>()) each->interpretText();  // typed a moment ago
  for (QWidget* each : window_.findChildren<QWidget*>()) {
    auto* checked = dynamic_cast<CheckedControl*>(each);
    const QAbstractButton* choice = choices_.value(each);
    // isVisibleTo() and not isVisible(): a sheet also checks pages that aren't in front, whose
    // controls are invisible only because their page is.
    if (!checked || !each->isVisibleTo(&window_) || !each->isEnabled() || (choice && !choice->isChecked())) continue;
    if (checked->Check()) continue;
    each->setFocus();
    return false;
  }
  return true;
}

// The functions keep a reference to the member and a pointer to the control, so the member must
// live as long as the form is used. A bool needs a button or a group; int and double take a set,
// combo box, list, slider or number field, tried in this order.
template <class T>
void Form::Bind(const char* control, T& member, const char* key) {
  Exchange x;
  if (key) {
    // In a form named resize, the key Width is kept as resize/Width, while View/Width stays as it
    // is.
    const QString own = QLatin1String(key), place = own.contains(u'/') ? own : name_ + u'/' + own;
    // What the member holds when Load() runs is the default for a profile without the value.
    x.load = [place, &member] { member = profile().value(place, member).template value<T>(); };
    x.save = [place, &member] { profile().setValue(place, member); };
  }
  QButtonGroup* set = sets_.value(QLatin1String(control));
  QWidget* widget = set ? nullptr : item(control);
  auto* combo = dynamic_cast<QComboBox*>(widget);
  if constexpr (std::is_same_v<T, bool>) {
    if (auto* group = dynamic_cast<QGroupBox*>(widget)) {
      x.show = [group, &member] { group->setChecked(member); };
      x.read = [group, &member] { member = group->isChecked(); };
    } else {
      auto* button = Item<QAbstractButton>(control);
      x.show = [button, &member] { button->setChecked(member); };
      x.read = [button, &member] { member = button->isChecked(); };
    }
  } else if constexpr (std::is_same_v<T, QString>) {
    if (combo) {
      x.show = [combo, &member] { combo->setCurrentText(member); };
      x.read = [combo, &member] { member = combo->currentText(); };
    } else if (auto* memo = dynamic_cast<QPlainTextEdit*>(widget)) {
      x.show = [memo, &member] { memo->setPlainText(member); };
      x.read = [memo, &member] { member = memo->toPlainText(); };
    } else {
      auto* edit = Item<QLineEdit>(control);
      x.show = [edit, &member] { edit->setText(member); };
      x.read = [edit, &member] { member = edit->text(); };
    }
  } else if (set) {
    x.show = [set, &member] {
      // Without a button of this number the choice stays as it was.
      if (QAbstractButton* button = set->button(static_cast<int>(member))) button->setChecked(true);
    };
    x.read = [set, &member] { member = static_cast<T>(set->checkedId()); };
  } else if (combo) {
    // What was remembered can come from a version with a longer list.
    x.show = [combo, &member] { combo->setCurrentIndex(member < combo->count() ? static_cast<int>(member) : 0); };
    x.read = [combo, &member] { member = static_cast<T>(combo->currentIndex()); };
  } else if (auto* list = dynamic_cast<QListWidget*>(widget)) {
    x.show = [list, &member] { list->setCurrentRow(static_cast<int>(member)); };
    x.read = [list, &member] { member = static_cast<T>(list->currentRow()); };
  } else if (auto* slider = dynamic_cast<QSlider*>(widget)) {
    x.show = [slider, &member] { slider->setValue(static_cast<int>(member)); };
    x.read = [slider, &member] { member = static_cast<T>(slider->value()); };
  } else {
    auto* spin = Item<QDoubleSpinBox>(control);
    x.show = [spin, &member] { spin->setValue(static_cast<double>(member)); };
    // The cast to int cuts decimals off: 2.7 would become 2, so a field for an int should have
    // none.
    x.read = [spin, &member] { member = static_cast<T>(spin->value()); };
  }
  exchanges_.push_back(std::move(x));
}
// The body of Bind() is visible only here, so other files can bind just the types listed.
template void Form::Bind(const char*, bool&, const char*);
template void Form::Bind(const char*, int&, const char*);
template void Form::Bind(const char*, double&, const char*);
template void Form::Bind(const char*, QString&, const char*);

void Form::OnUser(const char* control, std::function<void()> reaction) {
  const auto react = [this, reaction = std::move(reaction)] {
    if (!showing_) reaction();
  };
  if (QButtonGroup* set = sets_.value(QLatin1String(control))) {
    QObject::connect(set, &QButtonGroup::idClicked, &window_, react);
    return;
  }
  QWidget* widget = item(control);
  if (auto* button = dynamic_cast<QAbstractButton*>(widget))
    QObject::connect(button, &QAbstractButton::clicked, &window_, react);
  else if (auto* group = dynamic_cast<QGroupBox*>(widget))
    QObject::connect(group, &QGroupBox::clicked, &window_, react);
  else if (auto* combo = dynamic_cast<QComboBox*>(widget)) {
    // This signal comes when the user chooses an entry but not while he types, so an editable
    // combo box needs the second connection.
    QObject::connect(combo, &QComboBox::activated, &window_, react);
    if (combo->isEditable()) QObject::connect(combo->lineEdit(), &QLineEdit::textEdited, &window_, react);
  } else if (auto* edit = dynamic_cast<QLineEdit*>(widget))
    QObject::connect(edit, &QLineEdit::textEdited, &window_, react);
  else if (auto* memo = dynamic_cast<QPlainTextEdit*>(widget))
    QObject::connect(memo, &QPlainTextEdit::textChanged, &window_, react);
  else if (auto* spin = dynamic_cast<QDoubleSpinBox*>(widget))
    QObject::connect(spin, &QDoubleSpinBox::valueChanged, &window_, react);
  else if (auto* slider = dynamic_cast<QSlider*>(widget))
    QObject::connect(slider, &QSlider::valueChanged, &window_, react);
  else if (auto* list = dynamic_cast<QListWidget*>(widget))
    QObject::connect(list, &QListWidget::currentRowChanged, &window_, react);
  else if (auto* tree = dynamic_cast<QTreeWidget*>(widget))
    QObject::connect(tree, &QTreeWidget::currentItemChanged, &window_, react);
  else if (auto* tabs = dynamic_cast<QTabWidget*>(widget))
    QObject::connect(tabs, &QTabWidget::currentChanged, &window_, react);
  else
    wrongKind(control);
}

void Form::Enable(std::initializer_list<const char*> controls, bool on) {
  for (const char* control : controls) item(control)->setEnabled(on);
}
