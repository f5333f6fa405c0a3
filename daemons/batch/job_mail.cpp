// Mails what a job has written to its owner, on request with an HTML copy that links to its reports.
#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdint>
#include <cstdlib>
#include <utility>

#include "daemons/batch/daemon.h"
#include "dbaccess/remote/accounts.h"
#include "lib/piped_child.h"
#include "lib/site/error_log.h"
#include "lib/site/mailbox_path.h"
#include "lib/site/paths.h"
#include "lib/text.h"
#include "spool/xml/xml_text.h"

// Mails the output of an ended job to its owner and then removes the file, unless the mail failed
// or the output reached longest_output. report_job leaves the work to a process of its own, which
// first adds a failure to the output file that the user chose, if there is one. mail_output then
// acts as the owner: on request it makes an HTML copy, and send_output pipes the plain text to the
// mailer. The copy and the mail both read the output from its start, up to the same length.
constexpr std::string_view digits = "0123456789";
constexpr std::int64_t longest_output = 16 << 20;  // of what is mailed: a file can be longer than the memory

// How long the reference is with which a text begins, "12.xml" or "#P12"; 0 when there is none.
static std::size_t reference_length(std::string_view text) {
    // In "#P12" no other character follows the digits, so the search gives npos and min turns that
    // into the size, 4.
    if (text.starts_with("#P")) return std::min(text.find_first_not_of(digits, 2), text.size());
    // For "12.xml" this is 2, and the result 2 + 4 = 6. Text that is all digits gives its size,
    // which substr still accepts.
    const std::size_t number = std::min(text.find_first_not_of(digits), text.size());
    return text.substr(number).starts_with(".xml") ? number + 4 : 0;
}

static std::string url_encoded(std::string_view text) {
    std::string encoded;
    // The bytes must be unsigned, both for isalnum and for two hex digits in the format.
    for (const unsigned char c : text) {
        // Bytes from 0x80 on are encoded whatever the locale calls a letter: "é" in UTF-8 becomes
        // "%C3%A9".
        const bool plain =
            c < 0x80 && (std::isalnum(c) || std::string_view("/._-").find(static_cast<char>(c)) != text.npos);
        encoded += plain ? std::string(1, static_cast<char>(c)) : text_format("%%%02X", c);
    }
    return encoded;
}

// True when the text has a reference.
static bool append_html(std::string& html, std::string_view text, const std::string& directory) {
    bool any = false;
    // Each round takes a piece off the front: a reference, characters that need no escape, or one
    // character that map_xml_char appends. A length of 0 would keep the loop from ending.
    while (!text.empty()) {
        std::size_t length = reference_length(text);
        if (length > 0) {
            const std::string reference(text.substr(0, length));
            html += "<a href=\"talven:%22" + url_encoded(directory) + "%22%20zorprint%20%22" + reference +
                    "%22%20%22%22%20%22%22\">" + reference + "</a>";
            any = true;
        } else if ((length = std::min(text.find_first_not_of("0123456789\t\n\r"), text.size())) > 0) {
            // Digits behind a line's end may begin a reference.
            length = digits.find(text[0]) == digits.npos
                         ? 1
                         : std::min(text.find_first_not_of(digits), text.size());
            // Of "\n12.xml" just the line end is copied, so that the next round sees the reference
            // at the front. Digits go as one run, since a reference at their start has been ruled
            // out.
            html += text.substr(0, length);
        } else {
            length = map_xml_char(html, text);
        }
        text.remove_prefix(length);
    }
    return any;
}

// The name of the copy, empty when there is none.
static std::string make_html_output(const running_job& job, std::int64_t length) {
    // An empty value has the null character here and so asks for no copy.
    const char wanted = job.content.variable("ZORBATCHHTML")[0];
    std::string name;
    if ((wanted != 'y' && wanted != 'Y') || job.content.directory.empty() ||
        get_tmp_name_ext(name, "", ".html", true) != 0)
        return {};
    file_descriptor copy(name, O_WRONLY);
    std::string html = "<body>\n<pre>\n", rest;
    bool has_reference = false;
    // Converts the first count bytes of rest and writes them. The exchange empties html, so it
    // never gathers the whole copy in memory.
    const auto convert = [&](std::size_t count) {
        has_reference |= append_html(html, std::string_view(rest).substr(0, count), job.content.directory);
        rest.erase(0, count);
        return write_all(copy.get(), std::exchange(html, {}));
    };
    // A block may end inside a reference, "12." here and "xml" in the next, so what follows the
    // last line end waits in rest. Text with no line end at all is converted at once, which keeps
    // rest from growing.
    const auto take = [&](std::string_view block) {
        const std::size_t end = rest.append(block).rfind('\n');
        return convert(end == rest.npos ? rest.size() : end + 1);
    };
    // The second convert takes a last line without an end. A copy without any reference would add
    // nothing to the mail and is removed.
    if (read_blocks(job.output.get(), 0, length, take) && convert(rest.size()) && has_reference &&
        write_all(copy.get(), "</pre>\n</body>\n") && copy.close())
        return name;
    unlink(name.c_str());
    return {};
}

