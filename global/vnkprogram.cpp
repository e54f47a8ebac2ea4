// The process leads a group of its own, so that what it has started can be ended with it. It is told by its handle, a
// file descriptor, that it has ended, and goes on being there until it is cleaned away: its number stays its own as
// long as we may send signals to it.
#include "global/vnkprogram.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>
#include <string_view>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstring>

#include "global/vnkerror.h"

namespace {

constexpr int kPatience = 1000;                            // milliseconds that a stopped program has for its own end
constexpr std::size_t kMostOutput = std::size_t{1} << 30;  // bytes; a program that writes more doesn't work

// How a child begins: with no input, its output in our pipes, and with the signals that programs expect.
class Birth {
 public:
  Birth(int output, int complaints) {
    posix_spawn_file_actions_init(&files_);
    posix_spawn_file_actions_addopen(&files_, 0, "/dev/null", O_RDONLY, 0);
    posix_spawn_file_actions_adddup2(&files_, output, 1);
    posix_spawn_file_actions_adddup2(&files_, complaints, 2);
    posix_spawnattr_init(&attributes_);
    posix_spawnattr_setflags(&attributes_, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
    posix_spawnattr_setpgroup(&attributes_, 0);
    sigset_t signals;
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes_, &signals);
    for (const int signal : {SIGINT, SIGTERM, SIGPIPE, SIGCHLD}) sigaddset(&signals, signal);
    posix_spawnattr_setsigdefault(&attributes_, &signals);
  }
  ~Birth() {
    posix_spawn_file_actions_destroy(&files_);
    posix_spawnattr_destroy(&attributes_);
  }
  Birth(const Birth&) = delete;
  Birth& operator=(const Birth&) = delete;

  int Run(pid_t& process, const std::vector<std::string>& arguments, const std::vector<std::string>& environment) {
    std::vector<char*> words, variables;
    for (const std::string& each : arguments) words.push_back(const_cast<char*>(each.c_str()));
    for (const std::string& each : environment) variables.push_back(const_cast<char*>(each.c_str()));
    for (char** each = environ; *each; ++each) {
      const std::string_view variable = *each, name = variable.substr(0, variable.find('=') + 1);
      const auto isGiven = [name](const std::string& own) { return own.starts_with(name); };
      if (std::none_of(environment.begin(), environment.end(), isGiven)) variables.push_back(*each);
    }
    words.push_back(nullptr);
    variables.push_back(nullptr);
    return posix_spawnp(&process, words[0], &files_, &attributes_, words.data(), variables.data());
  }

 private:
  posix_spawn_file_actions_t files_;
  posix_spawnattr_t attributes_;
};

void closePipe(int& pipe) {
  if (pipe >= 0) close(pipe);
  pipe = -1;
}

}  // namespace

VNKProgram::~VNKProgram() {
  Stop();
}

int VNKProgram::Start(const std::vector<std::string>& arguments, const std::vector<std::string>& environment) {
  Stop();
  status_ = -1;
  output.clear();
  complaints.clear();
  if (arguments.empty()) return vnkErrorSet(VNK_MISSING_ARGUMENTS, "No program to run");
  int ours[2] = {-1, -1}, theirs[2] = {-1, -1};
  int failed = 0;
  for (int i = 0; i < 2 && !failed; ++i) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC)) {
      failed = errno;
    } else {
      ours[i] = ends[0];
      theirs[i] = ends[1];
      fcntl(ours[i], F_SETFL, O_NONBLOCK);
    }
  }
  if (!failed) failed = Birth(theirs[0], theirs[1]).Run(process_, arguments, environment);
  for (int& end : theirs) closePipe(end);
  outputPipe_ = ours[0];
  complaintsPipe_ = ours[1];
  if (!failed) {
    handle_ = static_cast<int>(syscall(SYS_pidfd_open, process_, 0));  // the C library's own can't be called from here
    return 0;
  }
  process_ = 0;
  clean();
  return vnkErrorSet(VNK_SYSTEM, "Cannot run '%s': %s", arguments[0].c_str(), std::strerror(failed));
}

void VNKProgram::takeIn(int& pipe, std::string& text) {
  char bytes[1 << 14];
  while (pipe >= 0) {
    const ssize_t count = read(pipe, bytes, sizeof bytes);
    if (count > 0 && text.size() + static_cast<std::size_t>(count) <= kMostOutput) {
      text.append(bytes, static_cast<std::size_t>(count));
    } else if (count < 0 && errno == EINTR) {
      continue;
    } else if (count < 0 && errno == EAGAIN) {
      return;
    } else {
      closePipe(pipe);  // who goes on writing is ended by that
    }
  }
}

bool VNKProgram::hasEnded() const {
  siginfo_t end{};
  return waitid(P_PID, static_cast<id_t>(process_), &end, WEXITED | WNOHANG | WNOWAIT) != 0 || end.si_pid != 0;
}

void VNKProgram::clean() {
  closePipe(outputPipe_);
  closePipe(complaintsPipe_);
  closePipe(handle_);
}

bool VNKProgram::Poll() {
  if (process_ == 0) return true;
  const bool ended = hasEnded();  // asked first: what it wrote before its end is there
  takeIn(outputPipe_, output);
  takeIn(complaintsPipe_, complaints);
  if (!ended) return false;
  int status = 0;
  const pid_t found = waitpid(process_, &status, 0);
  status_ = found == process_ && WIFEXITED(status) ? WEXITSTATUS(status) : -1;
  process_ = 0;
  clean();
  return true;
}

bool VNKProgram::Wait(int milliseconds) {
  if (Poll()) return true;
  pollfd places[] = {{handle_, POLLIN, 0}, {outputPipe_, POLLIN, 0}, {complaintsPipe_, POLLIN, 0}};
  poll(places, std::size(places), handle_ < 0 ? std::min(milliseconds, 5) : milliseconds);
  return Poll();
}

void VNKProgram::Stop() {
  if (Poll()) return;
  kill(-process_, SIGINT);
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(kPatience);
  while (!hasEnded() && std::chrono::steady_clock::now() < end) {
    pollfd place{handle_, POLLIN, 0};
    poll(&place, 1, handle_ < 0 ? 5 : kPatience);
  }
  kill(-process_, SIGKILL);  // all that are left of the group
  waitpid(process_, nullptr, 0);
  process_ = 0;
  status_ = -1;
  clean();
}

int vnkRunCommand(const std::vector<std::string>& arguments, int seconds) {
  VNKProgram program;
  if (program.Start(arguments)) return -1;
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(seconds);
  while (!program.Wait(100)) {
    if (std::chrono::steady_clock::now() < end) continue;
    vnkErrorSet(VNK_TIMEOUT, "'%s' took too long", arguments[0].c_str());
    return -1;
  }
  if (program.status() < 0) vnkErrorSet(VNK_SYSTEM, "'%s' was ended", arguments[0].c_str());
  return program.status();
}
