/*
 * Shows the name, stored file name, type and size of one portfolio file. The type follows from the
 * name, not from the content. The size is that of the data read, so 1,572,864 bytes give 1.5 MB
 * and 1536 KB.
 */
#include "editor/portfolio/filepropsdlg.h"

#include "dkd/document/dkportfolio.h"
#include "dkd/object/dknames.h"
#include "global/vnkerror.h"
#include "platform/resource.h"
#include "platform/typednumber.h"

FilePropsDialog::FilePropsDialog(DKDoc* portfolio, std::size_t index, QWidget* parent)
    : CDialog("FileProperties", parent) {
  const VNKErrorGuard guard;  // of a damaged file its readable part counts
  const DKCollectionFile& file = dkDocGetCollectionFiles(portfolio)[index];
  std::string data;
  dkDocReadCollectionFile(portfolio, index, data);
  const double bytes = static_cast<double>(data.size());
  name_ = QString::fromStdString(file.name);
  file_ = QString::fromStdU16String(dkString2ichar(dkDictGet(file.fileSpec, DKN.F).asString()));
  type_ = QString::fromUtf8(collectionPathMimeType(file.name));
  size_ = translated("%1 MB (%2 KB)").arg(WriteNumber(bytes / 1024 / 1024, 2), WriteNumber(bytes / 1024, 1));
  Bind("name", name_);
  Bind("file", file_);
  Bind("type", type_);
  Bind("size", size_);
}
