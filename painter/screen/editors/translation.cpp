// The translation view, and the forms that store translations in the language files. None of this touches the
// source.
#include <optional>
#include <string>
#include <vector>

#include "compiler/output/language_capture.h"
#include "enquiry/common/picking/dictionary_lists.h"
#include "language/keywords.h"
#include "lib/letter_case.h"
#include "lib/site/paths.h"
#include "painter/screen/canvas/canvas.h"
#include "painter/screen/editors/editors.h"
#include "painter/screen/editors/form.h"
#include "painter/screen/program/source_names.h"
#include "painter/screen/reading/parser.h"

namespace painter::screen {

namespace {

// The letters themselves go to map_language and upd_lang_map as the kind, so another letter would
// ask for another kind.
enum text_kind : char { display_text = 'D', option_text = 'O', help_text = 'H' };
constexpr int longest_text = 80;

// Open for the program being painted, or the user has been told that they aren't.
class language_files {
  public:
    language_files() : open(open_language() > 0) {
        if (open)
            lang_set_sys_prog(names.sysname, names.filename);
        else
            refuse(screen_text::no_language_file);
    }
    // Runs after a failed opening too, so each open_language here is paired with one
    // close_language.
    ~language_files() { close_language(); }
    language_files(const language_files&) = delete;
    language_files& operator=(const language_files&) = delete;

