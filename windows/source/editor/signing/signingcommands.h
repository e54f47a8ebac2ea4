// What the windows for signatures share, and the command that tells whom to trust.
#pragma once

#include <QString>
#include <cstdint>

#include "platform/command.h"

class CMainFrame;

/// A time, in seconds since 1970, as the user reads it; empty for 0.
QString dateText(std::int64_t seconds);

class SigningCommands : public CCmdTarget {
 public:
  explicit SigningCommands(CMainFrame& frame);

 private:
  void OnManageTrust();

  CMainFrame& frame_;
};
