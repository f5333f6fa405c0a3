// An installation for the print manager. Its printer "lp" is a device, the file "paper"; "laser" has a
// spooler that adds each job to "jobs". The users' mailboxes are in "mail".
#pragma once

#include <unistd.h>

#include <cstdlib>

#include "tests/printing/site.h"
#include "tests/support/other_users.h"

struct print_site : site {
    print_site() {
        stand_in("spooler", "{ echo \"<$1 copies>\"; cat \"$2\"; } >> \"$TALVEN/data/jobs\"");
        setenv("MAIL", mailbox().c_str(), 1);
        set_printers("lp, dev=" + (directory / "paper").string() +
                     "\nlaser, sysname=laser, list=echo queue of $0, lpr=" +
                     (installation / "bin/spooler").string() + " $2 $1");
        run("mkdir mail; touch paper jobs mail/ann mail/bob mail/nobody; chmod 666 paper jobs mail/*;"
            "chmod 755 .. ../bin/spooler; chmod 777 . mail reports ../tmp");
    }

    std::string mailbox() const { return directory / "mail/root"; }
    // All delivered messages, by users. Of their heads only recipient and subject are left.
    std::string mails() const { return run("cat mail/* | sed '/^From /,/^$/{/^To: \\|^Subject: /!d}'"); }

    // Page N has the lines "TITLE N.1" to "TITLE N.lines". A higher number is a newer report.
    void text_report(int number, char state, const std::string& title, int pages = 1,
                     const std::string& form = "", int lines = 1) const {
        std::string text = state + title + "\n66,80\n" + std::to_string(pages) + '\n' + form + '\n' +
                           std::string(80, ' ') + '\n';
        for (int page = 1; page <= pages; ++page)
            for (int line = 1; line <= lines; ++line)
                text += (line == 1 ? "\f" : "") + title + ' ' + std::to_string(page) + '.' +
                        std::to_string(line) + '\n';
        const std::string name = "reports/#P" + std::to_string(number);
        write_file(name, text);
        run("chmod 666 '" + name + "'; touch -d '" + std::to_string(100 - number) + " minutes ago' '" + name +
            "'");
    }

    // "Ledger", with "sheet-1" to "sheet-3" on three pages, as a batch job leaves it. Gives its name.
    std::string xml_report() {
        compile("ledger", R"(FIELD n PIC 9
            PROCEDURE main REPORT "Ledger" NO-MESSAGE
              FOR n = 1 TO 3  IF n > 1 PAGE END-IF  PRINT concat("sheet-", str(n))  END-FOR
            END-PROCEDURE)");
        return run(
            "ZORXMLREPORTS=spool zorspl -b 0 ledger > /dev/null; cd reports; chmod 666 *.x?l; printf %s "
            "*.xml");
    }

    std::string contents(const std::string& name) const { return run("tr -d '\\r' < '" + name + "'"); }
    // Of the text reports, in the order of their names: "#P1P #P2 ".
    std::string states() const {
        return run(
            "cd reports; for name in '#P'*; do printf %s \"$name\"; head -c 1 \"$name\" | tr -d ' '; printf "
            "' '; done");
    }

    std::vector<std::string> command(const std::vector<std::string>& arguments,
                                     const std::string& user = {}) const {
        std::vector<std::string> words = {"env",
                                          "-C",
                                          directory,
                                          "TALVEN=" + installation.string(),
                                          "TMPDIR=" + temporaries.string(),
                                          "MAIL=" + mailbox(),
                                          "TALVENPROFILE=" + (directory / "profile").string()};
        if (!user.empty())
            words.insert(words.end(), {"setpriv", "--reuid", user, "--regid", "65534", "--clear-groups"});
        words.push_back(installation / "bin/zorprint");
        words.insert(words.end(), arguments.begin(), arguments.end());
        return words;
    }
    // What it says, and its status in <>.
    std::string zorprint(const std::string& arguments, const std::string& user = {}) const {
        std::string line;
        for (const std::string& word : command({}, user)) line += word + ' ';
        return status_of(line + arguments);
    }

    // "nobody" has level 3 and "daemon" level 6. Another user must be able to run the programs.
    bool has_other_users() const {
        run("printf 'nobody:3\\ndaemon:6\\n' >> ../lib/zoruser");
        if (geteuid() != 0) return false;
        copy_programs_if_out_of_reach(*this);
        return zorprint("'-?'", "nobody").ends_with("<254>\n");
    }
};