    const bool open;
};

struct translation {
    std::string text;    // empty when there is none
    bool local = false;  // for this program only
};

}  // namespace

static translation look_up(std::string_view original, text_kind kind) {
    const std::string text = map_language(original, kind);
    // map_language answers partly through these two globals, so they must be read before it is
    // called again.
    return {language_text_mapped ? text : "", language_local_text};
}

namespace {

enum class storing { done, no_files, refused };

}  // namespace

static storing store(std::string_view original, const translation& other, text_kind kind) {
    const language_files files;
    if (!files.open) return storing::no_files;
    // The local flag is not among the arguments of upd_lang_map but travels in this global, so it
    // must be set first.
    language_local_text = other.local;
    if (upd_lang_map(original, other.text, kind) >= 0) return storing::done;
    refuse(screen_text::not_translatable);
    return storing::refused;
}

// --- the form ---

static screen_text language_name(std::string_view code) {
    // Only the first letter counts, and only in upper case: F and FR both give French, f is
    // unnamed.
    if (code.starts_with('F')) return screen_text::french;
    return code.starts_with('G') ? screen_text::german : screen_text::unnamed_language;
}

// None unless the user has changed something.
static std::optional<translation> language_option_maint(screen_text title, std::string_view original,
                                                        const translation& present) {
    const std::string language = environment_text("ZORLANGUAGE");
    // Without a language there is nothing to translate into, and the form is skipped without a
    // message.
    if (language.empty()) return std::nullopt;
    form_input source(longest_text, original), other(longest_text, present.text);
    form_input local(3, yes_no(present.local));
    source.editable = 0;
    local.check = yesnoval;

    form dialog(title, 16, longest_text);
    dialog.label(1, 1, screen_text::default_language, di_fld_bold);
    dialog.label(3, 1, screen_text::english);
    dialog.place(4, 0, source);
    dialog.label(6, 1, screen_text::other_language, di_fld_bold);
    dialog.label(8, 1, language_name(language));
    dialog.place(9, 0, other);
    dialog.label(11, 1, screen_text::dictionary_heading, di_fld_bold);
    dialog.line(13, screen_text::local_text_label, 20, local);
    // The local answer is compared by its meaning, so another spelling of the same answer is no
    // change.
    if (!dialog.run_with_buttons() || (!other.changed() && local.is_yes() == present.local))
        return std::nullopt;
    return translation{other.text(), local.is_yes()};
}

// --- texts on the canvas ---

static text_kind kind_of(canvas_cell object) {
    return object.kind == option_object ? option_text : display_text;
}

static int usual_look(canvas_cell object) {
    return object.kind == option_object ? attr_bold : attr_foreground;
}

static std::string original_of(canvas_cell object) {
    const pnt_text& item = *painted.text_item(object);
    // While an item shows its translation, text holds that and other_text keeps the original.
    // Lookup and storing both use the result of this function, so that a translation is found
    // under the text it was stored for.
    const std::string& text = item.translated ? item.other_text : item.text;
    return object.kind == option_object ? convert_to_string(text) : text;
}

static void show_original(canvas_cell object) {
    pnt_text& item = *painted.text_item(object);
    if (item.translated) item.text = item.other_text;
    item.translated = false;
    item.attributes = usual_look(object);
}

// What has no translation stands out.
static void show_translation(canvas_cell object, const translation& other) {
    pnt_text& item = *painted.text_item(object);
    item.local_translation = other.local;
    if (other.text.empty()) {
        show_original(object);
        // Must come after show_original, which sets the usual look.
        item.attributes = attr_underline;
    } else {
        // Only an untranslated text is saved: when Name has become Nom and now becomes Prenom,
        // other_text must still say Name.
        if (!item.translated) item.other_text = item.text;
        item.text = other.text;
        item.translated = true;
        if (object.kind == option_object) item.attributes = attr_bold;
    }
    if (other.text.empty() || object.kind == option_object) attr_on = true;
}

static std::vector<canvas_cell> text_objects() {
    std::vector<canvas_cell> objects = painted.in_text_order;
    // Works on a copy, so the painted order stays as it is. translate_scr relies on this filter,
    // since the functions it calls dereference text_item without a test.
    std::erase_if(objects, [](canvas_cell object) { return !painted.text_item(object); });
    return objects;
}

// --- help texts ---

// The HELP clause among the field's validations in the dictionary.
static std::string fld_help_o(const std::string& name) {
    const auto lines = load_documentation(-1, documentation_kind::validations, name);
    if (!lines) {
        refuse(text_format("%s '%s'", text_of(screen_text::cannot_access_field), name.c_str()));
        return {};
    }
    const auto take_word = [](std::string_view& text) {
        // A quote ends a word too, so help"Name" gives the word help and leaves "Name".
        const std::string_view word = text.substr(0, text.find_first_of(" \t\"'"));
        text = trimmed(text.substr(word.size()));
        return lower_case(word);
    };
    for (const std::string& line : *lines) {
        std::string_view rest = trimmed(line);
        if (getverb(take_word(rest)) != kw_help) continue;
        // The word is taken from a copy, so rest stays whole when there is no "is": help is "Name"
        // and help "Name" both give "Name".
        std::string_view behind_is = rest;
        return std::string(take_word(behind_is) == "is" ? behind_is : rest);
    }
    return {};
}

static void translate_help(screen_text title, std::string_view help) {
    // The same cut text must serve look_up and store, or a stored translation would not be found
    // again.
    const std::string original = convert_to_string(help).substr(0, longest_text);
    translation present;
    {
        // The block closes the files before the form waits for the user; store opens them again
        // for itself.
        const language_files files;
        if (!files.open) return;
        present = look_up(original, help_text);
    }
    if (const auto other = language_option_maint(title, original, present))
        store(original, *other, help_text);
}

void translate_scr() {
    if (!trans_lang_flag) {
        for (const canvas_cell object : text_objects()) show_original(object);
        attr_on = false;
    } else if (const language_files files; files.open) {
        for (const canvas_cell object : text_objects())
            show_translation(object, look_up(original_of(object), kind_of(object)));
    } else {
        // Switches the view off again; the constructor of language_files has already told the user
        // why.
        trans_lang_flag = false;
    }
    fill_canvas();
}

bool language_option() {
    const canvas_cell object = cell_at_cursor();
    pnt_text* const item = painted.text_item(object);
    if (!item) return false;
    const std::string original = original_of(object);
    const auto other = language_option_maint(screen_text::translation_title, original,
                                             {item->translated ? item->text : "", item->local_translation});
    if (!other) return false;
    const storing result = store(original, *other, kind_of(object));
    // With no files open, a display text still shows its new translation on the canvas though
    // nothing is stored. An option doesn't, and neither does a text that was refused.
    if (result == storing::refused || (result == storing::no_files && object.kind == option_object))
        return false;
    // show_translation leaves the look of a translated display text alone, so an underline from
    // the time without a translation has to go here.
    item->attributes = usual_look(object);
    show_translation(object, *other);
    attr_on = true;
    fill_canvas();
    return true;
}

void field_help_option() {
    // The cast isn't checked: the cursor must be on a field, or where find gives nothing.
    const auto* const field = static_cast<const pnt_field*>(find(cell_at_cursor()));
    if (!field) return;
    const std::string& own = field->clauses.help;
    // The field's own clause goes before the dictionary. A string from fld_help_o lives until the
    // call returns, which is long enough for the view passed on.
    translate_help(screen_text::field_help_title, own.empty() ? fld_help_o(field->name) : own);
}

void menu_help_option() {
    if (const pnt_item* const option = find(cell_at_cursor()))
        translate_help(screen_text::option_help_title, option->clauses.help);
}

}  // namespace painter::screen
