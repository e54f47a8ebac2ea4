// What a customisation library can change in an edition that is made for another firm.
//
// The program is the same; the library "PRODUCTSup.so" lies beside it. It exports any of the functions below with C
// linkage. Each answers OEM_HANDLED when it did what it was asked for; with any other answer the
// program goes on as it would without it. The program only looks these names up; it never links against them.
#pragma once

#include <QColor>
#include <QString>

class QMainWindow;
class QMenu;
class QMenuBar;
class QPainter;
class QPixmap;
class QRect;
class QStyle;
class QWidget;

enum OEMAnswer {
  OEM_NONE = 0,     ///< the program's own way holds
  OEM_MISSING = 1,  ///< the edition needs a library, and it could not be loaded
  OEM_HANDLED = 2
};

/// The commands that a library can have: those of its menu items, and those that its hooks add to context menus.
enum OEMCommands { OEM_FIRST_COMMAND = 30000, OEM_LAST_COMMAND = 30200, OEM_FIRST_HOOK = 50000, OEM_LAST_HOOK = 55000 };

/// What the user can act on.
enum OEMSelection { OEM_NO_SELECTION = 0, OEM_TEXTS = 1, OEM_TYPING = 3, OEM_OBJECTS = 5 };

/// Hooks of the main window. A library derives its own and overrides what it wants to know or to change.
class OEMMainFrameOD {
 public:
  virtual ~OEMMainFrameOD() = default;

  /// The window stands and the first document is open. False ends the program.
  virtual bool OnStarted(QWidget& /*frame*/) { return true; }
  virtual void OnDocumentOpened(const QString& /*path*/) {}
  virtual void OnDocumentClosed() {}
  /// The window gets a new title, which can be changed.
  virtual void OnUpdateFrameTitle(QWidget& /*frame*/, QString& /*title*/) {}
  /// Paints the ground that pages lie on, before they are painted.
  virtual void OnDrawBackground(QPainter& /*painter*/, const QRect& /*area*/) {}
  /// Pages are shown at another size; 1 is their own.
  virtual void OnZoomChanged(QWidget& /*frame*/, double /*zoom*/) {}
  virtual void OnSelectionChanged(QWidget& /*frame*/, OEMSelection /*selection*/) {}
  /// Before a menu is shown. The library can add actions whose data is a number from OEM_FIRST_HOOK on; OnCommand gets
  /// them.
  virtual void OnShowPopupMenu(QMenu& /*menu*/) {}
  virtual void OnCommand(QWidget& /*frame*/, int /*command*/) {}
  virtual bool IsCommandEnabled(int /*command*/) { return true; }
  /// What the user has selected, or draws next, is filled and outlined with other colours; invalid ones for none, and
  /// for several that differ.
  virtual void OnColoursChanged(QWidget& /*frame*/, const QColor& /*fill*/, const QColor& /*line*/) {}
  /// Whether a rectangle drawn with the object tool selects only what lies in it as a whole.
  virtual bool SelectsWholeObjects() { return true; }
};

extern "C" {

/// The name under which the user's settings are kept, in UTF-16 with its end.
Q_DECL_EXPORT int OEMCompanyName(char16_t* name, int size);
/// The file in the program's folder that is read in place of "product.xml".
Q_DECL_EXPORT int OEMProductFile(char* name, int size);
/// Adds menus and actions, or takes the program's menus away and puts others in their place. The data of an action is
/// its command, a number from `first` on.
Q_DECL_EXPORT int OEMInsertMenu(QMenuBar* menus, int first);
/// Carries out a command of the library. `language` is the short code of the interface language ("de").
Q_DECL_EXPORT int OEMProcessMenuItem(QWidget* frame, int command, int first, const char* language);
/// Changes which toolbars stand where: names separated by commas, a line for each row; the last list is of hidden ones.
Q_DECL_EXPORT int OEMAdjustToolbarDocks(QString* top, QString* bottom, QString* hidden);
/// Makes toolbars: with `first` before the program makes its own, which stay hidden when the answer is OEM_HANDLED, and
/// once more afterwards. Those that have an object name are found again where the user left them.
Q_DECL_EXPORT int OEMMainFrameCreateToolbars(QMainWindow* frame, int first);
/// With OEM_HANDLED the pane of thumbnails has buttons of its own.
Q_DECL_EXPORT int OEMThumbnailToolbar();
/// The key for the machine translation of the edition; "UUID" stands for one that each computer has of its own.
Q_DECL_EXPORT int OEMGetOEMTransAPIKey(QString* key);
/// The style that draws the controls. The program owns it.
Q_DECL_EXPORT int OEMVisualManager(QStyle** style);
/// The application's name in titles and messages.
Q_DECL_EXPORT int OEMSetAppName(QString* name);
/// The picture of the about box.
Q_DECL_EXPORT int OEMGetAppBitmap(QPixmap* picture);
/// The product's name in requests for newer versions, where it isn't the name of the program.
Q_DECL_EXPORT int OEMInstalledProductName(QString* name);
/// Hooks that live as long as the library.
Q_DECL_EXPORT int OEMMainFrameODSet(OEMMainFrameOD** hooks);
}
