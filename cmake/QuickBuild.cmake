# What keeps the build quick: ccache, precompiled headers and a fast linker. The presets choose
# clang, which needs less than half of gcc's time for these sources.

# Paths are made relative, so that one cache serves several work trees. Only headers of the system
# are precompiled, so none of the macros that ccache can't see in them is ours.
find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${PROJECT_SOURCE_DIR} CCACHE_NOHASHDIR=1
        CCACHE_INODECACHE=1 CCACHE_PCH_EXTSUM=1
        CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime,locale ${CCACHE})
endif()

# CMake hands clang the precompiled header in a form whose path ccache can't make relative.
if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
    set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -include-pch <PCH_FILE>)
endif()

find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()

# A precompiled header only serves sources that agree with it on this macro, which some libraries set.
add_compile_definitions(_REENTRANT)

# Optimising the macros of tests takes far longer than running them as they are.
set(test_compile_options -O0)

set(standard_headers
    <algorithm> <array> <atomic> <bit> <cassert> <cmath> <cstdint> <cstdlib> <cstring> <deque>
    <functional> <limits> <map> <memory> <mutex> <numbers> <numeric> <optional> <set> <span> <string>
    <string_view> <unordered_map> <unordered_set> <utility> <variant> <vector>)

# When the system is upgraded, its new headers are older than the build, so the build tool keeps what
# was precompiled of the former ones. Clang refuses that, and GCC goes on with the old contents.
function(brackfen_renew_after_upgrades name folder)
    set(script ${PROJECT_SOURCE_DIR}/cmake/header_contents.sh)
    set_target_properties(${name} PROPERTIES CXX_COMPILER_LAUNCHER "sh;${script};${folder};make")
    add_custom_target(${name}_contents
        COMMAND sh ${script} ${folder} check ${CMAKE_CXX_COMPILER}
        BYPRODUCTS ${folder}/changed
        COMMENT "Comparing the headers of ${name}" VERBATIM)
    set_source_files_properties(${folder}/cmake_pch.hxx.cxx PROPERTIES OBJECT_DEPENDS ${folder}/changed)
endfunction()

# Each of these targets only owns a precompiled header that others use. That names the work tree it
# was made in, so it isn't cached, and ccache knows it by what it was made of.
function(brackfen_header_owner name)
    add_library(${name} OBJECT ${PROJECT_SOURCE_DIR}/cmake/sanitizer_options.cpp)
    target_precompile_headers(${name} PRIVATE ${standard_headers} ${ARGN})
    set(folder ${PROJECT_BINARY_DIR}/CMakeFiles/${name}.dir)
    set_target_properties(${name} PROPERTIES CXX_COMPILER_LAUNCHER "")
    brackfen_renew_after_upgrades(${name} ${folder})
    if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
        get_directory_property(definitions COMPILE_DEFINITIONS)
        file(CONFIGURE OUTPUT ${folder}/cmake_pch.hxx${CMAKE_PCH_EXTENSION}.sum
            CONTENT "${CMAKE_CXX_COMPILER_VERSION} ${GTest_VERSION} ${Qt6_VERSION} ${standard_headers} ${ARGN} ${definitions}")
    endif()
endfunction()

brackfen_header_owner(standard_header)
brackfen_header_owner(qt_header <QtWidgets/QtWidgets>)
target_link_libraries(qt_header PRIVATE Qt6::Widgets)
if(BUILD_TESTING)
    brackfen_header_owner(test_header <gmock/gmock.h> <gtest/gtest.h>)
    target_link_libraries(test_header PRIVATE GTest::gmock)
    target_compile_options(test_header PRIVATE ${test_compile_options})
    add_library(sanitizer_options OBJECT ${PROJECT_SOURCE_DIR}/cmake/sanitizer_options.cpp)
endif()

# `owner` is one of the targets above; empty: the standard library's.
function(brackfen_precompile target owner)
    if(NOT owner)
        set(owner standard_header)
    endif()
    target_precompile_headers(${target} REUSE_FROM ${owner})
endfunction()

function(brackfen_precompile_test target)
    target_compile_options(${target} PRIVATE ${test_compile_options})
    target_precompile_headers(${target} REUSE_FROM test_header)
endfunction()
