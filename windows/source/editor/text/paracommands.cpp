/*
 * Ties the paragraph commands to handlers that act through target_. Alignment, lists, line spacing
 * and hyphenation go through Set(), which also works for text that is yet to be typed; indents,
 * leading steps and line width go through Change(), which needs text that is there. The update
 * handlers ask CanSet() or CanChange() to match. The tables give commands their values, and the
 * constructor registers from the same tables.
 */
#include "editor/text/paracommands.h"

#include <algorithm>
#include <cmath>

#include "commandnames.h"
#include "sevo/shell/help.h"
#include "sevo/shell/mainframe.h"

namespace {

// Numbers of commands.
constexpr struct {
  // The three that justify differ only in the last line, so both values are needed to tell them
  // apart.
  int command;
  DKTLAlign align;
  DKTLLastLine lastLine;
} kAligns[] = {{Cmd::AlignTextLeft, DKTLAlign::Left, DKTLLastLine::Left},
               {Cmd::CentreText, DKTLAlign::Centre, DKTLLastLine::Left},
               {Cmd::AlignTextRight, DKTLAlign::Right, DKTLLastLine::Left},
               {Cmd::JustifyText, DKTLAlign::Justify, DKTLLastLine::Left},
               {Cmd::JustifyFull, DKTLAlign::Justify, DKTLLastLine::Fill},
               {Cmd::JustifyRight, DKTLAlign::Justify, DKTLLastLine::Right}};
constexpr struct {
  int command;
  double lines;
} kLineSpacings[] = {{Cmd::SpacingSingle, 1}, {Cmd::SpacingOneAndHalf, 1.5}, {Cmd::SpacingDouble, 2}};
constexpr double kIndentStep = 18;  // points

DKTLParaFormat alignOf(int command) {
  // The result is used without a test, so the command has to be in kAligns; the constructor
  // registers these handlers from that table.
  const auto* found = std::find_if(std::begin(kAligns), std::end(kAligns),
                                   [command](const auto& each) { return each.command == command; });
  return {.align = found->align, .lastLine = found->lastLine};
}
DKTLList listOf(int command) {
  return command == Cmd::BulletedList ? DKTLList::Bullets : DKTLList::Numbers;
}

}  // namespace

ParaCommands::ParaCommands(CMainFrame& frame, const TextEditors& editors)
    : target_(frame, editors), spacing_(frame, target_), ruler_(frame, editors.GetText()) {
  using Me = ParaCommands;
  for (const int id : {Cmd::TextSpacing, Cmd::SpacingOther}) Command(id, &Me::OnSpacing, &Me::OnUpdate);
  // A range of one command is used because its handlers need the id.
  for (const auto& each : kLineSpacings)
    CommandRange(each.command, each.command, &Me::OnLineSpacing, &Me::OnUpdateLineSpacing);
  for (const auto& each : kAligns) CommandRange(each.command, each.command, &Me::OnAlign, &Me::OnUpdateAlign);
  // The two ids have to be neighbours: one between them would come here too, and listOf() takes
  // anything but BulletedList for Numbers.
  CommandRange(Cmd::BulletedList, Cmd::NumberedList, &Me::OnList, &Me::OnUpdateList);
  CommandRange(Cmd::IndentParagraphs, Cmd::OutdentParagraphs, &Me::OnIndent, &Me::OnUpdate);
  Command(Cmd::DisableHyphenation, &Me::OnHyphenate, &Me::OnUpdateHyphenate);
  CommandRange(Cmd::FixedWidth, Cmd::AutomaticWidth, &Me::OnLineWidth, &Me::OnUpdateLineWidth);
  Command(Cmd::Help, &Me::OnLineWidthHelp);
  CommandRange(Cmd::IncreaseLineSpace, Cmd::DecreaseLineSpace, &Me::OnLeading, &Me::OnUpdate);
}

void ParaCommands::OnUpdate(CCmdUI& ui) {
  ui.Enable(target_.CanChange());
}

void ParaCommands::OnUpdateAlign(CCmdUI& ui) {
  // The & belongs to format alone; wanted is a value of its own.
  const DKTLParaFormat &format = target_.GetFormat(), wanted = alignOf(ui.m_nID);
  ui.SetCheck(format.align == wanted.align && format.lastLine == wanted.lastLine);
  ui.Enable(target_.CanSet());
}

void ParaCommands::OnUpdateList(CCmdUI& ui) {
  ui.SetCheck(target_.GetList() == listOf(ui.m_nID));
  ui.Enable(target_.CanSet());
}

void ParaCommands::OnAlign(int id) {
  target_.Set("Alignment", alignOf(id));
}

// The same command again makes paragraphs of the items.
void ParaCommands::OnList(int id) {
  // In a bulleted list, BulletedList gives None and NumberedList gives Numbers.
  target_.Set("List", {.list = target_.GetList() == listOf(id) ? DKTLList::None : listOf(id)});
}

void ParaCommands::OnIndent(int id) {
  const double by = id == Cmd::IndentParagraphs ? kIndentStep : -kIndentStep;
  target_.Change("Indent", [by](DKTLSelection& range) { return dkTLSelectIndent(range, by); });
}

void ParaCommands::OnLeading(int id) {
  const bool more = id == Cmd::IncreaseLineSpace;
  target_.Change("Line Spacing", [more](DKTLSelection& range) { return dkTLSelectStepLeading(range, more); });
}

static double linesOf(int command) {
  return std::ranges::find(kLineSpacings, command, [](const auto& each) { return each.command; })->lines;
}

void ParaCommands::OnUpdateLineSpacing(CCmdUI& ui) {
  const DKTLParaFormat& format = target_.GetFormat();
  ui.SetCheck(format.leadingMode == DKTLLeading::Multiple &&
              std::abs(format.lines.value_or(0) - linesOf(ui.m_nID)) < 0.01);
  ui.Enable(target_.CanSet());
}

void ParaCommands::OnLineSpacing(int id) {
  target_.Set("Line Spacing", {.lines = linesOf(id), .leadingMode = DKTLLeading::Multiple});
}

void ParaCommands::OnUpdateHyphenate(CCmdUI& ui) {
  ui.SetCheck(target_.GetFormat().hyphenate == false);
  ui.Enable(target_.CanSet());
}

void ParaCommands::OnHyphenate() {
  // The value can also be unset, as when paragraphs differ. Unset is not false, so the first use
  // turns hyphenation off for all of them and the next turns it on.
  target_.Set("Hyphenation", {.hyphenate = target_.GetFormat().hyphenate == false});
}

void ParaCommands::OnUpdateLineWidth(CCmdUI& ui) {
  // The right side is true for FixedWidth and false for AutomaticWidth, so one test serves both.
  ui.SetCheck(target_.GetFormat().fixedWidth == (ui.m_nID == Cmd::FixedWidth));
  OnUpdate(ui);
}

void ParaCommands::OnLineWidth(int id) {
  // Set() would lose this for text yet to be typed, since it does not carry fixedWidth over.
  target_.Change("Width of Lines",
                 [id](DKTLSelection& range) { return dkTLSelectSetLinesFixed(range, id == Cmd::FixedWidth); });
}

void ParaCommands::OnLineWidthHelp() {
  ShowHelpTopic(QStringLiteral("Flowingtextaroundshapes"));
}

void ParaCommands::OnSpacing() {
  spacing_.Open();
}
