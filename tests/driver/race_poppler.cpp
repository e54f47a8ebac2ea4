/*
 * Lets `race` time poppler: a Document keeps one file and one renderer, and makes the page object
 * anew for each drawing.
 */
#include <poppler-document.h>
#include <poppler-global.h>
#include <poppler-page-renderer.h>
#include <poppler-page.h>

#include <memory>

#include "tests/driver/racer.h"

namespace {

class Document {
 public:
  explicit Document(const char* path) : document_(poppler::document::load_from_file(path)) {
    renderer_.set_render_hints(poppler::page_renderer::antialiasing | poppler::page_renderer::text_antialiasing);
  }
  // A failed load leaves the pointer null; that and a locked file give 0, so `race` never calls
  // Draw.
  int Count() const { return document_ && !document_->is_locked() ? document_->pages() : 0; }
  bool Draw(int index, double dpi) {
    const std::unique_ptr<poppler::page> page(document_->create_page(index));
    // The image is a temporary, freed before Draw returns.
    return page && renderer_.render_page(page.get(), dpi, dpi).is_valid();
  }

 private:
  std::unique_ptr<poppler::document> document_;
  poppler::page_renderer renderer_;
};

}  // namespace

int main(int argc, char** argv) {
  poppler::set_debug_error_function([](const std::string&, void*) {}, nullptr);
  return race<Document>(argc, argv);
}
