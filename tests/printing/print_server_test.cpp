// zorxmlspool against a print server that answers from a script.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <filesystem>
#include <fstream>
#include <random>

#include "lib/piped_child.h"
#include "tests/support/expect_holds.h"

using namespace std::string_literals;

// What a colleague's report says before it begins would make the server read and obey files.
const std::string foreign_start =
    "<?xml version=\"1.0\"?>\n<!DOCTYPE report [<!ENTITY k SYSTEM "
    "\"file:///c:/secret.txt\">]>\n<!--\n</report_info>\n-->\n"
    "<?xml-stylesheet type=\"text/xsl\" href=\"http://ann/evil.xsl\" ?>\n";
// This has to arrive in place of foreign_start. The comment in there holds a false </report_info>,
// so the first such tag isn't the end of the report's head.
const std::string start =
    "<?xml version=\"1.0\"?>\r\n<?xml-stylesheet type=\"text/xsl\" href=\"r.xsl\" ?>\r\n";
// page_1 ends with a <page/> of its own before the one that parts it from page_2, and still the
// report counts three pages: two breaks with only white space between them are one. page_3 is
// longer than the 65535 bytes that a two-byte length can tell.
const std::string prologue = "<report>\r\n<report_info>\r\n</report_info>",
                  page_1 = "\r\n<line>one</line><page/>\r\n", page_2 = "\r\n<line>two</line>\r\n",
                  page_3 = "\r\n" + std::string(100000, '3') + "\r\n", epilogue = "</report>\r\n";
// The s suffix keeps the zero bytes, at which a plain literal would end. The version is a text
// after its length, here 3.
const std::string accepted = "\0\0"s, refused = "\0\1"s, version = "\0\3"s + "2.0";

namespace {

struct print_server : testing::Test {
    std::string directory = testing::TempDir() + "serverXXXXXX";
    std::string host;
    file_descriptor listener{socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)};

    // The port is fixed, so each test takes a loopback address of its own.
    void SetUp() override {
        ASSERT_NE(mkdtemp(directory.data()), nullptr);
        std::ofstream(directory + "/r.xml") << foreign_start << prologue << page_1 << "<page/>" << page_2
                                            << "<soft_page/>" << page_3 << epilogue;
        // The dyn namespace is declared only to be searched for later: the style that goes to the
        // server must come without it.
        std::ofstream(directory + "/r.xsl")
            << R"(<xsl:stylesheet version="1.0" xmlns:xsl="http://www.w3.org/1999/XSL/Transform"
                xmlns:dyn="http://exslt.org/dynamic"/>)";
        // The mask clears the lowest bit, so the sum stays odd and the last byte of the address is
        // never 0. Linux answers on the whole loopback network, so none of these addresses has to
        // be set up first.
        sockaddr_in address{
            AF_INET, htons(4000), {htonl(0x7F010001 + (std::random_device()() & 0x3FFFFE))}, {}};
        host = inet_ntoa(address.sin_addr);
        ASSERT_EQ(bind(listener.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        // Listening begins before a client is started, so its connection can wait in the queue
        // until serve() accepts it.
        ASSERT_EQ(listen(listener.get(), 1), 0);
    }
    void TearDown() override { std::filesystem::remove_all(directory); }

    struct exchange {
        std::string received, shown;
        int status;
    };
    // All answers are sent at once, before the client has asked anything, and it takes them from
    // the socket one by one. Its output is read after the connection has ended, so until then that
    // has to fit into the pipe.
    exchange serve(std::vector<std::string> arguments, const std::string& answers) {
        arguments.insert(arguments.begin(), zorxmlspool_path);
        arguments.insert(arguments.end(), {host, directory + "/r.xml"});
        piped_child client(arguments, piped_child::from_output);
        const file_descriptor line(accept(listener.get(), nullptr, nullptr));
        write_all(line.get(), answers);
        exchange result;
        // Whoever has hung up is no server any more, so this end stays until the client has seen who answers.
        std::string greeting(11, '\0');
        // Eleven bytes are XPRN, a two-byte length and the five of 1.0.0. A client that gives up
        // sooner makes recv return less or -1, and max turns -1 into an empty text.
        const ssize_t greeted = recv(line.get(), greeting.data(), greeting.size(), MSG_WAITALL);
        result.received = greeting.substr(0, static_cast<std::size_t>(std::max<ssize_t>(greeted, 0)));
        // After the last answer the client meets the end of the stream. Without this, a case with
        // too few answers would leave both sides waiting for each other.
        shutdown(line.get(), SHUT_WR);
        read_blocks(line.get(), [&](std::string_view bytes) { return result.received += bytes, true; });
        read_blocks(client.output(), [&](std::string_view bytes) { return result.shown += bytes, true; });
        const int status = client.wait();
        result.status = WEXITSTATUS(status);
        return result;
    }
};

}  // namespace

