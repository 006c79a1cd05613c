#pragma once

#include <cstdint>

// A large whole number with room for everything that a double needs. Nothing allocates.
class BigInteger {
public:
    explicit BigInteger(uint64_t value = 0);

    void setFromDouble(double value); // whole and not negative
    bool isZero() const { return m_count == 1 && m_words[0] == 0; }

    static int compare(const BigInteger& a, const BigInteger& b);                         // -1, 0, 1
    static int compareSum(const BigInteger& a, const BigInteger& b, const BigInteger& c); // a + b with c

    void multiplyAdd(uint32_t factor, uint32_t addend);
    void multiplyByPowerOfTen(int power);
    void shiftLeft(int bits);
    void subtractMultiple(const BigInteger& other, uint32_t factor); // at most this number
    uint32_t divide(uint32_t divisor);                               // answers the remainder
    // For a quotient of at most 10: answers it and keeps the remainder.
    int quotientDigit(const BigInteger& divisor);

private:
    static constexpr int kMaxWords = 130;

    void trim();
    uint32_t wordAt(int index) const { return index < m_count ? m_words[index] : 0; }

    int m_count = 1;
    uint32_t m_words[kMaxWords]; // lowest first; what lies behind the count is never read
};

// The same for numbers below 2^128, which all but very large and very small doubles get
// along with.
class SmallInteger {
public:
    SmallInteger() = default;
    explicit SmallInteger(uint64_t value)
        : m_value(value)
    {
    }

    static int compare(SmallInteger a, SmallInteger b) { return a.m_value < b.m_value ? -1 : a.m_value > b.m_value; }
    static int compareSum(SmallInteger a, SmallInteger b, SmallInteger c)
    {
        a.m_value += b.m_value;
        return compare(a, c);
    }
    void multiplyAdd(uint32_t factor, uint32_t addend) { m_value = m_value * factor + addend; }
    void multiplyByPowerOfTen(int power);
    void shiftLeft(int bits) { m_value <<= bits; }
    int quotientDigit(SmallInteger divisor);

private:
    unsigned __int128 m_value = 0;
};

// The decimal digits of a positive number, one after another: as few as read back to
// the same number, or further ones that a fixed precision asks for.
class DoubleDigits {
public:
    // precision: how many digits beyond the shortest text are wanted; 0 for that text.
    DoubleDigits(double value, bool isFixed, int precision);

    // The value reads 0.d1d2d3… × 10^exponent.
    int exponent() const { return m_exponent; }
    int nextDigit(); // 0 to 10, -1 behind the last

private:
    // The value is r / s; low and high are half the distances to its neighbours.
    template <class Number> struct Ratio {
        Number r, s, low, high;
    };

    template <class Number>
    void begin(Ratio<Number>& ratio, uint64_t significand, int exponent, int boundary, int precision);
    template <class Number> int next(Ratio<Number>& ratio);

    bool m_isSmall;
    bool m_boundsIncluded; // the numbers halfway to the neighbours read back to this one
    bool m_finished = false;
    int m_exponent;
    Ratio<SmallInteger> m_small;
    Ratio<BigInteger> m_big;
};
