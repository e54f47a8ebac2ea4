/*
 * Turns the lines of a form's resource into Qt widgets and layouts. build() reads the lines with
 * their includes and passes each to line(), which opens groups, columns and tabs or hands a plain
 * row to row(). That has control() cut one control after another from the tokens and places them
 * in a grid of two columns. The stack open_ holds the surrounding blocks by indent, so the order
 * of lines matters. Controls are entered in the Form by name, radio sets and the radio button
 * before a control as well, where Bind(), Item() and Check() find them.
 */
#include "platform/formbuilder.h"

#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QDoubleSpinBox>
#include <QGroupBox>
#include <QHeaderView>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QProgressBar>
#include <QPushButton>
#include <QRadioButton>
#include <QScopedValueRollback>
#include <QSlider>
#include <QTabWidget>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <algorithm>

#include "platform/accesskeys.h"
#include "platform/icons.h"
#include "platform/memofield.h"
#include "platform/typednumber.h"

namespace {

// Rows that several forms share stand in a form of their own.
QVector<ResLine> linesWithIncludes(const QString& name, int depth = 0) {
  // Depths 0 to 8 pass, so includes can nest eight deep; a circle reaches depth 9 and ends the
  // program.
  if (depth > 8) qFatal("The form %s includes itself", qPrintable(name));
  QVector<ResLine> lines;
  for (const ResLine& line : readResource(QStringLiteral(":/forms/%1.txt").arg(name))) {
    if (line.tokens[0].text != u"include") {
      lines << line;
      continue;
    }
    for (ResLine inner : linesWithIncludes(line.tokens.value(1).text, depth + 1)) {
      // Included lines move in by the indent of the include line and so land in the block where it
      // stands: an include at 4 puts a line of indent 2 at 6.
      inner.indent += line.indent;
      lines << inner;
    }
  }
  return lines;
}

// An option without a "=" would be taken for the next control, so switches such as readonly need
// one too, as in readonly=1.
bool beginsControl(const ResToken& token) {
  return !token.quoted && !token.text.contains(u'=');
}

// A row that takes the height which is left, through all that it lies in.
void growRow(QGridLayout& grid, int row) {
  grid.setRowStretch(row, 1);
  QLayout* inner = &grid;
  while (auto* outer = dynamic_cast<QLayout*>(inner->parent())) {
    // The factor 1 wins over the addStretch() below the grid of a column or tab, which has 0, so
    // the grid gets the spare height.
    if (auto* box = dynamic_cast<QBoxLayout*>(outer)) box->setStretchFactor(inner, 1);
    if (auto* above = dynamic_cast<QGridLayout*>(outer)) {
      int at, column, rows, columns;
      above->getItemPosition(above->indexOf(inner), &at, &column, &rows, &columns);
      above->setRowStretch(at, 1);
    }
    inner = outer;
  }
}

// Controls that take the room which is left in their row.
bool isWide(const QWidget* widget) {
  return dynamic_cast<const QLineEdit*>(widget) || dynamic_cast<const QAbstractScrollArea*>(widget) ||
         dynamic_cast<const QProgressBar*>(widget) || dynamic_cast<const QSlider*>(widget) ||
         widget->property("stretch").toBool();
}

// Begins as high as its rows, not as high as a text editor likes to be.
class Memo : public MemoField {
 public:
  explicit Memo(const QString& text) : MemoField(text) { setTabChangesFocus(true); }
  QSize sizeHint() const override { return {QPlainTextEdit::sizeHint().width(), minimumHeight()}; }
};

// Shows "12", but "12.5", and has room for all decimals. Where a text stands for the smallest value there is no number
// yet, and steps begin at 0. Signs that Qt would refuse are taken and made right when the field is left, for the digits
// around them would be another number: what is too large becomes the largest one, and decimals of whole numbers are
// rounded.
class NumberField : public QDoubleSpinBox {
 public:
  QSize sizeHint() const override {
    // Qt measures texts that come from textFromValue(). With isWhole_ set they keep their zeros,
    // so a field with two decimals is measured with 1.00 and not with 1.
    const QScopedValueRollback<bool> whole(isWhole_, true);
    return QDoubleSpinBox::sizeHint();
  }
  QSize minimumSizeHint() const override {
    const QScopedValueRollback<bool> whole(isWhole_, true);
    return QDoubleSpinBox::minimumSizeHint();
  }
  QValidator::State validate(QString& text, int& at) const override {
    // Intermediate leaves the text in the field and lets typing go on; when editing ends, Qt calls
    // fixup() for it.
    if (isPart(text)) return QValidator::Intermediate;
    UseDecimalPoint(text);
    const QValidator::State state = QDoubleSpinBox::validate(text, at);
    // With a maximum of 100, Qt finds 150 invalid and would refuse the last key; here it stays
    // until fixup() makes it 100.
    return state == QValidator::Invalid && isTooLarge(text) ? QValidator::Intermediate : state;
  }
  void fixup(QString& text) const override {
    if (!isTooLarge(text) && !isPart(text)) return QDoubleSpinBox::fixup(text);
    // numberIn() reads the number without prefix and suffix, so they must be put back for Qt,
    // which expects the whole text. In a field of whole numbers 2.7 becomes 3, since
    // textFromValue() rounds to the decimals of the field.
    text = prefix() + textFromValue(std::min(numberIn(text).value_or(0), maximum())) + suffix();
  }
  QString textFromValue(double value) const override {
    QString text = QDoubleSpinBox::textFromValue(value);
    // Without this a whole number would lose zeros of its own: 100 would become 1. With decimals
    // the loop stops at the decimal point at the latest, so 10.00 gives 10.
    if (isWhole_ || decimals() == 0) return text;
    while (text.endsWith(locale().zeroDigit())) text.chop(1);
    if (text.endsWith(locale().decimalPoint())) text.chop(1);
    return text;
  }
  void stepBy(int steps) override {
    if (specialValueText().isEmpty() || value() > minimum()) return QDoubleSpinBox::stepBy(steps);
    // Counted from 0 and not from the minimum: three steps of 5 up give 15. setValue() keeps the
    // result within the range.
    setValue(steps * singleStep());
  }

