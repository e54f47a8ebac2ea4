/*
 * Keeps pictures of signatures as pairs of files in one folder and puts them on pages as groups. A
 * new picture goes from OnDefine() through define(), which writes the PDF, opens it again to
 * measure it and writes the box beside it. To place one, insert() reads that box for the scale and
 * the centre, and pastes the objects of the PDF within one edit. The folder is read anew for each
 * list, but menu entries are made in advance, so whatever changes the folder has to call
 * fillMenus() afterwards.
 */
#include "editor/signing/signaturepictures.h"

#include <QAction>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>
#include <QRegularExpression>
#include <QShortcut>
#include <QTimer>
#include <QTreeWidget>
#include <cstdio>

#include "commandnames.h"
#include "dkd/document/dkpage.h"
#include "dkd/security/dksecurity.h"
#include "dkd/visual/dkpagecontent.h"
#include "dkd/visual/dkpagepaste.h"
#include "dkd/visual/dkpagequery.h"
#include "dkd/visual/dksigngroup.h"
#include "dkd/visual/dktreeedit.h"
#include "dkd/visual/dkvispaint.h"
#include "dkd/visual/dkvisplaces.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnknumbers.h"
#include "platform/dialog.h"
#include "platform/resource.h"
#include "sevo/shell/mainframe.h"
#include "sevo/shell/wishes.h"
#include "sevo/view/view.h"
#include "utils/appservices.h"
#include "utils/filedialogs.h"
#include "utils/msgbox.h"
#include "utils/openfile.h"

namespace {

std::string folder() {
  return vnkPathJoin(GetUserDataFolder(), "signatures");
}
std::string boxPath(const QString& name) {
  return vnkPathJoin(folder(), name.toStdString() + ".txt");
}

// Without it a picture doesn't count.
bool readBox(const QString& name, Rect& box) {
  std::string text;
  // A missing or unreadable file is an ordinary answer here, so the error is cleared.
  if (!vnkFileExists(boxPath(name)) || vnkReadFile(boxPath(name), text)) return vnkErrorClear(), false;
  const QStringList lines = QString::fromStdString(text).split(u'\n');
  double* const sides[] = {&box.left, &box.bottom, &box.right, &box.top};
  for (int i = 0; i < 4; ++i) {
    if (!vnkReadReal(lines.value(i + 1).toStdString(), *sides[i])) return false;
  }
  // insert() divides by both, so an empty or inverted box must not get through.
  return box.width() > 0 && box.height() > 0;
}

int writeBox(const QString& name, const Rect& box) {
  std::string text = name.toStdString();
  for (const double side : {box.left, box.bottom, box.right, box.top}) {
    text += '\n';
    vnkAppendFixed(text, side, 3);
  }
  return vnkWriteFile(boxPath(name), text + '\n');
}

class SignatureDialog : public CDialog {
 public:
  explicit SignatureDialog(QWidget* parent) : CDialog("CreateSignature", parent) { Bind("source", source_); }
  bool IsFromFile() const { return source_ == 1; }

 private:
  int source_ = 0;
};

// The validator takes 1 to 100 characters, with no slash at all and no dot at the start: "a.b"
// passes, ".a" and "a/b" do not.
class CSignatureNameDlg : public CDialog {
 public:
  explicit CSignatureNameDlg(QWidget* parent) : CDialog("SignatureName", parent) {
    Bind("name", name);
    // It becomes the name of a file.
    Item<QLineEdit>("name")->setValidator(
        new QRegularExpressionValidator(QRegularExpression(QStringLiteral("[^./][^/]{0,99}")), this));
    connect(Item<QLineEdit>("name"), &QLineEdit::textChanged, this, [this] { enableOK(); });
    enableOK();
  }
  QString name;

 protected:
  void OnOK() override {
    const QString question = translated("A signature with this name already exists.\nDo you want to replace it?");
    // Looks for the PDF alone, so one whose box is missing, and which no list shows, is asked
    // about too.
    if (!vnkFileExists(GetSignaturePicturePath(name)) || showMessage(question, true)) End(Accepted);
  }

