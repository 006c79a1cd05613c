#include "textengine/layout/TextFixture.h"
#include "textengine/unicode/Characters.h"

#include <harfbuzz/hb.h>

#include <algorithm>

namespace {

const std::string kNoto = "/usr/share/fonts/truetype/noto/";

class Shaping : public TextFixture {
protected:
    struct Glyph {
        uint32_t id;
        int32_t advance;

        bool operator==(const Glyph&) const = default;
    };
    friend void PrintTo(const Glyph& glyph, std::ostream* out) { *out << glyph.id << '+' << glyph.advance; }

    // One word, from left to right, with font units for advances.
    std::vector<Glyph> Ours(const std::u16string& word, const std::string& file, bool isRightToLeft)
    {
        tle_font* font = OpenFont(file);
        const Buffer buffer = MakeBuffer(word, font, font->head.unitsPerEm, isRightToLeft);
        Shape(buffer.get());
        EXPECT_EQ(buffer->status, 0u);
        std::vector<Glyph> glyphs;
        for (int i = 0; i < buffer->Count(); i++)
            glyphs.push_back({ uint32_t((*buffer)[i].code), (*buffer)[i].xAdvance });
        if (isRightToLeft)
            std::reverse(glyphs.begin(), glyphs.end());
        return glyphs;
    }
    std::vector<Glyph> Judge(const std::u16string& word, const std::string& file, bool isRightToLeft)
    {
        const std::vector<uint8_t>& data = DataOf(file);
        hb_blob_t* blob = hb_blob_create(reinterpret_cast<const char*>(data.data()), unsigned(data.size()),
            HB_MEMORY_MODE_READONLY, nullptr, nullptr);
        hb_face_t* face = hb_face_create(blob, 0);
        hb_font_t* font = hb_font_create(face);
        hb_buffer_t* buffer = hb_buffer_create();
        hb_buffer_add_utf16(
            buffer, reinterpret_cast<const uint16_t*>(word.data()), int(word.size()), 0, int(word.size()));
        hb_buffer_set_direction(buffer, isRightToLeft ? HB_DIRECTION_RTL : HB_DIRECTION_LTR);
        hb_buffer_guess_segment_properties(buffer);
        hb_shape(font, buffer, nullptr, 0);
        unsigned count = 0;
        const hb_glyph_info_t* infos = hb_buffer_get_glyph_infos(buffer, &count);
        const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer, &count);
        std::vector<Glyph> glyphs;
        for (unsigned i = 0; i < count; i++)
            glyphs.push_back({ infos[i].codepoint, positions[i].x_advance });
        hb_buffer_destroy(buffer);
        hb_font_destroy(font);
        hb_face_destroy(face);
        hb_blob_destroy(blob);
        return glyphs;
    }
};

std::vector<std::u16string> WordsOf(const std::u16string& text)
{
    std::vector<std::u16string> words;
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find(u' ', at), text.size());
        if (end > at)
            words.push_back(text.substr(at, end - at));
        at = end + 1;
    }
    return words;
}

struct Page {
    const char* name;
    const char* file;
    bool isRightToLeft;
    // Words. The judge puts Hebrew points into an order of its own, keeps joiners as empty
    // glyphs, and leaves Khmer vowels behind consonants that stand on the right.
    int mayDiffer;
    const char16_t* text;
};

