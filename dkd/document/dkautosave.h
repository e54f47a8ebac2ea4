// Copies of open documents that are written from time to time, and are found again after a crash.
//
// They lie in a private folder of the user. The document that wrote a copy removes it when it is closed.
#pragma once

#include <string>
#include <vector>

struct DKDoc;
class VNKProgress;

/// Writes the document as it is now. Neither the document nor its file changes. `path` names the document; it is empty
/// for one that has no file yet, here and below. Returns 0 or an error code.
int dkDocAutosave(DKDoc* doc, const std::string& path, VNKProgress* progress = nullptr);
/// The same, but only laid out when this returns: the file is written while people go on. A copy that is still being
/// written is waited for.
int dkDocAutosaveBegin(DKDoc* doc, const std::string& path, VNKProgress* progress = nullptr);
/// Whether the copy is still being written.
bool dkDocAutosaveIsBusy(DKDoc* doc);
/// Waits for it. Returns 0 or an error code, once; also when none was begun.
int dkDocAutosaveEnd(DKDoc* doc);

/// Another state of the same document takes the place of this one: the copy stays, and goes with the other.
void dkDocPassAutosave(DKDoc* from, DKDoc* to);

/// Removes the copies that broken-off sessions have left of a document. Once it is saved they are older and would never
/// be offered again, but they still hold what was redacted since.
void dkDocRemoveOldAutosaves(const std::string& path);

/// Where the copy of a document lies; empty when no folder can be had. Further windows on the same file have copies of
/// their own, with higher numbers.
std::string dkDocAutosavePath(const std::string& path, int window = 1);

/// Whether a copy was left that is newer than the document itself, and where. That of a document which is still open is
/// not meant.
bool dkDocHasNewerAutosave(const std::string& path, std::string& copy);

/// All documents that have a file and such a copy, but for those that the user has refused.
std::vector<std::string> dkDocListNewerAutosaves();
/// The user doesn't want this copy now. It stays where it is.
void dkDocRefuseAutosave(const std::string& copy);
