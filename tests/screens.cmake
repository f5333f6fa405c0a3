# Tests that see what a user sees: a program on a pseudo-terminal, its screen in a terminal model.
# screen_test(NAME PROGRAM...) builds NAME.cpp with the harness; the programs it starts come as PROGRAM_path.
add_library(terminal_harness STATIC terminal_harness.cpp)
target_include_directories(terminal_harness PUBLIC ${PROJECT_SOURCE_DIR})
target_link_libraries(terminal_harness PUBLIC vterm)

function(screen_test name)
    add_executable(${name} ${name}.cpp)
    target_link_libraries(${name} PRIVATE terminal_harness GTest::gtest GTest::gtest_main)
    foreach(program ${ARGN})
        target_compile_definitions(${name} PRIVATE ${program}_path="$<TARGET_FILE:${program}>")
        add_dependencies(${name} ${program})
    endforeach()
    add_dependencies(${name} terminals)
    gtest_discover_tests(${name} DISCOVERY_MODE PRE_TEST
        PROPERTIES TIMEOUT 120 ENVIRONMENT TALVEN=${PROJECT_BINARY_DIR}/terminals)
endfunction()

add_executable(window_demo window_demo.cpp)
target_link_libraries(window_demo PRIVATE curses)
screen_test(terminal_test window_demo termcomp)

screen_test(refresh_test)
target_link_libraries(refresh_test PRIVATE curses)

add_executable(editing_demo editing_demo.cpp)
target_link_libraries(editing_demo PRIVATE display)
screen_test(editing_test editing_demo)

add_executable(clerk_demo clerk_demo.cpp)
target_link_libraries(clerk_demo PRIVATE display)
screen_test(screens_test clerk_demo)
