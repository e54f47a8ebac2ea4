// Portfolios in the window.
//
// Files that were opened lie in the portfolio's own list, where every save finds them. The list has its own steps of
// Undo: going back there brings another portfolio, to which the opened files move with all that was done to them.
#include <QFileInfo>
#include <map>
#include <utility>

#include "dkd/document/dkautosave.h"
#include "dkd/document/dkdoccollection.h"
#include "dkd/document/dkdocstates.h"
#include "dkd/save/dkredact.h"
#include "dkd/security/dksecurity.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "sevo/document/collectiondlg.h"
#include "sevo/document/document.h"
#include "sevo/document/passworddlg.h"
#include "sevo/document/restrictions.h"
#include "utils/msgbox.h"

namespace {

/// Finds a file again in another state of its portfolio: by the object that names it. Some programs write that into
/// the list itself; then the file's name has to do.
using FileKey = std::pair<DKRef, std::string>;

FileKey keyOf(const DKCollectionFile& file) {
  const DKRef ref = file.fileSpec->ref;
  return {ref, ref ? std::string() : file.name};
}

}  // namespace

struct CTalvekSevoDoc::Portfolio {
  struct Steps {
    std::deque<UndoStep> undo, redo;
  };
  struct Member {
    std::shared_ptr<DKDoc> doc;  ///< also of a file that was removed, or whose addition was undone
    Steps steps;                 ///< while another one is shown
  };
  std::shared_ptr<DKDoc> doc;
  Steps steps;    ///< of the list; while the portfolio's own pages are shown, they are the document's
  FileKey shown;  ///< nothing for the portfolio's own pages
  std::map<FileKey, Member> members;
};

DKDoc* CTalvekSevoDoc::GetPortfolio() const {
  return portfolio_ ? portfolio_->doc.get() : nullptr;
}

DKDoc* CTalvekSevoDoc::wholeDoc() const {
  return portfolio_ ? portfolio_->doc.get() : doc_.get();
}

std::int64_t CTalvekSevoDoc::countChanges() const {
  std::uint64_t changes = wholeDoc()->changes;
  for (const DKCollectionFile& file : dkDocGetCollectionFiles(wholeDoc())) changes += file.doc ? file.doc->changes : 0;
  return static_cast<std::int64_t>(changes);
}

std::size_t CTalvekSevoDoc::countRedactions() const {
  std::size_t redactions = dkDocCountRedactions(wholeDoc());
  for (const DKCollectionFile& file : dkDocGetCollectionFiles(wholeDoc()))
    redactions += file.doc ? dkDocCountRedactions(file.doc.get()) : 0;
  return redactions;
}

int CTalvekSevoDoc::GetPortfolioItem() const {
  if (!portfolio_) return -1;
  const std::vector<DKCollectionFile>& files = dkDocGetCollectionFiles(portfolio_->doc.get());
  const auto found = std::ranges::find(files, portfolio_->shown, keyOf);
  return found == files.end() ? -1 : static_cast<int>(found - files.begin());
}

// ---- What is shown

// The document that the window gets when this one comes. Of a portfolio it is the file that is to be shown first, or
// the next one that opens without questions.
std::shared_ptr<DKDoc> CTalvekSevoDoc::placeInPortfolio(std::shared_ptr<DKDoc> doc, Load how) {
  if (how == Load::Member || doc == doc_) return doc;
  if (how == Load::Again) {
    const int shown = GetPortfolioItem();
    if (shown >= 0)
      dkDocSetCollectionMember(portfolio_->doc.get(), static_cast<std::size_t>(shown), doc);
    else if (portfolio_)
      replacePortfolio(doc);
    return doc;
  }
  portfolio_.reset();
  std::vector<DKCollectionFile>& files = dkDocGetCollectionFiles(doc.get());
  if (files.empty()) return doc;
  portfolio_ = std::make_shared<Portfolio>();
  portfolio_->doc = doc;
  const VNKErrorGuard guard;
  const std::size_t first = static_cast<std::size_t>(std::max(dkDocGetCollectionInitial(doc.get()), 0));
  for (std::size_t i = 0; i < files.size(); ++i) {
    const std::size_t index = (first + i) % files.size();
    DKDoc* member = nullptr;
    if (files[index].kind != DKCollectionFile::Kind::PDF ||
        dkDocOpenCollectionFile(doc.get(), index, doc->password, member))
      continue;
    portfolio_->shown = keyOf(files[index]);
    return files[index].doc;
  }
  return doc;
}

