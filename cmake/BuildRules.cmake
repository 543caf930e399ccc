# The rules every target of this tree follows, and the functions that make one.
#
#   add_folder_library(NAME [DIRS dir...])    static library of all *.cpp in the folders given (default: this one)
#   add_loadable(NAME EXPORTS map SOURCES f)  NAME.so in bin/, which exports only what the map lists
#   add_unit_tests(NAME SOURCES f... LIBS l)  GoogleTest program, each of its tests known to ctest
#   add_text_tests(NAME DEPENDS t...)         the lit tests of this folder and below
#   link_llvm(TARGET component...)            LLVM, static and hidden
#
# DEPENDS names what tests run or load, and LIBS what is linked.

option(SANITIZE "Build with AddressSanitizer and UndefinedBehaviorSanitizer" OFF)

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
# NDEBUG: an assertion in a header of LLVM would end the host.
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -DNDEBUG")
set(CMAKE_CXX_FLAGS_DEBUG "-O1 -g1")
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

find_program(CCACHE ccache)
if(CCACHE)
  set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
endif()

# -fno-gnu-unique: a unique symbol would keep a library loaded for ever, and callers unload ours.
add_compile_options(-fno-gnu-unique -ffunction-sections -fdata-sections)
add_link_options(-Wl,--gc-sections)

set(LLVM_FOLDER /usr/lib/llvm-14)
if(EXISTS ${LLVM_FOLDER}/bin/ld.lld)
  add_link_options(-fuse-ld=lld -B${LLVM_FOLDER}/bin)
endif()

if(SANITIZE)
  # The tests' preset sets intercept_tls_get_addr=0: where the sanitizer guesses at thread-local memory of loaded
  # libraries, it can crash at a process's end.
  add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=all -fno-omit-frame-pointer)
  add_link_options(-fsanitize=address,undefined)
endif()

# Our own code; what a generator or a package brings isn't held to it.
set(OWN_WARNINGS -Wall -Wextra -Werror)

function(add_folder_library name)
  cmake_parse_arguments(ARG "" "" "DIRS" ${ARGN})
  if(NOT ARG_DIRS)
    set(ARG_DIRS .)
  endif()
  set(sources)
  foreach(dir ${ARG_DIRS})
    file(GLOB found CONFIGURE_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${dir}/*.cpp)
    list(APPEND sources ${found})
  endforeach()
  add_library(${name} STATIC ${sources})
  target_compile_options(${name} PRIVATE ${OWN_WARNINGS})
endfunction()

function(add_loadable name)
  cmake_parse_arguments(ARG "" "EXPORTS" "SOURCES;LIBS" ${ARGN})
  add_library(${name} MODULE ${ARG_SOURCES})
  set_target_properties(${name} PROPERTIES PREFIX "" LINK_DEPENDS ${CMAKE_CURRENT_SOURCE_DIR}/${ARG_EXPORTS})
  target_compile_options(${name} PRIVATE ${OWN_WARNINGS})
  target_link_libraries(${name} PRIVATE ${ARG_LIBS})
  target_link_options(${name} PRIVATE
    -Wl,--version-script=${CMAKE_CURRENT_SOURCE_DIR}/${ARG_EXPORTS} -Wl,--exclude-libs,ALL -Wl,-z,defs)
endfunction()

function(add_unit_tests name)
  cmake_parse_arguments(ARG "" "" "SOURCES;LIBS;DEPENDS" ${ARGN})
  find_package(GTest REQUIRED)
  include(GoogleTest)
  add_executable(${name} ${ARG_SOURCES})
  target_compile_options(${name} PRIVATE ${OWN_WARNINGS})
  target_link_libraries(${name} PRIVATE ${ARG_LIBS} GTest::gtest_main)
  if(ARG_DEPENDS)
    add_dependencies(${name} ${ARG_DEPENDS})
  endif()
  gtest_discover_tests(${name} TEST_PREFIX ${name}. DISCOVERY_MODE PRE_TEST DISCOVERY_TIMEOUT 60)
endfunction()

function(add_text_tests name)
  cmake_parse_arguments(ARG "" "" "DEPENDS" ${ARGN})
  add_custom_target(${name} ALL DEPENDS ${ARG_DEPENDS})
  add_test(NAME ${name}
    COMMAND python3 ${LLVM_FOLDER}/build/utils/lit/lit.py -v --order=lexical
      --param bin=${CMAKE_BINARY_DIR}/bin --param llvm=${LLVM_FOLDER}/bin
      --param out=${CMAKE_CURRENT_BINARY_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
  set_tests_properties(${name} PROPERTIES PROCESSORS 4)
endfunction()

function(link_llvm target)
  find_package(LLVM 14 REQUIRED CONFIG)
  target_include_directories(${target} SYSTEM PUBLIC ${LLVM_INCLUDE_DIRS})
  target_compile_definitions(${target} PUBLIC ${LLVM_DEFINITIONS})
  llvm_map_components_to_libnames(libraries ${ARGN})
  target_link_libraries(${target} PUBLIC ${libraries})
endfunction()
