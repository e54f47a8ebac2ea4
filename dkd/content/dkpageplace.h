// Forms drawn on pages whose own content stays as it is: watermarks, headers and footers.
//
// Beside the streams of a page stand small ones that draw the form, shared by all pages on which it lies alike. No page
// is read as objects for it, and taken out again it leaves the page as it was.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "dkd/document/dkpage.h"

class VNKProgress;
struct DKVisual;

// ---- Where something goes that gets a place

enum class DKPlaceFit : std::uint8_t {
  None,     ///< its own size, in the middle
  Cover,    ///< fills the place, and sticks out where the proportions differ
  Fit,      ///< as large as the place allows
  Stretch,  ///< exactly the place, in other proportions
};
/// Lays `source` into `target`.
DKMatrix dkPlaceFitMatrix(const Rect& source, const Rect& target, DKPlaceFit fit);

// ---- Forms on pages

enum class DKPlaced : std::uint8_t { Watermark, Header };

/// What the page shows between the edges of `box`, as a form of the page's own document. `matrix` is the form's own.
DKStream* dkPageMakeForm(DKPage* page, const Rect& box, const DKMatrix& matrix);

/// Gives a page a form under a name that its content uses or will use; pages that share their resources keep theirs.
void dkPagePutForm(DKPage* page, DKName name, DKRef form);

/// What the page names has changed: its objects are read again when somebody asks for them. Hidden ones stay hidden.
void dkPageReadAnew(DKPage* page);

/// Marks a form as what it is on pages, by which it is found again.
void dkFormSetPlaced(DKStream* form, DKPlaced kind);

/// Draws forms on some pages of a document. Changed pages are written first.
class DKPagePlacer {
 public:
  DKPagePlacer(DKDoc* doc, std::vector<int> pages, DKPlaced kind);

  /// To be called first. For drawings in front of pages it reads what these leave open, which takes time. It can be
  /// stopped: nothing has changed then. Returns 0 or an error code.
  int Prepare(bool front, VNKProgress* progress);

  /// Draws the form on a page, `matrix` leading from the form to the page's own space. Forms that stand for each other
  /// on different pages have the same `slot`. Returns 0 or an error code.
  int Place(int page, DKRef form, const DKMatrix& matrix, bool behind, int slot = 0);

 private:
  static constexpr int kHighestName = 1'000'000'000;  // of those that files may have

  DKRef StreamOf(DKName kind, const std::string& operators);
  DKName NameIn(DKPage* page, DKRef form, int slot);

  DKDoc* doc_;
  std::vector<int> pages_;
  DKPlaced kind_;
  int firstName_ = 1;
  std::map<std::string, DKRef> streams_;
  std::map<int, std::pair<std::string, std::string>> around_;  ///< what stands around the content of a page
};

/// Takes all watermarks, or all headers, off some pages of a document, or off all without `pages`. `count` is how many
/// pages had some. With `meant`, only those forms go that it is true for.
int dkDocRemovePlaced(DKDoc* doc, DKPlaced kind, int& count, const std::vector<int>* pages = nullptr,
                      const std::function<bool(const DKStream* form)>& meant = {});

/// Whether an object of a page is a form that was placed so.
bool dkVisIsPlaced(const DKVisual* visual, DKPlaced kind);

/// The content of a page was written anew: nothing of the old one is to be found again.
void dkPageForgetOldContents(DKPage* page);

// ---- Watermarks

enum class DKMarkSize : std::uint8_t {
  Own,      ///< as it is on its paper
  Drawing,  ///< what is drawn there fills each page
  Paper,    ///< its paper fills each page, so that its margins stay
};
struct DKWatermark {
  DKPage* source = nullptr;  ///< in any document
  bool behind = true;
  DKMarkSize size = DKMarkSize::Own;
  double opacity = 1;
};

/// Puts a page upright into the middle of what is seen of other pages. All or nothing: 0 or an error code.
int dkPagesAddWatermark(DKDoc* doc, const std::vector<int>& pages, const DKWatermark& watermark, VNKProgress* progress);
