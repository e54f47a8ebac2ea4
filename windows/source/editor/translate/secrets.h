// Passwords and keys, as the user's desktop keeps them. Without such a keeper they aren't stored at all.
#pragma once

#include <QString>

bool CanKeepSecrets();
/// Empty when there is none.
QString ReadSecret(const QString& name);
/// An empty one is forgotten. False when it couldn't be kept.
bool StoreSecret(const QString& name, const QString& secret);
