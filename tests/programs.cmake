# What the compiler makes of 4GL programs, and what they then do.
add_library(table_listing STATIC table_listing.cpp)
target_link_libraries(table_listing PUBLIC language)
add_executable(list_table list_table.cpp)
target_link_libraries(list_table PRIVATE table_listing)
target_link_libraries(compiler_test PRIVATE table_listing)

# The programs as built, with the configuration files of a new installation, serve as one.
execute_process(COMMAND ${PROJECT_SOURCE_DIR}/install/configuration.sh ${PROJECT_BINARY_DIR}/programs
    COMMAND_ERROR_IS_FATAL ANY)
foreach(program zorcmp zorpp zorspl zorexec)
    file(MAKE_DIRECTORY ${PROJECT_BINARY_DIR}/programs/bin)
    file(CREATE_LINK ${PROJECT_BINARY_DIR}/${program} ${PROJECT_BINARY_DIR}/programs/bin/${program} SYMBOLIC)
endforeach()
function(program_test name command)
    add_test(NAME ${name} COMMAND ${CMAKE_CURRENT_SOURCE_DIR}/${command})
    set_tests_properties(${name} PROPERTIES ENVIRONMENT TALVEN=${PROJECT_BINARY_DIR}/programs)
    add_test(NAME installed_${name} COMMAND ${CMAKE_CURRENT_SOURCE_DIR}/${command})
    set_tests_properties(installed_${name} PROPERTIES LABELS installation SKIP_RETURN_CODE 77)
endfunction()
program_test(compile_runs compile_runs.sh)
program_test(language_programs 4gl/run)
program_test(program_runs program_runs.sh)
program_test(sample_runs sample_runs.sh)

screen_test(compiler_screen_test zorcmp zorpp zorspl)
target_compile_definitions(compiler_screen_test PRIVATE
    configuration_script="${PROJECT_SOURCE_DIR}/install/configuration.sh")
