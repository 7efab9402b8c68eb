# The standard and test headers are compiled once for all libraries. None of our own is among them,
# so that they never change and the compiler cache serves every build folder.
set(standard_headers <algorithm> <array> <atomic> <charconv> <chrono> <cmath> <cstring> <functional>
    <map> <memory> <mutex> <numeric> <optional> <set> <span> <string> <string_view> <unordered_map>
    <unordered_set> <variant> <vector>)
file(CONFIGURE OUTPUT ${PROJECT_BINARY_DIR}/empty.cpp CONTENT "")
add_library(libraryHeaders OBJECT ${PROJECT_BINARY_DIR}/empty.cpp)
set_target_properties(libraryHeaders PROPERTIES POSITION_INDEPENDENT_CODE ON)
target_precompile_headers(libraryHeaders PRIVATE ${standard_headers})
set(precompiled libraryHeaders)
if(PROJECT_IS_TOP_LEVEL)
  include(GoogleTest)
  add_library(testHeaders OBJECT ${PROJECT_BINARY_DIR}/empty.cpp)
  target_link_libraries(testHeaders GTest::gtest_main GTest::gmock)
  target_precompile_headers(testHeaders PRIVATE ${standard_headers} <random> <thread> <gtest/gtest.h>)
  list(APPEND precompiled testHeaders)
endif()
# The cache passes over what includes a file that has only just been written, as CMake does here. But
# all else that is cached depends on these two.
string(REPLACE time_macros time_macros,include_file_mtime,include_file_ctime header_launcher
       "${launcher}")
set_target_properties(${precompiled} PROPERTIES CXX_COMPILER_LAUNCHER "${header_launcher}")

# Each tested library and its folder, a line each, for ./test.
file(WRITE ${PROJECT_BINARY_DIR}/libraries.txt "")

function(kr_test_program program library)  # then what add_executable takes
  add_executable(${program} ${ARGN})
  target_link_libraries(${program} ${library} GTest::gtest_main GTest::gmock)
  target_precompile_headers(${program} REUSE_FROM testHeaders)
  # GCC 12 raises false alarms inside std::string; the sanitizer run checks the real bounds.
  target_compile_options(${program} PRIVATE -Wno-array-bounds -Wno-restrict
                         -Wno-stringop-overflow -Wno-stringop-overread)
endfunction()

# A shared library of all sources below this folder. Its *Test.cpp become one program with all
# tests, unless a host has added this project; with KR_BENCH each XBench.cpp becomes a program of its
# own, <library>.XBench.
function(kr_library name)  # then the libraries it links
  file(GLOB_RECURSE files CONFIGURE_DEPENDS *.cpp)
  set(sources ${files})
  list(FILTER sources EXCLUDE REGEX "(Test|Bench)\\.cpp$")
  add_library(${name} SHARED ${sources})
  if(NOT PROJECT_IS_TOP_LEVEL)  # a host's warnings pass over our headers
    set_target_properties(${name} PROPERTIES SYSTEM ON)
  endif()
  target_precompile_headers(${name} REUSE_FROM libraryHeaders)
  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  string(REGEX MATCH "^(base|platform/[^/]+)" layer ${folder})  # an include folder of its own
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR})
  if(layer)
    target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/${layer})
  endif()
  target_link_libraries(${name} PUBLIC ${ARGN})
  target_compile_features(${name} PUBLIC cxx_std_20)
  list(JOIN KR_ARITHMETIC " " arithmetic)  # in one piece, so that it stands after a host's own
  target_compile_options(${name} INTERFACE "$<$<COMPILE_LANGUAGE:CXX>:SHELL:${arithmetic}>")
  target_compile_definitions(${name} PUBLIC $<$<OR:$<CONFIG:Debug>,$<BOOL:${KR_SANITIZE}>>:KR_CHECKED>)
  if(PROJECT_IS_TOP_LEVEL AND NOT KR_SANITIZE)  # sanitizers' own symbols come with the program
    target_link_options(${name} PRIVATE -Wl,--no-undefined)
  endif()

  set(tests ${files})
  list(FILTER tests INCLUDE REGEX "Test\\.cpp$")
  if(tests AND PROJECT_IS_TOP_LEVEL)
    kr_test_program(${name}Test ${name} ${tests})
    file(APPEND ${PROJECT_BINARY_DIR}/libraries.txt "${name} ${folder}\n")
    # "Pretty" names would hold the bytes of parameters.
    gtest_discover_tests(${name}Test DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
                         NO_PRETTY_TYPES NO_PRETTY_VALUES
                         PROPERTIES TIMEOUT 300 LABELS ${name})
  endif()

  if(KR_BENCH)
    set(benches ${files})
    list(FILTER benches INCLUDE REGEX "Bench\\.cpp$")
    foreach(file ${benches})
      get_filename_component(bench ${file} NAME_WE)
      add_executable(${name}.${bench} ${file})
      target_link_libraries(${name}.${bench} ${name})
    endforeach()
  endif()
endfunction()

# For sources with long loops over plain numbers. Precompiled headers would bring along their -O2.
function(kr_vectorise)
  set_source_files_properties(${ARGN} PROPERTIES COMPILE_OPTIONS -O3 SKIP_PRECOMPILE_HEADERS ON)
endfunction()

# Packages and libraries that only one benchmark needs: kr_bench(qdBase vectorBench ICU::uc).
function(kr_bench library bench)
  if(KR_BENCH)
    target_link_libraries(${library}.${bench} ${ARGN})
  endif()
endfunction()

# For work on one topic of a large library: <library>Test.<subfolder> is a program with the tests of
# that subfolder alone. It is built only when asked for by name.
function(kr_topic_tests library)
  if(NOT PROJECT_IS_TOP_LEVEL)
    return()
  endif()
  file(GLOB_RECURSE tests CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *Test.cpp)
  foreach(file ${tests})
    if(file MATCHES "^([^/]+)/")
      set(program ${library}Test.${CMAKE_MATCH_1})
      if(NOT TARGET ${program})
        kr_test_program(${program} ${library} EXCLUDE_FROM_ALL)
      endif()
      target_sources(${program} PRIVATE ${file})
    endif()
  endforeach()
endfunction()

# The test programs of this folder. None unless this project stands alone.
function(kr_get_tests result)
  get_directory_property(programs BUILDSYSTEM_TARGETS)
  list(FILTER programs INCLUDE REGEX "Test($|\\.)")
  set(${result} ${programs} PARENT_SCOPE)
endfunction()

# Libraries that only the tests of this folder need. It comes after the calls that make them.
function(kr_tests_link)
  kr_get_tests(programs)
  foreach(program ${programs})
    target_link_libraries(${program} ${ARGN})
  endforeach()
endfunction()

# The same for what they load by name.
function(kr_tests_load)
  kr_get_tests(programs)
  foreach(program ${programs})
    add_dependencies(${program} ${ARGN})
  endforeach()
endfunction()
