#include "global/vnkerror.h"

#include <unistd.h>

#include <array>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <utility>

#include "global/gstr.h"

namespace {

constexpr std::size_t kMessageSize = 1024;

VNKError& record() {
  thread_local VNKError error;
  return error;
}

struct ErrorText {
  int code;
  bool localised;
  const char* text;
};
constexpr ErrorText kErrorTexts[] = {
    {0, false, ""},
    {1, true, "Buffer too small"},
    {2, true, "Badly formed expression"},
    {3, true, "No such object"},
    {4, true, "Out of memory"},
    {5, true, "Open failed"},
    {6, true, "Bad filename"},
    {7, true, "Too many arguments"},
    {8, true, "Missing quote"},
    {9, true, "Unknown macro"},
    {10, true, "Missing arguments"},
    {11, true, "Read failed"},
    {12, true, "Syntax error"},
    {13, true, "File name too long"},
    {14, true, "Unexpected format"},
    {15, true, "Does not exist"},
    {16, true, "Create failed"},
    {17, true, "Invalid image"},
    {18, true, "Acrobat internal error"},
    {19, true, "Out of range"},
    {20, true, "Stack overflow"},
    {21, true, "Stack underflow"},
    {22, true, "Write failed"},
    {23, true, "Bad nozzle"},
    {24, true, "Invalid argument"},
    {25, true, "Not in scope"},
    {26, true, "Not available"},
    {27, true, "Toolkit not ready"},
    {28, true, "Limit check"},
    {29, false, "Mismatch"},
    {30, true, "Atomic object"},
    {31, false, "Cancel"},
    {32, true, "System error"},
    {33, true, "Unmatched mark"},
    {34, true, "Missing key"},
    {35, true, "Type check"},
    {36, true, "Parsing error"},
    {39, true, "Poor accuracy for story construction"},
    {40, true, "Permission denied"},
    {42, true, "Invalid data"},
    {45, true, "Incorrect XML file"},
    {48, true, "Unable to process URL request"},
    {49, true, "Rendering failed"},
    {54, true, "Overset text"},
    {58, true, "Would Block"},
    {60, false, "Timeout"},
    {62, false, "Upload Failed"},
    {63, false, "Download Failed"},
    {64, false, "Dovra Online"},
    {65, false, "Invalid Uid"},
    {66, false, "Html Request Failed"},
    {67, false, "TIFF export Error"},
    {68, false, "TIFF export Error"},
};

bool concernsFile(int code) {
  return code == VNK_OPEN_FAILED || code == VNK_READ_FAILED || code == VNK_CREATE_FAILED || code == VNK_WRITE_FAILED;
}

}  // namespace

int vnkErrorSet(int code, const char* format, ...) {
  char text[kMessageSize] = "";
  if (format) {
    va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, dkGStrLookup(format), arguments);
    va_end(arguments);
  }
  VNKError& error = record();
  error.message = text;
  char folder[PATH_MAX];
  if (concernsFile(code) && getcwd(folder, sizeof folder)) {
    const std::string suffix = std::string(" [CWD:") + folder + "]";
    if (error.message.size() + suffix.size() < kMessageSize) error.message += suffix;
  }
  error.code = code ? code : VNK_SYSTEM;
  error.time = std::time(nullptr);
  return error.code;
}

int vnkErrorCode() {
  return record().code;
}
const std::string& vnkErrorMessage() {
  return record().message;
}

void vnkErrorClear() {
  record().code = VNK_OK;
  record().message.clear();
}

int vnkErrorOr(int fallback) {
  return record().code ? record().code : vnkErrorSet(fallback);
}

const char* vnkErrorText(int code) {
  for (const ErrorText& each : kErrorTexts) {
    if (each.code == code) return each.localised ? dkGStrLookup(each.text) : each.text;
  }
  return "(Unknown)";
}

VNKErrorGuard::VNKErrorGuard() : saved_(record()) {}
VNKErrorGuard::~VNKErrorGuard() {
  record() = std::move(saved_);
}
