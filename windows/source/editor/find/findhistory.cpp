/*
 * Loads and saves the text lists of search fields, so that the box and the profile hold the same
 * entries.
 */
#include "editor/find/findhistory.h"

#include <QComboBox>

#include "platform/profile.h"

void LoadHistory(QComboBox& list, const char* key) {
  list.setInsertPolicy(QComboBox::NoInsert);
  list.setCompleter(nullptr);  // it would write another word's case
  list.addItems(profile().value(key).toStringList());
  list.setEditText({});
}

void RememberText(QComboBox& list, const char* key) {
  constexpr int kMost = 20;
  const QString text = list.currentText();
  QStringList history{text};
  for (int i = 0; i < list.count(); ++i) {
    // The present text already counts, so at most 19 older ones follow it.
    if (list.itemText(i) != text && history.size() < kMost) history << list.itemText(i);
  }
  list.clear();
  list.addItems(history);
  profile().setValue(key, history);
}
