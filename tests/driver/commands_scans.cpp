// Scans: from paper, and text recognition.
#include <cstdio>

#include "corvan2/doc/recognise/vnkrecognise.h"
#include "corvan2/flow/stories.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/document/dkimagepage.h"
#include "dkd/document/dklayoutinfo.h"
#include "dkd/edit/dktledit.h"
#include "dkd/save/dksave.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnkocr.h"
#include "global/vnkscanner.h"
#include "tests/driver/commands.h"

namespace {

int recognise(DKDoc* doc, const Options&, const Words& words) {
  VNKRecognition recognition;
  recognition.codes = words[2];
  recognition.editable = words[3] == "editable";
  if (!recognition.editable && words[3] != "searchable") return usage();
  const std::string missing = vnkOCRMissingPackage(words[2]);
  if (!missing.empty()) return vnkErrorSet(VNK_NOT_AVAILABLE, "Install the package %s", missing.c_str());
  PageNumbers pages;
  if (const int error = findPages(doc, words, 4, pages)) return error;
  for (int i = pages.first; i <= pages.last; ++i) recognition.pages.push_back(i);
  if (const int error = vnkDocRecognise(doc, recognition, nullptr)) return error;
  std::printf("%d pages recognised, %zu refused\n", recognition.recognised, recognition.refused.size());
  return dkDocSave(doc, words[1]);
}

int correct(DKDoc* doc, const Options&, const Words& words) {
  dkDocSetOCRCorrectionMode(doc, true);
  DKTLSelection word;
  if (const int error = selectWords(doc, words, word)) return error;
  const auto type = [&](DKTLStory&) { return dkTLInsertText(word, utf8toistr(words[4])); };
  if (const int error = vnkChangeStory(*word.story, type)) return error;
  return dkDocSave(doc, words[1]);
}

int scan(DKDoc*, const Options&, const Words& words) {
  const VNKScanSource source = words[2] == "flatbed"  ? VNKScanSource::Flatbed
                               : words[2] == "feeder" ? VNKScanSource::Feeder
                                                      : VNKScanSource::Automatic;
  VNKScan run;
  if (const int error = run.Start(words[1], source, words.size() > 3 ? std::atoi(words[3].c_str()) : 0)) return error;
  const std::unique_ptr<DKDoc> doc = dkDocCreate(1, 1);
  int pages = 0;
  const auto take = [&] {
    for (std::string path; !(path = run.TakePage()).empty(); vnkUnlink(path)) {
      if (const int error = dkDocAddFileAsPage(doc.get(), path, pages++ == 0)) return error;
    }
    return 0;
  };
  while (!run.Poll(1000)) {
    if (const int error = take()) return error;
  }
  if (const int error = take()) return error;
  std::printf("%d pages\n", pages);
  if (pages > 0) {
    if (const int error = dkDocSave(doc.get(), words[0])) return error;
  }
  return run.Finish();
}

const DriverCommand kCorrect("correct IN OUT PAGE WORD NEW", 5, 5, correct);
const DriverCommand kScan("scan OUT DEVICE flatbed|feeder|automatic [PAGES]", 3, 4, scan, false);
const DriverCommand kRecognise("ocr IN OUT LANGUAGE searchable|editable [FIRST [LAST]]", 4, 6, recognise);

}  // namespace
