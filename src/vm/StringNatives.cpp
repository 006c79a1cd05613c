#include "vm/String.h"

#include "vm/RelativeIndex.h"
#include "vm/VMCore.h"

#include <algorithm>
#include <cmath>
#include <limits>

// The methods that scripts call on strings. Those with an underscore serve calls whose
// arguments are known to be integers.

// Where a Number points to: 0 to length, or -1 before the start.
static int positionOf(double index, int length)
{
    if (std::isnan(index))
        return 0;
    return index <= -1 ? -1 : index >= length ? length : int(index);
}

int32_t String::_indexOf(String* pattern, int32_t start)
{
    return pattern ? indexOfString(pattern, start) : -1;
}

int32_t String::indexOf(String* pattern, double start)
{
    return _indexOf(pattern, std::max(positionOf(start, m_length), 0));
}

int32_t String::_lastIndexOf(String* pattern, int32_t start)
{
    return pattern ? lastIndexOfString(pattern, start) : -1;
}

int32_t String::lastIndexOf(String* pattern, double start)
{
    const int position = std::isnan(start) ? m_length : positionOf(start, m_length);
    return position < 0 ? -1 : _lastIndexOf(pattern, position);
}

String* String::charAt(double index)
{
    const int position = positionOf(index, m_length);
    return position < 0 || position >= m_length ? core()->strings.empty : substringRange(position, position + 1);
}

double String::charCodeAt(double index)
{
    const int position = positionOf(index, m_length);
    return position < 0 || position >= m_length ? std::numeric_limits<double>::quiet_NaN() : codeUnitAt(position);
}

String* String::charAtInt(uint32_t index)
{
    return index < uint32_t(m_length) ? substringRange(int(index), int(index) + 1) : core()->strings.empty;
}

double String::charCodeAtUint(uint32_t index)
{
    return index < uint32_t(m_length) ? codeUnitAt(int(index)) : std::numeric_limits<double>::quiet_NaN();
}

int32_t String::charCodeAtUintInt(uint32_t index)
{
    return index < uint32_t(m_length) ? codeUnitAt(int(index)) : 0;
}

int32_t String::charCodeAtInt(double index)
{
    return charCodeAtUintInt(uint32_t(positionOf(index, m_length)));
}

// By code units, whatever the locale.
int32_t String::localeCompare(Atom other)
{
    if (other.isNullOrUndefined() && !core()->currentCompatibility()->has(CompatibilitySwitches::kNullComparesAsText))
        return isEmpty() ? 1 : 0;
    return -compareRange(core()->toStringValue(other)); // which tells how the other one lies
}

String* String::slice(double start, double end)
{
    const uint32_t first = clampRelativeIndex(start, uint32_t(m_length));
    return substringRange(int(first), int(std::max(first, clampRelativeIndex(end, uint32_t(m_length)))));
}

String* String::_substring(int32_t start, int32_t end)
{
    const auto [first, last] = std::minmax({ std::clamp(start, 0, m_length), std::clamp(end, 0, m_length) });
    return substringRange(first, last);
}

String* String::substring(double start, double end)
{
    return _substring(positionOf(start, m_length), positionOf(end, m_length));
}

String* String::_substr(int32_t start, int32_t length)
{
    const int first = std::clamp(start < 0 ? start + m_length : start, 0, m_length);
    if (length == INT32_MAX)
        return substringRange(first, m_length);
    const double end = double(first) + length;
    return substringRange(first, std::max(first, int(clampRelativeIndex(end, uint32_t(m_length)))));
}

String* String::substr(double start, double length)
{
    const uint32_t first = clampRelativeIndex(start, uint32_t(m_length));
    const double whole = std::isnan(length) ? 0 : std::trunc(length);
    const uint32_t last = clampRelativeIndex(whole + first, uint32_t(m_length));
    return substringRange(int(first), int(std::max(first, last)));
}
