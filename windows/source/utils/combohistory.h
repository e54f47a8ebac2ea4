// Lists with an edit part that offer what was typed there before, the newest first.
#pragma once

class QComboBox;

/// Fills the list with what the profile remembers under the key.
void LoadComboHistory(QComboBox& box, const char* key);
/// Puts the text of the edit part at the top of the list, and remembers that.
void SaveComboHistory(QComboBox& box, const char* key);
