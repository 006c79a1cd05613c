#pragma once

#include "memory/CharString.h"
#include "memory/FixedSizeHeap.h"
#include "memory/OwnedPtr.h"
#include "text/ParagraphFormat.h"

#include <cstdint>

class EditTextRenderer;
class RichEdit;
class ScriptObject;
class TextFormatRecord;

// The font of a format: its name as the content's version writes it, and whatever the
// platform keeps beside it. A platform that keeps handles of fonts would derive from it.
class PlatformFont : public FixedObject {
public:
    virtual ~PlatformFont() = default;

    void SetName(const char* name, int swfVersion); // at most 127 bytes of it
    virtual void CopyFrom(const PlatformFont& other);
    virtual void ForgetHandle() { }

    // One of the two is empty, so content of one kind doesn't see the names of the other.
    const CharString& NameFor(int swfVersion) const { return swfVersion < 6 ? legacyName : utf8Name; }
    bool HasSameName(const PlatformFont& other) const;

    CharString legacyName; // in the system code page; SWF 5 and before
    CharString utf8Name;

    // Set once by the layer that brings fonts of the platform.
    static PlatformFont* (*Make)();
};

enum FormatFlag : uint32_t {
    kFormatBold = 0x1,
    kFormatItalic = 0x2,
    kFormatUnderline = 0x8,
    kFormatShiftJis = 0x40,
    kFormatKerning = 0x100,
    kFormatMeasured = 0x4000, // the three metrics hold
};

// How a run of characters looks, and where it leads when it is a link. A plain value.
class TextFormatRecord : public FixedObject {
public:
    static constexpr int kTargetSize = 32;

    TextFormatRecord();
    TextFormatRecord(const TextFormatRecord& other);
    TextFormatRecord& operator=(const TextFormatRecord& other);

    void Reset(const char* name, int swfVersion, int32_t newHeight, uint32_t newFlags, uint32_t argb);
    void SetFontName(const char* name, int swfVersion);
    void SetUrl(const char* text, bool allowLong); // else 128 bytes
    void SetTarget(const char* text);
    void InvalidateMetrics();
    void EnsureMetrics(EditTextRenderer& renderer);

    bool Equals(const TextFormatRecord& other) const; // the metrics don't count
    bool SameRendering(const TextFormatRecord& other) const;
    uint32_t Hash() const; // alike for equal records

    OwnedPtr<PlatformFont> font; // never null
    char target[kTargetSize] = {};
    CharString url;
    CharString imageHtml; // of the character that stands for a picture: its tag
    uint32_t flags = 0;
    uint32_t color = 0xff000000; // ARGB
    int32_t height = -1;         // twips; negative: of the em, positive: of the cell
    int32_t letterSpacing = 0;   // twips
    int32_t ascent = -1;         // device units
    int32_t descent = -1;        // device units
    int32_t averageWidth = -1;   // device units

private:
    void CopyFrom(const TextFormatRecord& other);
};

// A format as scripts give and get it: only what the mask names is set.
struct TextFormatData {
    enum Property : uint32_t {
        kFont = 0x1,
        kSize = 0x2,
        kColor = 0x4,
        kBold = 0x8,
        kItalic = 0x10,
        kUnderline = 0x20,
        kUrl = 0x40,
        kTarget = 0x80,
        kAlign = 0x100,
        kLeftMargin = 0x200,
        kRightMargin = 0x400,
        kIndent = 0x800,
        kLeading = 0x1000,
        kBlockIndent = 0x2000,
        kTabStops = 0x4000,
        kBullet = 0x8000,
        kKerning = 0x20000,
        kLetterSpacing = 0x40000,
        kAllOfCharacters = 0x600ff,
        kAllOfParagraphs = 0xff00,
    };
    enum class Display : int32_t { block, inlined, none, other };

    // largeFonts: sizes above 127 points are allowed.
    void ApplyTo(TextFormatRecord& record, int swfVersion, bool largeFonts) const;
    void ApplyTo(ParagraphFormat& paragraph) const;
    void CaptureFrom(const TextFormatRecord& record, int swfVersion);
    void CaptureFrom(const ParagraphFormat& paragraph);
    // Keeps what both say alike.
    void KeepCommon(const TextFormatData& other);
    // What remains of a font's name that a script gives.
    void SetFont(const char* name);

    uint32_t mask = 0;
    CharString font;
    int32_t size = 0;   // points
    uint32_t color = 0; // 0xRRGGBB
    bool bold = false;
    bool italic = false;
    bool underline = false;
    bool kerning = false;
    bool urlIsNull = false;
    bool targetIsNull = false;
    CharString url;
    CharString target;
    double letterSpacing = 0; // pixels

    // Of paragraphs; lengths are pixels.
    TextAlign align = TextAlign::left;
    int32_t leftMargin = 0;
    int32_t rightMargin = 0;
    int32_t indent = 0;
    int32_t blockIndent = 0;
    int32_t leading = 0;
    bool bullet = false;
    PlainArray<int32_t> tabStops;

    Display display = Display::block; // always set
};

// ---- Formats of a field's text, as scripts see them. A bad range has nothing in it.

void GetTextFormatRange(TextFormatData& data, RichEdit& field, int start, int end); // what all of it shares
void SetTextFormatRange(const TextFormatData& data, RichEdit& field, int start, int end);
void GetNewTextFormat(TextFormatData& data, RichEdit& field); // of text that comes
void SetNewTextFormat(const TextFormatData& data, RichEdit& field);

// The format that a TextFormat object of SL1 and SL2 content holds; null for any other.
TextFormatData* FormatOf(ScriptObject* object);