 private:
  std::optional<double> numberIn(QString text) const {
    if (text.startsWith(prefix())) text.remove(0, prefix().size());
    if (text.endsWith(suffix())) text.chop(suffix().size());
    return TypedNumber(text);
  }
  bool isTooLarge(const QString& text) const { return numberIn(text).value_or(maximum()) > maximum(); }
  bool isPart(const QString& text) const {
    return decimals() == 0 && numberIn(text) && (text.contains(u'.') || text.contains(u','));
  }

  mutable bool isWhole_ = false;
};

QWidget* makeNumber(const QHash<QString, QString>& options) {
  auto* spin = new NumberField;
  spin->setDecimals(options.value("decimals", "0").toInt());
  spin->setRange(options.value("min", "0").toDouble(), options.value("max", "99999").toDouble());
  spin->setSingleStep(options.value("step", "1").toDouble());
  spin->setPrefix(options.value("prefix"));
  spin->setSuffix(options.value("suffix"));
  spin->setAlignment(Qt::AlignRight);
  return spin;
}

QWidget* makeTable(const QStringList& headers, bool tree) {
  auto* view = new QTreeWidget;
  view->setHeaderLabels(headers);
  view->setHeaderHidden(headers.isEmpty());
  view->setRootIsDecorated(tree);
  view->setAlternatingRowColors(!tree);
  view->setUniformRowHeights(true);
  for (int i = 0; i < headers.size(); ++i)
    view->setColumnWidth(i, std::max(view->columnWidth(i), view->header()->sectionSizeHint(i)));
  return view;
}

}  // namespace

QHash<QString, std::function<QWidget*()>>& registeredKinds() {
  static QHash<QString, std::function<QWidget*()>> kinds;
  return kinds;
}

void FormBuilder::build(const QString& name) {
  auto* outer = new QVBoxLayout(&window_);
  auto* grid = new QGridLayout;
  grid->setColumnStretch(1, 1);
  outer->addLayout(grid, 1);
  // Indents count from 0, so line() never closes this level and always finds a last one.
  open_ << Level{-1, grid};
  for (const ResLine& each : linesWithIncludes(name)) line(each);
  if (form_.buttons_) outer->addWidget(form_.buttons_);
}

