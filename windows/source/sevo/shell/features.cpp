#include "sevo/shell/features.h"

#define FEATURE(Add)     \
  void Add(CMainFrame&); \
  Add(frame)

// The only list. Whoever stands first is asked first for a command, and has the first tabs among the panes.
void AddFeatures(CMainFrame& frame) {
  FEATURE(AddPages);
  FEATURE(AddComments);
  FEATURE(AddObjects);
  FEATURE(AddText);
  FEATURE(AddFind);
  FEATURE(AddFonts);
  FEATURE(AddFields);
  FEATURE(AddLinks);
  FEATURE(AddExport);
  FEATURE(AddScan);
  FEATURE(AddArchive);
  FEATURE(AddStamping);
  FEATURE(AddPortfolio);
  FEATURE(AddSigning);
  FEATURE(AddCompare);
  FEATURE(AddTranslate);
}
