/*
 * Finds what a stamp shows by its name. Standard ones come from a fixed table with a caption and a
 * colour. Those of users are files in a folder from the settings: the first page of such a file is
 * made into a form, copied into the document and kept in the document's cache, so that repeated
 * use shares one form.
 */
#include "dkd/form/dkstamp.h"

#include <algorithm>
#include <unordered_map>

#include "dkd/content/dkpageplace.h"
#include "dkd/document/dkcopy.h"
#include "dkd/document/dksettings.h"
#include "dkd/file/dkstream.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/ichartype.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkutils.h"

namespace {

// Shares of red, green and blue from 0 to 1, written as text.
constexpr std::string_view kGreen = "0.12 0.45 0.16", kRed = "0.72 0.09 0.09", kBlue = "0.12 0.27 0.6";

constexpr DKStandardStamp kStamps[] = {
    {"Approved", "Approved", kGreen},
    {"AsIs", "As Is", kBlue},
    {"Completed", "Completed", kGreen},
    {"Confidential", "Confidential", kRed},
    {"Departmental", "Departmental", kBlue},
    {"Draft", "Draft", kRed},
    {"Experimental", "Experimental", kBlue},
    {"Expired", "Expired", kRed},
    {"Final", "Final", kGreen},
    {"ForComment", "For Comment", kBlue},
    {"ForPublicRelease", "For Public Release", kGreen},
    {"InformationOnly", "Information Only", kBlue},
    {"NotApproved", "Not Approved", kRed},
    {"NotForPublicRelease", "Not For Public Release", kRed},
    {"PreliminaryResults", "Preliminary Results", kBlue},
    {"Sold", "Sold", kBlue},
    {"TopSecret", "Top Secret", kRed},
    {"Void", "Void", kRed},
    {"InitialHere", "Initial Here", kBlue},
    {"SignHere", "Sign Here", kRed},
    {"Witness", "Witness", kBlue},
    {"Accepted", "Accepted", kGreen},
    {"Rejected", "Rejected", kRed},
};

struct UserStamps {
  // References to the values are handed out. They stay valid when the map grows, but not when an
  // entry is erased.
  std::unordered_map<std::string, DKUserStamp> byPath;
};

}  // namespace

std::span<const DKStandardStamp> dkStampGetAll() {
  return kStamps;
}

const DKStandardStamp* dkStampFind(std::string_view name) {
  // Names can have a prefix: "SBApproved" finds "Approved". No name in the table begins with these
  // letters itself, so nothing is cut wrongly.
  if (name.starts_with("SB") || name.starts_with("SH")) name.remove_prefix(2);
  const auto* found = std::ranges::find(kStamps, name, &DKStandardStamp::name);
  return found == std::end(kStamps) ? nullptr : found;
}

const DKStandardStamp& dkStampGetFallback() {
  // The result is used without a test, so this entry must stay in the table.
  return *dkStampFind("Confidential");
}

istr dkStampGetCaption(const DKStandardStamp& stamp) {
  const auto translate = dkSettings().translate;
  // Translated first and put in capitals afterwards, since the translation is looked up by the
  // caption as the table has it.
  istr caption = utf8toistr(translate ? translate(stamp.caption) : stamp.caption);
  std::ranges::transform(caption, caption.begin(), [](ichar c) { return vnkToUpper(c); });
  return caption;
}

DKUserStamp dkStampLoad(DKDoc* doc, const std::string& path) {
  const VNKErrorGuard guard;
  const DKModifyLock lock(doc);
  DKUserStamp stamp;
  std::unique_ptr<DKDoc> file;
  // A file that is missing or doesn't open gives a stamp without a form.
  if (!vnkFileExists(path) || dkDocOpen(path, {}, file)) return stamp;
  DKPage* page = dkDocGetPage(file.get(), 0);
  const Rect box = dkPageVisibleBounds(page);
  const DKMatrix turn = dkPageGetMatrix(page);
  // The box is turned like the form, so it has the width and height that one sees.
  stamp.box = dkRectTransform(box, turn);
  // The form has to be copied into `doc`, for `file` and all it holds go away at the end of this
  // function.
  stamp.form = dkDocResolve(doc, dkObjCopyToDoc(doc, file.get(), DKObj(dkPageMakeForm(page, box, turn)))).asStream();
  return stamp;
}

const DKUserStamp& dkUserStampGet(DKDoc* doc, std::string_view name) {
  static const DKUserStamp kNone;
  const std::string& folder = dkSettings().userStampFolder;
  // The name comes from a document: it must not lead out of the folder.
  const bool plain = !name.empty() && name[0] != '.' && name.find_first_of(std::string_view("/\\\0", 3)) == name.npos;
  // The length of 3 in the test above makes the zero byte part of the forbidden letters; without
  // it the text would end there.
  if (folder.empty() || !plain) return kNone;
  const std::string path = vnkPathJoin(folder, std::string(name) + ".pdf");
  const auto [known, fresh] = dkDocCache<UserStamps>(doc).byPath.try_emplace(path);
  // A failed load is kept as well, so a missing file isn't tried again for each stamp. A file
  // added or changed later goes unnoticed as long as the cache lasts.
  if (fresh) known->second = dkStampLoad(doc, path);
  return known->second;
}
