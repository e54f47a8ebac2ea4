// Fields for the path of a file, which can be dropped on them. They show its name, and keep the whole path.
#pragma once

#include <QLineEdit>

class CDropFileEdit : public QLineEdit {
 public:
  CDropFileEdit();

  void SetPath(const QString& path);
  /// Of the file, or what was typed instead; a name without a folder is looked for where the last file was.
  QString GetPath() const;

 protected:
  virtual bool Accepts(const QString& path) const = 0;
  void dragEnterEvent(QDragEnterEvent* event) override;
  void dragMoveEvent(QDragMoveEvent* event) override { event->accept(); }
  void dropEvent(QDropEvent* event) override;

 private:
  QString path_, shown_;
};

/// The control `pdffile` of forms: takes PDF documents only.
class CDropPDFEdit : public CDropFileEdit {
 public:
  static void Register();

 protected:
  bool Accepts(const QString& path) const override;
};
