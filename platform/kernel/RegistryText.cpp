/*
 * Turns registry keys into lines of text and back. Reading keeps a current key: a line in brackets
 * selects it, and the value lines that follow go into it until the next bracket. Writing walks the
 * same maps in folded order and picks for each value the shortest form that reads back to the same
 * bytes. Both directions share one escape rule for quoted text, and IsRegistryName() decides what
 * may stand in quotes when read.
 */
#include "platform/kernel/RegistryText.h"

#include "SurrogatePairs.h"
#include "platform/kernel/Lines.h"
#include "platform/kernel/Text.h"
#include "winreg.h"

#include <cstdio>
#include <cstring>

namespace {

// The text between the quotes that the line begins with; the line goes on behind them.
bool TakeQuoted(std::string_view& line, std::u16string& text)
{
    std::string raw;
    // Starts at 1 because the caller has already seen the opening quote. From "a\"b"=1 this takes
    // a"b and leaves =1.
    for (size_t i = 1; i < line.size(); i++) {
        if (line[i] == '"') {
            line.remove_prefix(i + 1);
            text = ToUtf16(raw);
            return IsRegistryName(text);
        }
        // A backslash makes the next character literal, whatever it is; one at the very end has
        // nothing to escape.
        if (line[i] == '\\' && ++i == line.size())
            return false;
        raw += line[i];
    }
    return false;
}

std::string Quote(std::u16string_view text)
{
    std::string quoted = "\"";
    // Going byte by byte works because UTF-8 uses only bytes from 0x80 up for characters outside
    // ASCII, so none looks like a quote or backslash.
    for (const char c : ToUtf8(text)) {
        if (c == '"' || c == '\\')
            quoted += '\\';
        quoted += c;
    }
    return quoted += '"';
}

int HexDigit(char c)
{
    return c >= '0' && c <= '9' ? c - '0'
        : c >= 'a' && c <= 'f'  ? c - 'a' + 10
        : c >= 'A' && c <= 'F'  ? c - 'A' + 10
                                : -1;
}

// Up to 8 digits before the end of the text.
bool ReadHexNumber(std::string_view text, DWORD& number)
{
    number = 0;
    for (const char c : text) {
        const int digit = HexDigit(c);
        if (digit < 0)
            return false;
        // Digits beyond the eighth push the first ones out; the length check at the end refuses
        // such text.
        number = number << 4 | DWORD(digit);
    }
    return !text.empty() && text.size() <= 8;
}

bool ReadBytes(std::string_view digits, std::string& data)
{
    data.clear();
    // A last single digit is not read here but fails the test for an even count below. No digits
    // at all are valid and give empty data.
    for (size_t i = 0; i + 1 < digits.size(); i += 2) {
        const int high = HexDigit(digits[i]);
        const int low = HexDigit(digits[i + 1]);
        if (high < 0 || low < 0)
            return false;
        data += char(high << 4 | low);
    }
    return digits.size() % 2 == 0;
}

std::string BytesOf(std::u16string_view text)
{
    // The units are copied as they lie in memory, and the final 0 takes two more bytes.
    std::string data(reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t));
    return data.append(sizeof(char16_t), '\0');
}

// True for data that is a plain text with its final 0.
bool IsPlainText(const std::string& data, std::u16string& text)
{
    if (data.size() < 2 || data.size() % 2 != 0)
        return false;
    text.resize(data.size() / 2);
    memcpy(text.data(), data.data(), data.size());
    if (text.back() != 0)
        return false;
    // The final 0 goes before the check, since IsRegistryName() refuses control characters. A 0
    // further inside therefore makes the data not plain.
    text.pop_back();
    return IsRegistryName(text);
}