bool CTalvekSevoDoc::OpenPortfolioItem(int index) {
  if (!portfolio_ || (leaveEditingState && !leaveEditingState())) return false;
  if (index == GetPortfolioItem()) return true;
  DKDoc* portfolio = portfolio_->doc.get();
  const auto place = static_cast<std::size_t>(index);
  const QString name = QString::fromStdString(dkDocGetCollectionFiles(portfolio)[place].name);
  const auto open = [&](istrview password) {
    DKDoc* member = nullptr;
    return dkDocOpenCollectionFile(portfolio, place, password, member);
  };
  if (askForPassword(name, window_, open, portfolio->password)) {
    showErrorMessage(translated("Cannot open PDF file:\n\"%1\"").arg(name));
    return false;
  }
  showMember(index);
  return true;
}

// A file that is open, or with -1 the portfolio's own pages.
void CTalvekSevoDoc::showMember(int index) {
  Portfolio& portfolio = *portfolio_;
  const auto stepsOf = [&]() -> Portfolio::Steps& {
    return portfolio.shown == FileKey() ? portfolio.steps : portfolio.members[portfolio.shown].steps;
  };
  const int before = GetPortfolioItem();
  stepsOf() = {std::move(undo_), std::move(redo_)};
  std::vector<DKCollectionFile>& files = dkDocGetCollectionFiles(portfolio.doc.get());
  const DKCollectionFile* file = index < 0 ? nullptr : &files[static_cast<std::size_t>(index)];
  portfolio.shown = file ? keyOf(*file) : FileKey();
  takeContent(file ? file->doc : portfolio.doc, path_, Load::Member);
  Portfolio::Steps& steps = stepsOf();
  undo_ = std::move(steps.undo);
  redo_ = std::move(steps.redo);
  steps = {};
  if (before >= 0) ReleasePortfolioItem(before);
}

// For a file that went: the next one that opens without questions.
void CTalvekSevoDoc::showNearestMember(int index) {
  const VNKErrorGuard guard;
  DKDoc* portfolio = portfolio_->doc.get();
  const int count = static_cast<int>(dkDocGetCollectionFiles(portfolio).size());
  for (int distance = 0; distance < count; ++distance) {
    for (const int each : {index + distance, index - distance}) {
      if (each < 0 || each >= count) continue;
      const auto place = static_cast<std::size_t>(each);
      DKDoc* member = nullptr;
      if (dkDocGetCollectionFiles(portfolio)[place].kind == DKCollectionFile::Kind::PDF &&
          dkDocOpenCollectionFile(portfolio, place, portfolio->password, member) == 0)
        return each == GetPortfolioItem() ? void() : showMember(each);
    }
  }
  showMember(-1);
}

void CTalvekSevoDoc::ReleasePortfolioItem(int index) {
  DKCollectionFile& file = dkDocGetCollectionFiles(portfolio_->doc.get())[static_cast<std::size_t>(index)];
  if (!file.doc || file.doc == doc_ || file.doc->changes) return;
  const auto member = portfolio_->members.find(keyOf(file));
  if (member != portfolio_->members.end()) {
    const Portfolio::Steps& steps = member->second.steps;
    if (!steps.undo.empty() || !steps.redo.empty()) return;
    portfolio_->members.erase(member);
  }
  file.doc.reset();
}

// ---- The list of files

bool CTalvekSevoDoc::MayEditPortfolio() const {
  return portfolio_ && GetRestrictions().GetWorkMode() == WorkMode::Editing &&
         (dkDocIsAllowed(portfolio_->doc.get(), DK_PERM_ASSEMBLE) ||
          dkDocIsAllowed(portfolio_->doc.get(), DK_PERM_MODIFY));
}

// Files may go from the list, and come back with their changes.
void CTalvekSevoDoc::keepMembers() {
  for (const DKCollectionFile& file : dkDocGetCollectionFiles(portfolio_->doc.get())) {
    if (file.doc) portfolio_->members[keyOf(file)].doc = file.doc;
  }
}