// First closes the blocks that this line isn't in: after a group at indent 0 with rows at 2,
// another line at 2 stays in the group, while one at 0 removes its level. The level that is then
// last tells what may stand here: only a column in columns, only a tab in tabs, and rows where
// there is a grid. Anything else ends the program.
void FormBuilder::line(const ResLine& line) {
  while (open_.last().indent >= line.indent) open_.removeLast();
  const Level level = open_.last();
  const QString word = line.tokens[0].text;
  if (word == u"column") {
    if (!level.columns) qFatal("form %s, line %d: a column outside columns", qPrintable(form_.name_), line.number);
    auto* grid = new QGridLayout;
    grid->setColumnStretch(1, 1);
    auto* box = new QVBoxLayout;
    box->addLayout(grid);
    box->addStretch();
    level.columns->addLayout(box, line.options.value("stretch", "1").toInt());
    open_ << Level{line.indent, grid};
    return;
  }
  if (word == u"tab") {
    if (!level.tabs) qFatal("form %s, line %d: a tab outside tabs", qPrintable(form_.name_), line.number);
    auto* page = new QWidget;
    auto* box = new QVBoxLayout(page);
    auto* grid = new QGridLayout;
    grid->setColumnStretch(1, 1);
    box->addLayout(grid);
    box->addStretch();
    level.tabs->addTab(page, line.tokens.value(1).text);
    // The title goes with the level, for nameFields() to name fields that have no text in their
    // row.
    open_ << Level{line.indent, grid, nullptr, nullptr, line.tokens.value(1).text};
    return;
  }
  if (!level.grid) qFatal("form %s, line %d: no place for a row", qPrintable(form_.name_), line.number);
  QGridLayout& grid = *level.grid;
  if (word == u"title") {
    form_.title_ = line.tokens.value(1).text;
    form_.help_ = line.options.value("help");
  } else if (word == u"group") {
    group(grid, line);
  } else if (word == u"columns") {
    auto* columns = new QHBoxLayout;
    grid.addLayout(columns, grid.rowCount(), 0, 1, 2);
    open_ << Level{line.indent, nullptr, columns};
  } else if (word.startsWith(u"tabs")) {
    auto* tabs = new QTabWidget;
    remember(word.section(u':', 1), tabs);
    grid.addWidget(tabs, grid.rowCount(), 0, 1, 2);
    open_ << Level{line.indent, nullptr, nullptr, tabs};
  } else if (word == u"buttons") {
    buttons(line);
  } else {
    row(grid, line);
  }
}

void FormBuilder::group(QGridLayout& grid, const ResLine& line) {
  auto* box = new QGroupBox(line.tokens.value(1).text);
  for (const ResToken& token : line.tokens) {
    if (!token.quoted && token.text.startsWith(u"check:")) {
      box->setCheckable(true);
      remember(token.text.section(u':', 1), box);
    }
  }
  auto* inside = new QGridLayout(box);
  inside->setColumnStretch(1, 1);
  grid.addWidget(box, grid.rowCount(), 0, 1, 2);
  open_ << Level{line.indent, inside, nullptr, nullptr, box->title()};
}

void FormBuilder::buttons(const ResLine& line) {
  form_.buttons_ = new QDialogButtonBox(&window_);
  static const QHash<QString, QDialogButtonBox::StandardButton> standard = {{"ok", QDialogButtonBox::Ok},
                                                                            {"cancel", QDialogButtonBox::Cancel},
                                                                            {"close", QDialogButtonBox::Close},
                                                                            {"apply", QDialogButtonBox::Apply}};
  for (qsizetype i = 1; i < line.tokens.size(); ++i) {
    const QString word = line.tokens[i].text;
    if (const auto known = standard.constFind(word); known != standard.cend()) {
      QPushButton* button = form_.buttons_->addButton(*known);
      button->setText(translated(button->text()));
      remember(word, button);
    } else {
      // A word that isn't standard takes the next token as its caption, and the ++i below skips
      // that: in buttons ok button:Find "&Find Next", i goes from 2 to 4 and the loop ends.
      // ActionRole neither accepts nor rejects, so the dialog has to react to the click itself.
      QPushButton* button = form_.buttons_->addButton(line.tokens.value(i + 1).text, QDialogButtonBox::ActionRole);
      button->setAutoDefault(false);
      remember(word.section(u':', 1), button);
      ++i;
    }
  }
}

