// Copy, Cut and Paste of page objects. On the clipboard they are a PDF page of their own, so that they can go to other
// pages, documents and programs; texts come along as plain text.
#pragma once

#include <QByteArray>
#include <QObject>
#include <map>
#include <memory>

#include "global/quad.h"
#include "platform/command.h"

class CMainFrame;
class ObjectTool;
struct DKDoc;
struct DKPage;
struct DKVisual;

class ObjectClipboard : public CCmdTarget {
 public:
  ObjectClipboard(CMainFrame& frame, ObjectTool& tool);
  ~ObjectClipboard() override;

 private:
  void OnCopy();
  void OnCut();
  void OnPaste(int id);
  void OnUpdateCopy(CCmdUI& ui);
  void OnUpdatePaste(CCmdUI& ui);

  bool copy();
  bool openCopied();
  Point moveOf(const Rect& box, const DKPage* page, int index, bool inPlace);
  bool pasteComments(int index, bool inPlace);
  int paste(DKPage* page, int index, bool inPlace, std::vector<DKVisual*>& pasted);
  int pastePicture(DKPage* page, int index, std::vector<DKVisual*>& pasted);

  QObject connection_;  ///< to the document
  CMainFrame& frame_;
  ObjectTool& tool_;
  QByteArray bytes_;            ///< of the copied page
  std::unique_ptr<DKDoc> doc_;  ///< and that page, kept open: what it uses is then pasted only once
  std::map<int, int> times_;    ///< how often the objects lie on a page already
};