const Page kPages[] = {
    { "Latin", "NotoSans-Regular.ttf", false, 0,
        u"All human beings are born free and equal in dignity and rights. They are endowed with reason and conscience "
        u"and should act towards one another in a spirit of brotherhood. Office fluffy AVATAR To. We Ty Va fi ffi fl "
        u"Tous les êtres humains naissent libres et égaux en dignité et en droits. Ils sont doués de raison" },
    { "Greek", "NotoSans-Regular.ttf", false, 0,
        u"Όλοι οι άνθρωποι γεννιούνται ελεύθεροι και ίσοι στην αξιοπρέπεια και τα δικαιώματα. Είναι προικισμένοι με "
        u"λογική και συνείδηση, και οφείλουν να συμπεριφέρονται μεταξύ τους με πνεύμα αδελφοσύνης." },
    { "Cyrillic", "NotoSans-Regular.ttf", false, 0,
        u"Все люди рождаются свободными и равными в своем достоинстве и правах. Они наделены разумом и совестью и "
        u"должны поступать в отношении друг друга в духе братства. ГОУ Та Уд" },
    { "Hebrew", "NotoSansHebrew-Regular.ttf", true, 3,
        u"כל בני האדם נולדו בני חורין ושווים בערכם ובזכויותיהם כולם חוננו בתבונה ובמצפון לפיכך חובה עליהם לנהוג איש "
        u"ברעהו ברוח של אחוה בְּרֵאשִׁית בָּרָא אֱלֹהִים אֵת הַשָּׁמַיִם וְאֵת הָאָרֶץ" },
    { "Arabic", "NotoSansArabic-Regular.ttf", true, 0,
        u"يولد جميع الناس أحرارا متساوين في الكرامة والحقوق وقد وهبوا عقلا وضميرا وعليهم أن يعامل بعضهم بعضا بروح "
        u"الإخاء لكل إنسان حق التمتع بكافة الحقوق والحريات الواردة في هذا الإعلان دون أي تمييز بِسْمِ اللَّهِ الرَّحْمَٰنِ "
        u"الرَّحِيمِ" },
    { "Thai", "NotoSansThai-Regular.ttf", false, 0,
        u"มนุษย์ทั้งหลายเกิดมามีอิสระและเสมอภาคกันในเกียรติศักดิ์และสิทธิ ต่างมีเหตุผลและมโนธรรม และควรปฏิบัติต่อกันด้วยเจตนารมณ์แห่งภราดรภาพ "
        u"น้ำ คำ ปั้น ที่นี่" },
    { "Devanagari", "NotoSansDevanagari-Regular.ttf", false, 2,
        u"सभी मनुष्यों को गौरव और अधिकारों के मामले में जन्मजात स्वतन्त्रता और समानता प्राप्त है उन्हें बुद्धि और अन्तरात्मा की देन प्राप्त है "
        u"और "
        u"परस्पर उन्हें भाईचारे के भाव से बर्ताव करना चाहिए र्क र्कि क्षि प्रकृति विद्यार्थी राष्ट्र श्री क् "
        u"क्‍ष "
        u"क्‌ष" },
    { "Bengali", "NotoSansBengali-Regular.ttf", false, 0,
        u"সমস্ত মানুষ স্বাধীনভাবে সমান মর্যাদা এবং অধিকার নিয়ে জন্মগ্রহণ করে তাঁদের বিবেক এবং বুদ্ধি আছে সুতরাং সকলেরই একে অপরের "
        u"প্রতি ভ্রাতৃত্বসুলভ মনোভাব নিয়ে আচরণ করা উচিত কো কৌ র্ক ক্ষ" },
    { "Tamil", "NotoSansTamil-Regular.ttf", false, 0,
        u"மனிதப் பிறிவியினர் சகலரும் சுதந்திரமாகவே பிறக்கின்றனர் அவர்கள் மதிப்பிலும் உரிமைகளிலும் சமமானவர்கள் அவர்கள் நியாயத்தையும் "
        u"மனச்சாட்சியையும் இயற்பண்பாகப் பெற்றவர்கள் கொ கோ கௌ" },
    { "Khmer", "NotoSansKhmer-Regular.ttf", false, 2,
        u"មនុស្សទាំងអស់ កើតមកមានសេរីភាព និងសមភាព ក្នុងផ្នែកសេចក្ដីថ្លៃថ្នូរ និងសិទ្ធិ មនុស្ស មានវិចារណញ្ញាណ និងសតិសម្បជញ្ញៈជាប់ពីកំណើត "
        u"ហើយគប្បីប្រព្រឹត្តចំពោះគ្នាទៅវិញទៅមក ក្នុងស្មារតីភាតរភាពជាបងប្អូន" },
};

TEST_F(Shaping, AgreesWithHarfBuzz)
{
    for (const Page& page : kPages) {
        SCOPED_TRACE(page.name);
        const std::string file = kNoto + page.file;
        ASSERT_TRUE(OpenFont(file));
        int different = 0;
        std::string examples;
        const std::vector<std::u16string> words = WordsOf(page.text);
        for (const std::u16string& word : words) {
            const std::vector<Glyph> ours = Ours(word, file, page.isRightToLeft);
            const std::vector<Glyph> judge = Judge(word, file, page.isRightToLeft);
            if (ours == judge)
                continue;
            different++;
            examples += "\n  " + testing::PrintToString(std::vector<int>(word.begin(), word.end())) + "\n    "
                + testing::PrintToString(ours) + "\n    " + testing::PrintToString(judge);
        }
        EXPECT_LE(different, page.mayDiffer) << "of " << words.size() << examples;
    }
}

// A kind of lookup that the engine doesn't know, for the ligature that begins with an f.
TEST_F(Shaping, KernsWithAFontWhoseLigaturesItCannotRead)
{
    const std::string file = kNoto + "NotoSans-Regular.ttf";
    const std::u16string word = u"fAVATAR";
    const std::vector<Glyph> expected = Ours(word, file, false);
    std::vector<uint8_t> data = DataOf(file);
    const auto word16 = [&](size_t at) { return size_t(data[at] << 8 | data[at + 1]); };
    for (size_t i = 0; i < word16(4); i++) {
        const size_t record = 12 + 16 * i;
        if (std::string(data.begin() + ptrdiff_t(record), data.begin() + ptrdiff_t(record) + 4) != "GSUB")
            continue;
        const size_t table = word16(record + 8) << 16 | word16(record + 10);
        const size_t list = table + word16(table + 8);
        for (size_t k = 0; k < word16(list); k++)
            data[list + word16(list + 2 + 2 * k) + 1] = 8;
    }
    const std::string broken = testing::TempDir() + "unknown-lookups.ttf";
    std::ofstream(broken, std::ios::binary).write(reinterpret_cast<const char*>(data.data()), ptrdiff_t(data.size()));
    EXPECT_EQ(Ours(word, broken, false), expected);
    std::remove(broken.c_str());
}

} // namespace
