// Links whose words are the address that they lead to, such as "www.example.org". When people change the words they
// mean the address, too.
#pragma once

#include <optional>
#include <string>

#include "global/ichar.h"

struct DKDict;

class DKLinkWords {
 public:
  /// Nothing for a link that leads elsewhere, or whose words are a title.
  static std::optional<DKLinkWords> Find(const DKDict* link, istrview words);

  /// Tells what they have become. Half an address leads nowhere: then the last one that was whole counts.
  void Change(istrview words);
  /// Gives a link that address, and leaves an action that it shares with others as it is.
  void PutInto(DKDict* link) const;

 private:
  std::string words_, target_;   ///< as they were found
  std::string before_, behind_;  ///< what the address has around the words
  std::string now_;
};
