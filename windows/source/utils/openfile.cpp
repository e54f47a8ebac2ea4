/*
 * Decides by a file's ending whether it can be opened, and opens PDF documents directly but
 * pictures by way of a new document. The template ending is one setting for the whole program and
 * has to be set before such names are judged.
 */
#include "utils/openfile.h"

#include <QFile>
#include <QFileInfo>
#include <algorithm>
#include <array>

#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkimagepage.h"
#include "global/vnkfile.h"
#include "utils/appservices.h"

static QString templateExtension = QStringLiteral("pdf");

void SetTemplateExtension(const QString& extension) {
  templateExtension = extension.isEmpty() ? QStringLiteral("pdf") : extension;
}

QString GetTemplateExtension() {
  return templateExtension;
}

bool IsImageFile(const QString& path) {
  static const QStringList kEndings{"jpg", "jpeg", "png", "tif", "tiff", "bmp"};
  return kEndings.contains(QFileInfo(path).suffix().toLower());
}

bool IsDocumentFile(const QString& path) {
  // The dot belongs to the ending: "plan.PDF" fits, "planpdf" doesn't.
  return std::ranges::any_of(
             std::array{QStringLiteral("pdf"), GetTemplateExtension()},
             [&](const QString& ending) { return path.endsWith(u'.' + ending, Qt::CaseInsensitive); }) ||
         IsImageFile(path);
}

void NoteOpening(const QString& path) {
  QFile note(QString::fromStdString(vnkPathJoin(GetUserDataFolder(), "lastFileOpenned.txt")));
  if (path.isEmpty())
    note.remove();
  else if (path.contains(QLatin1String(".pdf"), Qt::CaseInsensitive) && note.open(QIODevice::WriteOnly))
    note.write(path.toUtf8());
}

int openPagesFile(const QString& path, istrview password, std::unique_ptr<DKDoc>& doc) {
  if (!IsImageFile(path)) return dkDocOpen(path.toStdString(), password, doc);
  auto created = dkDocCreate(1, 1);
  // On failure the new document is dropped and the caller's `doc` stays untouched.
  if (const int error = dkDocAddFileAsPage(created.get(), path.toStdString(), true)) return error;
  // Adding the page was a change, but a picture just opened shouldn't count as edited.
  dkDocSetUnmodified(created.get());
  doc = std::move(created);
  return 0;
}
