// The objects of one page.
#pragma once

struct DKPageContent {};
