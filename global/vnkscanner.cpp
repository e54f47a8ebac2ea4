// Each scanner has options of its own, which the program lists with their values, as in
//
//     --source Flatbed|Automatic Document Feeder [Flatbed]
//     --resolution 75|150|300|600dpi [75]
//
// so it is asked for them first. Then it writes a file for each page, whose name it tells when the page is whole.
#include "global/vnkscanner.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "global/gstr.h"
#include "global/icharfind.h"
#include "global/vnkerror.h"
#include "global/vnkfile.h"
#include "global/vnknumbers.h"

namespace {

constexpr double kDotsPerInch = 300;

// How the program ends: the numbers are those of the scanner interface.
constexpr struct {
  int status;
  const char* message;
} kFailures[] = {
    {3, "The scanner is used by somebody else"},      {6, "The paper is jammed in the scanner"},
    {7, "There is no paper in the scanner's feeder"}, {8, "The scanner's cover is open"},
    {9, "The connection to the scanner is broken"},
};
constexpr int kStopped = 2, kNoPaper = 7;

bool contains(std::string_view text, std::string_view part) {
  return istristr(utf8toistr(text), utf8toistr(part)) != istr::npos;
}

// Keeps empty parts: "a||b" gives three, and an empty text gives one. Without a further separator
// `end` is the size of the text, so `at` goes beyond it and the loop ends.
std::vector<std::string> split(std::string_view text, char separator) {
  std::vector<std::string> parts;
  for (std::size_t at = 0; at <= text.size();) {
    const std::size_t end = std::min(text.find(separator, at), text.size());
    parts.emplace_back(text.substr(at, end - at));
    at = end + 1;
  }
  return parts;
}

}  // namespace

int VNKScannerSearch::Start() {
  devices.clear();
  return program_.Start({"scanimage", "-f", "%d|%v|%m%n"});
}

bool VNKScannerSearch::Poll() {
  if (!program_.Poll()) return false;
  // Each call after the end reads the whole output again, so the list is emptied first, or every
  // scanner would be in it twice.
  devices.clear();
  for (const std::string& line : split(program_.output, '\n')) {
    const std::vector<std::string> parts = split(line, '|');
    // This also drops the empty part behind the last line break.
    if (parts.size() < 3) continue;
    const bool hasMaker = parts[1] != "Noname" && !parts[1].empty();
    devices.push_back({parts[0], hasMaker ? parts[1] + ' ' + parts[2] : parts[2]});
  }
  return true;
}

VNKScan::~VNKScan() {
  const VNKErrorGuard guard;
  // The program has to be gone before the folder is emptied, or it could write another page into
  // it, and a folder that isn't empty can't be removed.
  program_.Stop();
  if (folder_.empty()) return;
  for (const std::string& file : vnkListFiles(folder_, "*", false)) vnkUnlink(file);
  std::remove(folder_.c_str());
}

int VNKScan::Start(const std::string& device, VNKScanSource source, int most) {
  device_ = device;
  source_ = source;
  most_ = most;
  if (const int error = vnkTmpName(folder_)) return error;
  vnkUnlink(folder_);
  if (const int error = vnkMkdirs(folder_)) return error;
  // Only the options are asked for here. Poll starts the scan itself when they have come.
  state_ = State::Asking;
  return program_.Start({"scanimage", "--device-name=" + device, "-A"});
}

/// The first of an option's values that has one of these texts in it, the first of which is the best.
std::string VNKScan::findOption(const std::string& name, const std::vector<std::string>& wanted) const {
  // The space behind the name keeps a longer option that begins alike from being taken for this
  // one.
  const std::size_t begin = options_.find("--" + name + ' ');
  if (begin == std::string::npos) return {};
  std::string values = options_.substr(begin, options_.find('\n', begin) - begin);
  // For "source" nine characters go, "--source ", and then the default in brackets: "--source
  // Flatbed|ADF [ADF]" leaves "Flatbed|ADF". Where there is no bracket, nothing is cut.
  values.erase(0, name.size() + 3);
  values.erase(std::min(values.rfind(" ["), values.size()));
  // The wanted texts are the outer loop, so their order counts and not the scanner's: "Gray|Color"
  // gives "Color" when that is wanted first.
  for (const std::string& part : wanted) {
    for (const std::string& value : split(values, '|')) {
      if (contains(value, part)) return value;
    }
  }
  return {};
}

/// The offered one that is nearest to what is wanted, when only some are offered.
std::string VNKScan::findResolution() const {
  const std::string key = "--resolution ";
  const std::size_t begin = options_.find(key);
  if (begin == std::string::npos) return {};
  const std::string_view line = std::string_view(options_).substr(begin + key.size());
  double best = 0;
  for (const std::string& value : split(line.substr(0, line.find(" [")), '|')) {
    const std::size_t range = value.find("..");
    double offered = 0, last = 0;
    if (vnkReadReal(std::string_view(value).substr(0, range), offered) == 0) continue;
    // A range such as "50..1200dpi" offers the wanted 300 itself, and "50..200dpi" its end, 200.
    // std::clamp must not get an upper bound below the lower one, hence the max.
    if (range != std::string::npos && vnkReadReal(std::string_view(value).substr(range + 2), last))
      offered = std::clamp(kDotsPerInch, offered, std::max(offered, last));
    // Of "75|150|600dpi", 150 wins, being 150 away where 600 is 300 away. With equal distances the
    // earlier one stays.
    if (best == 0 || std::abs(offered - kDotsPerInch) < std::abs(best - kDotsPerInch)) best = offered;
  }
  std::string text;
  if (best > 0) vnkAppendFixed(text, best, 2);
  return text;
}

