// The comment that is selected on a page, and every change that people make to comments.
//
// Comments are changed by whoever may comment, in the Commenting mode too, and on damaged pages: what a page shows by
// itself is never touched.
#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QRectF>
#include <functional>
#include <map>
#include <vector>

#include "dkd/form/dkannotitem.h"

class CMainFrame;
struct CommentProperties;
struct DocChange;

/// A comment and the number of its page; nullptr for none. An Undo or a save makes another document of the open one.
struct Comment {
  int page = -1;
  DKDict* annot = nullptr;
  explicit operator bool() const { return annot != nullptr; }
  bool operator==(const Comment&) const = default;
};
bool IsTextBox(const Comment& comment);

class CAnnotMaster : public QObject {
  Q_OBJECT
 public:
  explicit CAnnotMaster(CMainFrame& frame);

  // ---- The selection

  /// What a click at a point of the window means; none where something else lies over the comment.
  Comment FindAt(QPoint client) const;
  const Comment& GetSelected() const { return selected_; }
  void Select(const Comment& comment);
  /// Where a comment is seen, in points of the page as it is shown.
  QRectF GetBox(const Comment& comment) const;
  /// Its rectangle as the file has it, there too. What is seen may reach over it, like the curved ends of highlights.
  Rect GetRect(const Comment& comment) const;

  // ---- Changes; each is a step for Undo, and false means that nothing was done

  bool MayChange() const;  ///< without a message
  enum Run {
    Single,
    Repeated,  ///< one step with the last one, when that was the same and nothing else has happened since
    Typed,     ///< the same, by whoever types into a note and goes on with it
  };
  bool Edit(const char* name, const Comment& comment, const std::function<int(DKPage* page)>& change, Run run = Single);
  void EndRun() { last_ = {}; }
  /// Whether the last step for Undo has this name and is about this comment.
  bool IsLastEdit(const char* name, const Comment& comment) const;
  /// The new comment gets the user's name, the page's colours and what else new ones of its kind have.
  Comment Add(const char* name, int page, DKNewComment comment);
  /// Copies a comment by a way in page space, and selects the copy.
  void Duplicate(const Comment& comment, Point way);
  bool Delete(const std::vector<Comment>& comments);
  void Nudge(double x, double y);  ///< the selected one, in points of the page as it is shown
  /// Asks for the properties of a comment, or only for its colour, and changes it.
  void ShowProperties(const Comment& comment);
  void ChooseColour(const Comment& comment);

  /// Whether the user's name is known, which comments carry. Asks for it.
  static bool KnowsUserName();

  /// What new comments look like: as the last one of their kind whose properties were chosen.
  struct Style {
    DKRGB colour;
    std::optional<DKRGB> interior = {};
  };
  Style& GetStyle(DKName subtype);
  std::string noteIcon = "Note", stamp = "Approved";
  double lineWidth = 3, opacity = 1, highlightOpacity = 1;

 Q_SIGNALS:
  void Selected(const Comment& comment);
  /// Somebody wants to read or write the text of a comment.
  void OpenNote(const Comment& comment);
  void AnswerNote(const Comment& comment);

 private:
  DocChange changeOf(const Comment& comment) const;
  void rememberStyle(DKName subtype, const CommentProperties& chosen);

  CMainFrame& frame_;
  Comment selected_;
  std::map<DKName, Style> styles_;
  struct Step {
    std::string name;
    Comment comment;
    std::uint64_t document = 0, changes = 0;
    bool operator==(const Step&) const = default;
  };
  static Step stepNow(const char* name, const Comment& comment);
  Step last_;
  QElapsedTimer nudged_;  ///< since the last step of an arrow key
};
