// What people are asked about comments. The dialogs give answers; CAnnotMaster changes the comments.
#pragma once

#include <optional>
#include <string>

#include "dkd/content/dkcolour.h"
#include "global/ichar.h"
#include "platform/dialog.h"

struct DKDict;
struct DKPage;

/// What people can choose for a comment. The kinds have less than all of it.
struct CommentProperties {
  std::string name;  ///< of an icon or a stamp
  std::optional<DKRGB> colour, interior;
  double lineWidth = 1, opacity = 1;
  istr title, author, contents;
  bool operator==(const CommentProperties&) const = default;

  static CommentProperties Of(const DKDict* annot);
  /// Changes only what differs from `before`. Returns 0 or an error code.
  int Apply(const CommentProperties& before, DKPage* page, DKDict* annot) const;
};

/// The text of a comment with its lines, as windows have them and as most programs store them.
QString ShowLines(const istr& text);
istr StoreLines(const QString& text);

/// What a comment is, as people say it.
QString GetCommentKind(const DKDict* annot);

/// When a comment was changed last, as people read it.
QString GetCommentDate(const DKDict* annot, bool withTime = true);

class CommentDialog : public CDialog {
 public:
  CommentDialog(const DKDict* annot, QWidget* parent);
  CommentProperties Get() const;

 private:
  void fillNames(const DKDict* annot);
  void showIcons();

  CommentProperties before_;
  QString title_, author_, contents_;
  bool fill_ = false;
  double width_;
  int opacity_;
};

/// The text of a comment with all its lines.
class CommentTextDialog : public CDialog {
 public:
  CommentTextDialog(const DKDict* annot, QWidget* parent);
  istr Get() const { return text_ == before_ ? stored_ : StoreLines(text_); }
  bool wantsProperties = false;

 private:
  istr stored_;
  QString before_, text_;
};

/// Asks for the name that comments and tracked changes carry.
class CUserNameDlg : public CDialog {
 public:
  explicit CUserNameDlg(QWidget* parent);

 protected:
  void OnOK() override;

 private:
  QString name_;
};
