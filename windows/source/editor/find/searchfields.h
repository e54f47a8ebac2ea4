// What all dialogs that search have in common: the text, how it is looked for, and what was looked for before.
#pragma once

#include <functional>

#include "dkd/visual/dkpagetext.h"
#include "global/icharfind.h"
#include "platform/dialog.h"

class SearchFields {
 public:
  /// Binds the controls "text", "replacement", "matchCase", "wholeWords", "wildcards", "regex" and "format", as far as
  /// the dialog has them. The profile keeps the options in `section`, and what was typed under the two keys.
  SearchFields(CDialog& dialog, const char* section, const std::string& textKey, const std::string& replacementKey);

  DKTextSearch Get() const;
  IstrFindOptions GetOptions() const;

  /// The marked text is what is looked for. False when there is so much of it that it rather is the place to look in.
  bool TakeMarked();
  /// Shows the dialog, with the text selected: in the upper right corner of the pages, until the user puts it
  /// elsewhere.
  void Open();

  /// A search begins, or text is replaced: the lists of what was typed begin with it.
  void KeepText();
  void KeepReplacement();

  /// The user wants to look for something else.
  std::function<void()> changed;
  /// A dialog is about to open over the pages.
  std::function<void(QDialog&)> opens;

 private:
  void bindOption(const char* control, const char* key);
  void allowWholeWords();
  void chooseFormat();

  CDialog& dialog_;
  const QString section_;
  const std::string textKey_, replacementKey_;
  DKTextFormat format_;
  bool wholeWords_ = false;  ///< is wanted where the text can be a word
};
