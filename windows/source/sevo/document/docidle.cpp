/*
 * Puts an action off until control is back in the event loop, and drops it if the open document's
 * serial or change count differs by then.
 */
#include "sevo/document/docidle.h"

#include <QTimer>

#include "dkd/document/dkdoc.h"
#include "utils/appservices.h"

std::pair<std::uint64_t, std::uint64_t> GetDocState() {
  const DKDoc* doc = GetActiveDKDoc();
  return doc ? std::pair(doc->serial, doc->changes) : std::pair<std::uint64_t, std::uint64_t>();
}

void RunUnlessChanged(QObject* context, std::function<void()> action) {
  QTimer::singleShot(0, context, [action = std::move(action), then = GetDocState()] {
    if (GetDocState() == then) action();
  });
}
