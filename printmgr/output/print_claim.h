// Whoever prints a report claims it, from before the job until the report has its mark, so that no other run
// prints it too.
//
// 1. A run over many reports passes over one that somebody else has claimed. Who prints a single report goes
//    on without the claim: the user has asked for that report.
// 2. A killed process loses its claims.
// 3. Once the job is handed over, the first signal that would end the program waits for the mark. Without it
//    the next run would print the report again.
#pragma once

#include <array>
#include <csignal>

#include "printmgr/reports/report_directory.h"

class print_claim {
  public:
    explicit print_claim(const std::string& report);
    ~print_claim();
    print_claim(const print_claim&) = delete;
    print_claim& operator=(const print_claim&) = delete;

    bool is_anothers() const { return refused; }
    void hand_over();

  private:
    static constexpr std::array ending_signals = {SIGINT, SIGQUIT, SIGHUP, SIGTERM};

    stored_file file;
    bool refused, handed_over = false;
    std::array<struct sigaction, ending_signals.size()> outer_handlers{};
};
