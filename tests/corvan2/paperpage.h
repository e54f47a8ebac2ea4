// Small pages, which are easy to write, as large as people's paper: smaller sheets have their own ways.
#pragma once

#include "dkd/document/dkpageresize.h"
#include "tests/support/pageunit.h"
#include "tests/visual/editedpage.h"

inline constexpr double kTimes = 2.6;
inline void enlarge(const EditedPage& edited) {
  ASSERT_EQ(dkDocResizePages(edited.doc(), dkDocGetAllPages(edited.doc()), kTimes, kTimes, DKResize::Contents, nullptr,
                             DKNewSize::Factors),
            0);
}

/// Places are told in the points of the small page.
class PaperPage : public EditedPage {
 public:
  explicit PaperPage(const PdfBuilder& pdf) : EditedPage(pdf) {
    enlarge(*this);
    dkDictPut(doc()->catalog, kPageUnit, DKObj(kTimes));
  }
};
