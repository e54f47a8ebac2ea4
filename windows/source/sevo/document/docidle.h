// What has to wait until the present event is done with, since it loads the document anew.
#pragma once

#include <functional>

class QObject;

/// Calls `action` then, unless the open document has changed otherwise or `context` is gone.
void RunUnlessChanged(QObject* context, std::function<void()> action);
