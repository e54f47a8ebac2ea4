// A field for text of several lines.
#pragma once

#include <QMimeData>
#include <QPlainTextEdit>

class MemoField : public QPlainTextEdit {
 public:
  using QPlainTextEdit::QPlainTextEdit;

 protected:
  // The toolkit falls over a clipboard that holds nothing, as after the start of the desktop.
  void insertFromMimeData(const QMimeData* source) override {
    if (source->hasText()) QPlainTextEdit::insertFromMimeData(source);
  }
};
