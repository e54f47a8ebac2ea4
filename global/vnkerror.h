// The error convention of the engine, and its allocator for memory that a pool or a C library will own.
//
// A function that fails records a code and a message for its thread and returns the code, which is never 0. Its caller
// tests for non-zero, may read the message, and clears the record when it has handled the failure. A missing optional
// value is no error.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

enum VNKErrorCode : int {
  VNK_OK = 0,
  VNK_BUFFER_TOO_SMALL = 1,
  VNK_BAD_EXPRESSION = 2,
  VNK_NO_SUCH_OBJECT = 3,
  VNK_NO_MEMORY = 4,
  VNK_OPEN_FAILED = 5,
  VNK_BAD_FILENAME = 6,
  VNK_MISSING_ARGUMENTS = 10,
  VNK_READ_FAILED = 11,
  VNK_SYNTAX = 12,
  VNK_UNEXPECTED_FORMAT = 14,
  VNK_DOES_NOT_EXIST = 15,
  VNK_CREATE_FAILED = 16,
  VNK_INVALID_IMAGE = 17,
  VNK_OUT_OF_RANGE = 19,
  VNK_STACK_OVERFLOW = 20,
  VNK_STACK_UNDERFLOW = 21,
  VNK_WRITE_FAILED = 22,
  VNK_INVALID_ARGUMENT = 24,
  VNK_NOT_IN_SCOPE = 25,
  VNK_NOT_AVAILABLE = 26,
  VNK_NOT_READY = 27,
  VNK_LIMIT = 28,
  VNK_MISMATCH = 29,  ///< also: a password is needed or wrong
  VNK_CANCEL = 31,
  VNK_SYSTEM = 32,
  VNK_UNMATCHED_MARK = 33,
  VNK_MISSING_KEY = 34,
  VNK_TYPE_CHECK = 35,
  VNK_PARSING = 36,
  VNK_LOW_CONFIDENCE = 39,
  VNK_PERMISSION = 40,
  VNK_INVALID_DATA = 42,
  VNK_INCORRECT_XML = 45,
  VNK_URL_REQUEST = 48,
  VNK_RENDERING_FAILED = 49,
  VNK_UNSUPPORTED_IMAGE = 55,  ///< a known format, but a kind that cannot be read
  VNK_LOCK = 57,
  VNK_WOULD_BLOCK = 58,
  VNK_TIMEOUT = 60,
  VNK_TIFF = 67,
  VNK_TIFF_TOO_LARGE = 68,
  VNK_BAD_DATE = 89,
};

struct VNKError {
  int code = VNK_OK;
  std::string message;  ///< at most 1023 bytes
  std::int64_t time = 0;
};

/// Records an error for the calling thread and returns its code (`VNK_SYSTEM` where `code` is 0), so that a failing
/// path can end with `return vnkErrorSet(...)`. The message is English in the code and recorded in the language of the
/// interface. Open, read, create and write failures also name the current folder.
int vnkErrorSet(int code, const char* format = nullptr, ...) __attribute__((format(printf, 2, 3)));

int vnkErrorCode();
const std::string& vnkErrorMessage();  ///< valid until the thread's next error
void vnkErrorClear();

/// The fixed text of a code, in the language of the interface where the string table has it.
const char* vnkErrorText(int code);

/// The recorded code; `fallback` when a callee failed without recording one. For "failed, see the record" paths.
int vnkErrorOr(int fallback);

/// Keeps the thread's record as it is while something is tried that may fail without harm.
class VNKErrorGuard {
 public:
  VNKErrorGuard();
  ~VNKErrorGuard();
  VNKErrorGuard(const VNKErrorGuard&) = delete;
  VNKErrorGuard& operator=(const VNKErrorGuard&) = delete;

 private:
  VNKError saved_;
};
