/*
 * Turns text whose accents stand apart into the single letters that keyboards give.
 * `composed_utf8` goes through the text once and offers each code, with the letter written last,
 * to `composed_letter`. Where the two make a whole, the last letter is taken back from the output
 * and the whole is written, which may then take further marks. A code that joins nothing goes
 * through `typed_letter`, which keeps, replaces or drops it. `composed_letter` looks in the table,
 * then takes the letter apart to put the mark further in, and at last tries the Korean syllables.
 */
#include "lib/composed_letters.h"

#include "lib/letters.h"
#include "lib/text_direction.h"

namespace {

// The letter at an index of `letters` gives the one at the same index of `composed`, so both texts
// of a row must have the same length and order. With 0x30A the third letter, U, gives the third
// composed one, Ů. A mark may have several rows.
struct compositions {
    char32_t mark;
    std::u32string_view letters, composed;
};

}  // namespace

// Of Unicode's canonical compositions those that keyboards have a key for.
// clang-format off
static constexpr compositions known[] = {
    {0x300, U"AEIOUaeiouÜüNnЕИеиĒēŌōWwÂâĂăÊêÔôƠơƯưYyἀἁἈἉἐἑ", U"ÀÈÌÒÙàèìòùǛǜǸǹЀЍѐѝḔḕṐṑẀẁẦầẰằỀềỒồỜờỪừỲỳἂἃἊἋἒἓ"},
    {0x300, U"ἘἙἠἡἨἩἰἱἸἹὀὁὈὉὐὑὙὠὡὨὩαεηιουωΑΕΗ᾿ϊΙ῾ϋΥ¨ΟΩ", U"ἚἛἢἣἪἫἲἳἺἻὂὃὊὋὒὓὛὢὣὪὫὰὲὴὶὸὺὼᾺῈῊ῍ῒῚ῝ῢῪ῭ῸῺ"},
    {0x301, U"AEIOUYaeiouyCcLlNnRrSsZzÜüGgÅåÆæØø¨ΑΕΗΙΟΥΩϊα", U"ÁÉÍÓÚÝáéíóúýĆćĹĺŃńŔŕŚśŹźǗǘǴǵǺǻǼǽǾǿ΅ΆΈΉΊΌΎΏΐά"},
    {0x301, U"εηιϋουωϒГКгкÇçĒēÏïKkMmÕõŌōPpŨũWwÂâĂăÊêÔôƠơƯư", U"έήίΰόύώϓЃЌѓќḈḉḖḗḮḯḰḱḾḿṌṍṒṓṔṕṸṹẂẃẤấẮắẾếỐốỚớỨứ"},
    {0x301, U"ἀἁἈἉἐἑἘἙἠἡἨἩἰἱἸἹὀὁὈὉὐὑὙὠὡὨὩ᾿῾", U"ἄἅἌἍἔἕἜἝἤἥἬἭἴἵἼἽὄὅὌὍὔὕὝὤὥὬὭ῎῞"},
    {0x302, U"AEIOUaeiouCcGgHhJjSsWwYyZzẠạẸẹỌọ", U"ÂÊÎÔÛâêîôûĈĉĜĝĤĥĴĵŜŝŴŵŶŷẐẑẬậỆệỘộ"},
    {0x303, U"ANOanoIiUuVvÂâĂăEeÊêÔôƠơƯưYy", U"ÃÑÕãñõĨĩŨũṼṽẪẫẴẵẼẽỄễỖỗỠỡỮữỸỹ"},
    {0x304, U"AaEeIiOoUuÜüÄäȦȧÆæǪǫÖöÕõȮȯYyИиУуGgḶḷṚṛαΑιΙυΥ", U"ĀāĒēĪīŌōŪūǕǖǞǟǠǡǢǣǬǭȪȫȬȭȰȱȲȳӢӣӮӯḠḡḸḹṜṝᾱᾹῑῙῡῩ"},
    {0x306, U"AaEeGgIiOoUuУИиуЖжАаЕеȨȩẠạαΑιΙυΥ", U"ĂăĔĕĞğĬĭŎŏŬŭЎЙйўӁӂӐӑӖӗḜḝẶặᾰᾸῐῘῠῨ"},
    {0x307, U"CcEeGgIZzAaOoBbDdFfHhMmNnPpRrSsŚśŠšṢṣTtWwXxY", U"ĊċĖėĠġİŻżȦȧȮȯḂḃḊḋḞḟḢḣṀṁṄṅṖṗṘṙṠṡṤṥṦṧṨṩṪṫẆẇẊẋẎ"},
    {0x307, U"yſ", U"ẏẛ"},
    {0x308, U"AEIOUaeiouyYΙΥιυϒЕІеіАаӘәЖжЗзИиОоӨөЭэУуЧчЫыH", U"ÄËÏÖÜäëïöüÿŸΪΫϊϋϔЁЇёїӒӓӚӛӜӝӞӟӤӥӦӧӪӫӬӭӰӱӴӵӸӹḦ"},
    {0x308, U"hÕõŪūWwXxt", U"ḧṎṏṺṻẄẅẌẍẗ"},
    {0x309, U"AaÂâĂăEeÊêIiOoÔôƠơUuƯưYy", U"ẢảẨẩẲẳẺẻỂểỈỉỎỏỔổỞởỦủỬửỶỷ"},
    {0x30A, U"AaUuwy", U"ÅåŮůẘẙ"},
    {0x30B, U"OoUuУу", U"ŐőŰűӲӳ"},
    {0x30C, U"CcDdEeLlNnRrSsTtZzAaIiOoUuÜüGgKkƷʒjHh", U"ČčĎďĚěĽľŇňŘřŠšŤťŽžǍǎǏǐǑǒǓǔǙǚǦǧǨǩǮǯǰȞȟ"},
    {0x30F, U"AaEeIiOoRrUuѴѵ", U"ȀȁȄȅȈȉȌȍȐȑȔȕѶѷ"},
    {0x311, U"AaEeIiOoRrUu", U"ȂȃȆȇȊȋȎȏȒȓȖȗ"},
    {0x313, U"αΑεΕηΗιΙοΟυωΩρ", U"ἀἈἐἘἠἨἰἸὀὈὐὠὨῤ"},
    {0x314, U"αΑεΕηΗιΙοΟυΥωΩρΡ", U"ἁἉἑἙἡἩἱἹὁὉὑὙὡὩῥῬ"},
    {0x31B, U"OoUu", U"ƠơƯư"},
    {0x323, U"BbDdHhKkLlMmNnRrSsTtVvWwZzAaEeIiOoƠơUuƯưYy", U"ḄḅḌḍḤḥḲḳḶḷṂṃṆṇṚṛṢṣṬṭṾṿẈẉẒẓẠạẸẹỊịỌọỢợỤụỰựỴỵ"},
    {0x324, U"Uu", U"Ṳṳ"},
    {0x325, U"Aa", U"Ḁḁ"},
    {0x326, U"SsTt", U"ȘșȚț"},
    {0x327, U"CcGgKkLlNnRrSsTtEeDdHh", U"ÇçĢģĶķĻļŅņŖŗŞşŢţȨȩḐḑḨḩ"},
    {0x328, U"AaEeIiUuOo", U"ĄąĘęĮįŲųǪǫ"},
    {0x32D, U"DdEeLlNnTtUu", U"ḒḓḘḙḼḽṊṋṰṱṶṷ"},
    {0x32E, U"Hh", U"Ḫḫ"},
    {0x330, U"EeIiUu", U"ḚḛḬḭṴṵ"},
    {0x331, U"BbDdKkLlNnRrTtZzh", U"ḆḇḎḏḴḵḺḻṈṉṞṟṮṯẔẕẖ"},
    {0x342, U"ἀἁἈἉἠἡἨἩἰἱἸἹὐὑὙὠὡὨὩα¨η᾿ιϊ῾υϋω", U"ἆἇἎἏἦἧἮἯἶἷἾἿὖὗὟὦὧὮὯᾶ῁ῆ῏ῖῗ῟ῦῧῶ"},
    {0x345, U"ἀἁἂἃἄἅἆἇἈἉἊἋἌἍἎἏἠἡἢἣἤἥἦἧἨἩἪἫἬἭἮἯὠὡὢὣὤὥὦὧὨὩὪὫ", U"ᾀᾁᾂᾃᾄᾅᾆᾇᾈᾉᾊᾋᾌᾍᾎᾏᾐᾑᾒᾓᾔᾕᾖᾗᾘᾙᾚᾛᾜᾝᾞᾟᾠᾡᾢᾣᾤᾥᾦᾧᾨᾩᾪᾫ"},
    {0x345, U"ὬὭὮὯὰαάᾶΑὴηήῆΗὼωώῶΩ", U"ᾬᾭᾮᾯᾲᾳᾴᾷᾼῂῃῄῇῌῲῳῴῷῼ"},
    {0x653, U"ا", U"آ"},
    {0x654, U"اويەہے", U"أؤئۀۂۓ"},
    {0x655, U"ا", U"إ"},
    {0x3099, U"かきくけこさしすせそたちつてとはひふへほうゝカキ", U"がぎぐげござじずぜぞだぢづでどばびぶべぼゔゞガギ"},
    {0x3099, U"クケコサシスセソタチツテトハヒフヘホウワヰヱヲヽ", U"グゲゴザジズゼゾダヂヅデドバビブベボヴヷヸヹヺヾ"},
    {0x309A, U"はひふへほハヒフヘホ", U"ぱぴぷぺぽパピプペポ"},
};
// clang-format on

