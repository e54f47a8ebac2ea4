#include <chrono>
#include <thread>

#include "dkd/document/dkdoc.h"
#include "dkd/document/dkdocpages.h"
#include "dkd/font/dkinstalledfonts.h"
#include "dkd/form/dkannot.h"
#include "global/vnkutils.h"
#include "rip/rip.h"
#include "tests/driver/racer.h"

namespace {

class Document {
 public:
  explicit Document(const char* path) { dkDocOpen(path, {}, doc_); }
  int Count() const { return doc_ ? dkDocGetPageCount(doc_.get()) : 0; }
  bool Draw(int index, double dpi) {
    RipParams params;
    params.page = dkDocGetPage(doc_.get(), index);
    params.scaleX = params.scaleY = dpi / 72;
    std::unique_ptr<RipSurface> surface;
    return params.page && ripRender(params, surface) == 0;
  }

 private:
  std::unique_ptr<DKDoc> doc_;
};

}  // namespace

int main(int argc, char** argv) {
  vnkKeepMemory();
  // As when a document is opened in a window that stands: memory is there, and the list of fonts was read.
  vnkReadyMemory();
  std::this_thread::sleep_for(std::chrono::milliseconds(30));
  dkGetInstalledFontList();
  return race<Document>(argc, argv);
}
