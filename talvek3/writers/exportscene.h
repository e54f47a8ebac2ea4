// What macros of exports tell of: the document, and the paragraph, letters, cell or picture that is being written.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "corvan2/doc/items/ditem.h"
#include "global/vnkerror.h"
#include "talvek3/macros/markuptext.h"
#include "talvek3/macros/srep.h"
#include "talvek3/writers/docxnumbering.h"
#include "talvek3/writers/docxstyles.h"
#include "talvek3/writers/exportletters.h"
#include "talvek3/writers/exportsections.h"
#include "talvek3/writers/exportsettings.h"

struct DKDoc;
class Lookup;
class OutputMap;

/// A cell as the rows of a table show it: one that reaches over several rows stands in each of them.
struct ExportCell {
  const VNKTableCell* cell = nullptr;  ///< nullptr: the table has nothing there
  int columns = 1;
  bool first = true;             ///< its upper row
  double right = 0;              ///< where it ends, in points
  double width = 0, height = 0;  ///< the height is 0 where it goes by the text
};

/// What texts of a style set for all that follows.
struct ExportSwitches {
  bool writesMarkup = true;    ///< of letters
  bool writesSections = true;  ///< texts around paragraphs, pages and their like
  int highlighted = 0;         ///< letters from here on
  int counter = 0;
  double mediaWidth = 0, mediaHeight = 0;
};

struct ExportScene : ExportSwitches {
  DKDoc* doc = nullptr;
  const VNKContent* content = nullptr;
  std::string path;  ///< of the document; of the file that is written where it has none
  MarkupForm form = MarkupForm::Plain;
  DocxStyles usual;  ///< looks by kinds of paragraphs
  std::vector<ExportSection> sections;

  // Each is there only while something of its kind is written.
  const DItem* item = nullptr;  ///< the one that is written, also for pictures
  const ParaInfo* para = nullptr;
  const CharStyle* letters = nullptr;
  const VNKTable* table = nullptr;
  const ExportCell* cell = nullptr;
  int row = 0, column = 0;                             ///< of the cell, from 1 on
  std::size_t section = 0;                             ///< into `sections`
  const VNKPageLook* page = nullptr;                   ///< that keeps its layout
  const std::vector<ExportLetters>* widths = nullptr;  ///< by `look`, likewise
  double fit = 1;                                      ///< of the paragraph there, see ExportFrame::fits, or of a word
  double up = 0;                                       ///< of a word, from the baseline of its line there
  int kind = 0;                                        ///< of the paragraph, as in docxStyleOf
  int look = -1;                                       ///< of the letters, into VNKContent::styles
  int after = 0;                                       ///< from the paragraph to the next one, in twentieths of a point
  int list = 0;                                        ///< as DocxNumbering has it
  int note = -1, target = -1, pictures = 0;
  std::string address;                      ///< of a link
  std::string pictureFile, pictureData;     ///< its name, as links have it; its bytes in hexadecimal
  std::string pictureSuffix;                ///< of its kind, without the point
  int pictureWidth = 0, pictureHeight = 0;  ///< in pixels, as it is written

  const Srep* macros = nullptr;                             ///< for texts within arguments
  OutputMap* map = nullptr;                                 ///< of the style
  const Lookup* bylines = nullptr;                          ///< words that tell who wrote a text
  std::vector<std::pair<std::string, std::string>> values;  ///< that the style has given names
  int infoRow = 0;                                          ///< of a table of looks, from 0 on
  const std::string* line = nullptr;                        ///< of a file that is taken in line by line

  DocxNumbering numbering;
  std::vector<std::string> fonts;  ///< that were written, in the order of their numbers
  std::vector<DKRGB> colours;      ///< likewise
  std::vector<bool> looks;         ///< into VNKContent::styles: those that were written with a class
};

/// The name of a file without what some systems refuse or read otherwise.
std::string exportCleanName(std::string_view name);

/// Appends what the document or the calendar says: as the style maps letters, and in the case that it asks for.
void exportAppendMapped(const ExportScene& scene, istrview text, std::string& out);

/// The items with which the frames of a page begin, in their order. Items in no frame that follow each other count as
/// one.
std::vector<const DItem*> exportFindFrames(const VNKContent& content, int page);

/// Adds all macros that exports know. The scene must outlive them, and stay where it is like them.
void exportAddMacros(Srep& macros, ExportScene& scene);
/// Those of files, of facts about the document, and of what changes: a part of them.
void exportAddOtherMacros(Srep& macros, ExportScene& scene);
/// Those of pictures, of places in tables, and of articles.
void exportAddObjectMacros(Srep& macros, ExportScene& scene);
/// Those of letters, frames and bookmarks, and those that change how the rest is written.
void exportAddTextMacros(Srep& macros, ExportScene& scene);

/// Writes one of a macro's arguments; "*" stands for nothing.
int exportChoose(const Srep::Arguments& arguments, std::size_t which, std::string& out);

/// A macro, how many arguments it takes, and in which scope.
template <class Scope>
struct ExportMacro {
  const char* name;
  int (*write)(ExportScene& scene, const Srep::Arguments& arguments, std::string& out);
  std::size_t least = 0, most = 0;
  Scope scope = Scope::None;
};

/// Adds the macros of a table: a name, the function that writes it, how many arguments it takes, and in which scope.
/// Table and scene must outlive them.
template <class Table, class IsInScope>
void exportPushMacros(Srep& macros, ExportScene& scene, const Table& table, const IsInScope& isInScope) {
  for (const auto& macro : table)
    macros.Push(macro.name, [&macro, &scene, isInScope](const Srep::Arguments& arguments, std::string& out) {
      constexpr int kTooMany = 7;
      if (arguments.size() < macro.least)
        return vnkErrorSet(VNK_MISSING_ARGUMENTS, "Missing parameters from macro '%s'", macro.name);
      if (arguments.size() > macro.most) return vnkErrorSet(kTooMany, "Too many arguments for macro '%s'", macro.name);
      if (!isInScope(scene, macro)) return vnkErrorSet(VNK_NOT_IN_SCOPE, "%s macro out of scope", macro.name);
      return macro.write(scene, arguments, out);
    });
}
