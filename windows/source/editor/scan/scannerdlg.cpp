/*
 * Fills the scanner dialogs and keeps their controls in step with a search that goes on while the
 * dialog is open. The constructor starts search(), the timer look_ polls it, and showDevices()
 * puts what was found in the list. update() then works out from the list, searching_ and ready_
 * what can be used, and OnOK() stores the choice, which showDevices() picks again next time.
 */
#include "editor/scan/scannerdlg.h"

#include <QComboBox>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>

#include "global/vnkerror.h"
#include "platform/profile.h"
#include "platform/resource.h"

namespace {

constexpr int kLookAgain = 100;  // milliseconds
// The number of a device changes when another one is plugged in.
const QString kDeviceName = QStringLiteral("CreateFromScannerDlg/Device Name"),
              kDeviceIndex = QStringLiteral("CreateFromScannerDlg/Device Index");

}  // namespace

ScannerDialog::ScannerDialog(const QString& form, QWidget* parent)
    : CDialog(form, parent), options_(*this, [this](bool ready) {
        // options_ is the last member of the class, so ready_ has its value before this can be
        // called.
        ready_ = ready;
        update();
      }) {
  Bind("source", source_, "CreateFromScannerDlg/Source Index");
  Bind("recognise", recognise_, "CreateFromScannerDlg/OCR Recognise Text");
  OnUser("recognise", [this] { options_.SetWanted(Item<QGroupBox>("recognise")->isChecked()); });
  if (!profile().value("CreateFromScannerDlg/OCR Recognise Text", true).toBool()) options_.SetWanted(false);
  connect(Item<QPushButton>("again"), &QPushButton::clicked, this, [this] { search(); });
  connect(&look_, &QTimer::timeout, this, [this] {
    if (!devices_.Poll()) return;
    look_.stop();
    searching_ = false;
    showDevices();
  });
  search();
}

void ScannerDialog::search() {
  searching_ = devices_.Start() == 0;
  if (searching_) look_.start(kLookAgain);
  Item<QLabel>("search")->setText(searching_ ? translated("Looking for scanners...")
                                             : translated("To use scanners, install the package %1").arg("sane-utils"));
  vnkErrorClear();
  update();
}

void ScannerDialog::showDevices() {
  auto* list = Item<QComboBox>("device");
  // Another search keeps what is chosen now; the first one, with the list still empty, takes the
  // stored name. It has to be read before clear().
  const QString before = list->count() > 0 ? list->currentData().toString() : profile().value(kDeviceName).toString();
  list->clear();
  for (const VNKScannerDevice& device : devices_.devices)
    list->addItem(QString::fromStdString(device.label), QString::fromStdString(device.name));
  // findData() gives -1 for a scanner that is gone, and then the first one is chosen.
  const int known = list->findData(before);
  if (list->count() > 0) list->setCurrentIndex(known >= 0 ? known : 0);
  Item<QLabel>("search")->setText(list->count() > 0 ? QString() : translated("No Scanning Devices found"));
  update();
}

void ScannerDialog::update() {
  const bool found = Item<QComboBox>("device")->count() > 0;
  Enable({"device", "source"}, found);
  Enable({"again"}, !searching_);
  Enable({"ok"}, found && ready_);
}

std::string ScannerDialog::GetDevice() const {
  return Item<QComboBox>("device")->currentData().toString().toStdString();
}

void ScannerDialog::OnOK() {
  profile().setValue(kDeviceName, QString::fromStdString(GetDevice()));
  profile().setValue(kDeviceIndex, Item<QComboBox>("device")->currentIndex());
  End(Accepted);
}
