# screen_bytes: what the same screens cost on the line, drawn with ncurses and with the system's own library.
add_executable(screen_steps screen_steps.cpp)
target_link_libraries(screen_steps PRIVATE display)
add_executable(screen_steps_ncurses screen_steps_ncurses.cpp)
target_include_directories(screen_steps_ncurses PRIVATE ${PROJECT_SOURCE_DIR})
target_link_libraries(screen_steps_ncurses PRIVATE ncursesw)
add_executable(clerk_ncurses clerk_ncurses.cpp)
target_link_libraries(clerk_ncurses PRIVATE ncursesw)
add_executable(screen_bytes screen_bytes.cpp)
target_link_libraries(screen_bytes PRIVATE screen_program)
target_compile_definitions(screen_bytes PRIVATE
    own_program="$<TARGET_FILE:screen_steps>" ncurses_program="$<TARGET_FILE:screen_steps_ncurses>"
    clerk_ncurses_program="$<TARGET_FILE:clerk_ncurses>")
add_dependencies(screen_bytes screen_steps screen_steps_ncurses clerk_ncurses zorcmp zorpp zorspl terminals)
add_test(NAME screen_bytes COMMAND screen_bytes)
set_tests_properties(screen_bytes PROPERTIES RUN_SERIAL ON ENVIRONMENT TALVEN=${PROJECT_BINARY_DIR}/programs)

# screen_opening: the size of a file means nothing to its screens. As a test it counts reads, and times nothing.
add_executable(screen_opening screen_opening.cpp)
target_link_libraries(screen_opening PRIVATE screen_program)
add_dependencies(screen_opening zorcmp zorpp zorspl terminals)
add_test(NAME screen_opening COMMAND screen_opening 20000)
