# isam_bench: the indexed files beside what a user might take instead. Built on request, with the peers that are installed:
#   install/packages.sh build tests libsqlite3-dev libdb5.3-dev liblmdb-dev gnucobol3
#   cmake --preset bench && ninja -C build/bench isam_bench && build/bench/bench/isam_bench [directory [records]]
add_executable(isam_bench EXCLUDE_FROM_ALL isam_bench.cpp peer_isam.cpp)
target_link_libraries(isam_bench PRIVATE isam)

function(add_peer name header library)
    find_path(${name}_header ${header})
    find_library(${name}_library ${library})
    if(${name}_header AND ${name}_library)
        target_sources(isam_bench PRIVATE peer_${name}.cpp)
        target_link_libraries(isam_bench PRIVATE ${${name}_library})
        target_compile_definitions(isam_bench PRIVATE PEER_${name})
    endif()
endfunction()
add_peer(sqlite sqlite3.h sqlite3)
add_peer(bdb db.h db-5.3)
add_peer(lmdb lmdb.h lmdb)

find_program(cobc cobc)
if(cobc)
    add_custom_command(OUTPUT indexed_cobol
        COMMAND ${cobc} -x -O2 -free -o indexed_cobol ${CMAKE_CURRENT_SOURCE_DIR}/indexed_cobol.cob
        DEPENDS indexed_cobol.cob)
    add_custom_target(indexed_cobol_program DEPENDS indexed_cobol)
    add_dependencies(isam_bench indexed_cobol_program)
    target_compile_definitions(isam_bench PRIVATE PEER_cobol="${CMAKE_CURRENT_BINARY_DIR}/indexed_cobol")
endif()
