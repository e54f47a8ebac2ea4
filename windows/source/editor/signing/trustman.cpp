/*
 * Shows two groups of trusted certificates as rows on two tabs and lets the user add, delete and
 * update them. The constructor copies the certificates from the document's trust into the rows;
 * adding and deleting then touch rows alone, and OnOK writes all rows back in one ChangeTrust
 * call. The update from the web goes through ChangeTrust as well, but at once and without touching
 * the rows. In both cases a result other than 0 means failure and leaves the dialog open.
 */
#include "editor/signing/trustman.h"

#include <QDateTime>
#include <QHeaderView>
#include <QLabel>
#include <QLocale>
#include <QTabWidget>
#include <QTreeWidget>

#include "dkd/security/dktrustupdate.h"
#include "editor/signing/signingcommands.h"
#include "platform/resource.h"
#include "sevo/document/docsignatures.h"
#include "sevo/document/restrictions.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/progress.h"

// The role under which column 0 of a row keeps the certificate's full bytes. They tell duplicates
// apart and are what OnOK stores; the visible texts are for reading only.
static constexpr int kDer = Qt::UserRole;

static DKTrustAddresses addresses() {
  const auto text = [](const char* element) { return GetRestrictions().GetText(element).toStdString(); };
  return {text("TrustListURL"), text("EuropeanTrustListURL"), text("RevocationListURL"), text("TrustListPublishers")};
}

CDigitalSigTrustMan::CDigitalSigTrustMan(DocSignatures& signatures, QWidget* parent)
    : CDialog("TrustedCertificates", parent),
      signatures_(signatures),
      lists_{{Item<QTreeWidget>("anchors"), DKTrustGroup::UserAnchor},
             {Item<QTreeWidget>("selfSigned"), DKTrustGroup::UserSelfSigned}} {
  // The order of lists_ has to match the order of the tabs, because current() uses the tab's index
  // to pick the list.
  for (const List& list : lists_) {
    for (const DKCertificate& each : signatures.GetTrust().List(list.group)) add(list, each);
    QHeaderView* columns = list.rows->header();
    columns->setStretchLastSection(false);
    // This sets the mode of all columns, so the stretching of column 0 has to come after it.
    columns->setSectionResizeMode(QHeaderView::ResizeToContents);
    columns->setSectionResizeMode(0, QHeaderView::Stretch);
    list.rows->setSelectionMode(QAbstractItemView::ExtendedSelection);
    connect(list.rows, &QTreeWidget::itemSelectionChanged, this, [this] { updateButtons(); });
  }
  connect(Item<QTabWidget>("lists"), &QTabWidget::currentChanged, this, [this] { updateButtons(); });
  OnUser("add", [this] { addFile(); });
  OnUser("delete", [this] { removeSelected(); });
  OnUser("update", [this] { updateLists(); });
  const DKTrustAddresses from = addresses();
  // The button shows only if at least one list has an address; a text for the publishers alone
  // does not bring it up.
  item("update")->setVisible(!from.trustList.empty() || !from.europeanList.empty() || !from.revoked.empty());
  showTime();
  updateButtons();
}

const CDigitalSigTrustMan::List& CDigitalSigTrustMan::current() const {
  return lists_[Item<QTabWidget>("lists")->currentIndex()];
}

void CDigitalSigTrustMan::updateButtons() {
  Enable({"delete"}, !current().rows->selectedItems().isEmpty());
}

// False when it is there already.
bool CDigitalSigTrustMan::add(const List& list, const DKCertificate& certificate) {
  const QByteArray der = QByteArray::fromStdString(certificate.der);
  // Compares whole certificates, not names: a renewed certificate with the same name and issuer
  // gets a row of its own.
  for (int i = 0; i < list.rows->topLevelItemCount(); ++i) {
    if (list.rows->topLevelItem(i)->data(0, kDer).toByteArray() == der) return false;
  }
  auto* row = new QTreeWidgetItem(list.rows, {QString::fromStdU16String(certificate.name),
                                              QString::fromStdU16String(certificate.issuer), dateText(certificate.to)});
  row->setData(0, kDer, der);
  return true;
}

void CDigitalSigTrustMan::addFile() {
  const QString path = askOpenFileFrom(kCertificateFolder, this, translated("Select a certificate to add as a trusted certificate"),
                                   translated("Trusted Certificate (*.cer *.crt *.pem *.p7c)"));
  if (path.isEmpty()) return;
  // The file is read into a trust object of its own, so a file that cannot be read changes neither
  // the rows nor the document's trust.
  SignatureTrust file;
  if (file.AddFile(path.toStdString(), current().group))
    return showErrorMessage(translated("Could not parse \"%1\" as a trusted certificate").arg(path));
  int added = 0;
  // Each new row counts 1 and each known one 0. A file with three certificates of which two are
  // listed gives 1 and no message; only a file that brings nothing new is reported.
  for (const DKCertificate& each : file.List(current().group)) added += add(current(), each);
  if (!added) showMessage(translated("Certificate is already in this trust list!"));
}

void CDigitalSigTrustMan::removeSelected() {
  // Deleting an item takes it out of its tree. selectedItems() returns a list of its own, so it
  // stays whole while the rows go.
  qDeleteAll(current().rows->selectedItems());
}

void CDigitalSigTrustMan::showTime() {
  // A time of 0 means that there was no update yet, and the label stays empty instead of showing
  // 1970.
  const std::int64_t time = signatures_.GetTrust().updated;
  const QDateTime at = QDateTime::fromSecsSinceEpoch(time);
  const QString text = translated("Adobe and european trusted certificates last updated %1 at %2")
                           .arg(QLocale().toString(at.date(), QLocale::ShortFormat),
                                QLocale().toString(at.time(), QLocale::ShortFormat));
  Item<QLabel>("updated")->setText(time ? text : QString());
}

void CDigitalSigTrustMan::updateLists() {
  int error = 0;
  {
    // The inner block closes the progress window before a message or the new time appears.
    CProgressDialog progress(translated("Updating trusted certificates"), this);
    error = signatures_.ChangeTrust(
        [&](SignatureTrust& trust) { return dkTrustUpdate(trust, addresses(), &progress.progress()); });
  }
  if (error) return showErrorMessage(translated("Could not update trusted root certificates from the web!"));
  showTime();
}

void CDigitalSigTrustMan::OnOK() {
  const int error = signatures_.ChangeTrust([this](SignatureTrust& trust) {
    for (const List& list : lists_) {
      // The group is emptied first and then filled from the rows; without that, deleted rows would
      // stay trusted.
      trust.Remove(list.group);
      for (int i = 0; i < list.rows->topLevelItemCount(); ++i)
        trust.Add(list.rows->topLevelItem(i)->data(0, kDer).toByteArray().toStdString(), list.group);
    }
    return 0;
  });
  if (error) return showErrorMessage(translated("The trusted certificates could not be stored."));
  End(Accepted);
}
