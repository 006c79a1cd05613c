#pragma once

#include <cmath>
#include <cstdint>
#include <numbers>
#include <random>
#include <vector>

// Sounds for codec tests, and how well they came back.

struct TestTone {
    double hz;
    double amplitude; // of 32768
};

inline std::vector<double> MakeTones(int rate, int count, const std::vector<TestTone>& tones)
{
    std::vector<double> out(count);
    for (int i = 0; i < count; i++) {
        for (const TestTone& tone : tones)
            out[i] += tone.amplitude * std::sin(2 * std::numbers::pi * tone.hz * i / rate);
    }
    return out;
}

// Tones under moving loudness and some noise: keeps an encoder busy with every tool.
inline std::vector<double> MakeMusic(int rate, int count, unsigned seed)
{
    std::mt19937 random(seed);
    std::normal_distribution<double> noise;
    std::vector<double> out(count);
    double level = 0;
    for (int i = 0; i < count; i++) {
        const double t = double(i) / rate;
        if (i % (rate / 5) == 0)
            level = 1; // a new stroke
        level *= std::exp(-6.0 / rate);
        double value = 0;
        for (int k = 1; k <= 6; k++)
            value += std::sin(2 * std::numbers::pi * (180 + 30 * int(seed % 7)) * k * t + k) * 2500 / k;
        out[i] = value * (0.2 + level) + noise(random) * 300 * level;
    }
    return out;
}

inline std::vector<int16_t> ToSamples(const std::vector<double>& sound)
{
    std::vector<int16_t> out(sound.size());
    for (size_t i = 0; i < sound.size(); i++)
        out[i] = int16_t(std::lrint(std::fmax(-32768, std::fmin(32767, sound[i]))));
    return out;
}

// Decibels of the original over the difference, with decoded[i + delay] beside
// original[i]. The first and last few samples are left out.
template <class A, class B> double SignalToNoise(const A& original, const B& decoded, int delay, int skip = 4000)
{
    double signal = 0;
    double noise = 1e-9;
    for (size_t i = skip; i + delay < decoded.size() && i + skip < original.size(); i++) {
        const double difference = double(original[i]) - double(decoded[i + delay]);
        signal += double(original[i]) * double(original[i]);
        noise += difference * difference;
    }
    return 10 * std::log10(signal / noise);
}

// The delay within a range that gives the best ratio.
template <class A, class B> int FindDelay(const A& original, const B& decoded, int from, int to)
{
    int best = from;
    double bestRatio = -1000;
    for (int delay = from; delay <= to; delay++) {
        const double ratio = SignalToNoise(original, decoded, delay);
        if (ratio > bestRatio) {
            bestRatio = ratio;
            best = delay;
        }
    }
    return best;
}
