// The preferences. They count from the moment the sheet is closed with OK.
#pragma once

#include <QString>

class CMainFrame;

/// Begins with the page of this form ("PrefsSaving"), else with the one that was shown last.
void ShowPreferences(CMainFrame& frame, const QString& first = {});