// On failure the value may be half filled, so the caller must drop it.
bool ReadData(std::string_view line, RegistryValue& value)
{
    constexpr std::string_view kNumber = "dword:";
    constexpr std::string_view kBytes = "hex(";
    if (line.starts_with('"')) {
        std::u16string text;
        value.type = REG_SZ;
        if (!TakeQuoted(line, text))
            return false;
        value.data = BytesOf(text);
        // Anything behind the closing quote spoils the line.
        return line.empty();
    }
    if (line.starts_with(kNumber)) {
        DWORD number;
        value.type = REG_DWORD;
        if (!ReadHexNumber(line.substr(kNumber.size()), number))
            return false;
        value.data.assign(reinterpret_cast<const char*>(&number), sizeof number);
        return true;
    }
    const size_t end = line.find("):");
    // For hex(3):00ff the mark is found at 5, so the type is the one digit from 4 and the bytes
    // start at 7.
    return line.starts_with(kBytes) && end != line.npos
        && ReadHexNumber(line.substr(kBytes.size(), end - kBytes.size()), value.type)
        && ReadBytes(line.substr(end + 2), value.data);
}

bool ReadValue(std::string_view line, RegistryValue& value)
{
    // The name stays empty for @, which is how the default value is stored.
    if (line.starts_with('@'))
        line.remove_prefix(1);
    else if (!line.starts_with('"') || !TakeQuoted(line, value.name))
        return false;
    if (!line.starts_with('='))
        return false;
    return ReadData(line.substr(1), value);
}

// Data that its short form could not give back exactly, such as a REG_SZ without a final 0 or a
// REG_DWORD of 3 bytes, is written as hex with its type.
void AppendData(std::string& text, const RegistryValue& value)
{
    char digits[24];
    std::u16string plain;
    if (value.type == REG_SZ && IsPlainText(value.data, plain)) {
        text += Quote(plain);
    } else if (value.type == REG_DWORD && value.data.size() == sizeof(DWORD)) {
        DWORD number;
        memcpy(&number, value.data.data(), sizeof number);
        snprintf(digits, sizeof digits, "dword:%08x", number);
        text += digits;
    } else {
        snprintf(digits, sizeof digits, "hex(%x):", value.type);
        text += digits;
        for (const char byte : value.data) {
            // Without the cast a negative char would be widened and 0xff printed as ffffffff.
            snprintf(digits, sizeof digits, "%02x", static_cast<unsigned char>(byte));
            text += digits;
        }
    }
}

} // namespace

bool IsRegistryName(std::u16string_view name)
{
    for (size_t i = 0; i < name.size(); i++) {
        if (name[i] < u' ' || name[i] == 0x7f)
            return false;
        // The mask catches both halves of a pair, 0xd800 to 0xdfff. A second half may not come
        // first, and a first half needs a second one behind it, which is then skipped.
        if ((name[i] & 0xf800) == 0xd800) {
            if (name[i] >= 0xdc00 || i + 1 == name.size() || !IsSecondHalf(name[i + 1]))
                return false;
            i++;
        }
    }
    return true;
}

RegistryKeys ReadRegistryText(std::string_view text)
{
    RegistryKeys keys;
    RegistryKey* key = nullptr;
    LineReader lines(text);
    for (std::string_view line; lines.Next(line);) {
        if (line.front() == '[') {
            const std::u16string path = ToUtf16(line.substr(1, line.size() - 2));
            // A broken key line also ends the key before it, so that the values below it don't
            // land in the wrong one.
            key = nullptr;
            if (line.size() > 2 && line.back() == ']' && IsRegistryName(path)) {
                // Inserting into a map leaves its other elements in place, so the pointer stays
                // good. A path that comes twice continues the same key.
                key = &keys[FoldCase(path)];
                if (key->path.empty())
                    key->path = path;
            }
            continue;
        }
        RegistryValue value {};
        if (key && ReadValue(line, value)) {
            std::u16string folded = FoldCase(value.name);
            // Of two lines with the same folded name, the data of the later one stays.
            key->values.insert_or_assign(std::move(folded), std::move(value));
        }
    }
    return keys;
}

std::string WriteRegistryText(const RegistryKeys& keys)
{
    std::string text;
    for (const auto& [folded, key] : keys) {
        ((text += '[') += ToUtf8(key.path)) += "]\n";
        for (const auto& [foldedName, value] : key.values) {
            (text += value.name.empty() ? "@" : Quote(value.name)) += '=';
            AppendData(text, value);
            text += '\n';
        }
        text += '\n';
    }
    return text;
}
