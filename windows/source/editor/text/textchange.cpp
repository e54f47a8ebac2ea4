#include "editor/text/textchange.h"

#include <algorithm>

#include "dkd/document/dkpage.h"
#include "dkd/layout/dkreflow.h"
#include "sevo/document/docedit.h"
#include "sevo/shell/mainframe.h"
#include "utils/appservices.h"

bool HasNoRoom(const DKTLStory& story) {
  return std::ranges::any_of(story.galleys, &DKTLGalley::overset);
}

int FindPageWithoutRoom(const DKTLStory& story) {
  const auto found = std::ranges::find_if(story.galleys, &DKTLGalley::overset);
  return found == story.galleys.end() ? -1 : dkDocFindPage(found->page->doc, found->page->ref);
}

void NoteDamage(const std::vector<DKTLDamage>& damages, DocChange& what) {
  for (const DKTLDamage& damage : damages) {
    const int page = dkDocFindPage(damage.page->doc, damage.page->ref);
    what.first = std::min(what.first, page);
    what.last = std::max(what.last, page);
    if (damage.annots) what.what |= DocChange::Annots;
  }
}

// The edit may still run, and tells everybody when it is done.
void ShowNoticeOfEdit(const QString& text) {
  const auto hideLater = [number = ShowNotice(text)] {
    QObject::connect(
        &GetMainFrame()->GetActiveDocument(), &CTalvekSevoDoc::Edited, GetMainFrame(), [number] { HideNotice(number); },
        Qt::SingleShotConnection);
  };
  QMetaObject::invokeMethod(GetMainFrame(), hideLater, Qt::QueuedConnection);
}
