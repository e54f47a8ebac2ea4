// Text of pages on the clipboard: plain, as HTML, and as bytes that other windows and documents take exactly.
#pragma once

#include <QByteArray>
#include <QString>
#include <optional>

#include "corvan2/page/markedtext.h"
#include "dkd/edit/dkselcopy.h"

class TextClipboard {
 public:
  /// `plain` is the selection as other programs see it.
  void Copy(DKTLSelection& selection, const QString& plain);

  /// Text that was marked on pages. Word processors get its tables as such, and spreadsheets tabs, too. `placed` is
  /// the same as placedtexts.h has it, or empty.
  static void Copy(const VNKCopiedText& text, const QByteArray& placed);

  struct Content {
    istr plain;
    bool formatted = false;  ///< it has looks, and is to keep them
    QString html;
    QByteArray bytes;
  };
  /// What another program or this one has copied; nothing without text.
  static bool HasText();
  static std::optional<Content> Read(bool formatted);

  /// Puts it into a text. That of this program keeps its looks exactly, from whatever window and document, that of
  /// others as far as HTML tells them. Returns 0 or an error code.
  int Paste(DKTLSelection& at, const Content& content) const;

 private:
  DKTLCopy copied_;         ///< what went onto the clipboard from here last
  QByteArray copiedBytes_;  ///< the same as other windows get it
};
