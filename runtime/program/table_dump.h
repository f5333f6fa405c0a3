#pragma once

#include <cstddef>
#include <cstdint>

// For a developer at a native debugger: each prints records of the loaded table with the names of their
// members. The functions whose names end in 1 go on along the list from where the last call was. Only
// `_show_head` is called here.
void _show_head();
void _show_s1();
void _show_s(std::size_t place);
void _show_f1();
void _show_f(std::size_t place);
void _show_ob1();
void _show_ob(std::size_t place);
void _show_fo1();
void _show_fo(std::size_t place);
void _show_fl1();
void _show_fl(std::size_t place);
void _show_hfl1();
void _show_hfl(std::size_t place);
void _show_u2(const std::uint8_t* place);
void _show_u4(const std::uint8_t* place);
void _show_a(const std::uint8_t* place);
void _show_x1();
void _show_x(const std::uint8_t* place);
void _show_c1();
void _show_c(const std::uint8_t* place);
int _count_fds();
