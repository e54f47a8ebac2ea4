// Files whose pages the editor takes: PDF documents, and pictures as documents of one page.
#pragma once

#include <QString>
#include <memory>

#include "global/ichar.h"

struct DKDoc;

/// An edition can give its templates an ending of their own. They are opened like other documents.
void SetTemplateExtension(const QString& extension);
QString GetTemplateExtension();

/// Whether a file is a picture, by its name.
bool IsImageFile(const QString& path);
/// The same for a PDF or a picture, which becomes one when it is opened.
bool IsDocumentFile(const QString& path);

/// Leaves the name of a PDF that is about to be read in the user's data folder, where a crash that it causes can be
/// looked into. An empty one removes the last.
void NoteOpening(const QString& path);

/// Returns 0 or an error code: VNK_MISMATCH for a wrong password.
int openPagesFile(const QString& path, istrview password, std::unique_ptr<DKDoc>& doc);
