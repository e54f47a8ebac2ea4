#include "dkd/layout/dklinesio.h"

#include <algorithm>
#include <cmath>

#include "dkd/file/dkserialiser.h"
#include "global/ichar.h"
#include "global/vnkutils.h"

namespace {

const DKName kLines = dkNameCreate("VnkTDD"), kLine = dkNameCreate("VnkTDA"), kUnder = dkNameCreate("TDUnder"),
             kStrike = dkNameCreate("TDStrike"), kOffset = dkNameCreate("o"), kWeight = dkNameCreate("w"),
             kUid = dkNameCreate("uid"), kLabel = dkNameCreate("l");
constexpr std::size_t kUidLength = 9, kMostLabel = 39;  // characters
constexpr double kFarthest = 10'000;                    // points

// A name from a file goes back into one: it has to be of the kind that is written.
const char* readUid(const DKDict* dict) {
  const DKName name = dkDictGetName(dict, kUid);
  const std::string_view uid = name ? name->view().substr(0, kUidLength) : std::string_view();
  const auto isLetter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_'; };
  return uid.empty() || !std::all_of(uid.begin(), uid.end(), isLetter) ? nullptr : dict->pool->Strdup(uid);
}

DKName readLabel(const DKDict* dict) {
  const std::string label = istrtoUTF8(utf8toistr(dkDictGet(dict, kLabel).asString()).substr(0, kMostLabel));
  return label.empty() ? nullptr : dkNameCreate(label);
}

DKTextLine readLine(const DKDict* dict) {
  if (!dict) return {};
  const auto length = [dict](DKName key) -> std::optional<double> {
    const double value = dkDictGetReal(dict, key);
    if (!dkDictFind(dict, key) || !(std::fabs(value) < kFarthest)) return {};
    return value;
  };
  return {true, length(kOffset), length(kWeight), readUid(dict), readLabel(dict)};
}

void writeLine(std::string& out, DKName key, const DKTextLine& line) {
  if (!line.on) return;
  out += '/' + std::string(key->view()) + " << ";
  if (line.offset) out += "/o " + vnkFtoa(*line.offset) + ' ';
  if (line.weight) out += "/w " + vnkFtoa(*line.weight) + ' ';
  if (line.uid) out += std::string("/uid /") + line.uid + ' ';
  if (line.label) {
    VNKChain scratch;
    out += "/l ";
    DKValueWriter().Append(out, DKObj(dkStringCreate(scratch, line.label->view())));
    out += ' ';
  }
  out += ">>\n";
}

}  // namespace

bool DKTextLine::operator==(const DKTextLine& other) const {
  const std::string_view mine = uid ? uid : "", others = other.uid ? other.uid : "";
  return on == other.on && offset == other.offset && weight == other.weight && mine == others && label == other.label;
}

bool dkLinesPointRead(DKName tag, const DKObj& properties, const DKTextLines*& lines, const char*& uid) {
  const DKDict* dict = properties.asDict();
  if ((tag != kLines && tag != kLine) || !dict) return false;
  if (tag == kLine) return uid = readUid(dict), true;
  const DKTextLines read{readLine(dkDictGetDict(dict, kUnder)), readLine(dkDictGetDict(dict, kStrike))};
  lines = read.under.on || read.strike.on ? dict->pool->New<DKTextLines>(read) : nullptr;
  return true;
}

std::string dkLinesPointWrite(const DKTextLines* lines) {
  std::string out = '/' + std::string(kLines->view()) + " << ";
  if (lines) {
    writeLine(out, kUnder, lines->under);
    writeLine(out, kStrike, lines->strike);
  }
  return out + ">> DP\n";
}

std::string dkLinePointWrite(const char* uid) {
  return '/' + std::string(kLine->view()) + " << /uid /" + uid + " >> DP\n";
}

bool dkLinesPointHasTag(std::string_view tag) {
  return tag == kLines->view() || tag == kLine->view();
}