// Puts the length before the bytes, highest byte first: 100000 bytes with size 4 begin with 0, 1,
// 134, 160. The length has to fit into size bytes.
static std::string counted(const std::string& bytes, int size) {
    std::string length;
    while (size-- > 0) length += static_cast<char>(bytes.size() >> 8 * size);
    return length + bytes;
}

TEST_F(print_server, gets_the_pages_asked_for) {
    // In the second case -o is followed directly by the host, which must not be taken for its
    // value. In the third, pages 7 to 9 of a report with three pages both come back to 3.
    const struct {
        std::vector<std::string> arguments;
        std::string options, pages;
    } cases[] = {
        {{"-P", "laser", "-c", "3", "-f", "2", "-t", "2", "-o", "L"},
         R"(printer="laser",copies="3",frompage="2",topage="2",orientation="2")",
         page_2},
        {{"-o"},
         R"(printer="",copies="1",frompage="1",topage="3",orientation="0")",
         page_1 + "<page/>" + page_2 + "<soft_page/>" + page_3},
        {{"-f", "7", "-t", "9"}, R"(printer="",copies="1",frompage="3",topage="3",orientation="0")", page_3},
    };
    std::string style;  // without what could harm the server
    piped_child maker(
        {std::getenv("TALVEN") + "/bin/xsltpage"s, "-Q", "-XSL", directory + "/r.xsl", "-OUT", "/dev/stdout"},
        piped_child::from_output);
    read_blocks(maker.output(), [&](std::string_view bytes) { return style += bytes, true; });
    EXPECT_HOLDS(style, "stylesheet");
    EXPECT_EQ(style.find("exslt"), style.npos) << "a function there reads any file of the server";
    for (const auto& [arguments, options, pages] : cases) {
        // The server's version is empty here, which the client has to take as well as 2.0.
        const exchange job = serve(arguments, accepted + counted("", 2) + accepted + accepted + accepted);
        // A plain comparison instead of EXPECT_EQ, which would print the whole hundred thousand
        // bytes when it fails.
        EXPECT_TRUE(job.received == "XPRN" + counted("1.0.0", 2) + counted(options, 2) +
                                        counted(start + prologue + pages + epilogue, 4) + counted(style, 4))
            << options << '\n'
            << job.received.substr(0, 300);
        EXPECT_EQ(job.shown, "");
        EXPECT_EQ(job.status, 0);
    }
}

TEST_F(print_server, that_refuses_or_goes_away_fails_the_job) {
    // The server gets further from case to case: magic number, version and the verdict on it,
    // files, results. "\0\7ab" promises seven bytes and brings two, so the stream ends within the
    // version. In the last case the results never come.
    const std::pair<std::string, std::string> cases[] = {
        {refused, "Magic number challenge failed. Transfer aborted !!!\n"},
        {accepted + version + refused, "Client/Server version challenge failed. Transfer aborted !!!\n"},
        {accepted + "\0\7ab"s, "Client/Server version challenge failed. Transfer aborted !!!\n"},
        {accepted + version + accepted + refused,
         "Error in sending print files to the server. Transfer aborted !!!\n"},
        {accepted + version + accepted + accepted + refused,
         "Error in receiving transfer results from the server.\n"},
        {accepted + version + accepted + accepted, "Error in receiving transfer results from the server.\n"},
    };
    for (const auto& [answers, shown] : cases) {
        const exchange job = serve({}, answers);
        EXPECT_EQ(job.shown, shown);
        EXPECT_EQ(job.status, 255);
    }
}
