// The record layer's own errors, as programs find them in `iserrno`. Those of indexed files stand in
// isam/isam.h, those of the log in log/trans_log.h, and the texts of all in error_texts.cpp.
#pragma once

inline constexpr int err_index_changed = 10000;
inline constexpr int err_current_changed = 10002;
inline constexpr int err_not_locked = 10003;
inline constexpr int err_before_first = 10004;
inline constexpr int err_in_transaction = 10005;  // the file can't be opened anew before that ends
inline constexpr int err_not_selected = 10007;    // a field outside the list of the last keyed read
inline constexpr int err_no_server = 10008;       // none, or none that can do what is asked
inline constexpr int err_too_many_servers = 10009;
inline constexpr int err_changed_by_another = 10011;

// A locked or read-only database refuses with two numbers that indexed files use for other things.
inline constexpr int err_change_refused = 101, err_creation_refused = 113;
