#include "sevo/shell/aboutdlg.h"

#include <QLabel>
#include <QUrl>

#include "dkd/document/dksettings.h"
#include "platform/resource.h"
#include "sevo/document/restrictions.h"
#include "sevo/shell/oemdll.h"
#include "utils/appservices.h"

AboutDlg::AboutDlg(QWidget* parent) : CDialog("About", parent) {
  setWindowTitle(windowTitle().replace(QLatin1String(kProductName), GetApplicationTitle()));
  auto* name = Item<QLabel>("name");
  QFont large = name->font();
  large.setPointSizeF(large.pointSizeF() * 1.6);
  name->setFont(large);
  // Only the program under its own name gets the longer, translated title; an edition's title is
  // shown as it is.
  name->setText(GetApplicationTitle() == QLatin1String(kProductName) ? translated("Dovra PDF Editor")
                                                                     : GetApplicationTitle());
  QPixmap picture;
  // Unless the library supplies a picture, the label keeps what it has.
  if (GetOEMDLL().GetAppBitmap(picture) == OEM_HANDLED) Item<QLabel>("picture")->setPixmap(picture);
  name->setAlignment(Qt::AlignCenter);
  const QString message = GetRestrictions().GetText("AboutMessage");
  auto* version = Item<QLabel>("version");
  version->setAlignment(Qt::AlignCenter);
  QString text =
      translated("Version %1").arg(kProductVersion) + u' ' + QString::fromStdString(dkSettings().appPlatform);
  if (GetRestrictions().IsNewFeatureEnabled("OnBidi")) text += QStringLiteral(" ( BIDI )");
  version->setText(message.isEmpty() ? text : text + u'\n' + message);
  // Strict parsing leaves a malformed address without a scheme, so the link is hidden below just
  // as it is for an empty one.
  const QUrl address(GetRestrictions().GetText("URL"), QUrl::StrictMode);
  auto* link = Item<QLabel>("link");
  link->setVisible(address.scheme().startsWith(u"http"));
  link->setTextFormat(Qt::RichText);
  // The label reads this as rich text, so address and host are escaped to keep characters such as
  // & from being taken for markup.
  link->setText(QStringLiteral("<a href=\"%1\">%2</a>")
                    .arg(QString::fromLatin1(address.toEncoded()).toHtmlEscaped(), address.host().toHtmlEscaped()));
  link->setOpenExternalLinks(true);
  const QString copyright = GetRestrictions().GetText("Copyright");
  Item<QLabel>("copyright")->setVisible(!copyright.isEmpty());
  Item<QLabel>("copyright")->setText(copyright);
  for (const char* each : {"link", "copyright"}) Item<QLabel>(each)->setAlignment(Qt::AlignCenter);
}
