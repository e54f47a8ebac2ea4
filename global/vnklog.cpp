// The diagnostics log: off until the application names a folder.
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <mutex>

#include "global/vnkfile.h"

namespace {

struct Log {
  std::mutex mutex;
  std::string path;
  std::FILE* file = nullptr;
};
// Built at the first call, so that even constructors of global objects can log.
Log& theLog() {
  static Log log;
  return log;
}

}  // namespace

// Creates nothing yet: the file is opened by the first vnkLogWrite that finds a path.
void vnkLogSetPath(const std::string& folder, unsigned number) {
  const std::scoped_lock lock(theLog().mutex);
  theLog().path = vnkPathJoin(folder, "dovra_" + std::to_string(number) + ".txt");
}

std::string vnkLogGetPath() {
  const std::scoped_lock lock(theLog().mutex);
  return theLog().path;
}

// Does nothing while no path is set. The lock is held for the whole line, so lines from several
// threads don't mix.
void vnkLogWrite(const char* file, int line, const char* function, const char* format, ...) {
  Log& log = theLog();
  const std::scoped_lock lock(log.mutex);
  if (log.path.empty()) return;
  // The "w" empties a file left from before; the "e" keeps programs started later from inheriting
  // it.
  if (!log.file) log.file = std::fopen(log.path.c_str(), "we");
  if (!log.file) return;
  const std::time_t now = std::time(nullptr);
  std::tm parts{};
  gmtime_r(&now, &parts);
  const char* folder = std::strrchr(file, '/');
  std::fprintf(log.file, "%02d:%02d [%s:%d:%s] ", parts.tm_min, parts.tm_sec, folder ? folder + 1 : file, line,
               function);
  va_list arguments;
  va_start(arguments, format);
  std::vfprintf(log.file, format, arguments);
  va_end(arguments);
  std::fputc('\n', log.file);
  // Flushed after each line, so that the last ones survive a crash.
  std::fflush(log.file);
}

void vnkLogClose() {
  Log& log = theLog();
  const std::scoped_lock lock(log.mutex);
  if (log.file) {
    std::fclose(log.file);
    std::remove(log.path.c_str());
  }
  log.file = nullptr;
  // Without a path, later writes do nothing until vnkLogSetPath is called again.
  log.path.clear();
}
