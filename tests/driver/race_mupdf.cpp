/*
 * Lets `race` time MuPDF: one context per file serves both opening and drawing, and its errors
 * become a count of 0 or a false from Draw.
 */
#include <mupdf/fitz.h>

#include "tests/driver/racer.h"

namespace {

class Document {
 public:
  explicit Document(const char* path) : context_(fz_new_context(nullptr, nullptr, FZ_STORE_DEFAULT)) {
    fz_set_warning_callback(
        context_, [](void*, const char*) {}, nullptr);
    fz_set_error_callback(
        context_, [](void*, const char*) {}, nullptr);
    fz_try(context_) {
      fz_register_document_handlers(context_);
      document_ = fz_open_document(context_, path);
      // A file that wants a password counts as empty, so `race` prints "-" for it.
      count_ = fz_needs_password(context_, document_) ? 0 : fz_count_pages(context_, document_);
    }
    fz_catch(context_) count_ = 0;
  }
  ~Document() {
    // Dropping the document still needs the context, so that goes last.
    fz_drop_document(context_, document_);
    fz_drop_context(context_);
  }
  Document(const Document&) = delete;
  Document& operator=(const Document&) = delete;
  int Count() const { return count_; }
  bool Draw(int index, double dpi) {
    fz_pixmap* pixels = nullptr;
    // Page space has 72 units to the inch, so 144 dpi gives a scale of 2.
    const fz_matrix scale = fz_scale(static_cast<float>(dpi / 72), static_cast<float>(dpi / 72));
    fz_var(pixels);
    fz_try(context_) pixels =
        fz_new_pixmap_from_page_number(context_, document_, index, scale, fz_device_rgb(context_), 0);
    // Returning is allowed here but not inside fz_try, where it would leave the context's error
    // stack unbalanced.
    fz_catch(context_) return false;
    fz_drop_pixmap(context_, pixels);
    return true;
  }

 private:
  fz_context* context_;
  fz_document* document_ = nullptr;
  int count_ = 0;
};

}  // namespace

int main(int argc, char** argv) {
  return race<Document>(argc, argv);
}