 private:
  void enableOK() { Enable({"ok"}, Item<QLineEdit>("name")->hasAcceptableInput()); }
};

class CDeleteSignaturesDialog : public CDialog {
 public:
  explicit CDeleteSignaturesDialog(QWidget* parent)
      : CDialog("DeleteSignatures", parent), list_(Item<QTreeWidget>("signatures")) {
    for (const QString& name : GetSignaturePictures()) new QTreeWidgetItem(list_, {name});
    list_->setSelectionMode(QAbstractItemView::ExtendedSelection);
    connect(list_, &QTreeWidget::itemSelectionChanged, this, [this] { enableDelete(); });
    OnUser("delete", [this] { remove(); });
    for (const Qt::Key key : {Qt::Key_Delete, Qt::Key_Backspace})
      connect(new QShortcut(key, list_), &QShortcut::activated, this, [this] { remove(); });
    enableDelete();
  }

 private:
  void enableDelete() { Enable({"delete"}, !list_->selectedItems().isEmpty()); }

  // Deletes at once, not when the dialog closes. A PDF that can't be deleted ends the loop, and
  // its row and those not yet reached stay.
  void remove() {
    int next = 0;
    for (QTreeWidgetItem* row : list_->selectedItems()) {
      // The row after this one moves up to its place. With rows 1 and 3 of five selected, and
      // taken in that order, this is 1 and then 2, the last of the three that are left.
      next = list_->indexOfTopLevelItem(row);
      if (vnkUnlink(GetSignaturePicturePath(row->text(0))))
        return showErrorMessage(translated("The signature could not be deleted."));
      vnkUnlink(boxPath(row->text(0)));
      delete row;
    }
    list_->setCurrentItem(list_->topLevelItem(std::min(next, list_->topLevelItemCount() - 1)));
  }

  QTreeWidget* list_;
};

}  // namespace

QStringList GetSignaturePictures() {
  QStringList names;
  Rect box;
  for (const std::string& path : vnkListFiles(folder(), "*.pdf", false)) {
    // Up to the last dot, as a name may have dots of its own: "a.b.pdf" gives "a.b".
    const QString name = QFileInfo(QString::fromStdString(path)).completeBaseName();
    if (readBox(name, box)) names << name;
  }
  return names;
}

std::string GetSignaturePicturePath(const QString& name) {
  return vnkPathJoin(folder(), name.toStdString() + ".pdf");
}

SignaturePictures::SignaturePictures(CMainFrame& frame) : frame_(frame) {
  using Me = SignaturePictures;
  Command(kDefine, &Me::OnDefine);
  Command(Cmd::DeleteSignatures, &Me::OnDelete, &Me::OnUpdateDelete);
  Command(Cmd::NoSignaturesDefined, &Me::OnDefine, &Me::OnUpdateNone);
  // The menus are made when all commands are known.
  QTimer::singleShot(0, this, [this] { fillMenus(); });
}

void SignaturePictures::OnUpdateDelete(CCmdUI& ui) {
  ui.Enable(!GetSignaturePictures().isEmpty());
}

void SignaturePictures::OnUpdateNone(CCmdUI& ui) {
  ui.SetVisible(GetSignaturePictures().isEmpty());
  ui.Enable(false);
}

void SignaturePictures::OnDelete() {
  CDeleteSignaturesDialog(&frame_).DoModal();
  // However the dialog was closed, its deletions have already taken place.
  fillMenus();
}

// One entry for each picture, in every menu that has the one for none.
void SignaturePictures::fillMenus() {
  QAction* none = CommandRouter::get().Action(Cmd::NoSignaturesDefined);
  for (QObject* place : none->associatedObjects()) {
    auto* menu = qobject_cast<QMenu*>(place);
    if (!menu) continue;
    // Everything but the entry for none is deleted, so such a menu can't hold other commands. The
    // loop runs over a copy of the list, as a deleted action leaves its menu.
    for (QAction* each : menu->actions()) {
      if (each != none) delete each;
    }
    for (const QString& name : GetSignaturePictures()) {
      // A single & would mark a shortcut key and not be shown, so "A & B" is passed as "A && B".
      QAction* entry = menu->addAction(QString(name).replace(u'&', QStringLiteral("&&")));
      connect(entry, &QAction::triggered, this, [this, name] { insert(name); });
    }
  }
}

