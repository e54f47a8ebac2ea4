// Fields of the text: letters with a number, whose dictionary in the document says what they stand for. The number goes
// with them wherever they are copied.
#pragma once

#include "dkd/edit/dksel.h"

/// How far the text around new words is set anew: not at all, their line, or their paragraph.
enum class DKReflowMode : std::uint8_t { Text, Line, Para };

enum class DKFieldCase : std::uint8_t { None, Upper, Lower };

/// What a field says of the text that is put into it.
struct DKFieldAttribs {
  std::string name{}, description{};        ///< in UTF-8
  std::optional<DKReflowMode> reflow = {};  ///< empty: as whoever puts it there wants it
  std::optional<DKTLAlign> align = {};      ///< see DKReplaceInfo
  DKFieldCase textCase = DKFieldCase::None;
  bool deletePara = false;           ///< its paragraph goes when nothing is left in it
  bool multiLine = true;             ///< it may have several lines
  std::optional<int> letterSpace{};  ///< thousandths of the size; empty: as the text that it replaces
  bool repeatable = false;
};

/// A new field of this name. Its dictionary takes whatever else there is to say of it.
DKDict* dkTLFieldCreate(DKDoc* doc, std::string_view name);
/// Lists a field that a page's content tells of, unless the document has one of its number.
void dkDocTakeField(DKDoc* doc, const DKDict* field);
/// The field of a number, or nullptr.
DKDict* dkDocFindField(DKDoc* doc, std::uint32_t id);
/// The number that a field of another document has here, where it is copied when it is new; 0 when there is none.
std::uint32_t dkDocImportField(DKDoc* target, DKDoc* source, std::uint32_t id);

/// In which its letters are shaded, so that fields can be told apart: its own, or a light one for each number.
DKRGB dkFieldGetColour(DKDoc* doc, std::uint32_t id);

DKFieldAttribs dkFieldGetAttribs(const DKDict* field);
void dkFieldSetAttribs(DKDict* field, const DKFieldAttribs& attribs);

/// The number of the field that all selected letters belong to, or that the caret stands in; 0 for none.
std::uint32_t dkTLSelectGetField(const DKTLSelection& range);
/// Letters of one field that stand together, with what lies between them. Copies in paragraphs below each other are
/// parted.
struct DKTLFieldRun {
  std::uint32_t id, first, end;
};
std::vector<DKTLFieldRun> dkTLFindFields(const DKTLStory& story);
/// Widens a selection to the whole run that it touches, if there is one.
void dkTLSelectFieldRun(DKTLSelection& range);
/// Makes the selected letters those of a field, or of none when it is 0. dkTLShow brings that to the page.
int dkTLSelectSetField(DKTLSelection& range, std::uint32_t id);

/// Gives a letter that typed ones are to look like the field that they will belong to: that of the text which they
/// replace, or the one that they stand within. What is typed beside a field is none of it.
void dkTLTakeField(const DKTLSelection& at, DKTLChar& model);
