// Files from the web, for what the user asks to be brought up to date.
#pragma once

#include <string>

class VNKProgress;

/// Fetches what an address of a web server holds. Returns 0 or an error code; `bytes` stays what it was then.
int vnkHttpGet(const std::string& address, std::string& bytes, VNKProgress* progress = nullptr);
