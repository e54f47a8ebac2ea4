// Texts of a document beside its pages' content that people search and replace: comments, bookmarks, and what links
// lead to. An entry is known by its number in the list, which is read anew each time.
#pragma once

#include <memory>
#include <vector>

#include "global/ichar.h"
#include "global/quad.h"
#include "sevo/document/docedit.h"

struct DKDict;
struct DKDoc;

struct FindEntry {
  DKDict* item;
  int page;  ///< -1 for bookmarks
  istr text;
  std::size_t place = 0;  ///< among the links of its page
};

class FindSource {
 public:
  virtual ~FindSource() = default;
  virtual std::vector<FindEntry> Read(DKDoc* doc) const = 0;
  virtual void Show(const FindEntry& entry) const = 0;
  /// Returns 0 or an error code.
  virtual int Replace(DKDoc* doc, const FindEntry& entry, istrview text) const = 0;

  const char* form;  ///< of its dialog
  const char* title;
  const char* key;        ///< of the profile
  const char* replaced;   ///< tells how many entries were changed
  int permission, kinds;  ///< DK_PERM and DocChange of a replacement

 protected:
  FindSource(const char* form, const char* title, const char* key, const char* replaced, int permission, int kinds)
      : form(form), title(title), key(key), replaced(replaced), permission(permission), kinds(kinds) {}
};

std::unique_ptr<FindSource> MakeCommentSource();
std::unique_ptr<FindSource> MakeBookmarkSource();
std::unique_ptr<FindSource> MakeLinkSource();
