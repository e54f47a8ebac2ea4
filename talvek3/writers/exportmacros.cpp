// Macros that people write into texts of their own: of files, lists that are taken in line by line, facts about the
// document, and what has changed since they asked last.
#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <string_view>
#include <utility>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkpage.h"
#include "global/icharencode.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnknumbers.h"
#include "talvek3/writers/exportscene.h"

namespace {

using Arguments = Srep::Arguments;

void put(const ExportScene& scene, std::string_view utf8, std::string& out) {
  markupAppendText(out, utf8toistr(utf8), scene.form);
}

// ---- Files

std::string pathOf(const ExportScene& scene, const Arguments& arguments) {
  return arguments.empty() ? scene.path : arguments[0];
}

int writePath(ExportScene& scene, const Arguments&, std::string& out) {
  return put(scene, scene.path, out), 0;
}
int writeHead(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const std::string path = pathOf(scene, arguments);
  const std::size_t slash = path.find_last_of('/');
  return put(scene, slash == std::string::npos ? "" : path.substr(0, slash), out), 0;
}
int writeTail(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const std::string path = pathOf(scene, arguments);
  return put(scene, path.substr(path.find_last_of('/') + 1), out), 0;
}

// A file as it stands; or a text for each of its lines, in which INCLUDELINE is the line, INCLUDEFROM what stands
// before its first ":" and INCLUDETO what stands behind it. The lines themselves are never expanded.
int includeFile(ExportScene& scene, const Arguments& arguments, std::string& out) {
  std::string text;
  int error = vnkReadFile(arguments[0], text);
  if (!error && text.empty() && arguments.size() < 3)
    error = vnkErrorSet(VNK_READ_FAILED, "INCLUDE file '%s'. Reason:%s", arguments[0].c_str(), "it is empty");
  if (error) {
    if (arguments.size() < 2 || arguments[1] == "true") return error;
    vnkErrorClear();
    return 0;
  }
  if (arguments.size() < 3) return out += text, 0;
  std::string_view rest = text;
  while (!rest.empty()) {
    const std::size_t end = std::min(rest.find('\n'), rest.size());
    std::string line(rest.substr(0, end));
    if (line.ends_with('\r')) line.pop_back();
    rest.remove_prefix(std::min(end + 1, rest.size()));
    const std::string* outer = std::exchange(scene.line, &line);
    const int error = scene.macros->Expand(arguments[2], out);
    scene.line = outer;
    if (error) return error;
    out += "\r\n";
  }
  return 0;
}

enum class Part { Line, From, To };
template <Part Which>
int writeLine(ExportScene& scene, const Arguments&, std::string& out) {
  // Arguments are expanded before INCLUDE has a line for them, so the call stays as it is until then.
  if (!scene.line) {
    out += Which == Part::Line ? "[INCLUDELINE]" : Which == Part::From ? "[INCLUDEFROM]" : "[INCLUDETO]";
    return 0;
  }
  const std::string& line = *scene.line;
  const std::size_t colon = std::min(line.find(':'), line.size());
  put(scene,
      Which == Part::Line   ? line
      : Which == Part::From ? line.substr(0, colon)
                            : line.substr(std::min(colon + 1, line.size())),
      out);
  return 0;
}

// ---- The document

int writeKey(ExportScene& scene, const Arguments& arguments, std::string& out) {
  if (scene.doc) exportAppendMapped(scene, dkDocGetInfo(scene.doc, arguments[0].c_str()), out);
  return 0;
}
template <const char* Key>
int writeInfo(ExportScene& scene, const Arguments&, std::string& out) {
  return writeKey(scene, {Key}, out);
}
constexpr char kCreator[] = "Creator", kProducer[] = "Producer", kCreated[] = "CreationDate", kModified[] = "ModDate";

// D:20240131120000+01'00' in the form that people ask for. It may end behind any of its parts.
template <const char* Key>
int writeDate(ExportScene& scene, const Arguments& arguments, std::string& out) {
  constexpr std::string_view kFirst = "D:00000101000000", kYear = "D:2024";
  const std::string stored = scene.doc ? istrtoUTF8(dkDocGetInfo(scene.doc, Key)) : "";
  std::string whole = stored.substr(0, stored.find_first_not_of("0123456789", 2));
  if (whole.size() >= kYear.size() && whole.size() < kFirst.size()) whole += kFirst.substr(whole.size());
  std::tm parts{};
  const char* end = strptime(whole.c_str(), "D:%Y%m%d%H%M%S", &parts);
  if (!end) return exportAppendMapped(scene, utf8toistr(stored), out), 0;
  char text[101];
  const std::string form = arguments.empty() ? "%c" : arguments[0];
  const std::size_t length = std::strftime(text, sizeof text, form.c_str(), &parts);
  exportAppendMapped(scene, utf8toistr(std::string_view(text, length)), out);
  return 0;
}

// ---- What changes

// "[MEDIACHANGE text]" stands for its text where a page has another size than the last one that was asked for.
int mediaChange(ExportScene& scene, const Arguments& arguments, std::string& out) {
  const ExportSection& now = scene.sections[scene.section];
  const bool changed = scene.mediaWidth != now.width || scene.mediaHeight != now.height;
  scene.mediaWidth = now.width;
  scene.mediaHeight = now.height;
  if (changed && arguments[0] != "*") out += arguments[0];
  if (!changed && arguments.size() > 1) out += arguments[1];
  return 0;
}
int mediaReset(ExportScene& scene, const Arguments&, std::string&) {
  scene.mediaWidth = scene.sections[scene.section].width;
  scene.mediaHeight = scene.sections[scene.section].height;
  return 0;
}

// "[COUNTER set 1]" sets it, "[COUNTER 2]" adds to it; alone it stands for its value.
int counter(ExportScene& scene, const Arguments& arguments, std::string& out) {
  if (arguments.empty()) return vnkAppendInteger(out, scene.counter), 0;
  if (arguments.size() > 1 && arguments[0] != "set") return vnkErrorSet(VNK_SYNTAX, "COUNT");
  double value = 0;
  if (vnkReadReal(arguments.back(), value) == 0) return vnkErrorSet(VNK_OUT_OF_RANGE, "COUNT");
  constexpr double kMost = 1e9;
  value = std::clamp(value, -kMost, kMost) + (arguments.size() > 1 ? 0 : scene.counter);
  scene.counter = static_cast<int>(std::clamp(value, -kMost, kMost));
  return 0;
}

struct Macro {
  const char* name;
  int (*write)(ExportScene& scene, const Arguments& arguments, std::string& out);
  std::size_t least = 0, most = 0;
};
constexpr Macro kMacros[] = {
    {"PATHNAME", writePath},
    {"HEAD", writeHead, 0, 1},
    {"TAIL", writeTail, 0, 1},
    {"INCLUDE", includeFile, 1, 3},
    {"INCLUDELINE", writeLine<Part::Line>},
    {"INCLUDEFROM", writeLine<Part::From>},
    {"INCLUDETO", writeLine<Part::To>},
    {"KEY", writeKey, 1, 1},
    {"CREATOR", writeInfo<kCreator>},
    {"PRODUCER", writeInfo<kProducer>},
    {"CREATED", writeDate<kCreated>, 0, 1},
    {"MODIFIED", writeDate<kModified>, 0, 1},
    {"MEDIACHANGE", mediaChange, 1, 2},
    {"MEDIARESET", mediaReset, 0, 1},
    {"COUNTER", counter, 0, 2},
};

}  // namespace

void exportAddOtherMacros(Srep& macros, ExportScene& scene) {
  scene.macros = &macros;
  exportPushMacros(macros, scene, kMacros, [](const ExportScene&, const Macro&) { return true; });
}
