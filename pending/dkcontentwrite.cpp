#include "dkd/content/dkcontentwrite.h"

#include "global/vnkerror.h"

int dkPageStreamModify(DKPage*) {
  return vnkErrorSet(VNK_NOT_AVAILABLE, "Rewriting page contents is not built yet");
}
