# The few kinds of targets that the tree is made of.

find_package(Threads REQUIRED)
find_package(GTest REQUIRED)
find_package(benchmark REQUIRED)

# engine_library(NAME SOURCES a.cpp ... [USES lower_target ...])
# One static library a directory; USES states the only targets that it may call.
function(engine_library name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;USES")
  add_library(${name} STATIC ${arg_SOURCES})
  target_link_libraries(${name} PUBLIC ${arg_USES})
endfunction()

# The headers that nearly every test includes are compiled once, which saves a test a third of its
# time, and first, as this target comes before the others. Files still include all that they use;
# -DCMAKE_DISABLE_PRECOMPILE_HEADERS=ON shows it.
file(CONFIGURE OUTPUT test_headers.cpp CONTENT "")
add_executable(test_headers EXCLUDE_FROM_ALL ${CMAKE_CURRENT_BINARY_DIR}/test_headers.cpp)
target_link_libraries(test_headers PRIVATE GTest::gtest_main)
target_precompile_headers(test_headers PRIVATE
  <gtest/gtest.h> <algorithm> <cmath> <memory> <random> <vector>)

# engine_test(NAME SOURCES a_test.cpp ... USES target ... [SANITIZED address thread] [TIMEOUT s]
#   [PROCESSES n] [PROCESSORS n] [VIRTUAL_TIME])
# A GoogleTest program. SANITIZED names the sanitized builds in which it runs as well: address for
# what reads bytes from outside, thread for what runs in several threads. PROCESSES share its cases
# out, which helps where a few of them take long. PROCESSORS are kept free for each one while it
# runs, for what must keep up with the clock. VIRTUAL_TIME is for what waits: its clock jumps ahead
# instead (see tests/virtual_time), but for the thread sanitizer's build.
function(engine_test name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "VIRTUAL_TIME" "TIMEOUT;PROCESSES;PROCESSORS" "SOURCES;USES;SANITIZED")
  add_executable(${name} ${arg_SOURCES})
  target_link_libraries(${name} PRIVATE ${arg_USES} GTest::gtest_main Threads::Threads)
  if(arg_VIRTUAL_TIME)
    target_link_libraries(${name} PRIVATE virtual_time)
  endif()
  target_precompile_headers(${name} REUSE_FROM test_headers)
  # False for strings that come from a precompiled header; the sanitizers find the true cases.
  target_compile_options(${name} PRIVATE -Wno-array-bounds -Wno-restrict -Wno-stringop-overflow)
  if(NOT arg_TIMEOUT)
    set(arg_TIMEOUT 400)  # for what hangs, also in a sanitized build on a busy machine
  endif()
  if(NOT arg_PROCESSES)
    set(arg_PROCESSES 1)
  endif()
  if(NOT arg_PROCESSORS)
    set(arg_PROCESSORS 1)
  endif()
  math(EXPR last "${arg_PROCESSES} - 1")
  foreach(index RANGE ${last})
    set(test ${name})
    if(index)
      string(APPEND test _${index})
    endif()
    add_test(NAME ${test} COMMAND ${name})
    set_tests_properties(${test} PROPERTIES TIMEOUT ${arg_TIMEOUT} LABELS "${arg_SANITIZED}"
      PROCESSORS ${arg_PROCESSORS}
      ENVIRONMENT "GTEST_SHARD_INDEX=${index};GTEST_TOTAL_SHARDS=${arg_PROCESSES}")
  endforeach()
endfunction()

# engine_bench(SUBJECT USES target ...): bench/SUBJECT.cpp, built by "./run bench" alone.
add_custom_target(benches)
function(engine_bench subject)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "USES")
  add_executable(bench_${subject} EXCLUDE_FROM_ALL ${subject}.cpp)
  target_link_libraries(bench_${subject} PRIVATE ${arg_USES} benchmark::benchmark Threads::Threads)
  add_dependencies(benches bench_${subject})
endfunction()

# add_directories(a b/c ...): these sub-directories, in the given order.
function(add_directories)
  foreach(directory ${ARGV})
    add_subdirectory(${directory})
  endforeach()
endfunction()
