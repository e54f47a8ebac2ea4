/*
 * Passes questions about the edition to an optional library, whose functions are found by name at
 * each call. The methods give back the library's answer code, and the ones that fetch a text into
 * a buffer change the caller's string only when that code is OEM_HANDLED. One object serves the
 * whole program; LoadOEMDLL replaces it, so a reference from GetOEMDLL must not be kept across
 * that call.
 */
#include "sevo/shell/oemdll.h"

#include <QMessageAuthenticationCode>
#include <QSysInfo>
#include <memory>

#include "platform/frame.h"
#include "sevo/shell/oemplugin.h"
#include "utils/appservices.h"

namespace {

// Starts with the product's own name, which makes the object inactive; so there is an object to
// ask even before LoadOEMDLL.
std::unique_ptr<OEMDLL>& theLibrary() {
  static auto library = std::make_unique<OEMDLL>(QString(), QString::fromLatin1(kProductName));
  return library;
}

}  // namespace

// A product name that contains kProductName loads nothing. Otherwise folder /opt/app and product
// Foo lead to /opt/app/FooSup.so. If loading fails, the object stays active, and calls answer
// OEM_MISSING.
OEMDLL::OEMDLL(const QString& folder, const QString& product)
    : active_(!product.contains(QLatin1String(kProductName))) {
  if (!active_) return;
  // With its whole path: a library of that name elsewhere on the system is none of ours.
  library_.setFileName(QStringLiteral("%1/%2Sup.so").arg(folder, product));
  if (!library_.load()) return;
  OEMMainFrameOD* hooks = nullptr;
  if (call<decltype(::OEMMainFrameODSet)>("OEMMainFrameODSet", &hooks) == OEM_HANDLED && hooks) hooks_ = hooks;
}

OEMDLL::~OEMDLL() {
  if (library_.isLoaded()) library_.unload();
}

// OEM_NONE means inactive, or that the library lacks this function; OEM_MISSING means that a
// library was wanted but is not loaded. The cast is unchecked, so the declared type has to match
// what the library exports.
template <class Entry, class... Arguments>
int OEMDLL::call(const char* name, Arguments... arguments) {
  if (!active_) return OEM_NONE;
  if (!library_.isLoaded()) return OEM_MISSING;
  auto* entry = reinterpret_cast<Entry*>(library_.resolve(name));
  return entry ? entry(arguments...) : OEM_NONE;
}

// The last element is set to zero after the call, so the text ends within the buffer even if the
// library filled all 64; at most 63 are used.
int OEMDLL::GetCompanyName(QString& name) {
  char16_t text[64] = {};
  const int answer = call<decltype(::OEMCompanyName)>("OEMCompanyName", text, 64);
  text[63] = 0;
  if (answer == OEM_HANDLED) name = QString::fromUtf16(text);
  return answer;
}

int OEMDLL::GetProductFile(QString& name) {
  char text[32] = {};
  const int answer = call<decltype(::OEMProductFile)>("OEMProductFile", text, 32);
  text[31] = 0;
  if (answer == OEM_HANDLED) name = QString::fromUtf8(text);
  return answer;
}

int OEMDLL::InsertMenu(QMenuBar& menus) {
  return call<decltype(::OEMInsertMenu)>("OEMInsertMenu", &menus, static_cast<int>(OEM_FIRST_COMMAND));
}

// The language code lives only until this returns, so the library must copy it if it needs it
// longer.
int OEMDLL::ProcessMenuItem(QWidget& frame, int command, const QString& language) {
  const QByteArray code = language.toLatin1();
  return call<decltype(::OEMProcessMenuItem)>("OEMProcessMenuItem", &frame, command,
                                              static_cast<int>(OEM_FIRST_COMMAND), code.constData());
}

int OEMDLL::AdjustToolbarDocks(BarLists& bars) {
  return call<decltype(::OEMAdjustToolbarDocks)>("OEMAdjustToolbarDocks", &bars.top, &bars.bottom, &bars.hidden);
}

int OEMDLL::CreateToolbars(QMainWindow& frame, bool first) {
  return call<decltype(::OEMMainFrameCreateToolbars)>("OEMMainFrameCreateToolbars", &frame, first ? 1 : 0);
}

int OEMDLL::HasThumbnailToolbar() {
  return call<decltype(::OEMThumbnailToolbar)>("OEMThumbnailToolbar");
}

int OEMDLL::GetVisualManager(QStyle*& style) {
  return call<decltype(::OEMVisualManager)>("OEMVisualManager", &style);
}

int OEMDLL::SetAppName(QString& name) {
  return call<decltype(::OEMSetAppName)>("OEMSetAppName", &name);
}

int OEMDLL::GetAppBitmap(QPixmap& picture) {
  return call<decltype(::OEMGetAppBitmap)>("OEMGetAppBitmap", &picture);
}

int OEMDLL::GetInstalledProductName(QString& name) {
  return call<decltype(::OEMInstalledProductName)>("OEMInstalledProductName", &name);
}

// A key of UUID is a request for one per computer: it becomes UUID, a hyphen and the 64 hex digits
// of GetComputerNumber.
int OEMDLL::GetTranslationKey(QString& key) {
  const int answer = call<decltype(::OEMGetOEMTransAPIKey)>("OEMGetOEMTransAPIKey", &key);
  if (answer == OEM_HANDLED && key == u"UUID") key += u'-' + GetComputerNumber();
  return answer;
}

// The machine's id is the key and the product name the message, so the number differs between
// products on one computer. Changing either input changes the translation keys built from it.
QString GetComputerNumber() {
  const QByteArray number = QMessageAuthenticationCode::hash(GetProductName().toUtf8(), QSysInfo::machineUniqueId(),
                                                             QCryptographicHash::Sha256);
  return QString::fromLatin1(number.toHex());
}

OEMDLL& GetOEMDLL() {
  return *theLibrary();
}

// The new library is loaded before the old object is destroyed and unloads its own.
void LoadOEMDLL(const QString& folder, const QString& product) {
  theLibrary() = std::make_unique<OEMDLL>(folder, product);
}
