// A host combines a spectral library and an image: the library is resampled to the image's bands, and the image's
// covariance gives the weights of a matched filter for a known material.
#include <vexa/containers.h>
#include <vexa/host.h>
#include <vexa/raster_dataset.h>
#include <vexa/spectral.h>
#include <vexa/track_cancel.h>

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <fstream>
#include <vector>

namespace vexa {
namespace {

Ref<IDoubleArray> arrayOf(const std::vector<double>& numbers) {
    const auto array = create<IDoubleArray>(classes::DoubleArray);
    for (double number : numbers) array->Add(number);
    return array;
}
// Reads elements until one can't be read, so the array's length isn't asked for. The size of the
// result is also the next index. A null array gives an empty list.
std::vector<double> numbersOf(const Ref<IDoubleArray>& array) {
    std::vector<double> numbers;
    for (double number = 0; array && array->get_Element(static_cast<int32_t>(numbers.size()), &number) == S_OK;)
        numbers.push_back(number);
    return numbers;
}

// Two bands of four pixels. Only the first and the last pixel are valid.
Ref<IRasterDataset> makeImage(const std::string& path, const std::string& wavelengths) {
    // The bands follow each other: the first is 1, NAN, 5, 3 and the second 2, 7, -9999, 6. The
    // second pixel is invalid by its first band and the third by its second band, which leaves (1,
    // 2) and (3, 6).
    const float pixels[] = {1, NAN, 5, 3, 2, 7, -9999, 6};
    std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(pixels), sizeof pixels);
    // The header has to describe the bytes written above: 2 by 2 pixels, 2 bands, 32-bit floats
    // (type 4), low byte first. Both streams are temporaries, so the files are closed before the
    // dataset is opened.
    std::ofstream(path + ".hdr") << "ENVI\nsamples = 2\nlines = 2\nbands = 2\ndata type = 4\ninterleave = bsq\n"
                                 << "byte order = 0\n"
                                 << wavelengths;
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    EXPECT_EQ(dataset->OpenFromFile(Bstr(path)), S_OK);
    return dataset;
}

Ref<ISpectralLibrary> makeLibrary() {
    const Guid sensorId{"00000000-0000-0000-0000-000000000001"}, sampleId{"00000000-0000-0000-0000-000000000002"};
    const auto sensor = create<ISpectralSensor>(classes::SpectralSensor);
    const auto sample = create<ISpectralSample>(classes::SpectralSample);
    const auto library = create<ISpectralLibrary>(classes::SpectralLibrary);
    EXPECT_EQ(sensor->Initialize(&sensorId, u"fine", arrayOf({0.4, 0.5, 0.6, 0.7, 0.8}).get(), Micrometers), S_OK);
    // The sample names its sensor by id and has one reflectance for each of the sensor's five
    // wavelengths: 1 at 0.4 up to 5 at 0.8 micrometers.
    EXPECT_EQ(sample->Initialize(&sampleId, u"stone", &sensorId, arrayOf({1, 2, 3, 4, 5}).get(), 1), S_OK);
    EXPECT_EQ(library->AddSensor(sensor.get()), S_OK);
    EXPECT_EQ(library->AddSample(sample.get()), S_OK);
    return library;
}

TEST(SpectraOfImages, LibrariesTakeOnTheBandsOfAnImage) {
    ASSERT_EQ(LoadServer(RASTER_LIBRARY), S_OK);
    const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "vexa_spectra_of_images";
    std::filesystem::create_directories(folder);
    // The first three headers mean the same two bands, in micrometers, in nanometers and without a
    // unit, where 500 has to be understood as nanometers. Without wavelengths, resampling has to
    // fail with this exact code.
    const struct {
        const char* wavelengths;
        HRESULT answer;
    } cases[] = {
        {"wavelength units = Micrometers\nwavelength = {0.5, 0.7}\n", S_OK},
        {"wavelength units = Nanometers\nwavelength = {500, 700}\n", S_OK},
        {"wavelength = {500, 700}\n", S_OK},
        {"", static_cast<HRESULT>(0x8004825B)},
    };
    int file = 0;
    for (const auto& [wavelengths, answer] : cases) {
        SCOPED_TRACE(wavelengths);
        // Each case gets a file of its own, so no header of an earlier case can be read again.
        const Ref<IRasterDataset> dataset = makeImage(folder / ("image" + std::to_string(++file)), wavelengths);
        Ref<IRaster> raster;
        ASSERT_EQ(dataset->CreateDefaultRaster(raster.out()), S_OK);
        for (const Ref<IUnknown>& image : {Ref<IUnknown>(dataset), Ref<IUnknown>(raster)}) {
            // Resampling changes the library itself, so the dataset and the raster each need a new
            // one.
            const Ref<ISpectralLibrary> library = makeLibrary();
            EXPECT_EQ(library->ResampleToRaster(image.get(), BoxMean), answer);
            if (answer != S_OK) continue;
            Ref<IArray> samples;
            Ref<IUnknown> first;
            Ref<IDoubleArray> values;
            EXPECT_EQ(library->get_Samples(samples.out()), S_OK);
            EXPECT_EQ(samples->get_Element(0, first.out()), S_OK);
            EXPECT_EQ(first.query<ISpectralSample>()->get_ReflectanceData(values.out()), S_OK);
            // The bands at 0.5 and 0.7 are the second and fourth of the sensor, with reflectances
            // 2 and 4. As the spectrum is a straight line, a mean over equal distances on both
            // sides gives the same.
            EXPECT_EQ(numbersOf(values), (std::vector<double>{2, 4}));
        }

        Ref<IDoubleArray> covariance, mean;
        // The covariance needs no wavelengths, so it is also expected to work for the last case.
        ASSERT_EQ(makeLibrary()->ComputeCovariance(raster.get(), nullptr, covariance.out(), mean.out()), S_OK);
        // The means of (1, 2) and (3, 6) are 2 and 4, and the deviations are (-1, -2) and (1, 2).
        // Their products sum to 2, 4, 4, 8 and are divided by n - 1 = 1.
        EXPECT_EQ(numbersOf(covariance), (std::vector<double>{2, 4, 4, 8}));
        EXPECT_EQ(numbersOf(mean), (std::vector<double>{2, 4}));
        const auto cancel = create<ITrackCancel>(classes::TrackCancel);
        EXPECT_EQ(cancel->Cancel(), S_OK);
        // The arrays still hold the results from above. A cancelled run has to clear them, so that
        // they can't be taken for its own.
        EXPECT_EQ(makeLibrary()->ComputeCovariance(raster.get(), cancel.get(), covariance.out(), mean.out()), E_ABORT);
        EXPECT_FALSE(covariance || mean);
        VARIANT noData;
        EXPECT_EQ(raster.query<IRasterProps>()->get_NoDataValue(&noData), S_OK);
        EXPECT_EQ(noData.vt, VT_EMPTY) << "measuring a raster changes nothing of it";
    }
    std::filesystem::remove_all(folder);
}

}  // namespace
}  // namespace vexa
