# log_cost: what a permanent transaction log costs.
add_executable(log_cost log_cost.cpp)
target_link_libraries(log_cost PRIVATE dbaccess)
