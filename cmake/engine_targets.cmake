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

# engine_test(NAME SOURCES a_test.cpp ... USES target ... [SANITIZED address thread] [TIMEOUT s])
# A GoogleTest program; SANITIZED names the sanitized builds in which it runs as well.
add_custom_target(address_tests)
add_custom_target(thread_tests)
function(engine_test name)
  cmake_parse_arguments(PARSE_ARGV 1 arg "" "TIMEOUT" "SOURCES;USES;SANITIZED")
  add_executable(${name} ${arg_SOURCES})
  target_link_libraries(${name} PRIVATE ${arg_USES} GTest::gtest_main Threads::Threads)
  if(NOT arg_TIMEOUT)
    set(arg_TIMEOUT 120)
  endif()
  add_test(NAME ${name} COMMAND ${name})
  set_tests_properties(${name} PROPERTIES TIMEOUT ${arg_TIMEOUT} LABELS "${arg_SANITIZED}")
  foreach(kind ${arg_SANITIZED})
    add_dependencies(${kind}_tests ${name})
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

# add_directories(a b/c ...): the sub-directories that have a CMakeLists.txt, in the given order.
function(add_directories)
  foreach(directory ${ARGV})
    if(EXISTS ${CMAKE_CURRENT_SOURCE_DIR}/${directory}/CMakeLists.txt)
      add_subdirectory(${directory})
    endif()
  endforeach()
endfunction()
