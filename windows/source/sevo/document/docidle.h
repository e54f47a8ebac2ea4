// What has to wait until the present event is done with, since it loads the document anew.
#pragma once

#include <cstdint>
#include <functional>
#include <utility>

class QObject;

/// Which document is open, and how many changes it has had. Whoever keeps something of it can tell by that whether it
/// still holds.
std::pair<std::uint64_t, std::uint64_t> GetDocState();

/// Calls `action` then, unless the open document has changed otherwise or `context` is gone.
void RunUnlessChanged(QObject* context, std::function<void()> action);
