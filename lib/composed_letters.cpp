#include "lib/composed_letters.h"

#include "lib/letters.h"

namespace {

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
    constexpr unsigned first = 0xAC00, initials = 0x1100, vowels = 0x1161, finals = 0x11A7;
    constexpr unsigned initial_count = 19, vowel_count = 21, final_count = 28;
    if (begun - initials < initial_count && part - vowels < vowel_count)
        return first + ((begun - initials) * vowel_count + part - vowels) * final_count;
    const bool is_open =
        begun - first < initial_count * vowel_count * final_count && (begun - first) % final_count == 0;
    return is_open && part > finals && part - finals < final_count ? begun + part - finals : 0;
}

unsigned composed_letter(unsigned letter, unsigned mark) {
    if (mark < 0x300) return 0;
    for (const compositions& row : known) {
        if (row.mark != mark) continue;
        const std::size_t at = row.letters.find(static_cast<char32_t>(letter));
        if (at != row.letters.npos) return row.composed[at];
    }
    return korean_syllable(letter, mark);
}

unsigned typed_letter(unsigned letter) {
    if (letter == 0xA0 || letter == 0x202F) return ' ';
    return letter == 0x200E || letter == 0x200F ? 0 : letter;
}

std::string composed_utf8(std::string_view text) {
    std::string composed;
    coded_letter last{};
    while (!text.empty()) {
        const coded_letter next = first_utf8_letter(text);
        if (const unsigned whole = composed_letter(last.code, next.code)) {
            composed.resize(composed.size() - last.bytes);
            const std::size_t size = composed.size();
            append_utf8(composed, whole);
            last = {whole, composed.size() - size};
        } else if (const unsigned typed = typed_letter(next.code); typed == next.code) {
            composed += text.substr(0, next.bytes);
            last = next;
        } else if (typed) {
            append_utf8(composed, typed);
            last = {typed, 1};
        }
        text.remove_prefix(next.bytes);
    }
    return composed;
}
