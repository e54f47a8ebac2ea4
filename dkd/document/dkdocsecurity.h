// Parts of the opening of a document that others share.
#pragma once

struct DKDoc;

/// Reads ID and Encrypt of the trailer. Returns 0, 29 for a wrong password, or another error code.
int dkDocLoadSecurity(DKDoc* doc);
