#include "platform/style.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QMenu>
#include <QScreen>
#include <QStyleOption>
#include <algorithm>

#include "platform/icons.h"

namespace {

// Fusion derives its outlines from the window colour and makes them darker, which hides them on dark backgrounds.
// While one of these lives, the option claims a lighter window colour. Controls are drawn out of parts, which find that
// colour in their option already.
int outlines = 0;

template <class Option>
class VisibleOutline {
 public:
  VisibleOutline(const Option* option, bool wanted, int lighter = 260)
      : option_(const_cast<Option*>(option)), palette_(option->palette), wanted_(wanted) {
    const QColor window = palette_.window().color();
    if (!wanted_ || outlines++ > 0 || window.lightness() >= 128) return;
    option_->palette.setColor(QPalette::Window, window.lighter(lighter));
  }
  ~VisibleOutline() {
    if (wanted_) --outlines;
    option_->palette = palette_;
  }
  VisibleOutline(const VisibleOutline&) = delete;
  VisibleOutline& operator=(const VisibleOutline&) = delete;

 private:
  Option* option_;
  QPalette palette_;
  bool wanted_;
};

struct PaletteColours {
  QRgb window, base, alternate, button, text, faint, highlight, link, tip, tipText;
};
constexpr PaletteColours kLight{0xfff3f3f4, 0xffffffff, 0xfff7f7f8, 0xfff9f9fa, 0xff202124,
                                0xff9a9ca1, 0xff2f6fd6, 0xff1a5fc4, 0xff30323a, 0xfff4f4f6};
constexpr PaletteColours kDark{0xff2b2d31, 0xff212327, 0xff26282c, 0xff35373c, 0xffe6e7ea,
                               0xff7d8087, 0xff3d7be0, 0xff7aaefc, 0xff44474f, 0xfff4f4f6};

QPalette makePalette(const PaletteColours& c) {
  QPalette p(QColor::fromRgb(c.button), QColor::fromRgb(c.window));
  const auto set = [&p](QPalette::ColorRole role, QRgb colour) { p.setColor(role, QColor::fromRgb(colour)); };
  set(QPalette::Base, c.base);
  set(QPalette::AlternateBase, c.alternate);
  p.setColor(QPalette::Disabled, QPalette::Base, QColor::fromRgb(c.window));  // what is off looks off
  set(QPalette::Highlight, c.highlight);
  set(QPalette::HighlightedText, 0xffffffff);
  set(QPalette::Link, c.link);
  set(QPalette::ToolTipBase, c.tip);
  set(QPalette::ToolTipText, c.tipText);
  set(QPalette::PlaceholderText, c.faint);
  for (auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText}) {
    set(role, c.text);
    p.setColor(QPalette::Disabled, role, QColor::fromRgb(c.faint));
  }
  p.setColor(QPalette::Disabled, QPalette::Highlight, QColor::fromRgb(c.faint));
  return p;
}

constexpr char kPortal[] = "org.freedesktop.portal.Desktop";
constexpr char kPortalPath[] = "/org/freedesktop/portal/desktop";
constexpr char kPortalSettings[] = "org.freedesktop.portal.Settings";

// The desktop's answer to "dark or light?": 1 dark, 2 light, 0 no preference or no desktop that could say.
uint desktopColourScheme() {
  QDBusConnection bus = QDBusConnection::sessionBus();
  if (!bus.isConnected()) return 0;
  QDBusMessage question = QDBusMessage::createMethodCall(kPortal, kPortalPath, kPortalSettings, "Read");
  question << QStringLiteral("org.freedesktop.appearance") << QStringLiteral("color-scheme");
  const QDBusMessage answer = bus.call(question, QDBus::Block, 300);
  if (answer.type() != QDBusMessage::ReplyMessage || answer.arguments().isEmpty()) return 0;
  QVariant value = answer.arguments().first();
  while (value.canConvert<QDBusVariant>()) value = value.value<QDBusVariant>().variant();
  return value.toUInt();
}

