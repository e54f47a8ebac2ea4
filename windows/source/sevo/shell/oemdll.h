// The customisation library of an edition, or its absence. Every question to it has an answer (see oemplugin.h), so
// callers test for OEM_HANDLED and otherwise do what they do without a library.
#pragma once

#include <QLibrary>

#include "sevo/shell/oemplugin.h"

struct BarLists;

class OEMDLL {
 public:
  /// Looks for "PRODUCTSup.so" in `folder`. The program under its own name has no library and looks for none.
  OEMDLL(const QString& folder, const QString& product);
  ~OEMDLL();
  OEMDLL(const OEMDLL&) = delete;
  OEMDLL& operator=(const OEMDLL&) = delete;

  /// An edition without its library must not run.
  bool IsMissing() const { return active_ && !library_.isLoaded(); }
  bool IsLoaded() const { return library_.isLoaded(); }
  OEMMainFrameOD& GetMainFrameOD() { return *hooks_; }

  // Names and lists keep what they hold when the library has nothing to say.
  int GetCompanyName(QString& name);
  int GetProductFile(QString& name);
  int InsertMenu(QMenuBar& menus);
  int ProcessMenuItem(QWidget& frame, int command, const QString& language);
  int AdjustToolbarDocks(BarLists& bars);
  int CreateToolbars(QMainWindow& frame, bool first);
  int HasThumbnailToolbar();
  int GetVisualManager(QStyle*& style);
  int SetAppName(QString& name);
  int GetAppBitmap(QPixmap& picture);
  int GetInstalledProductName(QString& name);
  int GetTranslationKey(QString& key);

 private:
  template <class Entry, class... Arguments>
  int call(const char* name, Arguments... arguments);

  bool active_;
  QLibrary library_;
  OEMMainFrameOD own_;
  OEMMainFrameOD* hooks_ = &own_;
};

/// By which a maker tells computers apart. It means nothing to anybody else.
QString GetComputerNumber();

/// The library of this program. Before LoadOEMDLL there is none.
OEMDLL& GetOEMDLL();
void LoadOEMDLL(const QString& folder, const QString& product);
