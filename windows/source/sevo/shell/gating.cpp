/*
 * Works out whether a command is open, greyed or hidden, from the number ranges in gates.txt and
 * the current restrictions. GetCommandGate answers from a cache; for a number it has not met,
 * findGate goes through the rows that cover it and combines what gateOf says of their names. The
 * table is read once, while cached answers last until the restrictions have a new revision.
 */
#include "sevo/shell/gating.h"

#include <QHash>
#include <algorithm>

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
        // The range "120-135" gives 120 and 135, a lone "120" gives 120 twice.
        const QString range = line.tokens[i].text;
        rows.push_back(
            {line.tokens[name].text, feature, range.section(u'-', 0, 0).toInt(), range.section(u'-', -1).toInt()});
      }
    }
    return rows;
  }();
  return table;
}

CommandGate gateOf(const QString& name) {
  const DovraRestrictions& restrictions = GetRestrictions();
  if (restrictions.IsDisabled(name)) return CommandGate::Hidden;
  return restrictions.IsGreyed(name) ? CommandGate::Greyed : CommandGate::Open;
}

CommandGate findGate(int id) {
  CommandGate gate = CommandGate::Open;
  for (const Row& row : gateTable()) {
    if (id < row.first || id > row.last) continue;
    if (row.feature && !GetRestrictions().IsNewFeatureEnabled(row.name)) return CommandGate::Hidden;
    // Several rows can cover one number; std::max keeps the greatest gate in the order of the
    // enum.
    gate = std::max(gate, gateOf(row.name));
  }
  return gate;
}

}  // namespace

// Asked for each command whenever the program has nothing to do.
CommandGate GetCommandGate(int id) {
  static QHash<int, CommandGate> gates;
  static int revision = -1;
  if (revision != GetRestrictions().GetRevision()) {
    gates.clear();
    revision = GetRestrictions().GetRevision();
  }
  const auto known = gates.constFind(id);
  return known != gates.constEnd() ? *known : *gates.insert(id, findGate(id));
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
