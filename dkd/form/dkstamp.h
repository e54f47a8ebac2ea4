// Stamps: the standard ones with their captions, and those that users keep as PDF files.
#pragma once

#include <span>
#include <string>
#include <string_view>

#include "dkd/document/dkpage.h"

struct DKStandardStamp {
  std::string_view name;    ///< "ForComment"
  const char* caption;      ///< "For Comment"
  std::string_view colour;  ///< operands for red, green and blue
};

/// In the order in which menus have them.
std::span<const DKStandardStamp> dkStampGetAll();
/// The stamp of this name, with or without its prefix SB or SH; nullptr for any other name.
const DKStandardStamp* dkStampFind(std::string_view name);
/// Stands for stamps that are not known.
const DKStandardStamp& dkStampGetFallback();

/// The caption in capitals, in the language of the interface.
istr dkStampGetCaption(const DKStandardStamp& stamp);

/// What the first page of a file shows, as a form.
struct DKUserStamp {
  DKStream* form = nullptr;  ///< nullptr when there is no such file, or it can't be read
  Rect box;                  ///< that it covers
};
DKUserStamp dkStampLoad(DKDoc* doc, const std::string& path);
/// That of a user's stamp, which is never saved. It comes from the folder that the settings name, and is read once for
/// a document.
const DKUserStamp& dkUserStampGet(DKDoc* doc, std::string_view name);
