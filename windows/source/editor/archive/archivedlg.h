// Asks which level of PDF/A a copy is to have, and tells what it will lose or show otherwise.
#pragma once

#include <QString>
#include <QStringList>
#include <memory>
#include <string>
#include <vector>

#include "dkd/save/dkpdfa.h"
#include "platform/dialog.h"

/// A sentence for each kind of change, those that people will notice first.
QStringList describeChanges(const std::vector<DKPDFAChange>& changes, DKPDFALevel level);

class ArchiveDialog : public CDialog {
 public:
  /// `own` is the level that the document has, `file` the document as it would be saved now.
  ArchiveDialog(DKPDFALevel own, std::string file, QWidget* parent);
  ~ArchiveDialog() override;

  DKPDFALevel GetLevel() const { return static_cast<DKPDFALevel>(level_); }

 protected:
  void OnInitDialog() override { look(); }
  void OnOK() override;

 private:
  void look();
  void stop();

  struct Look;
  int level_;
  const std::string file_;
  std::unique_ptr<Look> look_;  ///< at what would change, on a thread of its own
};
