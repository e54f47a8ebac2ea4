// Matrices in dictionaries: arrays of six numbers.
#pragma once

#include "dkd/object/dkobj.h"
#include "global/quad.h"

/// The matrix under a key; the identity when there is none or it is incomplete.
DKMatrix dkDictGetMatrix(const DKDict* dict, DKName key);
void dkDictPutMatrix(DKDict* dict, DKName key, const DKMatrix& matrix);
