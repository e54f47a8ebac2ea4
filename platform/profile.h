// What the program remembers between two starts, by section and key: places of windows, last values of dialogs,
// recent files. One ini file for each user.
#pragma once

#include <QSettings>

QSettings& profile();

/// Under which names it is kept; to be called before anything is read.
void SetRegistryKey(const QString& company, const QString& product);
