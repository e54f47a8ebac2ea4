#include "sevo/shell/gating.h"

#include <QHash>

#include "platform/resource.h"
#include "sevo/document/restrictions.h"

namespace {

struct Row {
  QString name;
  bool feature;
  int first, last;
};

const std::vector<Row>& gateTable() {
  static const std::vector<Row> table = [] {
    std::vector<Row> rows;
    for (const ResLine& line : readResource(":/gates.txt")) {
      const bool feature = line.tokens[0].text == u"feature";
      const qsizetype name = feature ? 1 : 0;
      for (qsizetype i = name + 1; i < line.tokens.size(); ++i) {
        const QString range = line.tokens[i].text;
        rows.push_back(
            {line.tokens[name].text, feature, range.section(u'-', 0, 0).toInt(), range.section(u'-', -1).toInt()});
      }
    }
    return rows;
  }();
  return table;
}

struct Tool {
  int command, tool;
};
constexpr Tool kTools[] = {
    {3155, 0},   {3156, 1},  {3163, 12},  {3164, 13},  {3166, 10},  {3318, 11},  {4766, 11},  {3167, 9},
    {3157, 8},   {3428, 22}, {3159, 3},   {3297, 4},   {3161, 5},   {3160, 6},   {40124, 7},  {4451, 2},
    {3165, 23},  {3426, 31}, {3427, 32},  {3429, 33},  {3430, 34},  {3431, 35},  {3432, 36},  {3434, 38},
    {4720, 37},  {4775, 37}, {40149, 24}, {40150, 25}, {40151, 26}, {40152, 27}, {40153, 28}, {40154, 29},
    {40415, 30}, {3403, 16}, {3404, 17},  {3405, 18},  {3406, 19},  {3407, 20},
};

CommandGate gateOf(const QString& name) {
  const DovraRestrictions& restrictions = GetRestrictions();
  if (restrictions.IsDisabled(name)) return CommandGate::Hidden;
  return restrictions.IsGreyed(name) ? CommandGate::Greyed : CommandGate::Open;
}

}  // namespace

CommandGate GetCommandGate(int id) {
  CommandGate gate = CommandGate::Open;
  for (const Row& row : gateTable()) {
    if (id < row.first || id > row.last) continue;
    if (row.feature && !GetRestrictions().IsNewFeatureEnabled(row.name)) return CommandGate::Hidden;
    gate = std::max(gate, gateOf(row.name));
  }
  return gate;
}

QString GetWorkModeMark() {
  switch (GetRestrictions().GetWorkMode()) {
    case WorkMode::Viewing:
      return translated("(View Mode)");
    case WorkMode::Commenting:
      return translated("(Comment Mode)");
    case WorkMode::Editing:
      break;
  }
  return {};
}

int ViewToolForCommand(int id) {
  for (const Tool& each : kTools) {
    if (each.command == id) return each.tool;
  }
  return -1;
}

std::vector<int> GetToolCommands() {
  std::vector<int> commands;
  for (const Tool& each : kTools) commands.push_back(each.command);
  return commands;
}

int CommandForViewTool(int tool) {
  for (const Tool& each : kTools) {
    if (each.tool == tool) return each.command;
  }
  return 0;
}
