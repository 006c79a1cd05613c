#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <utility>
#include <vector>

// Something like a voice for tests: a gliding tone with its harmonics that swells three times
// a second. And how loud its bands are in what came back.
constexpr double kVoiceBands[] = { 300, 900, 1900 }; // Hz

inline std::vector<int16_t> MakeVoice(int rate, double seconds, double level = 1)
{
    constexpr int kHarmonics = 20;
    std::vector<int16_t> samples(size_t(rate * seconds));
    double phase = 0;
    for (size_t i = 0; i < samples.size(); i++) {
        const double t = double(i) / rate;
        phase += 2 * std::numbers::pi * (140 + 25 * std::sin(2 * std::numbers::pi * 2 * t)) / rate;
        double sum = 0;
        for (int k = 1; k <= kHarmonics; k++)
            sum += std::sin(k * phase + k * k) / std::sqrt(k);
        const double swell = 0.6 - 0.4 * std::cos(2 * std::numbers::pi * 3 * t);
        samples[i] = int16_t(3500 * level * swell * sum);
    }
    return samples;
}

// dB of 32768, of the band around that frequency; every step-th sample belongs to the channel.
inline double LoudnessOf(double hz, const std::vector<int16_t>& samples, int rate, size_t step = 1)
{
    constexpr double kNarrow = 1.5;
    const double angle = 2 * std::numbers::pi * hz / rate;
    const double alpha = std::sin(angle) / (2 * kNarrow);
    double in[2] = {};
    double out[2] = {};
    double energy = 1e-9;
    for (size_t i = 0; i < samples.size(); i += step) {
        const double value
            = (alpha * (samples[i] - in[1]) + 2 * std::cos(angle) * out[0] - (1 - alpha) * out[1]) / (1 + alpha);
        in[1] = std::exchange(in[0], samples[i]);
        out[1] = std::exchange(out[0], value);
        energy += value * value;
    }
    return 10 * std::log10(energy / (double(samples.size()) / double(step))) - 20 * std::log10(32768);
}
