/*
 * Turns marks of a content stream into what they say of the objects behind them, and back. Reading
 * goes mark by mark through dkMarkRead, which changes a DKMarked that holds until a later mark
 * changes it again. For writing, the caller keeps a DKMarked of what the stream has said so far;
 * dkMarkObject, dkMarkText and dkMarkTextPiece compare the next object with it, return the
 * operators for what differs and note the new state, so they have to be called in the order of the
 * output. The last two functions edit the bytes of a stream without running it.
 */
#include "dkd/content/dkmarks.h"

#include <cmath>
#include <utility>

#include "dkd/document/dkdoc.h"
#include "dkd/file/dkscan.h"
#include "dkd/file/dkserialiser.h"
#include "dkd/layout/dklinesio.h"
#include "dkd/object/dknames.h"
#include "dkd/visual/dkvisquery.h"
#include "global/vnknumbers.h"

const DKName kGroupTag = dkNameCreate("VelnoGroup"), kParaCategory = dkNameCreate("Para");

namespace {

const DKName kLockTag = dkNameCreate("VelnoLock");
const DKName kObjectTag = dkNameCreate("VelnoObject"), kAttribs = dkNameCreate("TextAttribs"),
             kAttribsEnd = dkNameCreate("TextAttribsEnd"), kField = dkNameCreate("FID");
const DKName kFrameTag = dkNameCreate("VelnoFrame"), kAxes = dkNameCreate("Axes");
const DKName kChangeTag = dkNameCreate("VelnoCID"), kChangeKey = dkNameCreate("CI");

std::string operand(DKName name) {
  return '/' + std::string(name->view());
}

// nullptr unless the directions differ.
const DKMatrix* readAxes(const DKDict* properties, VNKChain& pool) {
  double m[4];
  if (dkArrayGetReals(dkDictGetArray(properties, kAxes), m, 4) != 4) return nullptr;
  // Directions that lie on one line span no plane: [1 2 2 4] gives 1*4 - 2*2 = 0 and so counts as
  // no axes.
  const bool usable = std::fabs(m[0] * m[3] - m[1] * m[2]) > kGeometryTolerance;
  return usable ? pool.New<DKMatrix>(m[0], m[1], m[2], m[3], 0.0, 0.0) : nullptr;
}

bool areSame(const DKMatrix* m, const DKMatrix* n) {
  // Each point that is read makes a matrix of its own, so equal axes may have different addresses.
  return m == n || (m && n && *m == *n);
}

// What this editor has no use for, in the syntax of content streams. There, dictionaries of the resources can't stand.
DKName otherAttribs(const DKDict* attribs) {
  if (attribs->pool == &attribs->doc->pool) return nullptr;
  std::string text;
  for (const DKDictEntry& each : *attribs) {
    // markAttribs writes these two itself; kept here, they would stand twice in the next file.
    if (each.key == DKN.Type || each.key == kField) continue;
    for (const DKObj& part : {DKObj(each.key), each.value}) {
      DKValueWriter().Append(text, part);
      text += ' ';
    }
  }
  // As a name the text can be compared by its pointer, which dkMarkObject does for every object.
  return text.empty() ? nullptr : dkNameCreate(text);
}

void readAttribs(DKMarked& marked, const DKDict* attribs) {
  marked.field = static_cast<std::uint32_t>(dkDictGetInt(attribs, kField));
  marked.attribs = otherAttribs(attribs);
}

// Field 7 without others becomes "/VelnoObject <</Type/TextAttribs/FID 7>> DP"; with neither, the
// end point sets both back.
std::string markAttribs(std::uint32_t field, DKName others) {
  if (!field && !others) return operand(kAttribsEnd) + " MP\n";
  std::string mark = operand(kObjectTag) + " <<" + operand(DKN.Type) + operand(kAttribs);
  if (field) mark += operand(kField) + ' ' + std::to_string(field);
  if (others) mark += others->view();
  return mark + ">> DP\n";
}

std::string markAxes(const DKMatrix* axes) {
  if (!axes) return operand(kFrameTag) + " MP\n";
  std::string mark = operand(kFrameTag) + " <<" + operand(kAxes) + '[';
  for (const double each : {axes->a, axes->b, axes->c, axes->d}) {
    vnkAppendFixed(mark, each, 6);
    mark += ' ';
  }
  // The space behind the fourth number gives way to the bracket.
  mark.back() = ']';
  return mark + ">> DP\n";
}

}  // namespace