// A line of its own about a job that has failed.
static std::string failure_text(int wait_status) {
    if (WIFSIGNALED(wait_status))
        return text_format("\n*** Job terminated by signal %d ***\n", WTERMSIG(wait_status));
    const int status = WEXITSTATUS(wait_status);
    return status == 0 ? "" : text_format("\n*** Job ended with status %d ***\n", status);
}

static bool send_output(const running_job& job, std::int64_t length, const std::vector<std::string>& mailer,
                        int wait_status) {
    piped_child sender(mailer, piped_child::to_input);
    if (!sender) {
        log_error("Can't popen '%s' (errno=%d)\n", mailer[0].c_str(), errno);
        return false;
    }
    const std::string failure = failure_text(wait_status);
    std::string end = failure.empty() ? "" : '\n' + failure;
    // The length is capped, so when it equals the limit the file may hold more.
    // mail_or_keep_output leaves such a file in place, and the text can point to it.
    if (length == longest_output)
        end += text_format("\n\n*** The whole output is in '%s' ***\n", job.output_name.c_str());
    end += "\nJob finished : " + system_date_text(std::time(nullptr));
    const bool written =
        sender.write("The following is the output of batched job " + job.name.digits() + ":\n") &&
        read_blocks(job.output.get(), 0, length,
                    [&](std::string_view block) { return sender.write(block); }) &&
        sender.write(end);
    // wait stands first so that the mailer is waited for even after a failed write.
    return sender.wait() == 0 && written;
}

static bool mail_output(const running_job& job, std::int64_t length, int wait_status) {
    const std::optional<account> owner = find_account(job.owner);
    if (!owner) {
        log_error("Can't find user for id %d\n", static_cast<int>(job.owner));
        return false;
    }
    // His mailbox may lead the mail on to somebody whom he couldn't write to himself.
    return do_as_owner(job, [&] {
        // This runs in the process that do_as_owner forks, so the daemon's own environment stays
        // as it was.
        setenv("MAIL", find_mail_dir(owner->name).c_str(), 1);
        std::vector<std::string> mailer{talvenbin + "zorsendmail"};
        std::string html;
        // The copy is made only for zorsendmail; with zormail the mail is plain.
        if (access(mailer[0].c_str(), F_OK) != 0)
            mailer = {talvenbin + "zormail"};
        else if (!(html = make_html_output(job, length)).empty())
            mailer.insert(mailer.end(), {"-b", html});
        mailer.push_back(owner->name);
        // send_output returns after the mailer has ended, so the copy can be removed from here on.
        const bool sent = send_output(job, length, mailer, wait_status);
        if (html.empty()) return sent;
        unlink(html.c_str());
        rmdir(html.substr(0, html.rfind('/')).c_str());  // made for it alone
        return sent;
    });
}

static void tell_that_output_stays(const running_job& job) {
    log_error("The output of job %s was not mailed and stays in '%s'\n", job.name.digits().c_str(),
              job.output_name.c_str());
}

static void mail_or_keep_output(const running_job& job, int wait_status) {
    const std::string failure = failure_text(wait_status);
    // With a file of the user's own, the daemon's may be empty and is then not mailed, so the
    // failure has to be told there.
    if (!failure.empty() && !job.content.output.empty()) add_to_own_output(job, failure);
    struct stat output {};
    if (!job.output || fstat(job.output.get(), &output) != 0) return;
    // An output of 20 MiB gives 16 MiB here: that much is mailed, and the file stays because the
    // length isn't below the limit.
    const std::int64_t length = std::min<std::int64_t>(output.st_size, longest_output);
    if (length > 0 && !mail_output(job, length, wait_status)) {
        // The mail would have told of the failure; now the file that stays has to.
        write_all(job.output.get(), failure);
        tell_that_output_stays(job);
    } else if (length < longest_output)
        unlink(job.output_name.c_str());
}

void report_job(const running_job& job, int wait_status) {
    // Unwritten text would be copied into the children and could come out twice.
    std::fflush(nullptr);
    const pid_t child = fork();
    if (child == 0) {
        // A second fork that fails gives -1 and lands here too: the child then does the work
        // itself, and the caller waits until it is done.
        if (fork() <= 0) mail_or_keep_output(job, wait_status);  // nobody has to wait for a grandchild
        // _exit skips the exit handlers that were inherited from the daemon.
        _exit(0);
    }
    if (child > 0)
        waitpid(child, nullptr, 0);
    else
        tell_that_output_stays(job);
}
