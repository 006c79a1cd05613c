#pragma once

#include <cmath>
#include <numbers>
#include <utility>

// The complex transform under the codecs' filter banks:
// X[k] = sum over n < N of x[n] * exp(-2 pi i n k / N), N a power of two.

// exp(-2 pi i p / N)
template <int N> struct FftTwiddles {
    float re[N];
    float im[N];

    FftTwiddles()
    {
        for (int p = 0; p < N; p++) {
            re[p] = float(std::cos(2 * std::numbers::pi * p / N));
            im[p] = float(-std::sin(2 * std::numbers::pi * p / N));
        }
    }

    static const FftTwiddles& Get()
    {
        static const FftTwiddles twiddles;
        return twiddles;
    }
};

template <class V> struct ComplexArray {
    V* re;
    V* im;
};

// Transforms data, with room as large as data for the steps between. Each step
// sorts its results, so none is needed at the end; they lie where the answer says.
template <int N, class V> ComplexArray<V> ComplexFft(ComplexArray<V> data, ComplexArray<V> room)
{
    const FftTwiddles<N>& w = FftTwiddles<N>::Get();
    int size = N;   // of the transforms left to do
    int stride = 1; // how many of them
    for (; size >= 4; size /= 4, stride *= 4) {
        const int quarter = size / 4;
        for (int p = 0; p < quarter; p++) {
            const int step = p * stride;
            const float w1re = w.re[step], w1im = w.im[step];
            const float w2re = w.re[2 * step], w2im = w.im[2 * step];
            const float w3re = w.re[3 * step], w3im = w.im[3 * step];
            const V* const re = data.re + stride * p;
            const V* const im = data.im + stride * p;
            V* const outRe = room.re + stride * 4 * p;
            V* const outIm = room.im + stride * 4 * p;
            const int next = stride * quarter;
            for (int q = 0; q < stride; q++) {
                const V sum02re = re[q] + re[q + 2 * next], sum02im = im[q] + im[q + 2 * next];
                const V dif02re = re[q] - re[q + 2 * next], dif02im = im[q] - im[q + 2 * next];
                const V sum13re = re[q + next] + re[q + 3 * next], sum13im = im[q + next] + im[q + 3 * next];
                const V dif13re = re[q + next] - re[q + 3 * next], dif13im = im[q + next] - im[q + 3 * next];
                outRe[q] = sum02re + sum13re;
                outIm[q] = sum02im + sum13im;
                const V re1 = dif02re + dif13im, im1 = dif02im - dif13re;
                const V re2 = sum02re - sum13re, im2 = sum02im - sum13im;
                const V re3 = dif02re - dif13im, im3 = dif02im + dif13re;
                outRe[q + stride] = re1 * w1re - im1 * w1im;
                outIm[q + stride] = re1 * w1im + im1 * w1re;
                outRe[q + 2 * stride] = re2 * w2re - im2 * w2im;
                outIm[q + 2 * stride] = re2 * w2im + im2 * w2re;
                outRe[q + 3 * stride] = re3 * w3re - im3 * w3im;
                outIm[q + 3 * stride] = re3 * w3im + im3 * w3re;
            }
        }
        std::swap(data, room);
    }
    if (size == 2) {
        for (int q = 0; q < stride; q++) {
            room.re[q] = data.re[q] + data.re[q + stride];
            room.im[q] = data.im[q] + data.im[q + stride];
            room.re[q + stride] = data.re[q] - data.re[q + stride];
            room.im[q + stride] = data.im[q] - data.im[q + stride];
        }
        return room;
    }
    return data;
}
