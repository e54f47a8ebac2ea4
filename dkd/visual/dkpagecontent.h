// Content that was interpreted: the tree of its objects and the memory they lie in.
#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "dkd/visual/dkvisual.h"
#include "global/vnkchain.h"

struct DKPage;
class VNKProgress;

/// What a program leaves behind for content that follows it.
struct DKLeftOpen {
  std::size_t saves = 0, marks = 0;
  bool text = false;
  std::size_t restores = 0;  ///< that had nothing to restore
};

struct DKPageContent {
  VNKChain pool{1 << 14};
  DKGroup* root = nullptr;
  bool uncoloured = false;  ///< a glyph that takes its colour from the text
  bool coloured = false;    ///< it chooses colours of its own
  /// Categories and names that the content asks for and its own resources lack. Those around it may have them.
  std::set<std::pair<DKName, DKName>> borrowed;
  bool complete = false;  ///< everything was read; else the content may be drawn but never written anew
  bool cut = false;       ///< it has more objects than anybody can work with; the rest was left out
  bool kept = false;      ///< it has hidden objects, which nothing else remembers
  bool locks = false;     ///< it may have locked objects
  bool speaks = false;    ///< it has marks that say what letters are, see dkd/visual/dkspoken.h
  bool forgave = false;   ///< other programs may read some of it otherwise
  bool heaped = false;    ///< some programs heap letters of foreign scripts on each other
  DKLeftOpen open;
  /// What its program shows the page through, by the first clip around its objects: a browser does so on each page.
  std::optional<Rect> window;
  std::vector<std::unique_ptr<DKPageContent>> joined;  ///< whose objects came to this page
  /// What points at these objects from elsewhere keeps a std::weak_ptr of it, and sees when they are gone.
  std::shared_ptr<const void> life = std::make_shared<char>();
};

/// All operators of a page: its content streams are one program. False when some could not be read. `seams`: where in
/// it each stream ends.
bool dkPageGetProgram(const DKPage* page, std::string& program, std::vector<std::size_t>* seams = nullptr);

/// The objects of a page, read when they are first asked for. nullptr only when `progress` stopped the reading; the
/// next call begins anew.
DKPageContent* dkPageGetContent(DKPage* page, VNKProgress* progress = nullptr);

/// Returns 0, or an error for a page whose content was not read to its end. It cannot be written anew, and one edit on
/// it would keep the whole document from being saved. So would one within a form of which this is true: `within` tells
/// the group or object that is to change.
int dkPageCheckEditable(DKPage* page, const DKVisual* within = nullptr);
bool dkPageIsEditable(DKPage* page, const DKVisual* within = nullptr);  ///< the same as a mere question

/// What the page's objects cover of its crop box, in page space; the whole box when there is nothing.
Rect dkPageVisibleBounds(DKPage* page);

/// Interprets the content of a form, pattern, glyph or appearance. `resources` serve when the stream has none of its
/// own; `start` is the state it begins with, or nullptr for the usual one.
std::unique_ptr<DKPageContent> dkContentFromStream(DKDoc* doc, DKStream* stream, const DKDict* resources,
                                                   const DKMatrix& matrix, const DKGState* start = nullptr);

/// The same for a form that is drawn as a whole: its box clips, and it may be composed by itself. `layer` is a layer's
/// dictionary or null.
std::unique_ptr<DKPageContent> dkContentFromForm(DKDoc* doc, DKStream* form, const DKDict* resources,
                                                 const DKMatrix& matrix, const DKObj& layer);
