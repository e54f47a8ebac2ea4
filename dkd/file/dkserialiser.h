// Writes PDF values as text.
#pragma once

#include <functional>
#include <string>

#include "dkd/object/dkobj.h"

struct DKSecurity;

struct DKValueWriter {
  /// What a reference is written as; 0 for null. Without it references stay as they are.
  std::function<DKRef(DKRef)> reference;
  const DKSecurity* security = nullptr;  ///< encrypts strings with the key of `ref`
  DKRef ref = 0;
  /// Changes strings before they are written, by the key that they stand under; those of fonts, palettes and signatures
  /// are no texts and are left alone.
  std::function<void(DKName key, std::string&)> changeText;

  /// Appends a value; a stream as a reference to it, an indirect container inside another one too.
  void Append(std::string& out, const DKObj& value) const;
  void AppendDict(std::string& out, const DKDict* dict, DKName leaveOut = nullptr) const;

 private:
  void append(std::string& out, const DKObj& value, int depth, DKName key = nullptr) const;
  void appendDict(std::string& out, const DKDict* dict, DKName leaveOut, int depth) const;
  void appendRef(std::string& out, DKRef target) const;
  void appendString(std::string& out, const DKSTRING& text, bool sealed, DKName key) const;
};

/// "/Name" with its special characters written as #xx.
void dkAppendName(std::string& out, DKName name);
/// A literal string, or a hexadecimal one.
void dkAppendString(std::string& out, std::string_view bytes, bool hex);
