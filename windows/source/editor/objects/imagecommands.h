// The commands for images: putting them on a page, what is known about them, their names for later replacement, and
// their pixels as files.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "editor/objects/externalimages.h"
#include "global/ichar.h"
#include "platform/command.h"

class CMainFrame;
class DKImageResampler;
class ObjectTool;
struct DKDoc;
struct DKImage;
struct DKVisual;

class ImageCommands : public CCmdTarget {
 public:
  ImageCommands(CMainFrame& frame, ObjectTool& tool);

  /// While images are being named, gives the selected ones their names.
  void NameSelected();
  /// Files that were dropped at a point of the window: images, or a PDF file of which a page is placed.
  void DropImages(const QStringList& paths, QPoint place);
  void PlacePageOf(const QString& path);

 private:
  std::vector<DKImage*> images() const;
  DKImage* clicked() const;
  std::vector<DKImage> pictures() const;
  void OnUpdateImage(CCmdUI& ui);
  void OnUpdateExtract(CCmdUI& ui);
  void OnProperties();
  void OnAttributes();
  void OnUpdateAttributes(CCmdUI& ui);
  void tagTextBox();
  void OnExtract();
  void OnResample();
  void OnReduceSize();
  void resample(bool selected);
  void OnInsert();
  void OnReplace();
  void OnPlacePage();
  void OnEdit(int id);
  void OnUpdateEdit(CCmdUI& ui);
  void OnNameImages();
  void OnUpdateNameImages(CCmdUI& ui);
  void insert(const char* name, int page, DKVisual* target);
  void select(std::vector<DKVisual*> objects, int page);

  CMainFrame& frame_;
  ObjectTool& tool_;
  ExternalImages external_;
  struct Naming {
    istr name;
    int scale;  ///< as DKImageFit has it
  };
  std::optional<Naming> naming_;  ///< images get this name as soon as they are selected
};

/// Writes all pixels of an image as they are stored, however it is turned. A stored JPEG file is written as it is.
/// Returns 0 or an error code.
int ExtractImage(DKDoc* doc, const DKImage* image, const std::string& path);