void FormBuilder::row(QGridLayout& grid, const ResLine& line) {
  QWidgetList widgets;
  for (auto at = line.tokens.cbegin(); at != line.tokens.cend();) {
    if (at->text == u"gap" && !at->quoted) {
      widgets << nullptr;
      ++at;
    } else {
      widgets << control(at, line.tokens.cend());
    }
  }
  QLabel* label = nullptr;  // the mnemonic of a text leads to the control behind it
  for (QWidget* widget : widgets) {
    // Only the control right behind the text becomes its buddy; a gap or another control in
    // between breaks the link.
    if (label && widget && widget->focusPolicy() != Qt::NoFocus) label->setBuddy(widget);
    label = dynamic_cast<QLabel*>(widget);
  }
  // In radio:Range.Pages edit:From edit:To both fields belong to the radio button, and Check()
  // passes over them while it isn't chosen. The next radio button takes over from there.
  const QRadioButton* choice = nullptr;
  for (const QWidget* widget : widgets) {
    if (const auto* radio = dynamic_cast<const QRadioButton*>(widget))
      choice = radio;
    else if (widget && choice)
      form_.choices_.insert(widget, choice);
  }
  nameFields(widgets);
  const int at = grid.rowCount();
  if (widgets.size() == 1 && widgets[0]) {
    grid.addWidget(widgets[0], at, 0, 1, 2);
    if (dynamic_cast<QAbstractScrollArea*>(widgets[0])) growRow(grid, at);
    return;
  }
  // A text that takes what room there is would make the first column as wide as itself.
  const bool whole = dynamic_cast<QLabel*>(widgets[0]) && isWide(widgets[0]);
  // The first control stands in column 0 and the rest share one box in column 1. A text that
  // stretches goes into the box as well, which then spans both columns.
  if (widgets[0] && !whole) grid.addWidget(widgets[0], at, 0);
  auto* beside = new QHBoxLayout;
  bool filled = false;
  for (qsizetype i = whole ? 0 : 1; i < widgets.size(); ++i) {
    if (!widgets[i]) continue;
    const bool wide = isWide(widgets[i]);
    beside->addWidget(widgets[i], wide ? 1 : 0);
    filled |= wide;
  }
  if (!filled) beside->addStretch();
  grid.addLayout(beside, at, whole ? 0 : 1, 1, whole ? 2 : 1);
}

// Screen readers call a field by the text that leads to it. A field without one is named after the last text in its
// row, with a number when there are several, or after the group that it stands in.
void FormBuilder::nameFields(const QWidgetList& row) const {
  QString caption = form_.title_;
  // The innermost block with a title wins; the form's own title is left when there is none.
  for (const Level& level : open_) caption = level.title.isEmpty() ? caption : level.title;
  int fields = 0;
  const QWidget* buddy = nullptr;
  for (QWidget* widget : row) {
    const auto* label = dynamic_cast<const QLabel*>(widget);
    const auto* button = dynamic_cast<const QAbstractButton*>(widget);
    // Buttons of other kinds show what was chosen with them.
    const bool leads = label || dynamic_cast<const QCheckBox*>(widget) || dynamic_cast<const QRadioButton*>(widget);
    const QString text = !leads ? QString() : label ? label->text() : button->text();
    if (!text.isEmpty()) {
      caption = text;
      fields = 0;
      buddy = label ? label->buddy() : nullptr;
    } else if (widget && widget->focusPolicy() != Qt::NoFocus && typeid(*widget) != typeid(QPushButton)) {
      ++fields;
      // Fields that have a name already are counted too, so the number tells the place: behind the
      // text "Size" with two number fields, the first is the buddy and needs no name, and the
      // second becomes "Size 2".
      if (widget == buddy || !widget->accessibleName().isEmpty()) continue;
      QString name = PlainCaption(caption);
      if (name.endsWith(u':')) name.chop(1);
      widget->setAccessibleName(fields == 1 ? name : name + u' ' + QString::number(fields));
    }
  }
}

// Uses up the tokens before the next unquoted one without a "=", and leaves the caller's iterator
// there: edit:Name width=20 text "cm" gives an edit field with the option width and stops at text.
QWidget* FormBuilder::control(TokenIterator& at, TokenIterator end) {
  const QString kind = at->text.section(u':', 0, 0), name = at->text.section(u':', 1);
  ++at;
  QStringList texts;
  QHash<QString, QString> options;
  for (; at != end && !beginsControl(*at); ++at) {
    if (at->quoted)
      texts << at->text;
    else
      options.insert(at->text.section(u'=', 0, 0), at->text.section(u'=', 1));
  }
  QWidget* widget = makeControl(kind, name, texts, options);
  applyOptions(*widget, options);
  remember(name, widget);
  return widget;
}

