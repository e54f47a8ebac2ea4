/*
 * A thread's switches start from the defaults, and changes stay within it.
 */
#include "dkd/document/dksettings.h"

DKSettings& dkSettings() {
  thread_local DKSettings settings;
  return settings;
}
