#pragma once

// UTF-16 has two units for a character above 0xffff. Neither half means anything by itself.

constexpr bool IsFirstHalf(char32_t unit)
{
    return (unit & 0xfffffc00) == 0xd800;
}

constexpr bool IsSecondHalf(char32_t unit)
{
    return (unit & 0xfffffc00) == 0xdc00;
}

constexpr char32_t JoinHalves(char32_t first, char32_t second)
{
    return 0x10000 + ((first & 0x3ff) << 10) + (second & 0x3ff);
}
