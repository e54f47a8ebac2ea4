// Settings files: the preferences, the limits of page analysis, character maps, export templates.
//
//   VELNO PREFS
//   OWNER:DOVRA
//   VERSION:1
//
//   #include more.cfg
//   Outside sections every other line is a remark.
//   [PREFS]
//   Ruler Units =Millimeters;
//   [-- END --]
//
// Values are UTF-8 and may run over several lines. Section names are compared exactly, keys without regard to the case
// of ASCII letters. A key stands once in its section, except in a section named "FILTER:". A whole file may be
// scrambled (vnkscramble.h).
#pragma once

#include <cstdint>
#include <list>
#include <string>
#include <string_view>
#include <unordered_map>

#include "global/ichar.h"

struct PrefsEntry {
  std::string key;
  istr value;
};

class PrefsSection {
 public:
  explicit PrefsSection(std::string name) : name_(std::move(name)) {}
  PrefsSection(const PrefsSection&) = delete;
  PrefsSection& operator=(const PrefsSection&) = delete;
  const std::string& name() const { return name_; }
  const std::list<PrefsEntry>& entries() const { return entries_; }  ///< in the order in which they were set
  const PrefsEntry* Find(std::string_view key) const;
  void Set(std::string_view key, istrview value);

 private:
  std::string name_;
  std::list<PrefsEntry> entries_;
  std::unordered_map<std::string, std::list<PrefsEntry>::iterator> byKey_;  // keys in small letters
};

struct Prefs {
  explicit Prefs(std::string_view ownerName = {}, int versionNumber = 0) : owner(ownerName), version(versionNumber) {}
  Prefs(const Prefs&) = delete;
  Prefs& operator=(const Prefs&) = delete;

  std::string owner;
  int version;
  std::string path;                  ///< of the file it was read from; included files lie beside it
  std::list<PrefsSection> sections;  ///< the newest first
};

/// Reads a file into the record, over what it holds already. Returns 0 or an error code; what was read before a fault
/// stays in the record.
int prefsReadFile(Prefs& prefs, const std::string& path);
int prefsParse(Prefs& prefs, std::string_view text);

std::string prefsToText(const Prefs& prefs);
int prefsWrite(const Prefs& prefs, const std::string& path);  ///< returns 0 or an error code

/// Resolves the escapes of a value: a backslash before ; \\ n r t, before x and up to four hexadecimal digits, before
/// three octal digits, and before a line's end, which continues the line.
istr istrUnescape(istrview text);

const PrefsSection* prefsFindSection(const Prefs& prefs, std::string_view section);

/// The stored value, nullptr when there is none.
const istr* prefsGetValue(const Prefs& prefs, std::string_view section, std::string_view key);
istr prefsGetIStr(const Prefs& prefs, std::string_view section, std::string_view key);
std::string prefsGetStr(const Prefs& prefs, std::string_view section, std::string_view key);  ///< UTF-8

/// A value that begins with a digit is a decimal number; any other is 1 for "true" and else 0, "-3" too.
int prefsGetInt(const Prefs& prefs, std::string_view section, std::string_view key, int whenAbsent = 0);
/// A number as in C: with a sign, and hexadecimal behind "0x" or octal behind "0".
int prefsGetNumber(const Prefs& prefs, std::string_view section, std::string_view key);

/// Returns 0, or an error code for a name or key that the file could not hold: one with control characters, blanks at
/// its ends, a "]" in a section's name or a "=" in a key.
int prefsSetIStr(Prefs& prefs, std::string_view section, std::string_view key, istrview value);
int prefsSetUTF8(Prefs& prefs, std::string_view section, std::string_view key, std::string_view value);
int prefsSetIntValue(Prefs& prefs, std::string_view section, std::string_view key, int value);
int prefsSetBool(Prefs& prefs, std::string_view section, std::string_view key, bool value);

/// A character that a key names: 'A', d65, x41 or, in octal digits, 101. False for other keys.
bool prefsReadCode(const std::string& key, std::uint32_t& code);