// Korean letters are written as syllables, whose codes follow from those of their parts.
static unsigned korean_syllable(unsigned begun, unsigned part) {
    // Each initial has 21 * 28 syllables in a row and each vowel 28 of them, the first of which
    // has no final. `finals` is one below the first final, so that a difference of 0 means none.
    constexpr unsigned first = 0xAC00, initials = 0x1100, vowels = 0x1161, finals = 0x11A7;
    constexpr unsigned initial_count = 19, vowel_count = 21, final_count = 28;
    // The numbers are unsigned: a code below its base wraps to a huge one, so a single comparison
    // checks both ends. Initial 0x1112 and vowel 0x1161 are 18 and 0, which gives 0xAC00 + 18 * 21
    // * 28 = 0xD558.
    if (begun - initials < initial_count && part - vowels < vowel_count)
        return first + ((begun - initials) * vowel_count + part - vowels) * final_count;
    // Only a syllable without a final, at a multiple of 28 from the first, can take one. To 0xD558
    // the final 0x11AB adds 4, which gives 0xD55C; that one takes no more.
    const bool is_open =
        begun - first < initial_count * vowel_count * final_count && (begun - first) % final_count == 0;
    return is_open && part > finals && part - finals < final_count ? begun + part - finals : 0;
}

// Marks are composed from the letter outwards, in whatever order they are typed.
static int distance(unsigned mark) {
    // Only the order of these numbers counts: the smaller is composed first. Marks with the same
    // number don't change places, as `composed_letter` moves a mark inwards only past a greater
    // one.
    return mark == 0x327 || mark == 0x328   ? 0
           : mark == 0x31B                  ? 1
           : mark >= 0x323 && mark <= 0x331 ? 2
           : mark == 0x345                  ? 4
                                            : 3;
}

