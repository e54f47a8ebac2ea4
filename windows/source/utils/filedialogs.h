// The dialogs that ask for files. They start in the folder that was used last.
#pragma once

#include <QString>
#include <QStringList>
#include <string>
#include <vector>

class QWidget;

constexpr char kPdfFilter[] = "PDF Document (*.pdf)";
/// What pages can be taken from.
constexpr char kPagesFilter[] = "PDF documents and images (*.pdf *.png *.jpg *.jpeg *.tif *.tiff *.bmp)";
/// The same and its parts, for those who look for a document.
constexpr char kDocumentsFilter[] =
    "PDF documents and images (*.pdf *.png *.jpg *.jpeg *.tif *.tiff *.bmp);;PDF Document (*.pdf);;"
    "All Images (*.png *.jpg *.jpeg *.tif *.tiff *.bmp);;JPEG (*.jpg *.jpeg);;TIFF (*.tif *.tiff);;BMP (*.bmp);;"
    "PNG (*.png)";
constexpr char kImagesFilter[] =
    "All Images (*.png *.jpg *.jpeg *.tif *.tiff *.bmp);;JPEG (*.jpg *.jpeg);;TIFF (*.tif *.tiff);;BMP (*.bmp);;"
    "PNG (*.png)";

/// An existing file, or several; empty when the user cancelled. Of several filters, with ";;" between them, the first
/// one is chosen, or that of the number `chosen`, which then tells what the user has chosen.
QString askOpenFile(QWidget* parent, const QString& title, const QString& filter = kPagesFilter, int* chosen = nullptr);
/// Begins in a folder of its own, which the profile knows by this key.
QString askOpenFileFrom(const char* key, QWidget* parent, const QString& title, const QString& filter);
QStringList askOpenFiles(QWidget* parent, const QString& title, const QString& filter = kPagesFilter);

/// A path to write to. `proposed` is a path or a mere name, without its extension; a name without one gets `suffix`,
/// and the question whether to replace a file is about that name. Of several filters, with ";;" between them, the
/// chosen one gives it.
QString askSaveFile(QWidget* parent, const QString& title, const QString& proposed, const QString& filter,
                    const QString& suffix = "pdf", QString* chosenFilter = nullptr);

/// What the names of files carry for a page: "-007".
std::string GetPageNumberSuffix(int page);
/// And for several, the first and the last: "-002-005".
std::string GetPageNumberSuffix(const std::vector<int>& pages);

/// A folder; empty when the user cancelled.
QString askExistingFolder(QWidget* parent, const QString& title, const QString& start);
/// A folder to write files of these names to. When some of them are there already, the user is asked once whether to
/// replace them, and may choose another folder.
QString askFolder(QWidget* parent, const QString& title, const QStringList& names);
