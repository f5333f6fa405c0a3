// lib/zordbc.passwords: who logs in to the SQL server with which password, a line USER:STORED for each.
// Whoever reads a stored form finds a password that fits it within a second. So the file counts only while it
// is closed to all but the user who runs the server, usually the super-user.
#pragma once

#include <string>

std::string password_file();
// Fail with `errno` set; a user without a password has an empty one.
bool find_password(const std::string& user, std::string& stored);
bool put_password(const std::string& user, const std::string& stored);

// Older versions kept them in field 11 of lib/zoruser, which everybody can read. They are removed there, and
// go on to count if there is no password file yet. Later they don't: whoever may write zoruser gets no other
// user's rights by it.
enum class old_passwords { none, moved, failed };  // the last with `errno` set
old_passwords move_old_passwords();
