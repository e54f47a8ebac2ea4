// Lets std::unique_ptr own what a C library has made.
#pragma once

template <auto release>
struct DKRelease {
  template <class T>
  void operator()(T* value) const {
    release(value);
  }
};
