// Images of the document that are edited in other programs, and taken back when they are saved there.
#pragma once

#include <QFileSystemWatcher>
#include <QTemporaryDir>
#include <QTimer>
#include <memory>
#include <optional>
#include <vector>

#include "dkd/visual/dkvisual.h"
#include "platform/dialog.h"

class CMainFrame;
class ObjectTool;
struct DKPage;

/// As the desktop knows it.
struct ImageProgram {
  QString name;
  QStringList command;  ///< with "%f" in place of the file
  bool views = false;   ///< it only shows pictures
};
/// Installed programs that open files of a type, those that edit them first.
std::vector<ImageProgram> FindImagePrograms(const QString& mimeType);

class ImageProgramDialog : public CDialog {
 public:
  ImageProgramDialog(const std::vector<ImageProgram>& programs, QWidget* parent);
  const ImageProgram& GetProgram() const { return chosen_; }

 protected:
  void OnOK() override;

 private:
  void chooseOther();

  const std::vector<ImageProgram> programs_;
  ImageProgram chosen_;
};

class ExternalImages {
 public:
  ExternalImages(CMainFrame& frame, ObjectTool& tool);

  /// Writes an image into a private folder and opens it there; without a program in the one that the desktop has for
  /// such files. The editor offers to take it back whenever it is saved.
  void Edit(DKPage* page, const DKImage& image, const std::optional<ImageProgram>& program);

 private:
  // Objects don't outlive an Undo, their numbers do.
  struct Picture {
    QString path;
    DKRef page;
    std::vector<DKRef> images;  ///< the one that was written, and those that have taken its place
    QByteArray known;           ///< what the file held when it was last looked at
  };
  void forget();
  void look();
  void takeBack(Picture& picture);
  DKImage* find(const Picture& picture, int& page) const;

  CMainFrame& frame_;
  ObjectTool& tool_;
  std::unique_ptr<QTemporaryDir> folder_;
  std::vector<Picture> pictures_;
  QFileSystemWatcher watcher_;
  QTimer rest_;  ///< runs since a file was last written
};
