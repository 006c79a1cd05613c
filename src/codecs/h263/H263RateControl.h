#pragma once

#include <cstdint>

// Chooses the quantisers of an encoder: so that pictures keep to a budget of bits,
// or from a quality of 0 to 100 where there is none.
class H263RateControl {
public:
    void SetUp(int64_t budgetBits, int macroblocks, int quality, bool useAdjustedQuantiser);
    void SetCap(int quantiser); // none larger than this one
    bool DropsPicture();        // when too much was spent before; asked once a picture

    void StartPicture(bool isKey);

    // The change that the next macroblock makes, -2 to 2.
    int TakeStep();
    void UndoStep(); // it was skipped
    void EndMacroblock();
    void EndRow(int64_t bitsUsed);
    void EndPicture(int64_t bits);

    int Quantiser() const { return m_current; }

private:
    int Limited(double quantiser) const;

    int64_t m_balance = 0; // budgets less what was used
    int64_t m_budget = 0;
    int64_t m_target = 0; // of this picture
    bool m_isKey = false;
    bool m_wasKey = true;
    bool m_isFirstInter = true;
    bool m_useAdjusted = true;
    int m_current = kStart;
    int m_step = 0;
    int m_rowTarget = kStart;
    int m_plain = kStart; // estimates for the next picture
    int m_adjusted = kStart;
    int m_cap = 31;
    int m_quality = 0;
    int m_macroblocks = 0;
    int m_count = 0; // coded so far
    int m_total = 0; // of their quantisers

    static constexpr int kStart = 5;
};

int H263QuantiserOfQuality(int quality);
