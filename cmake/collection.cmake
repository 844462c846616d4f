# Functions for each folder's CMakeLists.txt.

# add_folder(FOLDER)
# Adds a folder to the build, unless it is there already. If you use a library of another folder,
# call this for that folder, too. Otherwise, it is missing when somebody builds only your folder.
function(add_folder folder)
    get_property(added GLOBAL PROPERTY added_folders)
    if(NOT folder IN_LIST added)
        set_property(GLOBAL APPEND PROPERTY added_folders ${folder})
        add_subdirectory(${CMAKE_SOURCE_DIR}/${folder} ${CMAKE_BINARY_DIR}/${folder})
    endif()
endfunction()

# collection_program(NAME SUMMARY SOURCES file... [LIBRARIES library...]
#                    [DESTINATION directory])
# Builds build/bin/NAME and installs it in DESTINATION, by default the directory of user programs.
# The target is called NAME-program, because CMake reserves some names, such as "install". Also adds
# the tests in the folder's test/test_*.py. ./run prints the SUMMARY in its list of programs.
function(collection_program name summary)
    cmake_parse_arguments(PARSE_ARGV 2 arg "" "DESTINATION" "SOURCES;LIBRARIES")
    if(NOT arg_DESTINATION)
        set(arg_DESTINATION ${CMAKE_INSTALL_BINDIR})
    endif()
    add_executable(${name}-program ${arg_SOURCES})
    set_target_properties(${name}-program PROPERTIES OUTPUT_NAME ${name})
    target_link_libraries(${name}-program PRIVATE ${arg_LIBRARIES})
    install(TARGETS ${name}-program DESTINATION ${arg_DESTINATION})
    set_property(GLOBAL APPEND_STRING PROPERTY program_list "${name}\t${summary}\n")
    python_tests()
endfunction()

# Adds each test/test_*.py of this folder as a test, unless an earlier call did.
function(python_tests)
    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    file(GLOB scripts CONFIGURE_DEPENDS test/test_*.py)
    foreach(script IN LISTS scripts)
        cmake_path(GET script STEM stem)
        if(NOT TEST ${folder}/${stem})
            # -v shows which tests were skipped, and why. -f stops at the first failure, so that it
            # is reported before CTest's time limit ends the script.
            add_test(NAME ${folder}/${stem} COMMAND python3 -B -m unittest -v -f ${stem})
            # The settings of this user must not change the results.
            set(environment LC_ALL=C.UTF-8 LANGUAGE= SHELL=/bin/sh LINES= COLUMNS=
                COLLECTION_BIN=${CMAKE_BINARY_DIR}/bin
                PYTHONPATH=${CMAKE_SOURCE_DIR}/testing:${CMAKE_CURRENT_SOURCE_DIR}/test)
            set_tests_properties(${folder}/${stem} PROPERTIES
                ENVIRONMENT "${environment}" FAIL_REGULAR_EXPRESSION "Ran 0 tests")
        endif()
    endforeach()
endfunction()

# unit_test(NAME SOURCES file... [LIBRARIES library...])
# A GoogleTest program for inner algorithms, run as one test.
function(unit_test name)
    cmake_parse_arguments(PARSE_ARGV 1 arg "" "" "SOURCES;LIBRARIES")
    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    find_package(GTest REQUIRED)
    add_executable(${name} ${arg_SOURCES})
    set_target_properties(${name} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/unit-tests)
    target_link_libraries(${name} PRIVATE ${arg_LIBRARIES} GTest::gtest_main)
    add_test(NAME ${folder}/${name} COMMAND ${name})
endfunction()

# Writes the names and summaries of all programs for ./run and .ci/run.
function(write_program_list)
    get_property(text GLOBAL PROPERTY program_list)
    file(GENERATE OUTPUT ${CMAKE_BINARY_DIR}/programs.tsv CONTENT "${text}")
endfunction()