Looks chosenLooks = Looks::Light;

void applyPalette() {
  const bool dark = chosenLooks == Looks::Dark || (chosenLooks == Looks::Desktop && desktopColourScheme() == 1);
  QApplication::setPalette(makePalette(dark ? kDark : kLight));
}

}  // namespace

CAppStyle::CAppStyle() : QProxyStyle(QStringLiteral("Fusion")) {}

void CAppStyle::drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                              const QWidget* widget) const {
  const bool outlined = element == PE_IndicatorCheckBox || element == PE_IndicatorRadioButton ||
                        element == PE_FrameLineEdit || element == PE_PanelLineEdit || element == PE_FrameGroupBox ||
                        element == PE_Frame;
  const VisibleOutline guard(option, outlined, element == PE_IndicatorRadioButton ? 420 : 260);
  QProxyStyle::drawPrimitive(element, option, painter, widget);
}

void CAppStyle::drawComplexControl(ComplexControl control, const QStyleOptionComplex* option, QPainter* painter,
                                   const QWidget* widget) const {
  const VisibleOutline guard(option, control == CC_SpinBox || control == CC_ComboBox);
  QProxyStyle::drawComplexControl(control, option, painter, widget);
}

// How high the entries of a menu may be for all of them to be seen below the menu bar.
static int heightOfEntries(const QMenu& menu) {
  constexpr int kAbove = 60, kSeparator = 6;  // pixels; the title and the menu bar
  int entries = 0, room = menu.screen()->availableGeometry().height() - kAbove;
  for (const QAction* each : menu.actions()) {
    if (!each->isVisible()) continue;
    each->isSeparator() ? room -= kSeparator : ++entries;
  }
  return room / std::max(entries, 1);
}

// Rows of lists and trees are high enough to be hit. Long menus get narrow ones on small screens.
QSize CAppStyle::sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& size,
                                  const QWidget* widget) const {
  constexpr int kAroundRow = 8;  // pixels
  QSize needed = QProxyStyle::sizeFromContents(type, option, size, widget);
  if (type == CT_ItemViewItem) needed.setHeight(std::max(needed.height(), option->fontMetrics.height() + kAroundRow));
  const auto* menu = type == CT_MenuItem ? qobject_cast<const QMenu*>(widget) : nullptr;
  const auto* entry = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
  if (menu && entry && entry->menuItemType != QStyleOptionMenuItem::Separator)
    needed.setHeight(std::min(needed.height(), std::max(heightOfEntries(*menu), entry->fontMetrics.height() + 1)));
  return needed;
}

QIcon CAppStyle::standardIcon(StandardPixmap icon, const QStyleOption* option, const QWidget* widget) const {
  // Qt's own pictures are files, whose readers cost a tenth of the start.
  if (icon == SP_TitleBarCloseButton || icon == SP_LineEditClearButton) return themedIcon("close");
  if (icon == SP_CommandLink) return themedIcon("forward");
  if (icon == SP_ToolBarHorizontalExtensionButton) return themedIcon("more");
  if (icon == SP_TitleBarNormalButton) return themedIcon("undock");
  return QProxyStyle::standardIcon(icon, option, widget);
}

int CAppStyle::styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                         QStyleHintReturn* result) const {
  // The shadow behind grey texts makes them look bold on dark menus.
  if (hint == SH_DialogButtonBox_ButtonsHaveIcons || hint == SH_EtchDisabledText) return 0;
  if (hint == SH_Slider_AbsoluteSetButtons) return Qt::LeftButton;  // a click beside the thumb brings it there
  return QProxyStyle::styleHint(hint, option, widget, result);
}

void applyLooks(Looks looks) {
  chosenLooks = looks;
  if (!dynamic_cast<CAppStyle*>(QApplication::style())) QApplication::setStyle(new CAppStyle);
  applyPalette();
}
