// The preferences. They count from the moment the sheet is closed with OK.
#pragma once

class CMainFrame;

void ShowPreferences(CMainFrame& frame);