bool CTalvekSevoDoc::EditPortfolio(const char* name, const std::function<int()>& change, const char* failure) {
  if (!MayEditPortfolio() || (leaveEditingState && !leaveEditingState())) return false;
  const DocChange what{DocChange::Members};
  const int shown = GetPortfolioItem();
  keepMembers();
  if (shown < 0) return Edit(name, 0, what, change, failure);

  Portfolio& portfolio = *portfolio_;
  const std::uint64_t before = portfolio.doc->changes;
  const std::size_t objects = portfolio.doc->xref.entries.size();
  const bool noted = noteState(portfolio.steps.undo, translated(name), what, portfolio.doc.get());
  const int error = change();
  if (portfolio.doc->changes != before) {
    portfolio.steps.redo.clear();
    // Whoever was only to come back by Redo has lost its number to others.
    std::erase_if(portfolio.members, [&](const auto& each) { return dkRefNumber(each.first.first) >= objects; });
    if (GetPortfolioItem() < 0) showNearestMember(shown);
    Q_EMIT Edited(what);
  } else if (noted) {
    portfolio.steps.undo.back().states->Drop();
    portfolio.steps.undo.pop_back();
  }
  if (error) showErrorMessage(translated(failure));
  return !error;
}

QString CTalvekSevoDoc::GetPortfolioStep(bool redo) const {
  if (!portfolio_) return {};
  if (portfolio_->shown == FileKey()) return redo ? GetRedoName() : GetUndoName();
  const std::deque<UndoStep>& steps = redo ? portfolio_->steps.redo : portfolio_->steps.undo;
  return steps.empty() ? QString() : steps.back().name;
}

void CTalvekSevoDoc::UndoPortfolio(bool redo) {
  if (GetPortfolioStep(redo).isEmpty() || (leaveEditingState && !leaveEditingState())) return;
  if (portfolio_->shown == FileKey()) return redo ? Redo() : Undo();
  std::deque<UndoStep>& from = redo ? portfolio_->steps.redo : portfolio_->steps.undo;
  std::deque<UndoStep>& to = redo ? portfolio_->steps.undo : portfolio_->steps.redo;
  DKDoc* now = portfolio_->doc.get();
  noteState(to, from.back().name, from.back().what, now);
  const UndoStep step = std::move(from.back());
  from.pop_back();
  std::unique_ptr<DKDoc> before = step.states->Take();
  if (!before) {
    to.clear();
    return showErrorMessage(translated("The last change could not be undone."));
  }
  before->path = now->path;
  if (step.modified) dkDocSetModified(before.get());
  dkDocPassAutosave(now, before.get());
  const int shown = GetPortfolioItem();
  replacePortfolio(std::move(before));
  if (GetPortfolioItem() < 0) showNearestMember(shown);
  Q_EMIT Edited(step.what);
}

// What was saved since is not in an earlier state of the portfolio, so all that was ever changed has to be saved again.
void CTalvekSevoDoc::replacePortfolio(std::shared_ptr<DKDoc> doc) {
  keepMembers();
  const std::shared_ptr<DKDoc> before = std::exchange(portfolio_->doc, std::move(doc));
  const std::vector<DKCollectionFile>& files = dkDocGetCollectionFiles(portfolio_->doc.get());
  for (std::size_t i = 0; i < files.size(); ++i) {
    const auto member = portfolio_->members.find(keyOf(files[i]));
    if (member == portfolio_->members.end() || !member->second.doc) continue;
    if (member->second.doc->changes) dkDocSetModified(member->second.doc.get());
    dkDocSetCollectionMember(portfolio_->doc.get(), i, member->second.doc);
  }
}

// ---- Saving

// False: do not save.
bool CTalvekSevoDoc::chooseMembers() {
  if (!portfolio_ || !dkDocCollectionIsModified(portfolio_->doc.get())) return true;
  return CollectionDlg(portfolio_->doc.get(), CollectionDlg::Save, window_).DoModal() == QDialog::Accepted;
}

void CTalvekSevoDoc::selectAllMembers() {
  for (DKCollectionFile& file : dkDocGetCollectionFiles(wholeDoc())) file.selected = true;
}

// The files stay open as they are: those that were not to be saved keep their changes.
void CTalvekSevoDoc::portfolioSaved(const QString& path) {
  if (!portfolio_) return;
  portfolio_->doc->path = path.toStdString();
  const auto mark = [](Portfolio::Steps& steps) {
    for (std::deque<UndoStep>* list : {&steps.undo, &steps.redo}) {
      for (UndoStep& step : *list) step.modified = true;
    }
  };
  mark(portfolio_->steps);
  for (auto& [key, member] : portfolio_->members) mark(member.steps);
}
