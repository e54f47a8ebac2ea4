/*
 * Walks through the files of a portfolio, beginning with the shown one. `findMembers` fixes the
 * order before any file is opened, `ForEachMember` opens each in turn and hands it to a callback,
 * and `EditMembers` builds on that with a callback that also switches the shown file. The shown
 * place can therefore change during a walk.
 */
#include "sevo/document/portfoliomembers.h"

#include <algorithm>
#include <vector>

#include "dkd/document/dkdoccollection.h"
#include "global/vnkerror.h"
#include "sevo/document/document.h"

QString GetMemberName(DKDoc* portfolio, int member) {
  if (!portfolio || member < 0) return {};
  return QString::fromStdString(dkDocGetCollectionFiles(portfolio)[static_cast<std::size_t>(member)].name);
}

// Their places in the list, the one that is shown first.
static std::vector<int> findMembers(const CTalvekSevoDoc& document, bool all, bool forward) {
  const int shown = document.GetPortfolioItem();
  std::vector<int> members{shown};
  if (!all || !document.GetPortfolio()) return members;
  const std::vector<DKCollectionFile>& files = dkDocGetCollectionFiles(document.GetPortfolio());
  const int count = static_cast<int>(files.size());
  for (int i = 1; i <= count; ++i) {
    // With 4 files and place 1 shown, forward gives 2, 3, 0 and backward 0, 3, 2; the last turn
    // comes back to 1 and is skipped. With -1 shown they are 0 to 3, or 3 to 0.
    const int member = forward ? (std::max(shown, -1) + i) % count : ((shown < 0 ? count : shown) - i + count) % count;
    if (member != shown && files[static_cast<std::size_t>(member)].kind == DKCollectionFile::Kind::PDF)
      members.push_back(member);
  }
  return members;
}

// Counts before anything is opened, so files that later end up in `unread` are included.
int CountMembers(const CTalvekSevoDoc& document, bool all) {
  return static_cast<int>(findMembers(document, all, true).size());
}

int ForEachMember(CTalvekSevoDoc& document, bool all, bool forward, QStringList& unread,
                  const std::function<int(DKDoc* doc, int member)>& each) {
  for (const int member : findMembers(document, all, forward)) {
    DKDoc* doc = document.GetDKDoc();
    DKDoc* portfolio = document.GetPortfolio();
    // Asked anew each time, since `each` may have shown another file.
    if (member != document.GetPortfolioItem()) {
      const auto place = static_cast<std::size_t>(member);
      if (dkDocOpenCollectionFile(portfolio, place, portfolio->password, doc)) {
        unread << GetMemberName(portfolio, member);
        // An unreadable file doesn't end the walk, so its error must not linger.
        vnkErrorClear();
        continue;
      }
    }
    const int error = each(doc, member);
    // Comes before the error is returned, so that a stopped walk lets go of its file too.
    if (member >= 0) document.ReleasePortfolioItem(member);
    if (error) return error;
  }
  return 0;
}

bool EditMembers(CTalvekSevoDoc& document, bool all, int permission, QStringList& unread,
                 const std::function<bool(DKDoc* doc)>& has, const std::function<bool()>& edit) {
  const int shown = document.GetPortfolioItem();
  const auto change = [&](DKDoc* doc, int member) -> int {
    // `has` looks at a file before it is shown, which spares switching to those without a match.
    // The first file is shown already and goes straight to `edit`.
    if (member != shown) {
      if (!has(doc)) return 0;
      if (!document.OpenPortfolioItem(member)) return VNK_CANCEL;
      if (!document.CheckPermission(permission)) {
        unread << GetMemberName(document.GetPortfolio(), member);
        // 0 passes over this file only; VNK_CANCEL would end the whole walk.
        return 0;
      }
    }
    return edit() ? 0 : VNK_CANCEL;
  };
  const bool done = ForEachMember(document, all, true, unread, change) == 0;
  if (shown >= 0 && shown != document.GetPortfolioItem()) document.OpenPortfolioItem(shown);
  return done;
}
