// Changes of graphics states.
//
// Objects share their states, so an edit never changes one in place: it gives the objects a changed copy, and those
// that shared a state share its copy.
#pragma once

#include <functional>
#include <unordered_map>

#include "dkd/visual/dkvisual.h"

struct DKPage;

class DKStateCopies {
 public:
  /// Tells whether it changed anything.
  using Change = std::function<bool(DKGState& state)>;
  DKStateCopies(DKPage* page, Change change) : page_(page), change_(std::move(change)) {}

  const DKGState* Get(const DKGState* state);

  /// How far a change of an object reaches into it. Forms are changed themselves only for SamePaint.
  enum Reach {
    All,
    SamePaint  ///< not into forms that are composed by themselves or cannot be written anew
  };
  void Apply(DKVisual* visual, Reach reach);

 private:
  DKPage* page_;
  Change change_;
  std::unordered_map<const DKGState*, const DKGState*> copies_;
};

/// Sets an entry of the state's ExtGState dictionaries.
void dkGStatePutExt(DKPage* page, DKGState& state, DKName key, const DKObj& value);
/// From 0 to 1, for what is filled and for lines.
void dkGStateSetOpacity(DKPage* page, DKGState& state, double opacity);
/// Lines become as transparent as what is filled.
void dkGStateStrokeAsFilled(DKPage* page, DKGState& state);
