# The file server and its clients, over sockets.
add_executable(file_server_test file_server_test.cpp server_clients_test.cpp)
target_link_libraries(file_server_test PRIVATE dbaccess GTest::gtest GTest::gtest_main)
target_compile_definitions(file_server_test PRIVATE
    server_program="$<TARGET_FILE:zorserver>"
    configuration_script="${PROJECT_SOURCE_DIR}/install/configuration.sh"
    program_folder="${PROJECT_BINARY_DIR}/programs/bin"
    language_programs="${CMAKE_CURRENT_SOURCE_DIR}/4gl/run")
add_dependencies(file_server_test zorserver zorcmp zorpp zorspl)
gtest_discover_tests(file_server_test DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 120)

# Programs and the dictionary that they share.
file(CREATE_LINK ${PROJECT_BINARY_DIR}/zordict ${PROJECT_BINARY_DIR}/programs/bin/zordict SYMBOLIC)
program_test(dictionary_runs dictionary_runs.sh)
