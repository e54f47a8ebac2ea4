// What people have done to signed documents so that readers went on calling the signature valid.
#pragma once

#include <string>
#include <vector>

struct Forgery {
  std::string name;
  std::string file;
};
/// Every forgery of a document with one signature, which stands in `file`.
std::vector<Forgery> forgeriesOf(const std::string& file);

/// What may follow a signature.
std::vector<Forgery> harmlessAdditionsTo(const std::string& file);
