#pragma once

// The cosine transform of type IV that the filter banks rest on:
// out[k] = sum over n < N of in[n] * cos(pi / N * (n + 1/2) * (k + 1/2)).
// Twice in a row it gives the input times N / 2. N is 32, 64, 128 or 1024; out may
// be in. Dct4Plain computes the same one value at a time.

template <int N> void Dct4(const float* in, float* out);
template <int N> void Dct4Plain(const float* in, float* out);
