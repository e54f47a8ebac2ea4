// The one document of the window: its file and its name, and the way from one file to the next.
//
// Opening and saving never lose what is open: a new engine document takes the place of the old one only when it was
// read without fault, and a save replaces the file only when it is complete.
#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QStringList>
#include <deque>
#include <functional>
#include <memory>
#include <set>
#include <string>

#include "dkd/save/dksave.h"
#include "dkd/visual/dkvisflags.h"
#include "global/ichar.h"
#include "global/vnkhistory.h"
#include "sevo/document/docedit.h"

class DKDocStates;
class DKIdentity;
class DocSignatures;
class VNKSource;
struct DKDoc;
struct DKPage;
struct DKSignLook;
struct Rect;
class QWidget;
class VNKBackup;

class CTalvekSevoDoc : public QObject {
  Q_OBJECT
 public:
  enum class Load {
    Opened,
    Created,
    Again,   ///< the same document, after a save or undone: the view stays where it is
    Member,  ///< another file of the same portfolio: the tool stays
  };

  /// `window` owns the messages and questions.
  explicit CTalvekSevoDoc(QWidget* window);
  ~CTalvekSevoDoc() override;

  /// The engine's document, nullptr while none is open. After each ContentLoaded it is another one.
  DKDoc* GetDKDoc() const { return doc_.get(); }

  /// The path of the file; empty for a document that has none yet.
  const QString& GetPathName() const { return path_; }
  /// The name of the file, or "Untitled".
  QString GetTitle() const;
  /// How names of new files begin: as that of its own, or of the picture that it was made from.
  QString GetBaseName() const;
  bool IsModified() const;
  DocSignatures& GetSignatures() { return *signatures_; }
  /// Whether the work mode and the permissions of the document allow this; false when none is open.
  bool CheckPermission(int permission) const;
  /// The same for what the user just tries to do: a message says why it cannot be.
  bool MayEdit(int permission) const;
  /// The same for the objects of a page, which have to be read as a whole.
  bool MayEditPage(int page) const;

  // Each of these returns false when nothing was done: the user has seen why, or wanted it so.

  bool OnOpenDocument(const QString& path);
  bool OnNewDocument(double width, double height, int pages);
  /// Takes a document that was made elsewhere and has no file yet. Nobody is asked about the one that was open.
  void TakeNewDocument(std::unique_ptr<DKDoc> doc);
  /// Opens what a session that broke off has kept of a document, for somebody who has asked for it. Nobody is asked
  /// about the one that was open.
  bool RecoverDocument(const QString& path);
  /// Offers a new document that had no file yet when its session broke off; true when the user took it.
  bool RecoverNewDocument();
  /// Asks whether to save changes, and saves them. False: whatever was to happen to the document must not.
  bool SaveModified();
  /// For jobs that read the file: asks to save, and gives its path, which is empty for a document without one. Returns
  /// false when the user cancelled.
  bool SaveForReading(QString& path);
  /// Saves under the document's own path, or asks for one.
  bool DoSave();
  bool DoSaveAs(const DKSaveOptions& options = {});
  bool OnSaveDocument(const QString& path, const DKSaveOptions& options = {});
  /// Signs with a field on a page (`rect` in its own space) and saves, in one step: when that fails, the document and
  /// its file are what they were.
  bool Sign(int page, const Rect& rect, const DKIdentity& identity, const DKSignLook& look);
  /// New documents are made from it.
  bool SaveAsTemplate(const QString& path);
  bool Revert();
  /// Writes the document as it is now to another file and leaves everything else alone. Returns 0 or an error code.
  int SaveCopy(const QString& path) const;
  /// Asks where a changed copy goes: beside the document, with an ending to its name, and never in its place. Empty
  /// when the user cancelled.
  QString AskCopyName(const QString& title, const QString& ending);
  /// Lets `change` work on a copy of the document as it is now, and saves that. The open document stays as it is.
  /// Returns 0 or an error code, that of `change` too.
  int SaveChangedCopy(const QString& path, const std::function<int(std::unique_ptr<DKDoc>& copy)>& change) const;
  /// Closes without questions.
  void OnCloseDocument();

