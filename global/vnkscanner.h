// Paper from scanners, through the program "scanimage".
#pragma once

#include <string>
#include <vector>

#include "global/vnkprogram.h"

struct VNKScannerDevice {
  std::string name;   ///< for VNKScan; it can change when another one is plugged in
  std::string label;  ///< as people know it: maker and model
};

/// Looks for scanners, which takes seconds where they are asked for in the network.
class VNKScannerSearch {
 public:
  int Start();
  bool Poll();                            ///< whether it has ended
  std::vector<VNKScannerDevice> devices;  ///< that were found by then

 private:
  VNKProgram program_;
};

enum class VNKScanSource { Flatbed, Feeder, Automatic };

/// One stack of paper. The end of the object ends the scan; pages that were not taken go with it.
class VNKScan {
 public:
  VNKScan() = default;
  ~VNKScan();
  VNKScan(const VNKScan&) = delete;
  VNKScan& operator=(const VNKScan&) = delete;

  /// At most so many pages; 0: all that are in the feeder. A flatbed has one. Returns 0 or an error code.
  int Start(const std::string& device, VNKScanSource source, int most = 0);
  /// Whether it has ended. Waits at most so many milliseconds.
  bool Poll(int wait);
  /// The next page that is whole, a JPEG file that tells its resolution and belongs to the caller; empty while there is
  /// none.
  std::string TakePage();
  int percent() const { return percent_; }  ///< of the page that is being scanned
  /// 0, also when the feeder is empty after some pages; else what has happened to the rest.
  int Finish();

 private:
  int scan();
  std::string findOption(const std::string& name, const std::vector<std::string>& wanted) const;
  std::string findResolution() const;
  void readOutput();

  enum class State { Idle, Asking, Scanning, Ended } state_ = State::Idle;
  VNKProgram program_;
  std::string device_, options_, folder_;
  VNKScanSource source_ = VNKScanSource::Flatbed;
  bool usesFeeder_ = false;
  int most_ = 0, percent_ = 0, taken_ = 0, error_ = 0;
  std::string message_;
  std::size_t outputRead_ = 0;
  std::vector<std::string> pages_;  ///< that wait to be taken
};
