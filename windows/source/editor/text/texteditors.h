// The editors of the text tool and of Text Plus. Commands for letters and paragraphs mean the one that has the caret.
#pragma once

#include "editor/text/texteditor.h"

class TextEditors {
 public:
  TextEditors(TextEditor& text, TextEditor& plus) : text_(text), plus_(plus) {}
  TextEditor& Get() const { return plus_.IsOpen() ? plus_ : text_; }
  TextEditor& GetPlus() const { return plus_; }
  TextEditor& GetText() const { return text_; }

 private:
  TextEditor &text_, &plus_;
};
