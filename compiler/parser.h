// The start of a table, for a source and for an SQL statement.
#pragma once

// Puts a header into the empty areas and forgets all that was compiled before, however that ended.
void begin_table();
