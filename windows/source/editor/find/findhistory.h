// Lists of texts that were looked for, the newest first.
#pragma once

class QComboBox;

/// Fills a list with what the profile remembers under a key, and leaves its text empty.
void LoadHistory(QComboBox& list, const char* key);
/// Puts the present text on top of the list and into the profile.
void RememberText(QComboBox& list, const char* key);
