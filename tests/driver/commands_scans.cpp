// Scans: text recognition.
#include <cstdio>

#include "corvan2/doc/vnkrecognise.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkocr.h"
#include "tests/driver/commands.h"

namespace {

int recognise(DKDoc* doc, const Options&, const Words& words) {
  VNKRecognition recognition;
  recognition.codes = words[2];
  if (words[3] != "searchable") return usage();
  const std::string missing = vnkOCRMissingPackage(words[2]);
  if (!missing.empty()) return vnkErrorSet(VNK_NOT_AVAILABLE, "Install the package %s", missing.c_str());
  PageNumbers pages;
  if (const int error = findPages(doc, words, 4, pages)) return error;
  for (int i = pages.first; i <= pages.last; ++i) recognition.pages.push_back(i);
  if (const int error = vnkDocRecognise(doc, recognition, nullptr)) return error;
  std::printf("%d pages recognised, %zu refused\n", recognition.recognised, recognition.refused.size());
  return dkDocSave(doc, words[1]);
}

const DriverCommand kRecognise("ocr IN OUT LANGUAGE searchable [FIRST [LAST]]", 4, 6, recognise);

}  // namespace
