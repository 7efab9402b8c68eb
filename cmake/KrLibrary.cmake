include(GoogleTest)

# A shared library of all sources below this folder. Its *Test.cpp become one program with all
# tests; with KR_BENCH each XBench.cpp becomes a program of its own, <library>.XBench.
function(kr_library name)  # then the libraries it links
  file(GLOB_RECURSE files CONFIGURE_DEPENDS *.cpp)
  set(sources ${files})
  list(FILTER sources EXCLUDE REGEX "(Test|Bench)\\.cpp$")
  add_library(${name} SHARED ${sources})
  file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  string(REGEX MATCH "^(base|platform/[^/]+)" layer ${folder})  # an include folder of its own
  target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR})
  if(layer)
    target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR}/${layer})
  endif()
  target_link_libraries(${name} PUBLIC ${ARGN})
  if(NOT KR_SANITIZE)  # the sanitizers' own symbols come with the program
    target_link_options(${name} PRIVATE -Wl,--no-undefined)
  endif()

  set(tests ${files})
  list(FILTER tests INCLUDE REGEX "Test\\.cpp$")
  if(tests)
    add_executable(${name}Test ${tests})
    target_link_libraries(${name}Test ${name} GTest::gtest_main GTest::gmock)
    gtest_discover_tests(${name}Test DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60
                         PROPERTIES TIMEOUT 300)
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

# Packages and libraries that only one benchmark needs: kr_bench(qdBase vectorBench ICU::uc).
function(kr_bench library bench)
  if(KR_BENCH)
    target_link_libraries(${library}.${bench} ${ARGN})
  endif()
endfunction()
