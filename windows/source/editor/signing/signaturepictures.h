// Pictures of signatures: made from objects of a page or from a file, kept with the user's settings, and put on pages.
// Each is a PDF file with a text file beside it, which has a title and the picture's box in points.
#pragma once

#include <QObject>
#include <QStringList>

#include "commandnames.h"
#include "global/quad.h"
#include "platform/command.h"

class CMainFrame;

/// Their names, sorted.
QStringList GetSignaturePictures();
/// The PDF file of one.
std::string GetSignaturePicturePath(const QString& name);

class SignaturePictures : public QObject, public CCmdTarget {
 public:
  static constexpr int kDefine = Cmd::NewSignature;  ///< the command that makes one

  explicit SignaturePictures(CMainFrame& frame);

 private:
  void OnDefine();
  void OnDelete();
  void OnUpdateNone(CCmdUI& ui);
  void OnUpdateDelete(CCmdUI& ui);

  int define(const QString& name, const QString& file) const;
  void insert(const QString& name);
  void fillMenus();

  CMainFrame& frame_;
};
