# talven_folder(PATH [USES library...]) builds one source folder. File names say what a source is for:
#   NAME_main.cpp  the program NAME, installed into bin
#   NAME_test.cpp  unit tests, linked into one test program per folder
#   NAME.cpp       a part of the folder's library, which is named after the folder
function(talven_folder path)
    cmake_parse_arguments(ARG "" "" "USES" ${ARGN})
    get_filename_component(name ${path} NAME)
    file(GLOB sources CONFIGURE_DEPENDS ${path}/*.cpp)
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
        install(TARGETS ${program} RUNTIME DESTINATION bin)
    endforeach()

    if(tests)
        add_executable(${name}_test ${tests})
        target_link_libraries(${name}_test PRIVATE ${name} GTest::gtest GTest::gtest_main)
        gtest_discover_tests(${name}_test DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 120)
    endif()
endfunction()