DKMarkMeaning dkMarkRead(DKMarked& marked, DKMark::Type type, DKName tag, const DKObj& properties, VNKChain& pool) {
  if (type == DKMark::BeginWithProperties && tag == kGroupTag) return DKMarkMeaning::Group;
  // The EMC that ends a lock has no tag, so the caller must remember what held before and put it
  // back.
  if (type == DKMark::Begin && tag == kLockTag)
    marked.locked = true;
  else if (type == DKMark::PointWithProperties && tag == kChangeTag)
    marked.change = static_cast<std::uint16_t>(dkDictGetInt(properties.asDict(), kChangeKey));
  else if (type == DKMark::PointWithProperties && tag == kObjectTag &&
           dkDictGetName(properties.asDict(), DKN.Type) == kAttribs)
    readAttribs(marked, properties.asDict());
  else if (type == DKMark::Point && tag == kAttribsEnd)
    marked.field = 0, marked.attribs = nullptr;
  else if (type == DKMark::PointWithProperties && dkLinesPointRead(tag, properties, marked.lines, marked.lineUid))
    return DKMarkMeaning::Field;
  else if (tag == kFrameTag && (type == DKMark::Point || type == DKMark::PointWithProperties))
    marked.axes = readAxes(properties.asDict(), pool);
  else if (!dkTextPointRead(marked.text, type, tag, properties))
    return DKMarkMeaning::Object;
  return DKMarkMeaning::Field;
}

const DKDict* dkMarkGetField(const DKMark* mark) {
  static const DKName kFieldType = dkNameCreate("Field");
  const DKDict* dict = mark->tag == kObjectTag ? mark->properties.asDict() : nullptr;
  return dkDictGetName(dict, DKN.Type) == kFieldType ? dict : nullptr;
}

std::string dkMarkObject(DKMarked& said, const DKVisual* next) {
  std::string marks;
  const DKText* text = next && next->kind == DKVisualKind::Text ? static_cast<const DKText*>(next) : nullptr;
  const std::uint32_t field = text ? text->field : 0;
  const DKName attribs = text ? text->attribs : nullptr;
  // One point carries both values and reading it sets both, so a change of either writes the two
  // again. Without a next text they are 0 and nullptr, which ends what was said.
  if (field != said.field || attribs != said.attribs) marks = markAttribs(field, attribs);
  said.field = field;
  said.attribs = attribs;
  if (next && dkVisHasAxes(next) && !areSame(next->axes, said.axes)) marks += markAxes(said.axes = next->axes);
  // A mark counts as unlocked: between two locked paths it closes the lock, and the second path
  // opens another. The end of a group closes it too, so that BMC and EMC stay paired within the
  // group.
  const bool locked = next && next->locked && next->kind != DKVisualKind::Mark;
  if (locked != std::exchange(said.locked, locked)) marks += locked ? operand(kLockTag) + " BMC\n" : "EMC\n";
  return marks;
}

std::string dkMarkText(DKMarked& said, DKDoc* doc, const DKText* next,
                       const std::function<DKName(const DKDict*)>& nameOf) {
  // No list and an empty one mean the same, and equal lists at different addresses need no new
  // point.
  const DKTextLines none, &before = said.lines ? *said.lines : none, &now = next->lines ? *next->lines : none;
  std::string lines = before == now ? std::string() : dkLinesPointWrite(next->lines);
  said.lines = next->lines;
  return lines + dkTextPointsWrite(said.text, doc, next, nameOf);
}

