// Memory pools: documents, pages and short tasks allocate from one and release it as a whole.
//
// What lies in a pool is trivially destructible; nothing is released one by one.

#pragma once

#include <cstddef>

#include <memory>
#include <new>
#include <string_view>
#include <type_traits>

class VNKChain {
 public:
  /// Nothing is allocated before the first use; blocks start at `firstBlock` bytes and double.
  explicit VNKChain(std::size_t firstBlock = 4096) : next_(firstBlock), first_(firstBlock) {}
  ~VNKChain() { Reset(); }
  VNKChain(const VNKChain&) = delete;
  VNKChain& operator=(const VNKChain&) = delete;

  /// Uninitialised memory, aligned to 8 bytes. Throws std::bad_alloc when the machine has no more.
  void* Alloc(std::size_t size) {
    size = (size + 7) & ~static_cast<std::size_t>(7);
    if (size > static_cast<std::size_t>(end_ - at_)) return allocSlow(size);
    void* memory = at_;
    at_ += size;
    return memory;
  }

  /// A value-initialised record.
  template <class T, class... Arguments>
  T* New(Arguments&&... arguments) {
    static_assert(std::is_trivially_destructible_v<T> && alignof(T) <= 8);
    return new (Alloc(sizeof(T))) T{std::forward<Arguments>(arguments)...};
  }

  /// `count` value-initialised elements; nullptr for none.
  template <class T>
  T* NewArray(std::size_t count) {
    static_assert(std::is_trivially_destructible_v<T> && alignof(T) <= 8);
    if (count == 0) return nullptr;
    if (count > static_cast<std::size_t>(-1) / 2 / sizeof(T)) throw std::bad_alloc();
    T* elements = static_cast<T*>(Alloc(count * sizeof(T)));
    std::uninitialized_value_construct_n(elements, count);
    return elements;
  }

  /// A copy with a zero behind it.
  const char* Strdup(std::string_view text);

  /// Empties the pool and gives its memory back.
  void Reset();

  std::size_t Size() const { return total_; }  ///< bytes taken from the system

 private:
  struct Block {
    Block* next;
  };
  void* allocSlow(std::size_t size);

  char* at_ = nullptr;
  char* end_ = nullptr;
  Block* blocks_ = nullptr;
  std::size_t next_, first_, total_ = 0;
};
