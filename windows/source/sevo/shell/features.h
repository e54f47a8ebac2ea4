// What users can do with the editor lies in the folders under editor/. Each brings its panes, tools and commands to the
// frame, which knows none of them.
#pragma once

class CMainFrame;

void AddFeatures(CMainFrame& frame);
