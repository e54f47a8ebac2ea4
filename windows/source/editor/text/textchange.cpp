/*
 * Finds out whether a story fits its frames, puts that into words for the user, and widens a
 * change to the pages an edit has touched.
 */
#include "editor/text/textchange.h"

#include <algorithm>

#include "corvan2/flow/net/nearwhite.h"
#include "dkd/document/dkpage.h"
#include "dkd/layout/dkreflow.h"
#include "sevo/document/docedit.h"
#include "sevo/shell/mainframe.h"
#include "utils/appservices.h"

bool HasNoRoom(const DKTLStory& story) {
  return std::ranges::any_of(story.galleys, &DKTLGalley::overset);
}

// Overset text is asked for first: a story with some of it is Hidden even if another part stands
// in white.
TextRest GetTextRest(const DKTLStory& story) {
  if (HasNoRoom(story)) return TextRest::Hidden;
  return vnkStoryIsInWhite(story) ? TextRest::InWhite : TextRest::None;
}

void ShowTextRest(TextRest rest) {
  switch (rest) {
    case TextRest::None:
      return void(SetStatusText({}));
    case TextRest::InWhite:
      return void(SetStatusText(
          translated("There is no room here for all of the text. It goes on in the nearest white of the page.")));
    case TextRest::Hidden:
      return void(SetStatusText(
          translated("There is no room here for all of the text. The rest is kept, and comes back with room.")));
  }
}

// The range only grows, so the caller sets it to begin with: 4 to 4 with damage on 3 and 6 becomes
// 3 to 6.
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
  // The notice appears right here, while the capture is set up; only the hiding waits.
  const auto hideLater = [number = ShowNotice(text)] {
    QObject::connect(
        &GetMainFrame()->GetActiveDocument(), &CTalvekSevoDoc::Edited, GetMainFrame(), [number] { HideNotice(number); },
        Qt::SingleShotConnection);
  };
  // Queued, so that the signal of the running edit is past before the connection exists; otherwise
  // it could hide the notice at once.
  QMetaObject::invokeMethod(GetMainFrame(), hideLater, Qt::QueuedConnection);
}
