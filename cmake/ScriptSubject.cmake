# A folder of engine/scriptapi with the script functions of one subject.
#
#   brackfen_script_subject(
#       SOURCES clone_functions.cpp clone_banks.cpp
#       LIBRARIES engine_physics       # beside engine_scriptapi_arguments and what that brings
#       TESTS tests/clone_test.cpp     # for what a script can't check
#       TEST_LIBRARIES engine_scene_fixtures
#       TEST_SUBJECTS drawing          # other subjects that its test scripts call
#       NOT_WALKED download            # functions that would reach beyond this machine
#   )
#
# Each source named like place_functions.cpp of the folder clones defines
# BindClonesPlaceFunctions(Session&). The build writes the function that calls them all, so no list
# has to be kept. The subject's tests are those of engine/scriptapi/testing/tests/subject_tests.h and
# its TESTS.

# Writes a source whose function `name` calls these binders.
function(brackfen_write_binder path name binders)
    set(text "// Made by cmake/ScriptSubject.cmake.\n\nstruct Session;\n\n")
    set(calls "")
    foreach(binder ${binders})
        string(APPEND text "void ${binder}(Session& session);\n")
        string(APPEND calls "    ${binder}(session);\n")
    endforeach()
    string(APPEND text "\nvoid ${name}([[maybe_unused]] Session& session) {\n${calls}}\n")
    file(CONFIGURE OUTPUT ${path} CONTENT "${text}" @ONLY)
endfunction()

# "BindClonesPlaceFunctions" of "clones_place_functions".
function(brackfen_binder_name out words)
    set(name Bind)
    string(REPLACE "_" ";" words ${words})
    foreach(word ${words})
        string(SUBSTRING ${word} 0 1 first)
        string(SUBSTRING ${word} 1 -1 rest)
        string(TOUPPER ${first} first)
        string(APPEND name ${first}${rest})
    endforeach()
    set(${out} ${name} PARENT_SCOPE)
endfunction()

# The libraries of these subjects, and a source that binds them all as the function `name`.
function(brackfen_bind_subjects subjects name out_source out_libraries)
    set(binders "")
    set(libraries "")
    foreach(subject ${subjects})
        brackfen_binder_name(binder ${subject}_subject)
        list(APPEND binders ${binder})
        list(APPEND libraries engine_scriptapi_${subject})
    endforeach()
    brackfen_write_binder(${CMAKE_CURRENT_BINARY_DIR}/${name}.cpp ${name} "${binders}")
    set(${out_source} ${CMAKE_CURRENT_BINARY_DIR}/${name}.cpp PARENT_SCOPE)
    set(${out_libraries} ${libraries} PARENT_SCOPE)
endfunction()

function(brackfen_script_subject)
    cmake_parse_arguments(subject "" ""
        "SOURCES;LIBRARIES;PRIVATE_LIBRARIES;TESTS;TEST_LIBRARIES;TEST_SUBJECTS;NOT_WALKED" ${ARGN})
    get_filename_component(name ${CMAKE_CURRENT_SOURCE_DIR} NAME)

    set(binders "")
    list(REMOVE_DUPLICATES subject_SOURCES)
    foreach(source ${subject_SOURCES})
        if(source MATCHES "^(.*_functions)\\.cpp$")
            brackfen_binder_name(binder ${name}_${CMAKE_MATCH_1})
            list(APPEND binders ${binder})
        endif()
    endforeach()
    brackfen_binder_name(bind ${name}_subject)
    brackfen_write_binder(${CMAKE_CURRENT_BINARY_DIR}/subject.cpp ${bind} "${binders}")

    brackfen_bind_subjects("${subject_TEST_SUBJECTS}" BindTestSubjects others other_libraries)
    list(JOIN subject_NOT_WALKED " " not_walked)
    configure_file(${PROJECT_SOURCE_DIR}/cmake/subject_tests.cpp.in subject_tests.cpp @ONLY)

    brackfen_library(
        SOURCES ${subject_SOURCES} ${CMAKE_CURRENT_BINARY_DIR}/subject.cpp
        LIBRARIES engine_scriptapi_arguments ${subject_LIBRARIES}
        PRIVATE_LIBRARIES ${subject_PRIVATE_LIBRARIES}
        TESTS ${subject_TESTS} ${others} ${CMAKE_CURRENT_BINARY_DIR}/subject_tests.cpp
        TEST_LIBRARIES engine_scriptapi_testing_fixtures ${other_libraries} ${subject_TEST_LIBRARIES}
    )
endfunction()
