// The texts by which the system names itself. The compiler takes the release numbers from positions 24
// and 26.
#pragma once

inline constexpr char release[] = "@(#) TALVEN-4GL Release 6.5 v1.5";
inline constexpr char copyright[] = "@(#)TALVEN-4GL, a 4GL environment for business applications";

static_assert(release[24] == '6' && release[26] == '5');
