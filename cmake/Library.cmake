# Every folder with sources is one static library named after its path (engine/mesh is
# engine_mesh), with its tests beside it.
#
#   brackfen_library(
#       SOURCES face_neighbours.cpp
#       LIBRARIES engine_math             # seen by those who use this library, too
#       PRIVATE_LIBRARIES ZLIB::ZLIB      # that none of its headers mentions
#       FIXTURES tests/mesh_fixtures.h    # become the library engine_mesh_fixtures
#       FIXTURE_LIBRARIES engine_shapes
#       TESTS tests/face_neighbours_test.cpp
#       TEST_LIBRARIES engine_io_fixtures
#       SLOW_TESTS                        # start first, or they would run on alone at the end
#   )
#
# A library's headers can only be found by those that name it (or get it through one that they
# name): each gets an include folder of its own with links to its sources. So a lower library cannot
# include a higher one, not even one in its own subfolders.

set(longest_test_seconds 600)
if(CMAKE_CXX_FLAGS_DEBUG MATCHES "-fsanitize")
    set(longest_test_seconds 3600)
endif()

# Adds every library below these folders.
function(brackfen_add_libraries)
    foreach(top ${ARGN})
        file(GLOB_RECURSE build_files CONFIGURE_DEPENDS ${PROJECT_SOURCE_DIR}/${top}/CMakeLists.txt)
        foreach(build_file ${build_files})
            get_filename_component(folder ${build_file} DIRECTORY)
            add_subdirectory(${folder})
        endforeach()
    endforeach()
endfunction()

# Makes `link` show the current folder without the libraries in its subfolders.
function(brackfen_link_sources link)
    file(GLOB inner_libraries */CMakeLists.txt)
    if(NOT inner_libraries)
        if(NOT IS_SYMLINK ${link})
            get_filename_component(parent ${link} DIRECTORY)
            file(REMOVE_RECURSE ${link})
            file(MAKE_DIRECTORY ${parent})
            file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${link} SYMBOLIC)
        endif()
        return()
    endif()
    if(IS_SYMLINK ${link})
        file(REMOVE ${link})
    endif()
    file(MAKE_DIRECTORY ${link})
    file(GLOB entries CONFIGURE_DEPENDS RELATIVE ${CMAKE_CURRENT_SOURCE_DIR} *.h *.inc tests)
    foreach(entry ${entries})
        file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR}/${entry} ${link}/${entry} SYMBOLIC)
    endforeach()
endfunction()

# A static library, or one of headers alone where no source is a .cpp file.
function(brackfen_add_target name sources libraries)
    list(REMOVE_DUPLICATES sources)
    list(FILTER sources INCLUDE REGEX "\\.cpp$")
    if(sources)
        add_library(${name} STATIC ${sources})
        set_property(GLOBAL APPEND PROPERTY brackfen_archives ${name})
        target_link_libraries(${name} PUBLIC ${libraries})
    else()
        add_library(${name} INTERFACE)
        target_link_libraries(${name} INTERFACE ${libraries})
    endif()
endfunction()

function(brackfen_library)
    cmake_parse_arguments(arg "SLOW_TESTS" "PRECOMPILED"
        "SOURCES;LIBRARIES;PRIVATE_LIBRARIES;FIXTURES;FIXTURE_LIBRARIES;TESTS;TEST_LIBRARIES" ${ARGN})
    file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    string(REPLACE "/" "_" name ${folder})
    set(include ${PROJECT_BINARY_DIR}/include/${name})
    brackfen_link_sources(${include}/${folder})

    brackfen_add_target(${name} "${arg_SOURCES}" "${arg_LIBRARIES}")
    target_include_directories(${name} INTERFACE ${include})
    if(arg_SOURCES)
        target_include_directories(${name} PRIVATE ${include})
        target_link_libraries(${name} PRIVATE ${arg_PRIVATE_LIBRARIES})
        brackfen_precompile(${name} "${arg_PRECOMPILED}")
    endif()
    if(NOT BUILD_TESTING)
        return()
    endif()

    if(arg_FIXTURES)
        brackfen_add_target(${name}_fixtures "${arg_FIXTURES}" "${name};${arg_FIXTURE_LIBRARIES};GTest::gmock")
        if(arg_FIXTURES MATCHES "\\.cpp(;|$)")
            brackfen_precompile_test(${name}_fixtures)
        endif()
        list(APPEND arg_TEST_LIBRARIES ${name}_fixtures)
    endif()
    if(arg_TESTS)
        list(REMOVE_DUPLICATES arg_TESTS)
        add_executable(${name}_tests ${arg_TESTS} $<TARGET_OBJECTS:sanitizer_options>)
        target_link_libraries(${name}_tests PRIVATE
            ${name} ${arg_PRIVATE_LIBRARIES} ${arg_TEST_LIBRARIES} GTest::gmock GTest::gtest_main)
        if(arg_PRECOMPILED)
            target_compile_options(${name}_tests PRIVATE ${test_compile_options})
        else()
            brackfen_precompile_test(${name}_tests)
        endif()
        set(cost 0)
        if(arg_SLOW_TESTS)
            set(cost 1)
        endif()
        gtest_discover_tests(${name}_tests
            TEST_PREFIX "${folder}: "
            DISCOVERY_MODE PRE_TEST
            DISCOVERY_TIMEOUT 60
            PROPERTIES TIMEOUT ${longest_test_seconds} COST ${cost})
    endif()
endfunction()

# Refuses two definitions of one name: a linker would take either of them without a word.
function(brackfen_check_names)
    get_property(archives GLOBAL PROPERTY brackfen_archives)
    set(files "")
    foreach(archive ${archives})
        list(APPEND files $<TARGET_FILE:${archive}>)
    endforeach()
    add_custom_command(OUTPUT names.checked
        COMMAND ${PROJECT_SOURCE_DIR}/scripts/check_names.sh ${CMAKE_NM} ${files}
        COMMAND ${CMAKE_COMMAND} -E touch names.checked
        DEPENDS ${archives} scripts/check_names.sh
        COMMENT "Checking that every name is defined once"
        VERBATIM)
    add_custom_target(check_names ALL DEPENDS names.checked)
endfunction()
