/*
 * Keeps what was typed into a combo box in the profile: saving puts the current text first, drops
 * its older copy and lets at most twenty entries remain, which loading then offers again.
 */
#include "utils/combohistory.h"

#include <QComboBox>

#include "platform/profile.h"

void LoadComboHistory(QComboBox& box, const char* key) {
  box.setInsertPolicy(QComboBox::NoInsert);
  box.setCompleter(nullptr);  // it would write another word's case
  box.addItems(profile().value(key).toStringList());
}

void SaveComboHistory(QComboBox& box, const char* key) {
  constexpr int kMost = 20;
  const QString text = box.currentText();
  QStringList history{text};
  for (int i = 0; i < box.count(); ++i) {
    if (box.itemText(i) != text && history.size() < kMost) history << box.itemText(i);
  }
  box.clear();
  box.addItems(history);
  profile().setValue(key, history);
}