  /// Somebody is about to edit: notes what the next step for Undo needs, so that the next key doesn't wait for it.
  void PrepareEdit();
  /// The one way to change the document. Asks work mode and permission (0 for what changes nothing in the file), ends
  /// what is being typed, notes the state for Undo by the name that the user reads, and runs `change`, which returns 0
  /// or an error code. The step goes when nothing changed, and stays with what a cancelled or failed edit did; a
  /// failure is told once. Then all who show the document hear of it. `what` may still be completed by `change`.
  ///
  /// Without a name the edit joins the step before, as for a key that is held down. That costs next to nothing.
  /// Returns whether it was done: what is refused, cancelled or failed was not.
  bool Edit(const char* name, int permission, const DocChange& what, const std::function<int()>& change,
            const char* failure = "The document could not be changed.");

  /// The same for what takes long: a window with the name of the step shows how far it is, and lets the user stop it.
  bool EditSlowly(const char* name, int permission, const DocChange& what,
                  const std::function<int(VNKProgress* progress)>& change,
                  const char* failure = "The document could not be changed.");
  /// The same for the objects of pages, one page after the other. What was done stays when it is stopped or fails.
  /// `leftOut` becomes a sentence about pages that could not be read to their end, and are passed over.
  bool EditEachPage(const char* name, const std::vector<int>& pages, const std::function<int(DKPage* page)>& change,
                    QString& leftOut);

  bool CanUndo() const { return !undo_.empty(); }
  bool CanRedo() const { return !redo_.empty(); }
  /// Of the last step, or of one before it.
  QString GetUndoName(std::size_t before = 0) const {
    return before < undo_.size() ? undo_[undo_.size() - 1 - before].name : QString();
  }
  QString GetRedoName() const { return redo_.empty() ? QString() : redo_.back().name; }
  void Undo();
  void Redo();
  /// Undoes the last step where it stands: somebody has given it up, or it came to nothing. There is no Redo of it.
  void ForgetUndoStep();

  /// Writes a copy for recovery when it is time; called when the window is idle. `rests`: nobody has edited for a
  /// while.
  void CheckAutoSave(bool rests);

  /// Ends what is being typed or dragged, so that the document is complete; false when that cannot be.
  std::function<bool()> leaveEditingState;
  /// Whoever selects objects tells which these are, and selects them again after a save or Undo.
  std::function<DocSelection()> getSelection;
  std::function<void(const DocSelection&)> setSelection;

  /// What the user has agreed to once for this document and need not be asked again, such as a host that gets its form.
  std::set<QString> agreed;

  // ---- Portfolios: one of their files is shown, the others wait with their changes and their Undo

  /// The open portfolio; nullptr for any other document.
  DKDoc* GetPortfolio() const;
  /// Which of its files is shown; -1 for its own pages.
  int GetPortfolioItem() const;
  /// Shows another file, and asks for its password. False when it cannot be shown: the user has seen why.
  bool OpenPortfolioItem(int index);
  /// Lets a file go that was opened for a moment, unless it is shown or was changed.
  void ReleasePortfolioItem(int index);
  /// Whether files may be added, moved and removed.
  bool MayEditPortfolio() const;
  /// `Edit` for the list of files. It has steps of its own.
  bool EditPortfolio(const char* name, const std::function<int()>& change, const char* failure);
  /// The name of the step that the list would take back, or do again; empty when there is none.
  QString GetPortfolioStep(bool redo) const;
  void UndoPortfolio(bool redo);

  const VNKHistory& GetHistory() const { return history_; }
  /// The place before or behind the present one, which it becomes; nullptr when there is none.
  const VNKHistoryPos* HistoryStep(bool back);
  /// Notes a place that Back returns to, unless it is the last one.
  void RememberViewPosition(const VNKHistoryPos& place);

