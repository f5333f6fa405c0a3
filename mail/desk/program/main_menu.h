// The desk at work: its menu bar and its Extra menu.
#pragma once

void run_desk(bool reads_at_once);  // until the user leaves; the open folder is written back