unsigned composed_letter(unsigned letter, unsigned mark) {
    // The marks of the table and the Korean vowels and finals are all above this, so most text in
    // Latin letters leaves here without a search.
    if (mark < 0x300) return 0;
    for (const compositions& row : known) {
        if (row.mark != mark) continue;
        const std::size_t at = row.letters.find(static_cast<char32_t>(letter));
        if (at != row.letters.npos) return row.composed[at];
    }
    // A composed letter may hold a mark that belongs further out than the new one. Then the new
    // mark goes to the letter within, and the old one is put back: ê with 0x323 comes apart into e
    // and 0x302, e becomes ẹ, and that becomes ệ. If either step finds no letter, the mark stays
    // apart.
    for (const compositions& row : known) {
        const std::size_t at = row.composed.find(static_cast<char32_t>(letter));
        if (at == row.composed.npos || distance(mark) >= distance(row.mark)) continue;
        const unsigned inner = composed_letter(row.letters[at], mark);
        if (const unsigned whole = inner ? composed_letter(inner, row.mark) : 0) return whole;
    }
    return korean_syllable(letter, mark);
}

// Other codes of letters, which some keyboards for old Greek and some fonts have.
constexpr std::u32string_view second_codes =
                                  U"\u1F71\u1F73\u1F75\u1F77\u1F79\u1F7B\u1F7D\u1FBB\u1FC9\u1FCB\u1FD3"
                                  U"\u1FDB\u1FE3\u1FEB\u1FF9\u1FFB\u2126\u212A\u212B",
                              usual_codes =
                                  U"\u03AC\u03AD\u03AE\u03AF\u03CC\u03CD\u03CE\u0386\u0388\u0389\u0390"
                                  U"\u038A\u03B0\u038E\u038C\u038F\u03A9K\u00C5";
// `typed_letter` takes the usual code from the index where it finds the other one, so a code left
// out of one text would shift all those behind it.
static_assert(second_codes.size() == usual_codes.size());

unsigned typed_letter(unsigned letter) {
    if (letter == 0xA0 || letter == 0x202F) return ' ';
    constexpr std::u32string_view unseen = U"\u061C\u200B\u200E\u200F\uFEFF";
    if (turns_direction(letter) || unseen.find(static_cast<char32_t>(letter)) != unseen.npos) return 0;
    const std::size_t at = second_codes.find(static_cast<char32_t>(letter));
    return at == second_codes.npos ? letter : usual_codes[at];
}

std::string composed_utf8(std::string_view text) {
    std::string composed;
    // The letter at the end of `composed` and its bytes there, which must be known to take it
    // back. It starts as zeros, which no mark joins, so a mark at the start of the text is kept as
    // it is.
    coded_letter last{};
    while (!text.empty()) {
        const coded_letter next = first_utf8_letter(text);
        if (const unsigned whole = composed_letter(last.code, next.code)) {
            composed.resize(composed.size() - last.bytes);
            const std::size_t size = composed.size();
            append_utf8(composed, whole);
            last = {whole, composed.size() - size};
        } else if (const unsigned typed = typed_letter(next.code); typed == next.code) {
            // The bytes are copied, not encoded anew, so that one which isn't UTF-8, such as 0xFF,
            // comes out as it went in.
            composed += text.substr(0, next.bytes);
            last = next;
        } else if (typed) {
            const std::size_t size = composed.size();
            append_utf8(composed, typed);
            // The usual code is kept, since the table knows only that: 0x1F71 is written as 0x3AC,
            // which a following 0x345 turns into 0x1FB4.
            last = {typed, composed.size() - size};
        }
        // Where `typed_letter` gave 0, nothing was written and `last` still stands, so a mark
        // joins its letter across what was dropped: a, 0x200B and 0x301 give á.
        text.remove_prefix(next.bytes);
    }
    return composed;
}