void SignaturePictures::OnDefine() {
  const CTalvekSevoDoc& document = frame_.GetActiveDocument();
  // With nothing selected a file is the one possible source, and the first question is left out.
  bool fromFile = !document.getSelection || document.getSelection().places.empty();
  if (!fromFile) {
    SignatureDialog dialog(&frame_);
    if (dialog.DoModal() != QDialog::Accepted) return;
    fromFile = dialog.IsFromFile();
  }
  QString file;
  if (fromFile) {
    file = askOpenFile(&frame_, translated("Select a picture or PDF file of the signature"));
    if (file.isEmpty()) return;
  }
  CSignatureNameDlg name(&frame_);
  if (name.DoModal() != QDialog::Accepted) return;
  if (define(name.name, file)) showErrorMessage(translated("The signature could not be stored."));
  fillMenus();
}

// From the selected objects, or from the first page of a file.
int SignaturePictures::define(const QString& name, const QString& file) const {
  // Holds the opened file until the export is done, as page and objects point into it.
  std::unique_ptr<DKDoc> doc;
  DKPage* page = nullptr;
  std::vector<DKVisual*> objects;
  if (file.isEmpty()) {
    const DocSelection selection = frame_.GetActiveDocument().getSelection();
    page = dkDocGetPage(GetActiveDKDoc(), selection.page);
    objects = dkPageFindAtPlaces(page, selection.places);
  } else {
    if (const int error = openPagesFile(file, {}, doc)) return error;
    page = dkDocGetPage(doc.get(), 0);
    for (DKVisual* each = dkPageGetContent(page)->root->first; each; each = each->next) objects.push_back(each);
  }
  if (const int error = dkPageExportObjects(page, objects, GetSignaturePicturePath(name))) return error;
  // The box is measured in the new PDF, not on the page of origin, because insert() pastes from
  // that PDF. It is written last, so a new name whose export fails has no box and isn't listed.
  std::unique_ptr<DKDoc> made;
  if (const int error = dkDocOpen(GetSignaturePicturePath(name), {}, made)) return error;
  return writeBox(name, dkPageVisibleBounds(dkDocGetPage(made.get(), 0)));
}

// In the middle of what is seen, and no larger than signatures are. Its white paper covers no text.
void SignaturePictures::insert(const QString& name) {
  constexpr double kWidest = 0.5, kHighest = 0.25;  // of the page
  const int index = frame_.GetSevoView().GetCurrentPage();
  DKPage* page = frame_.GetSevoView().GetCurrentDKPage();
  Rect box;
  DKMatrix toPage;
  if (!page || !readBox(name, box) || !calcInverseMatrix(toPage, dkPageGetMatrix(page))) return;
  // Never enlarged, and the tighter limit wins. On a page of 600 by 800, a box of 400 by 100 gives
  // 0.75 for the width and 2 for the height, so it becomes 300 by 75.
  const double scale = std::min(
      {1.0, kWidest * dkPageGetShownWidth(page) / box.width(), kHighest * dkPageGetShownHeight(page) / box.height()});
  const QPointF to = frame_.GetSevoView().GetSeenPart(index).center();
  const Point from = rectCentre(box);
  // Brings the centre of the box to the centre of the seen part: with scale 0.75, from.x 200 and
  // to.x 300 the shift is 150, and 200 * 0.75 + 150 = 300.
  const DKMatrix shown{scale, 0, 0, scale, to.x() - from.x * scale, to.y() - from.y * scale};

  DKGroup* group = nullptr;
  const auto change = [&] {
    std::unique_ptr<DKDoc> picture;
    if (const int error = dkDocOpen(GetSignaturePicturePath(name), {}, picture)) return error;
    std::vector<DKVisual*> pasted;
    const DKMatrix matrix = dkMatrixConcat(shown, toPage);
    if (const int error = dkPagePasteObjects(page, dkDocGetPage(picture.get(), 0), matrix, pasted)) return error;
    if (pasted.empty()) return vnkErrorSet(VNK_NO_SUCH_OBJECT);
    // The group is made from a first and a last object, so the pasted ones are brought together
    // before that.
    if (const int error = dkVisListGather(page, pasted)) return error;
    if (const int error = dkGroupCreate(page, pasted.front(), pasted.back(), group)) return error;
    dkGroupMakeSignature(page, group, name.toStdString());
    return dkPageMultiplyImages(page, group);
  };
  frame_.GetActiveDocument().Edit("Insert Signature", DK_PERM_MODIFY, {DocChange::Look, index, index}, change,
                                  "The signature could not be inserted.");
  if (group) Q_EMIT GetWishes().SelectObject(index, group);
}
