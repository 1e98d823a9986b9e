// The programs that spectral.py measures: bench_spectral covariance RASTER RESULT, bench_spectral resample SPECTRA
// RESULT
#include <vexa/containers.h>
#include <vexa/raster_dataset.h>
#include <vexa/spectral.h>

#include "bench/stopwatch.h"
#include "platform/com/activation.h"
#include "platform/com/new_guid.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"

#include <cstdio>
#include <string_view>

using namespace vexa;

namespace {

constexpr int32_t channels = 2151, bands = 224;

void save(const char* path, const std::vector<double>& numbers) {
    // Bare doubles in the machine's byte order, without a header: the reader has to know the
    // shape.
    replaceFile(path, {reinterpret_cast<const char*>(numbers.data()), numbers.size() * sizeof(double)});
}

double covariance(const char* path, const char* result) {
    const auto library = create<ISpectralLibrary>(classes::SpectralLibrary);
    Ref<IDoubleArray> matrix, mean;
    // Opening the raster is part of the measured time, creating the library isn't. The matrix
    // saved below is the one from the last run.
    const double seconds = bestSeconds(3, [&] {
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset->OpenFromFile(Bstr(path)));
        check(library->ComputeCovariance(dataset.get(), nullptr, matrix.out(), mean.out()));
    });
    save(result, valuesOf(matrix.get()));
    return seconds;
}

// Spectra of a channel a nanometre from 350 on, to bands of 9.5 nanometres.
double resample(const char* path, const char* result) {
    const std::string bytes = readFile(path);
    // This points into `bytes`, which therefore has to live, unchanged, until the last run has
    // read its spectra.
    const auto* numbers = reinterpret_cast<const double*>(bytes.data());
    std::vector<double> wavelengths, centres;
    for (int i = 0; i < channels; ++i) wavelengths.push_back(350 + i);
    // The last centre is 365 + 9.5 * 223 = 2483.5, within the channels, which end at 2500.
    for (int i = 0; i < bands; ++i) centres.push_back(365 + 9.5 * i);
    const Guid sensorId = newGuid(), targetId = newGuid();
    Ref<ISpectralLibrary> library;
    // The first function is measured, the second prepares. Resampling changes the samples held by
    // the library, so each run gets a new library with the original spectra; otherwise the second
    // run would start from bands.
    const double seconds = bestSeconds(
        3,
        [&] {
            check(library->ResampleToWavelengths(newDoubleArray(centres).get(), Nanometers, &targetId, Bstr("bands"),
                                                 GaussianWeighting));
        },
        [&] {
            library = create<ISpectralLibrary>(classes::SpectralLibrary);
            const auto sensor = create<ISpectralSensor>(classes::SpectralSensor);
            // The samples below name their sensor by this id, so both must use the same one.
            check(sensor->Initialize(&sensorId, u"spectrometer", newDoubleArray(wavelengths).get(), Nanometers));
            check(library->AddSensor(sensor.get()));
            // The number of spectra follows from the length of the file: 34416 bytes are 4302
            // doubles, or two spectra of 2151. An incomplete one at the end is left out.
            for (size_t i = 0; i < bytes.size() / sizeof(double) / channels; ++i) {
                const Guid id = newGuid();
                const auto sample = create<ISpectralSample>(classes::SpectralSample);
                check(sample->Initialize(&id, u"", &sensorId, newDoubleArray({numbers + i * channels, channels}).get(),
                                         1));
                check(library->AddSample(sample.get()));
            }
        });
    Ref<IArray> samples;
    check(library->get_Samples(samples.out()));
    std::vector<double> all;
    // These are the samples of the last run's library, their values put one after another without
    // separators.
    for (const auto& sample : objectsOf<ISpectralSample>(samples.get())) {
        Ref<IDoubleArray> values;
        check(sample->get_ReflectanceData(values.out()));
        const std::vector<double> own = valuesOf(values.get());
        all.insert(all.end(), own.begin(), own.end());
    }
    save(result, all);
    return seconds;
}

}  // namespace

int main(int count, char** words) {
    // The program's own name counts too, so three words have to follow it.
    if (count != 4) return 1;
    // Both functions have the same signature, so the word just picks one; a word other than
    // "resample" means covariance. The seconds are the sole output, ready to be parsed.
    std::printf("%f\n", (std::string_view(words[1]) == "resample" ? resample : covariance)(words[2], words[3]));
}
