// A page that is edited, saved and opened again.
#pragma once

#include <gtest/gtest.h>

#include "dkd/document/dkpage.h"
#include "dkd/save/dksave.h"
#include "dkd/visual/dkpagecontent.h"
#include "global/vnkfile.h"
#include "tests/support/drawnpage.h"
#include "tests/support/tempfolder.h"

class EditedPage {
 public:
  explicit EditedPage(const PdfBuilder& pdf) {
    EXPECT_EQ(dkDocOpenSource(VNKSource::FromMemory(pdf.File()), {}, doc_), 0);
  }

  DKDoc* doc() const { return doc_.get(); }
  DKPage* page(int index = 0) const { return dkDocGetPage(doc_.get(), index); }
  DKGroup* root() const { return dkPageGetContent(page())->root; }

  /// The object that comes at this place in drawing order; groups count, marks do not.
  DKVisual* At(int index) const {
    DKVisual* each = root()->first;
    for (; each; each = dkVisGetNextInTree(each, root())) {
      if (each->kind != DKVisualKind::Mark && index-- == 0) break;
    }
    return each;
  }

  /// One letter for each object, with brackets around what is in a group: "P", "T", "I", "S", "M", "clip(", "form(".
  std::string Tree() const { return describe(root()); }

  /// Saves and opens the new file. The page has to look the same before and after it, and to have the same objects;
  /// reading may join texts that were cut.
  void SaveAndReopen(bool sameTree = true) {
    const DrawnPage before(doc_.get(), 2);
    const TempFolder folder;
    const std::string path = folder.file("new.pdf");
    ASSERT_EQ(dkDocSave(doc_.get(), path), 0);
    EXPECT_LE(before.Difference(DrawnPage(doc_.get(), 2)), 3) << "editing goes on after a save";
    const std::string tree = Tree();
    ASSERT_EQ(dkDocOpen(path, {}, doc_), 0);
    if (sameTree) {
      EXPECT_EQ(Tree(), tree);
    }
    EXPECT_LE(before.Difference(DrawnPage(doc_.get(), 2)), 3);
  }

  std::string Colour(double x, double y) const { return DrawnPage(doc_.get(), 2).At(x, y); }

 private:
  static std::string describe(const DKGroup* group) {
    std::string text;
    for (const DKVisual* each = group->first; each; each = each->next) {
      if (each->kind != DKVisualKind::Group) {
        text += "TPISM"[static_cast<int>(each->kind)];
        continue;
      }
      static constexpr const char* kNames[] = {"page", "clip", "form", "group"};
      const auto* inner = static_cast<const DKGroup*>(each);
      text += kNames[static_cast<int>(inner->type)] + ("(" + describe(inner) + ")");
    }
    return text;
  }
  std::unique_ptr<DKDoc> doc_;
};
