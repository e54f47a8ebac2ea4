// Layers (optional content): the groups of a document, which of them are on, and whether an object is to be seen.
//
// A layer is the dictionary of its group. The file says which ones are on at first (OCProperties, D: BaseState, ON and
// OFF). Switching them holds while the document is open and is kept beside its objects, so that no save writes it.
#pragma once

#include <vector>

#include "dkd/visual/dkvisual.h"

/// A line of the list of layers that the file wants to be shown.
struct DKLayer {
  DKDict* group;  ///< nullptr for a mere heading; sometimes a membership dictionary, which follows its groups
  int level;      ///< 0 for those at the top
  istr name;
};

/// The list in its order, each line before those below it; all groups where the file orders none.
std::vector<DKLayer> dkDocGetLayers(DKDoc* doc);

/// Whether a group is on, or what a membership dictionary (OCMD) makes of its groups.
bool dkLayerIsVisible(DKDoc* doc, const DKDict* layer);
/// Switches a group. Who shows pages draws them anew.
void dkLayerSetState(DKDoc* doc, const DKDict* group, bool on);

/// Whether a group says that it is off for some use of the pages, such as Print, by its key for that: PrintState.
bool dkLayerIsOffFor(const DKDict* group, DKName use, DKName state);

/// Whether the layer can be switched by itself.
bool dkLayerIsGroup(const DKDict* layer);

/// Renames a layer in the document; an empty name changes nothing.
void dkLayerSetName(DKDoc* doc, DKDict* layer, istrview name);

/// Makes the document one without layers: everything is seen.
void dkDocRemoveLayers(DKDoc* doc);

/// Whether all layers around an object are on.
bool dkLayerChainIsVisible(DKDoc* doc, const DKLayerLink* layer);
/// Whether a group is one of the layers around an object, by itself or in a membership dictionary.
bool dkLayerIsMember(const DKDict* group, const DKLayerLink* layer);
