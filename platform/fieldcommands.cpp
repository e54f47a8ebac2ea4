#include "platform/fieldcommands.h"

#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QLineEdit>
#include <QMimeData>

FieldCommands::FieldCommands() {
  using Me = FieldCommands;
  Command(57635, nullptr, &Me::OnCut, &Me::OnUpdate);
  Command(57634, nullptr, &Me::OnCopy, &Me::OnUpdate);
  Command(57637, nullptr, &Me::OnPaste, &Me::OnUpdate);
  Command(4723, nullptr, &Me::OnPaste, &Me::OnUpdate);
  Command(3203, nullptr, &Me::OnSelectAll, &Me::OnUpdate);
  Command(3059, nullptr, &Me::OnSelectNone, &Me::OnUpdate);
}

QLineEdit* FieldCommands::GetField() {
  QWidget* widget = QApplication::focusWidget();
  if (const auto* list = qobject_cast<QComboBox*>(widget)) return list->lineEdit();
  return qobject_cast<QLineEdit*>(widget);
}

void FieldCommands::OnUpdate(CCmdUI& ui) {
  const QLineEdit* field = GetField();
  if (!field) return ui.Enable(false);
  const QMimeData* copied = QApplication::clipboard()->mimeData();  // to fetch the text itself could take long
  switch (ui.m_nID) {
    case 57635:
      return ui.Enable(field->hasSelectedText() && !field->isReadOnly());
    case 57637:
    case 4723:
      return ui.Enable(!field->isReadOnly() && copied && copied->hasText());
    case 3203:
      return ui.Enable(!field->text().isEmpty());
    default:
      return ui.Enable(field->hasSelectedText());
  }
}

void FieldCommands::OnCut() {
  GetField()->cut();
}

void FieldCommands::OnCopy() {
  GetField()->copy();
}

void FieldCommands::OnPaste() {
  GetField()->paste();
}

void FieldCommands::OnSelectAll() {
  GetField()->selectAll();
}

void FieldCommands::OnSelectNone() {
  GetField()->deselect();
}
