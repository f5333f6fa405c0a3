# roll_speed: how fast zorroll brings a backup up to date.
add_executable(roll_speed roll_speed.cpp)
target_link_libraries(roll_speed PRIVATE dbaccess)
target_compile_definitions(roll_speed PRIVATE built_installation="${PROJECT_BINARY_DIR}/programs")
add_dependencies(roll_speed zorroll)