 Q_SIGNALS:
  /// After each edit, each Undo and each Redo.
  void Edited(const DocChange& what);
  /// Undo and Redo go to where they changed something.
  void WentBack(const DocChange& what);
  /// Pages are about to change as a whole: let go of what is on them.
  void PagesGoing();
  /// The engine's document is about to go: let go of everything in it.
  void ContentGoing();
  void ContentLoaded(CTalvekSevoDoc::Load how);
  void ContentClosed();

 private:
  bool openHandOff(const QString& path);
  void dropHandOff();
  int loadPDF(const QString& path, std::unique_ptr<DKDoc>& doc);
  bool recoverAutosave(const QString& path, bool ask, bool& opened);
  int checkDocumentAllowed(DKDoc* doc) const;
  void takeContent(std::shared_ptr<DKDoc> doc, const QString& path, Load how);
  bool hasShortPassword();
  QString proposePath() const;
  QString askSaveName();
  bool mayReplaceFile(QString& path);
  bool confirmBackup(bool& wanted);
  bool confirmHidden();
  int backupOnSave(VNKBackup& backup) const;
  /// Writes the document to a file. Returns 0 or an error code.
  using Writer = std::function<int(const std::string& target, VNKProgress* progress)>;
  bool saveBy(const QString& wanted, const Writer& write);
  bool saveElsewhere(const QString& failed, const Writer& write);
  int runWriter(const std::string& target, const Writer& write);
  int write(const std::string& target, VNKProgress* progress, const DKSaveOptions& options) const;
  int markForApproval() const;
  int openAgain(const std::function<int(istrview password)>& open) const;

  struct UndoStep {
    QString name;
    std::shared_ptr<DKDocStates> states;  ///< the newest of them is the document before this step
    bool modified;                        ///< the document differed from its file then
    std::vector<DKHiddenObjects> hidden;
    DocChange what;         ///< that the step does
    DocSelection selected;  ///< before it
  };
  std::shared_ptr<DKDocStates> statesFor(const std::deque<UndoStep>& steps, const DKDoc* doc) const;
  /// Of the shown document, unless it is of the portfolio.
  bool noteState(std::deque<UndoStep>& steps, const QString& name, const DocChange& what, DKDoc* doc = nullptr);
  bool restore(const UndoStep& step);
  void goBack(std::deque<UndoStep>& from, std::deque<UndoStep>& to);

  struct Portfolio;
  DKDoc* wholeDoc() const;  ///< what the file holds: the shown document, or its portfolio
  QString fileTitle() const;
  std::int64_t countChanges() const;  ///< in the whole file, like the next one
  std::size_t countRedactions() const;
  std::shared_ptr<DKDoc> placeInPortfolio(std::shared_ptr<DKDoc> doc, Load how);
  void keepMembers();
  void replacePortfolio(std::shared_ptr<DKDoc> doc);
  void showMember(int index);
  void showNearestMember(int index);
  bool chooseMembers();
  void selectAllMembers();
  void portfolioSaved(const QString& path);

  QWidget* window_;
  QStringList handOff_;  ///< files that another program left for this document
  std::shared_ptr<DKDoc> doc_;
  std::shared_ptr<Portfolio> portfolio_;  ///< whose file is shown
  std::unique_ptr<DocSignatures> signatures_;
  QString path_;
  QString picture_;                    ///< the file of a picture that was opened as a new document
  std::shared_ptr<VNKSource> onDisk_;  ///< what the file held when it was opened or saved here last
  std::shared_ptr<void> mark_;         ///< tells other windows that the file is open
  std::deque<UndoStep> undo_, redo_;
  std::shared_ptr<DKDocStates> prepared_;  ///< for the next step
  VNKHistory history_;
  VNKHistoryPos remembered_;  ///< where the view was last known to be
  int restricted_ = 0;        ///< the notice that says so
  bool savesTemplate_ = false;
  QElapsedTimer lastAutoSave_;
  std::int64_t autoSavedChanges_ = -1;   ///< that the last copy had; -1: there is none
  std::size_t autoSavedRedactions_ = 0;  ///< the same
};
