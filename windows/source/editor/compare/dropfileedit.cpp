#include "editor/compare/dropfileedit.h"

#include <QDir>
#include <QDropEvent>
#include <QFileInfo>
#include <QMimeData>

#include "dkd/document/dkdoc.h"
#include "global/vnkerror.h"
#include "platform/form.h"
#include "utils/appservices.h"

// The first file that was dropped; empty when there is none.
static QString droppedFile(const QDropEvent& event) {
  for (const QUrl& url : event.mimeData()->urls()) {
    if (url.isLocalFile()) return url.toLocalFile();
  }
  return {};
}

CDropFileEdit::CDropFileEdit() {
  setAcceptDrops(true);
}

void CDropFileEdit::SetPath(const QString& path) {
  path_ = path;
  shown_ = QFileInfo(path).fileName();
  setText(shown_);
  setToolTip(QDir::toNativeSeparators(path));
}

QString CDropFileEdit::GetPath() const {
  if (text() == shown_) return path_;
  return text().isEmpty() ? QString() : QDir(GetDialogStartFolder()).absoluteFilePath(text());
}

void CDropFileEdit::dragEnterEvent(QDragEnterEvent* event) {
  event->setAccepted(!droppedFile(*event).isEmpty());
}

// What is no such file leaves the field as it was.
void CDropFileEdit::dropEvent(QDropEvent* event) {
  const QString path = droppedFile(*event);
  if (path.isEmpty() || !Accepts(path)) return event->ignore();
  event->acceptProposedAction();
  SetPath(path);
}

void CDropPDFEdit::Register() {
  Form::RegisterKind("pdffile", [] { return new CDropPDFEdit; });
}

// A protected file asks for its password when it is compared.
bool CDropPDFEdit::Accepts(const QString& path) const {
  if (!path.endsWith(QStringLiteral(".pdf"), Qt::CaseInsensitive)) return false;
  std::unique_ptr<DKDoc> doc;
  const int error = dkDocOpen(path.toStdString(), {}, doc);
  vnkErrorClear();
  return error == 0 || error == VNK_MISMATCH;
}
