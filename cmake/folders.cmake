# talven_folder(PATH [NAME name] [USES library...]) builds one source folder with its sub-folders, except those that an
# earlier call has made libraries of their own. File names say what a source is for:
#   NAME_main.cpp  the program NAME, installed into bin
#   NAME_test.cpp  unit tests, linked into one test program per library
#   NAME.cpp       a part of the library, which is named after the folder unless NAME says otherwise
# The programs are built into programs/bin of the build folder; the target "programs" makes them all.
add_custom_target(programs)

function(talven_folder path)
    cmake_parse_arguments(ARG "" "NAME" "USES" ${ARGN})
    get_filename_component(name ${path} NAME)
    if(ARG_NAME)
        set(name ${ARG_NAME})
    endif()
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS RELATIVE ${PROJECT_SOURCE_DIR} ${path}/*.cpp)
    get_property(taken GLOBAL PROPERTY talven_sources)
    if(taken)
        list(REMOVE_ITEM sources ${taken})
    endif()
    set_property(GLOBAL APPEND PROPERTY talven_sources ${sources})
    set(mains ${sources})
    set(tests ${sources})
    list(FILTER mains INCLUDE REGEX "_main\\.cpp$")
    list(FILTER tests INCLUDE REGEX "_test\\.cpp$")
    list(FILTER sources EXCLUDE REGEX "_(main|test)\\.cpp$")

    if(sources)
        add_library(${name} STATIC ${sources})
        target_include_directories(${name} PUBLIC ${PROJECT_SOURCE_DIR})
        target_link_libraries(${name} PUBLIC ${ARG_USES})
    else()
        add_library(${name} INTERFACE)
        target_include_directories(${name} INTERFACE ${PROJECT_SOURCE_DIR})
        target_link_libraries(${name} INTERFACE ${ARG_USES})
    endif()

    foreach(main ${mains})
        get_filename_component(file ${main} NAME_WE)
        string(REGEX REPLACE "_main$" "" program ${file})
        add_executable(${program} ${main})
        target_link_libraries(${program} PRIVATE ${name})
        set_target_properties(${program} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${PROJECT_BINARY_DIR}/programs/bin)
        add_dependencies(programs ${program})
        install(TARGETS ${program} RUNTIME DESTINATION bin)
    endforeach()

    if(tests AND TALVEN_TESTS)
        add_executable(${name}_test ${tests})
        target_link_libraries(${name}_test PRIVATE ${name} GTest::gtest GTest::gtest_main)
        gtest_discover_tests(${name}_test DISCOVERY_TIMEOUT 120 PROPERTIES TIMEOUT 600)
    endif()
endfunction()
