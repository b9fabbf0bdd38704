# A folder with a CMakeLists.txt is a module. It names what it may depend on, and nothing else.
include(GoogleTest)

# vesk_module(NAME [DEPENDS library...] [PRIVATE library...])
# One static library from the .cpp files of the current folder. DEPENDS are seen by its users, PRIVATE are not.
# Headers are included from src/: #include "utility/Value.h".
function(vesk_module name)
  cmake_parse_arguments(ARG "" "" "DEPENDS;PRIVATE" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  if(sources)
    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR}/src)
    target_link_libraries(${name} PUBLIC ${ARG_DEPENDS} PRIVATE ${ARG_PRIVATE})
    if(VESK_SANITIZE)
      set_target_properties(${name} PROPERTIES EXCLUDE_FROM_ALL TRUE)  # built where a test needs it
    endif()
  else()
    add_library(${name} INTERFACE)
    target_include_directories(${name} INTERFACE ${CMAKE_SOURCE_DIR}/src)
    target_link_libraries(${name} INTERFACE ${ARG_DEPENDS})
  endif()
endfunction()

# vesk_program(NAME LIBRARIES library...)
# One program from the .cpp files of the current folder.
function(vesk_program name)
  cmake_parse_arguments(ARG "" "" "LIBRARIES" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  add_executable(${name} ${sources})
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/src)
  target_link_libraries(${name} PRIVATE ${ARG_LIBRARIES})
endfunction()

# vesk_test(NAME [THREADED] LIBRARIES library...)
# One test program from the .cpp files of the current folder. Only THREADED ones are built for the thread sanitizer.
function(vesk_test name)
  cmake_parse_arguments(ARG "THREADED" "" "LIBRARIES" ${ARGN})
  file(GLOB sources CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*.cpp)
  add_executable(${name} ${sources})
  target_include_directories(${name} PRIVATE ${CMAKE_SOURCE_DIR}/tests)
  target_link_libraries(${name} PRIVATE ${ARG_LIBRARIES} GTest::gmock GTest::gtest_main)
  set(labels tests)
  if(ARG_THREADED)
    set(labels threads)
  elseif(VESK_SANITIZE MATCHES thread)
    set_target_properties(${name} PROPERTIES EXCLUDE_FROM_ALL TRUE)
  endif()
  gtest_discover_tests(${name} DISCOVERY_TIMEOUT 60 PROPERTIES TIMEOUT 120 LABELS ${labels}
                       ENVIRONMENT OSTREL_LOGDIR=${CMAKE_BINARY_DIR}/logs)
endfunction()

# vesk_benchmark(NAME LIBRARIES library...)
# One Google Benchmark program from bench/NAME.cpp; `make bench` runs them all.
function(vesk_benchmark name)
  cmake_parse_arguments(ARG "" "" "LIBRARIES" ${ARGN})
  if(VESK_SANITIZE)
    return()
  endif()
  add_executable(bench_${name} ${name}.cpp)
  target_link_libraries(bench_${name} PRIVATE ${ARG_LIBRARIES} benchmark::benchmark_main)
  set_property(GLOBAL APPEND PROPERTY VESK_BENCHMARKS bench_${name})
endfunction()

# Adds every folder below the current one that has a CMakeLists.txt.
function(vesk_add_folders)
  file(GLOB lists CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/*/CMakeLists.txt)
  foreach(list ${lists})
    get_filename_component(folder ${list} DIRECTORY)
    add_subdirectory(${folder})
  endforeach()
endfunction()
