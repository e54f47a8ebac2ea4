// The stories of a document that are known, while one of them changes.
#pragma once

#include <functional>
#include <vector>

struct DKTLDamage;
struct DKTLStory;

/// How others are changed along with one: vnkChangeStory hands itself to those who do so.
using VNKChangeStory = int (*)(DKTLStory& story, const std::function<int(DKTLStory&)>& edit,
                               std::vector<DKTLDamage>* damage);
