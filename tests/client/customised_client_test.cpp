// What a customisation and the customise key start on the user's workstation.
#include <algorithm>

#include "tests/screens/clerk.h"
#include "tests/support/scripted_client.h"

using texts = std::vector<std::string>;

// The operations allowed here, entry and correct, reappear in the command line of the customiser
// below.
const char* const form = R"(
    SCREEN main PRIMARY cust ALLOW entry correct DETAIL
        ACCEPT code @ 2,10
        ACCEPT town @ 3,10
    END-SCREEN)";

static void wait_for_request(scripted_client& user) {
    user.wait_until([&] { return user.is_asked(); }, "a request");
}

// Waiting for a request makes sure that the program has sent what it had to say. The search then
// covers the whole session, not just the last message.
static bool has_said(scripted_client& user, const std::string& text) {
    wait_for_request(user);
    return std::ranges::any_of(user.messages, [&](const client_message& message) {
        return message.text && message.text->find(text) != std::string::npos;
    });
}

TEST(customised_client, triggers_start_programs_and_open_documents_on_the_workstation) {
    // An .exe runs directly, with the code quoted because of its blanks. A .doc is opened with the
    // command the registry names for it, and an unknown extension starts nothing and gives a
    // message.
    const struct {
        const char* run;
        texts tasks;
        const char* message;
    } cases[] = {
        {"dial.EXE code 'now'", {"w;;dial.exe \"  7\" now"}, nullptr},
        {"letter.DOC code", {"w;;writer /open letter.doc \"  7\""}, nullptr},
        {"sheet.xyz", {}, "Trigger command extension not known: .xyz"},
    };
    const customers shop(0, form);
    for (const auto& row : cases) {
        SCOPED_TRACE(row.run);
        // The customisation is written anew for each case, before the client starts, since the
        // screen finds it through ZORPCSPATH.
        shop.write_file("main.pcs", std::string("screen main\n{\ntrigger\n{\nname = code\n") +
                                        "trigger_point = after_accept\ntype = windows_with_status\nrun = " +
                                        row.run + "\n}\n}\n");
        scripted_client user(shop, "main", {.environment = {{"ZORPCSPATH", shop.directory}}});
        // The lookup takes two steps, from .doc to "letters" and from there to the command, where
        // "%1" becomes the document and %* the arguments.
        user.registry = {{"HKEY_CLASSES_ROOT/.doc", "letters"},
                         {"HKEY_CLASSES_ROOT/letters/Shell/Open/Command", "writer /open \"%1\" %*"}};
        user.click("Entry");
        user.enter("7");
        wait_for_request(user);
        EXPECT_EQ(user.tasks, row.tasks);
        EXPECT_TRUE(!row.message || has_said(user, row.message));
    }
}

TEST(customised_client, the_customise_key_starts_the_customiser_for_the_running_screen) {
    const std::string customise = "\1F\r";
    const customers shop(0, form);
    scripted_client user(shop, "main", {.environment = {{"ZORPCSPATH", "/site"}}});
    user.press(customise);
    EXPECT_TRUE(has_said(user, "Can't locate ZORSCR.EXE on workstation"));
    user.press(client_keys::enter);
    wait_for_request(user);
    // The first press found no entry and gave a message. The same session must find the path now,
    // so a failed lookup may not be remembered.
    user.registry = {{"/HKEY_LOCAL_MACHINE/Software/TALVEN/ZORSCR/Path_op6", "zorscr.exe"},
                     {"/HKEY_CURRENT_USER/Software/TALVEN/ZorScreen/LaunchMessage", "No"}};
    user.press(customise);
    user.wait_until([&] { return !user.tasks.empty(); }, "the customiser");
    // The shares of this machine may follow.
    EXPECT_TRUE(user.tasks[0].starts_with(";;zorscr.exe main.op6 -l /site -s main -c entry,correct"))
        << user.tasks[0];
}
