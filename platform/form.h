// Forms: controls, their places and their texts come from resources/forms/NAME.txt.
//
// One line is one row: its first control stands in the first column, the others beside it. An indented block is the
// inside of the group, page or column above it. Lines that begin with one of these words lay out the form itself:
//
//   title "Resize Pages" [help=TOPIC]     group "New Size" [check:NAME]      include OTHER
//   columns  (holds `column [stretch=0]`s)   tabs:NAME  (holds `tab "Title"`)   gap (an empty first column)
//   buttons ok cancel close button:NAME "&Find Next"
//
// Everything else is a control, written kind:name "caption or entries"... option=value. The kinds are text, edit,
// memo, password, number, check, radio (radio:SET.VALUE), list, combo, listbox, table, tree, button, slider, bar,
// picture, line and those added with RegisterKind. Options: width (in characters), rows, tip, name (for screen readers,
// where the text before it says too little), min, max, decimals, short (without zeros behind the point), step, suffix,
// prefix, readonly, stretch, box (the control that switches it on).
#pragma once

#include <QHash>
#include <QString>
#include <functional>
#include <initializer_list>
#include <vector>

class QAbstractButton;
class QButtonGroup;
class QDialogButtonBox;
class QWidget;

/// A control that can hold what nobody can mean, such as the page 20 of 14.
class CheckedControl {
 public:
  virtual ~CheckedControl() = default;
  /// False when the user was told what is wrong.
  virtual bool Check() = 0;
};

class Form {
 public:
  /// Lays the form out on `window`.
  Form(QWidget& window, const QString& name);
  virtual ~Form() = default;
  Form(const Form&) = delete;
  Form& operator=(const Form&) = delete;

  /// Ties a control, or a set of radio buttons, to a member (bool, int, double, QString). With a `key` the member
  /// starts with the value that the profile remembers and goes back there on OK: below the form's name, or where a key
  /// with a "/" says.
  template <class T>
  void Bind(const char* control, T& member, const char* key = nullptr);

  void Load();  ///< profile to members
  void Show();  ///< members to controls
  void Read();  ///< controls to members
  void Save();  ///< members to profile
  /// Whether all that was entered can be meant. Behind a radio button that isn't chosen it doesn't matter.
  bool Check();

  /// Calls `reaction` when the user, never the program, changes or clicks the control.
  void OnUser(const char* control, std::function<void()> reaction);

  void Enable(std::initializer_list<const char*> controls, bool on);
  bool Has(const char* control) const;

  /// The control of a name, as a Qt class. A wrong name or class is a fault of the program and ends it.
  template <class Widget>
  Widget* Item(const char* name) const {
    auto* widget = dynamic_cast<Widget*>(item(name));
    if (!widget) wrongKind(name);
    return widget;
  }
  QWidget* item(const char* name) const;

  /// Adds a kind of control: RegisterKind("colour", [] { return new CColourButton; }).
  static void RegisterKind(const QString& kind, std::function<QWidget*()> make);

  const QString& formTitle() const { return title_; }
  const QString& helpTopic() const { return help_; }
  QDialogButtonBox* buttons() const { return buttons_; }

 private:
  friend class FormBuilder;
  [[noreturn]] void wrongKind(const char* name) const;

  struct Exchange {
    std::function<void()> load, show, read, save;
  };
  std::vector<Exchange> exchanges_;
  QHash<QString, QWidget*> items_;
  QHash<QString, QButtonGroup*> sets_;
  QHash<const QWidget*, const QAbstractButton*> choices_;  ///< the radio button before a control in its row
  QWidget& window_;
  QString name_, title_, help_;
  QDialogButtonBox* buttons_ = nullptr;
  bool showing_ = false;  ///< the program is filling the controls, so their signals are not the user's
};