// Kinds known here are tried first, so a registered one of the same name would never be made.
// Options that belong to one kind, such as min and max, are read here; those for any control are
// left to applyOptions().
QWidget* FormBuilder::makeControl(const QString& kind, const QString& name, const QStringList& texts,
                                  const QHash<QString, QString>& options) {
  const QString caption = texts.value(0);
  if (kind == u"text") {
    auto* label = new QLabel(caption);
    // Else Qt would guess the format and could show a caption with tags as rich text.
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(options.contains("wrap"));
    return label;
  }
  if (kind == u"edit") return new QLineEdit(caption);
  if (kind == u"password") {
    auto* edit = new QLineEdit;
    edit->setEchoMode(QLineEdit::Password);
    return edit;
  }
  if (kind == u"memo") return new Memo(caption);
  if (kind == u"number") return makeNumber(options);
  if (kind == u"check") return new QCheckBox(caption);
  if (kind == u"radio") return makeRadio(name, caption);
  if (kind == u"button") {
    auto* button = new QPushButton(caption);
    // Push buttons in a dialog are autoDefault from the start, and Enter could press this one
    // instead of OK.
    button->setAutoDefault(false);
    return button;
  }
  if (kind == u"list" || kind == u"combo") {
    auto* combo = new QComboBox;
    combo->addItems(texts);
    combo->setEditable(kind == u"combo");
    combo->setInsertPolicy(QComboBox::NoInsert);  // dialogs look up what was chosen by its number
    return combo;
  }
  if (kind == u"listbox") {
    auto* list = new QListWidget;
    list->addItems(texts);
    return list;
  }
  if (kind == u"table" || kind == u"tree") return makeTable(texts, kind == u"tree");
  if (kind == u"slider") {
    auto* slider = new QSlider(Qt::Horizontal);
    slider->setRange(options.value("min", "0").toInt(), options.value("max", "100").toInt());
    return slider;
  }
  if (kind == u"bar") return new QProgressBar;
  if (kind == u"picture") {
    auto* label = new QLabel;
    const int size = options.value("size", "32").toInt();
    if (!caption.isEmpty()) label->setPixmap(themedIcon(caption).pixmap(size));
    label->setAlignment(Qt::AlignCenter);
    return label;
  }
  if (kind == u"line") {
    auto* line = new QFrame;
    line->setFrameShape(QFrame::HLine);
    line->setFrameShadow(QFrame::Sunken);
    return line;
  }
  const auto own = registeredKinds().constFind(kind);
  if (own == registeredKinds().cend())
    qFatal("form %s: there is no control of the kind %s", qPrintable(form_.name_), qPrintable(kind));
  return (*own)();
}

// The buttons of a set are numbered in their order, unless their names are numbers; that is what a bound integer holds.
QWidget* FormBuilder::makeRadio(const QString& name, const QString& caption) {
  auto* radio = new QRadioButton(caption);
  // A reference, so that a new set is entered in the form. The first button, say radio:Range.All,
  // gets the number 0, as the size is taken before the button is added, and the third gets 2;
  // radio:Depth.8 gets 8.
  QButtonGroup*& set = form_.sets_[name.section(u'.', 0, 0)];
  if (!set) set = new QButtonGroup(&window_);
  bool named = false;
  const int number = name.section(u'.', 1).toInt(&named);
  set->addButton(radio, named ? number : static_cast<int>(set->buttons().size()));
  return radio;
}

void FormBuilder::applyOptions(QWidget& widget, const QHash<QString, QString>& options) {
  const QFontMetrics metrics = window_.fontMetrics();
  if (options.contains("width")) widget.setMinimumWidth(metrics.averageCharWidth() * options["width"].toInt());
  if (options.contains("rows")) {
    const int rows = options["rows"].toInt();
    // With rows=4 and a line spacing of 16 this is 74 pixels: 64 for the lines and 10 more.
    widget.setMinimumHeight(metrics.lineSpacing() * rows + 10);
  }
  if (options.contains("tip")) widget.setToolTip(options["tip"]);
  if (options.contains("name")) widget.setAccessibleName(options["name"]);
  if (options.contains("box")) widget.setProperty("box", options["box"]);
  if (options.contains("stretch")) widget.setProperty("stretch", true);
  // The Qt property that edit, memo and number fields have in common; FieldCommands asks for it to
  // disable Cut and Paste.
  if (options.contains("readonly")) widget.setProperty("readOnly", true);
}

void FormBuilder::remember(const QString& name, QWidget* widget) {
  if (name.isEmpty()) return;
  if (form_.items_.contains(name))
    qFatal("form %s has two controls named %s", qPrintable(form_.name_), qPrintable(name));
  widget->setObjectName(name);
  form_.items_.insert(name, widget);
}