std::string dkMarkTextPiece(DKMarked& said, const DKTextPiece& next) {
  if (next.change == said.change) return {};
  said.change = next.change;
  return operand(kChangeTag) + " <<" + operand(kChangeKey) + ' ' + std::to_string(next.change) + ">> DP\n";
}

DKObj dkMarkNewGroup(DKDoc* doc, VNKChain& pool) {
  DKDict* properties = dkDictCreate(doc, pool);
  dkDictPut(properties, kGroupTag, DKObj(DKN.Group));
  return DKObj(properties);
}

// The value behind a tag and its operator; the length of all that, or 0 when something else stands there.
static std::size_t pointLength(std::string_view rest, DKMark::Type type) {
  VNKChain scratch;
  DKScanner scanner(rest);
  scanner.SetTarget(nullptr, scratch);
  DKObj properties;
  const bool withProperties = type == DKMark::PointWithProperties;
  // Properties have to stand here as a dictionary; anything else in their place makes this no
  // point.
  if (withProperties && (!scanner.Value(properties, false) || properties.type != DKType::Dict)) return 0;
  return scanner.Accept(withProperties ? "DP" : "MP") ? scanner.position() : 0;
}

bool dkContentDropPoints(std::string& content) {
  std::string kept;
  std::size_t from = 0;
  for (std::size_t at = content.find('/'); at != std::string::npos; at = content.find('/', at + 1)) {
    std::size_t end = at + 1;
    while (end < content.size() && dkIsRegular(static_cast<unsigned char>(content[end]))) ++end;
    const std::string_view tag(content.data() + at + 1, end - at - 1);
    const bool changes = tag == kChangeTag->view();
    if (!changes && tag != kAttribsEnd->view() && !dkTextPointHasTag(tag) && !dkLinesPointHasTag(tag)) continue;
    const std::string_view rest = std::string_view(content).substr(end);
    std::size_t length = pointLength(rest, DKMark::PointWithProperties);
    // A tag may belong to either kind of point, so the bare one is tried second; a change has no
    // bare form.
    if (length == 0 && !changes) length = pointLength(rest, DKMark::Point);
    if (length == 0) continue;
    kept.append(content, from, at - from);
    from = end + length;
    // The loop adds one before it searches, so the next search begins right behind the dropped
    // point.
    at = from - 1;
  }
  if (from == 0) return false;
  // `kept` has what stood between the points up to `from`; the rest of the content is still in
  // place behind it. With one change point in "q /VelnoCID <</CI 3>> DP Q", `kept` is "q " and "
  // Q" stays.
  content.replace(0, from, kept);
  return true;
}

bool dkContentRenumberFields(std::string& content, const std::map<std::uint32_t, std::uint32_t>& numbers) {
  const std::string tag = operand(kObjectTag), key = operand(kField);
  bool any = false;
  for (std::size_t at = content.find(tag); at != std::string::npos; at = content.find(tag, at + 1)) {
    const std::size_t begin = at + tag.size();
    const std::string_view rest = std::string_view(content).substr(begin);
    // The key counts within this point's dictionary alone. Where no such point stands the length
    // is 0, and nothing is found.
    const std::size_t found = rest.substr(0, pointLength(rest, DKMark::PointWithProperties)).find(key);
    if (found == std::string_view::npos) continue;
    const std::size_t number = begin + found + key.size();
    DKScanner scanner(std::string_view(content).substr(number));
    std::uint64_t id = 0;
    scanner.SkipSpace();
    if (!scanner.Unsigned(id)) continue;
    const auto other = numbers.find(static_cast<std::uint32_t>(id));
    if (other == numbers.end()) continue;
    // The position includes the spaces before the digits, so one is put back: with 7 to 12, "/FID
    // 7" becomes "/FID 12". The search goes on behind the tag, so no number is mapped twice.
    content.replace(number, scanner.position(), ' ' + std::to_string(other->second));
    any = true;
  }
  return any;
}
