#pragma once

#include <string>
#include <vector>

// A little text in each of some scripts, to be shaped by the engine and by a judge.

inline const std::string kNotoFonts = "/usr/share/fonts/truetype/noto/";

inline std::vector<std::u16string> WordsOf(const std::u16string& text)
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

struct ScriptPage {
    const char* name;
    const char* file;
    bool isRightToLeft;
    // Words. The judge puts Hebrew points into an order of its own, keeps joiners as empty
    // glyphs, and leaves Khmer vowels behind consonants that stand on the right.
    int mayDiffer;
    const char16_t* text;
};

inline const ScriptPage kScriptPages[] = {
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
    { "Marathi", "NotoSerifDevanagari-Regular.ttf", false, 0, u"\u0926\u0941\u0938\u0930\u094d\u200d\u092f\u093e" },
    { "Emoji", "NotoColorEmoji.ttf", false, 0, u"\U0001F44D \U0001F44D\U0001F3FD \U0001F1E9\U0001F1EA" },
    { "Thai", "NotoSansThai-Regular.ttf", false, 0,
        u"มนุษย์ทั้งหลายเกิดมามีอิสระและเสมอภาคกันในเกียรติศักดิ์และสิทธิ ต่างมีเหตุผลและมโนธรรม และควรปฏิบัติต่อกันด้วยเจตนารมณ์แห่งภราดรภาพ "
        u"น้ำ คำ ปั้น ที่นี่" },
    { "Devanagari", "NotoSansDevanagari-Regular.ttf", false, 2,
        u"सभी मनुष्यों को गौरव और अधिकारों के मामले में जन्मजात स्वतन्त्रता और समानता प्राप्त है उन्हें बुद्धि और अन्तरात्मा की देन प्राप्त है "
        u"और "
        u"परस्पर उन्हें भाईचारे के भाव से बर्ताव करना चाहिए र्क र्कि क्षि प्रकृति विद्यार्थी राष्ट्र श्री क् "
        u"क्‍ष "
        u"क्‌ष" },
    { "Nepali and Marathi", "NotoSansDevanagari-Regular.ttf", false, 0,
        u"गर्‍यो पर्‍यो दर्‍या वार्‍याने सुर्‍या "
        u"कोर्‍या" },
    { "Bengali", "NotoSansBengali-Regular.ttf", false, 0,
        u"সমস্ত মানুষ স্বাধীনভাবে সমান মর্যাদা এবং অধিকার নিয়ে জন্মগ্রহণ করে তাঁদের বিবেক এবং বুদ্ধি আছে সুতরাং সকলেরই একে অপরের "
        u"প্রতি ভ্রাতৃত্বসুলভ মনোভাব নিয়ে আচরণ করা উচিত কো কৌ র্ক ক্ষ" },
    { "Tamil", "NotoSansTamil-Regular.ttf", false, 0,
        u"மனிதப் பிறிவியினர் சகலரும் சுதந்திரமாகவே பிறக்கின்றனர் அவர்கள் மதிப்பிலும் உரிமைகளிலும் சமமானவர்கள் அவர்கள் நியாயத்தையும் "
        u"மனச்சாட்சியையும் இயற்பண்பாகப் பெற்றவர்கள் கொ கோ கௌ" },
    { "Sinhala", "NotoSansSinhala-Regular.ttf", false, 0,
        u"ශ්‍රී ලංකාව ක්‍රීඩා සියලු මනුෂ්‍යයෝ නිදහස්ව උපත ලබා ඇත ගරුත්වයෙන් හා අයිතිවාසිකම්වලින් සමාන "
        u"වෙති "
        u"චක්‍රය "
        u"ධර්‍මය ක්‍ෂණය විද්‍යාව ද්‍විත්ව කාර්‍යාලය ආචාර්‍ය වර්‍ණය "
        u"ඔවුන් "
        u"පරිගණකයක්" },
    { "Ethiopic", "NotoSansEthiopic-Regular.ttf", false, 0, u"የሰው ልጅ ሁሉ ሲወለድ ነጻና በክብርና በመብትም እኩልነት ያለው ነው አማርኛ ቋንቋ" },
    { "Malayalam", "NotoSansMalayalam-Regular.ttf", false, 0,
        u"അവന്‍ എന്‍റെ അവര്‍ കാല്‍ കണ്‍ മനുഷ്യരെല്ലാവരും "
        u"സ്വാതന്ത്ര്യത്തോടുംകൂടി "
        u"ജനിച്ചിട്ടുള്ളവരാണ്" },
    { "Khmer", "NotoSansKhmer-Regular.ttf", false, 2,
        u"មនុស្សទាំងអស់ កើតមកមានសេរីភាព និងសមភាព ក្នុងផ្នែកសេចក្ដីថ្លៃថ្នូរ និងសិទ្ធិ មនុស្ស មានវិចារណញ្ញាណ និងសតិសម្បជញ្ញៈជាប់ពីកំណើត "
        u"ហើយគប្បីប្រព្រឹត្តចំពោះគ្នាទៅវិញទៅមក ក្នុងស្មារតីភាតរភាពជាបងប្អូន ម៉ាំ" },
};
