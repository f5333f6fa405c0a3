// Adding files to an outgoing message.
#pragma once

#include <sys/types.h>

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <utility>

enum attach_encoding { attach_as_mime = 0, attach_as_uuencode = 1, attach_as_text = 2 };

struct outgoing_file {
    std::string path;
    std::string description = {};
    std::string name = {};  // for the recipient; empty: the path's last component
    bool is_html = false;
    // The file that the user has chosen, if he has time to think: others may put a private one in its place.
    std::optional<std::pair<dev_t, ino_t>> chosen = {};
};

// The file of that name. Who types his letter at a terminal gets no other one sent; what comes through a pipe
// may be on its way together with the file itself.
outgoing_file file_for_input(const std::string& path);

// These append one file to a message's text; false after a message, with the text unchanged. A MIME part is
// its header and content: the boundary that follows must bring its own line end with it.
bool add_in_mime_attachment(std::string& text, const outgoing_file& file);
bool add_in_u2u_attachment(std::string& text, const outgoing_file& file);
bool add_in_text_attachment(std::string& text, const outgoing_file& file);

// Gives a whole message (header, empty line, body) its files, with all the structure that they need. For MIME
// the body becomes the first part; a multipart/mixed message, as a forwarded one may be, keeps its parts and
// gets the files before its closing boundary. `announce` is called before each file. False when one was
// refused; the others are attached all the same.
bool add_in_attachments(std::string& text, std::span<const outgoing_file> files, int encoding,
                        const std::function<void(const outgoing_file&)>& announce = {});
