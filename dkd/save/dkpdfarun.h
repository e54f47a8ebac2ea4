// The steps of a conversion to PDF/A, in the order in which they are done, and what they have in common.
#pragma once

#include <map>

#include "dkd/content/dkimagedata.h"
#include "dkd/document/dkdoc.h"
#include "dkd/font/dkfontarchive.h"
#include "dkd/save/dkpdfa.h"

struct DKPDFARun {
  DKDoc* doc;
  DKPDFALevel level;
  int part;
  bool unicode;                 ///< all text needs characters
  const std::set<int>* edited;  ///< nullptr: everything may change
  std::vector<DKPDFAChange>& changes;
  VNKProgress* progress;
  const DKPDFADraw& draw;
  std::map<DKDict*, DKFontUse> fonts = {};
  std::set<DKDict*> resources = {};  ///< of all that is drawn
  bool inks = false;                 ///< something is coloured by amounts of printing inks
  /// The resources of content that names such colours, and of content that names those of screens.
  std::set<DKDict*> inkColoured = {}, screenColoured = {};

  void Note(DKPDFAChange::Kind kind, int page, istr what) { changes.push_back({kind, page, std::move(what)}); }
  /// There can't be a file, for the reason that was just recorded. Gives back the error.
  int Refuse(int page, int error);
};

/// Comments and form fields: kinds, flags, looks, actions.
int dkPDFAConvertAnnots(DKPDFARun& run);
/// Pictures in place of what is transparent, for part 1.
int dkPDFAConvertPages(DKPDFARun& run);
/// Whether a graphics state, a picture or a comment lets something through.
bool dkPDFAIsTransparent(const DKDict* dict);
/// Whether a form or pattern may draw something of that kind.
bool dkPDFADrawsTransparent(const DKDict* form, int depth = 0);
/// Pixels as data of a picture, in whatever form takes less room.
DKPackedData dkPDFAPack(const DKPDFAPicture& picture);
/// Goes through all that is drawn: mends operators, takes what nothing uses out of resources, and notes what fonts
/// show.
int dkPDFAConvertContent(DKPDFARun& run);
/// Programs for fonts that lack one, or have a faulty one.
int dkPDFAConvertFonts(DKPDFARun& run);
/// Whether an attached file may stay: part 2 takes such that are for archives themselves, part 3 all.
bool dkPDFAKeepsFile(const DKPDFARun& run, const DKDict* spec);
/// Actions, pictures, graphics states, streams, numbers.
int dkPDFAConvertObjects(DKPDFARun& run);
/// Layers, attachments, scripts, colours, metadata.
int dkPDFAConvertCatalog(DKPDFARun& run);

/// The name itself, or the one that stands for it everywhere when it is longer than the standard allows.
DKName dkPDFAShortName(DKName name);
