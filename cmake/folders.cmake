# What the short CMakeLists.txt of each folder calls. Sources are found by pattern, so adding a module touches no
# shared file.

# Adds the sources of the current folder to `target`.
function(dovra_add_room target)
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  target_sources(${target} PRIVATE ${sources})
endfunction()

# Makes the test program of the current folder from its sources, and registers each of its cases with ctest.
# Further arguments are libraries of the windows.
function(dovra_add_tests name)
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp
       ${CMAKE_CURRENT_SOURCE_DIR}/*/*_test.cpp)
  if(NOT sources)
    return()
  endif()
  add_executable(${name}-tests ${sources})
  target_link_libraries(${name}-tests PRIVATE engine test-support GTest::gtest GTest::gmock GTest::gtest_main ${ARGN})
  if(ARGN)
    target_precompile_headers(${name}-tests REUSE_FROM platform)
  else()
    target_precompile_headers(${name}-tests REUSE_FROM test-support)
  endif()
  gtest_discover_tests(${name}-tests DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 120)
endfunction()
