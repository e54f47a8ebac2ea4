// Work that goes through all files of a portfolio, as searches do.
#pragma once

#include <QStringList>
#include <functional>

class CTalvekSevoDoc;
struct DKDoc;

/// The document that is shown, then with `all` the other PDF files of its portfolio, once round its list. Calls `each`
/// with their places in the portfolio, or -1, until it returns an error. Files that cannot be opened without a question
/// are added to `unread`.
int ForEachMember(CTalvekSevoDoc& document, bool all, bool forward, QStringList& unread,
                  const std::function<int(DKDoc* doc, int member)>& each);
/// Lets `edit` change those that `has` something to be changed. Each is shown meanwhile, for it has its own steps of
/// Undo; then the first one is again. Those that may not be changed are added to `unread` too. False when `edit` was
/// refused or stopped.
bool EditMembers(CTalvekSevoDoc& document, bool all, int permission, QStringList& unread,
                 const std::function<bool(DKDoc* doc)>& has, const std::function<bool()>& edit);
/// How many these are.
int CountMembers(const CTalvekSevoDoc& document, bool all);
/// The name of one of a portfolio's files; empty for -1.
QString GetMemberName(DKDoc* portfolio, int member);
