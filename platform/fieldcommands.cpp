/*
 * Routes the editing commands of menus and toolbar to the text field that has the focus. The
 * constructor registers a handler for each command and one shared OnUpdate(), which decides
 * whether the command is available. GetField() looks for the field anew at each call, so nothing
 * but beforeMenu is kept in between. Handlers call slots of the field by name where both kinds of
 * fields have them.
 */
#include "platform/fieldcommands.h"
#include "commandnames.h"

#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QLineEdit>
#include <QMenuBar>
#include <QMimeData>
#include <QPlainTextEdit>
#include <QPointer>

// Becomes null by itself when the widget is deleted while the menu is open.
static QPointer<QWidget> beforeMenu;

FieldCommands::FieldCommands() {
  using Me = FieldCommands;
  QObject::connect(qApp, &QApplication::focusChanged, qApp, [](QWidget* before, QWidget* now) {
    if (qobject_cast<QMenuBar*>(now)) beforeMenu = before;
  });
  Command(Cmd::Cut, &Me::OnCut, &Me::OnUpdate);
  Command(Cmd::Copy, &Me::OnCopy, &Me::OnUpdate);
  Command(Cmd::Paste, &Me::OnPaste, &Me::OnUpdate);
  // Both kinds of fields insert what is pasted as plain text, so the two commands can share a
  // handler.
  Command(Cmd::PasteAsPlainText, &Me::OnPaste, &Me::OnUpdate);
  Command(Cmd::SelectAll, &Me::OnSelectAll, &Me::OnUpdate);
  Command(Cmd::SelectNone, &Me::OnSelectNone, &Me::OnUpdate);
}

// The menu bar takes the focus when it is opened by keys; its commands are for the field that had it.
QWidget* FieldCommands::GetField() {
  QWidget* widget = QApplication::focusWidget();
  if (qobject_cast<QMenuBar*>(widget)) widget = beforeMenu;
  // An editable combo box holds the focus for its inner line edit. lineEdit() is nullptr for one
  // that can't be edited, which counts as no field.
  if (const auto* list = qobject_cast<QComboBox*>(widget)) return list->lineEdit();
  return qobject_cast<QLineEdit*>(widget) || qobject_cast<QPlainTextEdit*>(widget) ? widget : nullptr;
}

// Both kinds of fields have the same slots and properties for the most part, but no class in common.
static bool hasMarked(const QWidget* field) {
  const auto* line = qobject_cast<const QLineEdit*>(field);
  return line ? line->hasSelectedText() : static_cast<const QPlainTextEdit*>(field)->textCursor().hasSelection();
}

void FieldCommands::OnUpdate(CCmdUI& ui) {
  const QWidget* field = GetField();
  if (!field) return ui.Enable(false);
  const bool readOnly = field->property("readOnly").toBool();
  const QMimeData* copied = QApplication::clipboard()->mimeData();  // to fetch the text itself could take long
  switch (ui.m_nID) {
    case Cmd::Cut:
      return ui.Enable(hasMarked(field) && !readOnly);
    case Cmd::Paste:
    case Cmd::PasteAsPlainText:
      return ui.Enable(!readOnly && copied && copied->hasText());
    case Cmd::SelectAll:
      // A class without the property gives an empty text, so only the one that the field has
      // counts.
      return ui.Enable(!field->property("text").toString().isEmpty() ||
                       !field->property("plainText").toString().isEmpty());
    default:
      return ui.Enable(hasMarked(field));
  }
}

void FieldCommands::OnCut() {
  QMetaObject::invokeMethod(GetField(), "cut");
}

void FieldCommands::OnCopy() {
  QMetaObject::invokeMethod(GetField(), "copy");
}

void FieldCommands::OnPaste() {
  QMetaObject::invokeMethod(GetField(), "paste");
}

void FieldCommands::OnSelectAll() {
  QMetaObject::invokeMethod(GetField(), "selectAll");
}

void FieldCommands::OnSelectNone() {
  if (auto* line = qobject_cast<QLineEdit*>(GetField())) return line->deselect();
  auto* field = static_cast<QPlainTextEdit*>(GetField());
  // textCursor() returns a copy, so the field changes only when the cursor is set again.
  QTextCursor cursor = field->textCursor();
  cursor.clearSelection();
  field->setTextCursor(cursor);
}
