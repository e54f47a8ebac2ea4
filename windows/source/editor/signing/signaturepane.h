// The document's signatures: who signed, what that is worth, and who vouches for the signer. A field of the status bar
// tells the same at a glance.
#pragma once

#include <QLabel>

#include "commandnames.h"
#include "dkd/security/dksignature.h"
#include "platform/frame.h"

class CMainFrame;
class DocSignatures;
class QPainter;
class QPushButton;
class QTreeWidget;
class QTreeWidgetItem;

class CSignatureView : public CDockablePane {
 public:
  static constexpr int kCommand = Cmd::Signatures;  ///< shows and hides it

  explicit CSignatureView(CMainFrame& frame);
  bool HasContent() const override;

 private:
  void fill();
  void addSignature(int number, const DKSignature& signature);
  void select(const QTreeWidgetItem* row);
  void showField(const DKSignature& signature);
  void showDetails(const DKSignature& signature, const DKCertificate& certificate);
  void trust();
  void paint(QPainter& painter, int page) const;

  CMainFrame& frame_;
  DocSignatures& signatures_;
  QTreeWidget* tree_;
  QLabel* details_;
  QPushButton* add_;
  int signature_ = -1;  ///< the selected one, by its number
  std::string shown_;   ///< its certificate that the details are about, DER
  int markedPage_ = -1;
  QRectF marked_;  ///< the field of the selected signature, in points of its page as it is shown
};

/// What the worst signature says. A click opens the pane.
class SignatureField : public QLabel {
 public:
  explicit SignatureField(CMainFrame& frame);

 protected:
  void mousePressEvent(QMouseEvent* event) override;

 private:
  void refresh(const DocSignatures& signatures);

  CMainFrame& frame_;
};
