#pragma once

#include <array>
#include <complex>
#include <cstddef>
#include <numbers>

namespace fbank {

// Frequencies of real values, as a transform of half as many complex ones.
template <size_t size>
class SpectrumOf {
public:
    static constexpr size_t kSize = size, kBins = kSize / 2;
    using Complex = std::complex<float>;

    SpectrumOf() {
        for (size_t i = 0; i < kBins; ++i) {
            turns_[i] = std::polar(1.0f, -2 * std::numbers::pi_v<float> * static_cast<float>(i) / kSize);
            for (size_t bit = 1, mirrored = kBins / 2; bit < kBins; bit *= 2, mirrored /= 2)
                if (i & bit) order_[i] |= mirrored;
        }
    }

    void powers(const std::array<float, kSize>& values, std::array<float, kBins>& powers) const {
        each_bin(values, [&](size_t k, Complex bin) { powers[k] = std::norm(bin); });
    }

    void bins(const std::array<float, kSize>& values, std::array<Complex, kBins>& bins) const {
        each_bin(values, [&](size_t k, Complex bin) { bins[k] = bin; });
    }

private:
    template <class Take>
    void each_bin(const std::array<float, kSize>& values, Take take) const {
        std::array<Complex, kBins> z;
        for (size_t i = 0; i < kBins; ++i) z[order_[i]] = {values[2 * i], values[2 * i + 1]};
        transform(z);
        for (size_t k = 0; k < kBins; ++k) {
            Complex mirrored = std::conj(z[(kBins - k) % kBins]);
            Complex even = 0.5f * (z[k] + mirrored), odd = 0.5f * (z[k] - mirrored);
            Complex turned = times(turns_[k], {odd.imag(), -odd.real()});
            take(k, even + turned);
        }
    }

    static Complex times(Complex a, Complex b) {  // without the library's care for infinities
        return {a.real() * b.real() - a.imag() * b.imag(), a.real() * b.imag() + a.imag() * b.real()};
    }
    void transform(std::array<Complex, kBins>& z) const {
        for (size_t half = 1; half < kBins; half *= 2) {
            const size_t turn = kBins / half;
            for (size_t start = 0; start < kBins; start += 2 * half) {
                for (size_t i = start, t = 0; i < start + half; ++i, t += turn) {
                    Complex turned = times(turns_[t], z[i + half]);
                    z[i + half] = z[i] - turned;
                    z[i] += turned;
                }
            }
        }
    }

    std::array<Complex, kBins> turns_;
    std::array<size_t, kBins> order_{};
};
using Spectrum = SpectrumOf<512>;

}  // namespace fbank
