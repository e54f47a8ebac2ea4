// The fonts that automatic bookmarks keep to.
#pragma once

#include <QStringList>

#include "platform/dialog.h"

class BookmarkFontsDialog : public CDialog {
 public:
  /// Font names as files have them. `current` is that of the text which people are working on; empty for none.
  BookmarkFontsDialog(const QStringList& fonts, const QString& current, QWidget* parent);
  QStringList fonts;  ///< empty: headings in all of them count

 protected:
  void OnInitDialog() override { showFonts(0); }

 private:
  bool eventFilter(QObject* object, QEvent* event) override;
  void showFonts(int row);
  void showButtons();
  void removeSelected();

  QString current_;
};