int VNKScan::scan() {
  std::string pattern;
  // The program reads the batch name as a format with the page number in it, so a percent sign in
  // the folder's name has to be doubled.
  for (const char c : vnkPathJoin(folder_, "page")) pattern += c == '%' ? std::string("%%") : std::string(1, c);
  std::vector<std::string> arguments{"scanimage",     "--device-name=" + device_,
                                     "--format=jpeg", "--batch=" + pattern + std::to_string(taken_) + "-%d.jpg",
                                     "--batch-print", "-p"};
  const std::string feeder = findOption("source", {"ADF", "Feeder"}), flatbed = findOption("source", {"Flatbed"});
  // Automatic prefers the feeder and takes the flatbed where there is none. Poll relies on this
  // flag to know whether the flatbed is still left to try.
  usesFeeder_ = source_ != VNKScanSource::Flatbed && !feeder.empty();
  if (source_ == VNKScanSource::Feeder && feeder.empty())
    return vnkErrorSet(VNK_NOT_AVAILABLE, "This scanner has no document feeder");
  const std::string& source = usesFeeder_ ? feeder : flatbed;
  // Options that the scanner doesn't list are left out of the call, since the program would refuse
  // them.
  if (!source.empty()) arguments.push_back("--source=" + source);
  if (const std::string mode = findOption("mode", {"Color", "Colour", "Gray", "Grey"}); !mode.empty())
    arguments.push_back("--mode=" + mode);
  if (const std::string resolution = findResolution(); !resolution.empty())
    arguments.push_back("--resolution=" + resolution);
  // A flatbed would be scanned again and again.
  if (const int most = usesFeeder_ ? most_ : 1; most > 0) arguments.push_back("--batch-count=" + std::to_string(most));
  // Start empties the program's output, so an offset from an earlier run would skip the first
  // names of this one.
  outputRead_ = 0;
  percent_ = 0;
  state_ = State::Scanning;
  return program_.Start(arguments);
}

void VNKScan::readOutput() {
  const std::string& output = program_.output;
  // Only whole lines are taken. A name that has come in part stays until its line break is there,
  // as outputRead_ moves just behind the last one found.
  for (std::size_t end; (end = output.find('\n', outputRead_)) != std::string::npos; outputRead_ = end + 1) {
    const std::string path = output.substr(outputRead_, end - outputRead_);
    if (path.starts_with(folder_) && vnkFileExists(path)) pages_.push_back(path);
  }
  // The complaints grow during the run, so the last report is the current one: "Progress: 42.5%"
  // gives 42.
  const std::size_t progress = program_.complaints.rfind("Progress: ");
  double percent = 0;
  if (progress != std::string::npos &&
      vnkReadReal(std::string_view(program_.complaints).substr(progress + 10), percent))
    percent_ = static_cast<int>(percent);
}

bool VNKScan::Poll(int wait) {
  if (state_ == State::Idle || state_ == State::Ended) return true;
  // Wait takes in the output before it tells of the end, so readOutput below still finds the pages
  // that were reported last.
  const bool done = program_.Wait(wait);
  const auto fail = [this](int error) {
    error_ = error;
    // The message is kept here because other errors may be recorded before the caller asks; Finish
    // records it again.
    message_ = vnkErrorMessage();
    state_ = State::Ended;
    return true;
  };
  if (state_ == State::Asking) {
    if (!done) return false;
    // A copy is needed: scan() starts the same program object again, which clears its output, and
    // a second scan() needs the options once more.
    options_ = program_.output;
    if (program_.status() == 0) {
      const int error = scan();
      return error ? fail(error) : false;
    }
  } else {
    readOutput();
    if (!done) return false;
  }
  // Pages that were taken are no longer in pages_, so both have to be looked at.
  const bool none = taken_ == 0 && pages_.empty();
  const int ended = program_.status(), status = ended == 0 && none ? kNoPaper : ended;  // it takes that for an end, too
  if (status == kNoPaper && none && usesFeeder_ && source_ == VNKScanSource::Automatic) {
    // An empty feeder leads to the flatbed. With the source now fixed, the condition above can't
    // hold a second time, so this happens once at most.
    source_ = VNKScanSource::Flatbed;
    const int error = scan();
    return error ? fail(error) : false;
  }
  state_ = State::Ended;
  // A feeder that runs empty after some pages is the normal end of a stack.
  if (status == 0 || (status == kNoPaper && !none)) return true;
  if (status == kStopped) return fail(vnkErrorSet(VNK_CANCEL, "Scanning Cancelled"));
  for (const auto& failure : kFailures) {
    if (failure.status == status) return fail(vnkErrorSet(VNK_SYSTEM, "%s", dkGStrLookup(failure.message)));
  }
  // The last message of the program tells the reason, without its prefix of 11 characters and up
  // to the end of its line.
  const std::size_t reason = program_.complaints.rfind("scanimage: ");
  const std::string words =
      reason == std::string::npos
          ? std::string()
          : program_.complaints.substr(reason + 11, program_.complaints.find('\n', reason) - reason - 11);
  return fail(vnkErrorSet(VNK_SYSTEM, "The scanner can't be used: %s", words.c_str()));
}

// The file stays in folder_, so the caller has to move or read it before this object ends.
std::string VNKScan::TakePage() {
  if (pages_.empty()) return {};
  std::string page = pages_.front();
  pages_.erase(pages_.begin());
  ++taken_;
  return page;
}

int VNKScan::Finish() {
  return error_ ? vnkErrorSet(error_, "%s", message_.c_str()) : 0;
}
