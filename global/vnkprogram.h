// A program that runs beside us: text recognition, translators, scanners.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

/// Its end, or that of the object, is the end of the process.
class VNKProgram {
 public:
  VNKProgram() = default;
  ~VNKProgram();
  VNKProgram(const VNKProgram&) = delete;
  VNKProgram& operator=(const VNKProgram&) = delete;

  /// Starts a program by its name on PATH, without a shell; `environment` has further variables, "NAME=value". It reads
  /// nothing from us. Returns 0, or an error code when it can't be run.
  int Start(const std::vector<std::string>& arguments, const std::vector<std::string>& environment = {});
  /// Whether it has ended; takes in what it wrote meanwhile.
  bool Poll();
  /// The same, when something happens, or after so long a time.
  bool Wait(int milliseconds);
  /// Ends it with all that it has started: as Ctrl+C does, and after a second for good.
  void Stop();

  int status() const { return status_; }  ///< that it ended with; -1: killed, or not ended yet
  std::string output, complaints;

 private:
  void takeIn(int& pipe, std::string& text);
  bool hasEnded() const;
  void clean();

  pid_t process_ = 0;
  int handle_ = -1, outputPipe_ = -1, complaintsPipe_ = -1;
  int status_ = -1;
};

/// Runs a program and waits for its end at most `seconds`. Returns its exit status, or -1 with a recorded error when it
/// could not run, was killed or took too long.
int vnkRunCommand(const std::vector<std::string>& arguments, int seconds);
