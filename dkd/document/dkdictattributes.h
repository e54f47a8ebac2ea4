// Attributes that an edition of the program lets people attach to pages, areas and the like.
//
// An XML definition says which ones there are. A section of it names them for one kind of object; one that occurs
// several times has a variant of them each time. They are kept in a dictionary of their own, below the object's, under
// the name of the section.
//
//   <AreaAttributes>
//     <String key="Id" name="Identifier">none</String>
//     <Enum key="Use" name="Use" type="Name"><Value name="For print" selected="1">Print</Value> ... </Enum>
//   </AreaAttributes>
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "dkd/object/dkobj.h"

struct ezxml;

struct DKDictAttrib {
  struct Choice {
    std::string value, label;
  };
  std::string key, label;
  DKType type = DKType::Null;   ///< Name, String, Bool, Int or Real
  std::string value;            ///< as text; "True" or "False" for a Bool
  std::vector<Choice> choices;  ///< when it can hold nothing else
};

/// The types of attributes that such objects can have, by their names, and the one that an object has. A section that
/// occurs once has its own name.
std::vector<std::string> dkDictAttribsGetTypes(const DKDict* owner, const ezxml* definition, std::string_view section,
                                               std::size_t& own);

/// The attributes of an object: what it has, and the defaults of all others; of its own type where `type` is empty. A
/// name without a default is that of the object. Empty, with an error, when the definition has none for such objects.
std::vector<DKDictAttrib> dkDictGetAttribsArray(const DKDict* owner, const ezxml* definition, std::string_view section,
                                                std::string_view type = {}, std::string_view ownName = {});

/// Gives them to the object, with their `type` where there are several. Returns 0 or an error code.
int dkDictAttribsApply(DKDict* owner, std::string_view section, const std::vector<DKDictAttrib>& attributes,
                       std::string_view type = {});
