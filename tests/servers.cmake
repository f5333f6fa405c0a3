# The file server and its clients, over sockets.
add_executable(file_server_test file_server_test.cpp server_clients_test.cpp)
target_link_libraries(file_server_test PRIVATE dbaccess GTest::gtest GTest::gtest_main)
target_compile_definitions(file_server_test PRIVATE server_program="$<TARGET_FILE:zorserver>")
add_dependencies(file_server_test zorserver)
gtest_discover_tests(file_server_test DISCOVERY_MODE PRE_TEST PROPERTIES TIMEOUT 120)
