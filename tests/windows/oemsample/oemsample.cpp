// A small customisation library: a company with a menu of its own, its name in the title, and other toolbars.
#include <QMainWindow>
#include <QMenuBar>
#include <QPainter>
#include <QStyle>
#include <QStyleFactory>
#include <QToolBar>
#include <QWidget>
#include <cstring>

#include "sevo/shell/oemplugin.h"

namespace {

class Hooks : public OEMMainFrameOD {
 public:
  bool OnStarted(QWidget& frame) override {
    frame.setProperty("sampleStarted", true);
    return true;
  }
  void OnUpdateFrameTitle(QWidget&, QString& title) override { title += " (trial)"; }
  void OnDrawBackground(QPainter& painter, const QRect& area) override { painter.fillRect(area, Qt::darkCyan); }
  void OnZoomChanged(QWidget& frame, double zoom) override { frame.setProperty("sampleZoom", zoom); }
  void OnSelectionChanged(QWidget& frame, OEMSelection selection) override {
    frame.setProperty("sampleSelection", selection);
  }
  void OnShowPopupMenu(QMenu& menu) override {
    if (menu.objectName() == u"page" && menu.actions().constLast()->data().toInt() != OEM_FIRST_HOOK)
      menu.addAction("Send to Sample")->setData(OEM_FIRST_HOOK);
  }
  void OnCommand(QWidget& frame, int command) override { frame.setProperty("sampleCommand", command); }
};

}  // namespace

int OEMCompanyName(char16_t* name, int size) {
  const QString company = QStringLiteral("Sample Works");
  if (company.size() >= size) return OEM_NONE;
  std::memcpy(name, company.utf16(), static_cast<std::size_t>(company.size() + 1) * sizeof(char16_t));
  return OEM_HANDLED;
}

int OEMSetAppName(QString* name) {
  *name = "Sample Editor";
  return OEM_HANDLED;
}

int OEMInsertMenu(QMenuBar* menus, int first) {
  QMenu* menu = menus->addMenu("&Sample");
  menu->addAction("First")->setData(first);
  menu->addAction("Second")->setData(first + 1);
  return OEM_HANDLED;
}

int OEMProcessMenuItem(QWidget* frame, int command, int first, const char* language) {
  frame->setProperty("sampleCommand", QStringLiteral("%1 %2").arg(command - first).arg(language));
  return OEM_HANDLED;
}

int OEMAdjustToolbarDocks(QString* top, QString* bottom, QString* hidden) {
  *top = "StdBar, Unknown, ToolBar\nTextFormatBar";
  *bottom = "NavBar";
  *hidden = "TextFormatBar";
  return OEM_HANDLED;
}

int OEMMainFrameCreateToolbars(QMainWindow* frame, int first) {
  if (!first) return OEM_NONE;
  frame->addToolBar("Sample")->setObjectName("SampleBar");
  return OEM_NONE;
}

int OEMThumbnailToolbar() {
  return OEM_HANDLED;
}

int OEMVisualManager(QStyle** style) {
  *style = QStyleFactory::create("Fusion");
  (*style)->setProperty("sample", true);
  return OEM_HANDLED;
}

int OEMInstalledProductName(QString* name) {
  *name = "Sample 7";
  return OEM_HANDLED;
}

int OEMGetOEMTransAPIKey(QString* key) {
  *key = "UUID";
  return OEM_HANDLED;
}

int OEMMainFrameODSet(OEMMainFrameOD** hooks) {
  static Hooks own;
  *hooks = &own;
  return OEM_HANDLED;
}
