# Every folder with sources is one static library named after its path (engine/mesh is
# engine_mesh), with its tests beside it.
#
#   brackfen_library(
#       SOURCES face_neighbours.cpp
#       LIBRARIES engine_math ZLIB::ZLIB
#       TESTS tests/face_neighbours_test.cpp
#   )
#
# A library's headers can only be found by those that name it under LIBRARIES (or get it through
# one that they name): each gets an include folder of its own that holds a link to the sources.
# So a lower library cannot include a higher one.

function(brackfen_folder_name out)
    file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    string(REPLACE "/" "_" name ${folder})
    set(${out} ${name} PARENT_SCOPE)
endfunction()

function(brackfen_library)
    cmake_parse_arguments(arg "" "" "SOURCES;LIBRARIES;TESTS;TEST_LIBRARIES" ${ARGN})
    brackfen_folder_name(name)
    file(RELATIVE_PATH folder ${PROJECT_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})

    set(include ${PROJECT_BINARY_DIR}/include/${name})
    get_filename_component(parent ${include}/${folder} DIRECTORY)
    file(MAKE_DIRECTORY ${parent})
    file(CREATE_LINK ${CMAKE_CURRENT_SOURCE_DIR} ${include}/${folder} SYMBOLIC)

    if(arg_SOURCES)
        list(REMOVE_DUPLICATES arg_SOURCES)
        add_library(${name} STATIC ${arg_SOURCES})
        target_include_directories(${name} PUBLIC ${include})
        target_link_libraries(${name} PUBLIC ${arg_LIBRARIES})
    else()
        add_library(${name} INTERFACE)
        target_include_directories(${name} INTERFACE ${include})
        target_link_libraries(${name} INTERFACE ${arg_LIBRARIES})
    endif()

    if(arg_TESTS)
        list(REMOVE_DUPLICATES arg_TESTS)
        add_executable(${name}_tests ${arg_TESTS} ${PROJECT_SOURCE_DIR}/cmake/sanitizer_options.cpp)
        target_link_libraries(${name}_tests PRIVATE ${name} ${arg_TEST_LIBRARIES} GTest::gmock GTest::gtest_main)
        gtest_discover_tests(${name}_tests
            TEST_PREFIX "${folder}: "
            DISCOVERY_MODE PRE_TEST
            PROPERTIES TIMEOUT 300)
    endif()
endfunction()
