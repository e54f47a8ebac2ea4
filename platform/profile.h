// What the program remembers between two starts, by section and key: places of windows, last values of dialogs,
// recent files. One ini file for each user.
#pragma once

#include <QSettings>

QSettings& profile();
