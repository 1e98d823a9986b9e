// Uses spectral libraries like a host, with small folders that have the layout of the published ones.
#include <vexa/ref.h>
#include <vexa/text_forms.h>

#include "platform/com/activation.h"
#include "platform/com/new_guid.h"
#include "platform/core/containers.h"
#include "platform/core/file.h"
#include "platform/raster_store/test_folder.h"
#include "spectral/spectral_objects.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <filesystem>

namespace vexa {
namespace {

using SpectralLibraries = TestFolder;

Ref<ISpectralLibrary> newLibrary() { return create<ISpectralLibrary>(classes::SpectralLibrary); }

// Takes the values out of the objects, so the result is a snapshot that tests can compare with the
// library after a later operation.
std::vector<Spectrum> samplesOf(const Ref<ISpectralLibrary>& library) {
    Ref<IArray> array;
    check(library->get_Samples(array.out()));
    std::vector<Spectrum> values;
    for (const auto& sample : objectsOf<ISpectralSample>(array.get())) values.push_back(valueOf(sample.get()));
    return values;
}
std::vector<BandSet> sensorsOf(const Ref<ISpectralLibrary>& library) {
    Ref<IArray> array;
    check(library->get_Sensors(array.out()));
    std::vector<BandSet> values;
    for (const auto& sensor : objectsOf<ISpectralSensor>(array.get())) values.push_back(valueOf(sensor.get()));
    return values;
}
std::string sourceOf(const Ref<ISpectralLibrary>& library) {
    Bstr source;
    check(library->get_Source(source.out()));
    return source.str();
}

// Records of two spectrometers, one of them named by its model family only, and a record without a band set.
void writeChapters(const std::filesystem::path& root) {
    const std::filesystem::path minerals = root / "ChapterM_Minerals", plants = root / "ChapterV_Vegetation";
    const auto write = [](const std::filesystem::path& path, const char* text) { replaceFile(path.string(), text); };
    makeFolders(minerals.string());
    makeFolders(plants.string());
    // The band sets lie in the root, above the chapter folders that the test imports. Windows line
    // ends and the empty line at the end must not add a fourth wavelength.
    write(root / "splib07a_Wavelengths_BECK_Beckman_0.2-3.0_microns.txt",
          " splib07a Record=1: Wavelengths BECK\r\n 0.4\r\n 0.5\r\n 0.6\r\n\r\n");
    // The name tells just ASD, while the spectrum below was measured with ASDNG. The two must
    // still be matched.
    write(root / "splib07a_Wavelengths_ASD_0.35-2.5_microns_2151_ch.txt",
          " splib07a Record=2: Wavelengths ASD\n 0.45\n 0.55\n 0.65\n 0.75\n");
    // No spectrum below belongs to this sensor, so it must not show up in the library.
    write(root / "S07ASTER_Wavelengths_ASTER_(3_bands)_microns.txt",
          " S07ASTER Record=3: ASTER\n 0.56\n 0.66\n 0.81\n");
    // Holds a normal value, the mark of a deleted channel and a NaN, followed by blank lines that
    // aren't values. The exponents have three digits.
    write(minerals / "splib07a_Stone_X1_BECKa_AREF.txt",
          " splib07a Record=1234: Stone X1\r\n  1.0000000e-001\r\n -1.2300000e+034\r\n  nan\r\n\r\n \r\n");
    // There is no band set for this spectrometer, so the sample is expected with the null sensor
    // id.
    write(minerals / "splib07a_Sand_NIC4b_RREF.txt", "Record=7: Sand\n0.3\n");
    write(plants / "splib07a_Grass_ASDNGa_AREF.txt", "Record=8: Grass\n.1\n.2\n.3\n.4\n");
    // Has the prefix and a measurement, but "Readme" is no spectrometer. The import has to pass
    // over such a file instead of failing.
    write(plants / "splib07a_Readme_AREF.txt", "Record=9: no spectrometer\n.1\n");
    write(plants / "notes.txt", "Record=9: none of the library's files\n");
}

// Ids are compared as well, since a saved file must keep them for the samples to find their
// sensors. NaN differs from itself, so the comparison takes two NaNs as equal.
void expectSame(const Spectrum& a, const Spectrum& b) {
    EXPECT_EQ(a.id, b.id);
    EXPECT_EQ(a.name, b.name);
    EXPECT_EQ(a.sensorId, b.sensorId);
    ASSERT_EQ(a.values.size(), b.values.size());
    EXPECT_TRUE(
        std::ranges::equal(a.values, b.values, [](double x, double y) { return x == y || (x != x && y != y); }));
}

// Follows one library through two imports, saving, opening and failed operations. Later steps
// compare with snapshots taken earlier, so their order matters.
TEST_F(SpectralLibraries, ImportsFoldersOneAfterTheOtherAndKeepsThemInAFile) {
    writeChapters(path("."));
    const Ref<ISpectralLibrary> library = newLibrary();
    const std::string minerals = path("ChapterM_Minerals");
    ASSERT_EQ(library->ImportUSGSLibrary(Bstr(minerals), VARIANT_TRUE), S_OK);
    ASSERT_EQ(sensorsOf(library).size(), 1u);  // sensors without spectra are left out

    const Guid beckman = sensorsOf(library)[0].id;
    const std::vector<Spectrum> first = samplesOf(library);
    ASSERT_EQ(first.size(), 2u);
    // Sand comes before Stone although its file was written later, so the test relies on the order
    // of the names.
    EXPECT_EQ(first[0].name, "Sand NIC4b RREF");
    EXPECT_EQ(first[0].sensorId, Guid());
    EXPECT_EQ(first[1].name, "Stone X1 BECKa AREF");
    EXPECT_EQ(first[1].sensorId, beckman);
    ASSERT_EQ(first[1].values.size(), 3u);
    // The deleted channel keeps its mark and its place, so that the values still line up with the
    // three wavelengths.
    EXPECT_EQ(first[1].values[1], deletedChannel);
    EXPECT_TRUE(std::isnan(first[1].values[2]));
    const std::map<std::string, std::string> about = first[1].characteristics;
    // The whole map is compared, so an additional characteristic fails the test too. BECKa is
    // split into the spectrometer BECK and the purity a, and the record number is what stands
    // between the equals sign and the colon.
    const std::map<std::string, std::string> expected{{"Source", minerals + "/splib07a_Stone_X1_BECKa_AREF.txt"},
                                                      {"FilePrefix", "splib07a_"},
                                                      {"SpectralType", "0"},
                                                      {"Chapter", "1"},
                                                      {"Spectrometer", "BECK"},
                                                      {"SpectralPurity", "a"},
                                                      {"MeasurementType", "AREF"},
                                                      {"Record", "1234"}};
    EXPECT_EQ(about, expected);

    // The second chapter has a sensor of its own; samples of the first one keep theirs.
    ASSERT_EQ(library->ImportUSGSLibrary(Bstr(path("ChapterV_Vegetation")), VARIANT_TRUE), S_OK);
    const std::vector<BandSet> sensors = sensorsOf(library);
    ASSERT_EQ(sensors.size(), 2u);
    EXPECT_EQ(sensors[0].id, beckman);
    EXPECT_EQ(sensors[0].name, "Beckman");
    // Three, as the empty line at the end of the file isn't counted.
    EXPECT_EQ(sensors[0].count, 3);
    EXPECT_EQ(sensors[1].name, "ASD");
    EXPECT_EQ(sensors[1].maximum, 0.75);
    const std::vector<Spectrum> samples = samplesOf(library);
    // Two samples of the first chapter plus Grass. The readme and the notes add none.
    ASSERT_EQ(samples.size(), 3u);
    EXPECT_EQ(samples[1].sensorId, beckman);
    EXPECT_EQ(samples[2].sensorId, sensors[1].id);

    // The extension is in capitals to show that its case doesn't matter, while the next line
    // expects another extension to be refused.
    const std::string file = path("all.VSL");
    EXPECT_EQ(library->SaveAs(Bstr(path("all.json"))), E_FAIL);
    ASSERT_EQ(library->SaveAs(Bstr(file)), S_OK);
    const Ref<ISpectralLibrary> opened = newLibrary();
    ASSERT_EQ(opened->Open(Bstr(file)), S_OK);
    // Documents in the library's own format don't contain a source, so an opened library names the
    // file itself.
    EXPECT_EQ(sourceOf(opened), file);
    ASSERT_EQ(samplesOf(opened).size(), 3u);
    // Includes Stone, so the NaN and the deleted channel have to survive the way through the file.
    for (size_t i = 0; i < 3; ++i) expectSame(samplesOf(opened)[i], samples[i]);
    ASSERT_EQ(sensorsOf(opened).size(), 2u);
    for (size_t i = 0; i < 2; ++i) {
        EXPECT_EQ(sensorsOf(opened)[i].id, sensors[i].id);
        EXPECT_EQ(sensorsOf(opened)[i].wavelengths, sensors[i].wavelengths);
    }

    // An invalid document changes nothing.
    std::string text = readFile(file);
    // Turns the last "ScaleFactor" into "ShadeFactor". Damaging the last one lets the reader get
    // through earlier entries before it fails, which is when a partly filled library could show.
    text.replace(text.rfind("ScaleFactor"), 5, "Shade");
    replaceFile(file, text);
    EXPECT_EQ(opened->Open(Bstr(file)), E_FAIL);
    EXPECT_EQ(opened->Open(Bstr("none.vsl")), E_FAIL);
    EXPECT_EQ(opened->ImportUSGSLibrary(Bstr(path("nowhere")), VARIANT_TRUE), E_FAIL);
    EXPECT_EQ(samplesOf(opened).size(), 3u);
    EXPECT_EQ(sensorsOf(opened).size(), 2u);
    EXPECT_EQ(sourceOf(opened), file);
}

// Compares the text of whole documents, so the order of the members is tested along with their
// values.
TEST_F(SpectralLibraries, TellsWhereItCameFromUnlessItIsToBeAFileOfItsOwn) {
    const Ref<ISpectralLibrary> library = newLibrary();
    const auto document = [&](IPropertySet* options) {
        const auto json = create<IJSONObject>(classes::JSONObject);
        check(library.query<IJSONObjectSerialize>()->SerializeJSONObject(options, json.get()));
        Bstr text;
        check(json->ToString(text.out()));
        return text.str();
    };
    EXPECT_EQ(document(nullptr),
              R"({"Source":"","FileType":"VEXA Spectral Library","Version":"","Sensors":[],"Samples":[]})");
    const std::string empty = path("empty");
    makeFolders(empty);
    // Even a folder without records sets the source, the type and the version.
    ASSERT_EQ(library->ImportUSGSLibrary(Bstr(empty), VARIANT_TRUE), S_OK);
    EXPECT_EQ(document(nullptr),
              R"({"Source":")" + empty +
                  R"(","FileType":"USGS Spectral Library","Version":"7.0","Sensors":[],"Samples":[]})");
    const Ref<IPropertySet> own = newPropertySet();
    setProperty(own.get(), "IsVSLFormatted", true);
    // The library still has the USGS type and the folder as its source, but the option overrides
    // the one and leaves out the other.
    EXPECT_EQ(document(own.get()), R"({"FileType":"VEXA Spectral Library","Version":"1.0","Sensors":[],"Samples":[]})");
}

// Mixes samples of two sensors in different units with one whose sensor is missing, to show that
// an operation applies to the whole library or has no effect.
TEST_F(SpectralLibraries, TurnsAllItsSpectraOrNone) {
    const Ref<ISpectralLibrary> library = newLibrary();
    const Guid fine = newGuid(), coarse = newGuid(), target = newGuid();
    // Adding the same object twice must fail, as its id is already in the library. The sample is
    // returned so that the test can get at its id.
    const auto add = [&](const char* name, const Guid& sensor, std::vector<double> values) {
        const Ref<ISpectralSample> sample = newSample({{newGuid(), name, {}}, sensor, std::move(values)});
        EXPECT_EQ(library->AddSample(sample.get()), S_OK);
        EXPECT_EQ(library->AddSample(sample.get()), E_FAIL);
        return sample;
    };
    const Ref<IDoubleArray> centres = newDoubleArray(std::vector<double>{500, 600});
    const auto resample = [&] {
        return library->ResampleToWavelengths(centres.get(), Nanometers, &target, Bstr("two"), BoxMean);
    };
    EXPECT_EQ(resample(), E_FAIL);  // there is no sensor
    // The wavelengths 0.45 to 0.65 are in the default unit and correspond to 450 to 650
    // nanometres, so resampling to 500 and 600 has to convert them.
    check(library->AddSensor(newSensor({{fine, "fine", {}}, {0.45, 0.5, 0.55, 0.6, 0.65}}).get()));
    check(library->AddSensor(newSensor({{coarse, "coarse", {}}, {500, 600}, Nanometers}).get()));
    add("a", fine, {1, 2, 3, 4, 5});
    add("b", coarse, {7, 8});
    // The id of sample "a". A successful operation would replace it by a new one, so finding it
    // again shows that nothing changed.
    const Guid stray = samplesOf(library)[0].id;
    // No sensor has the new id that "c" refers to. The samples "a" and "b" come before it and are
    // worked on before the failure.
    const Guid lost = [&] { return valueOf(add("c", newGuid(), {7, 8}).get()).id; }();

    EXPECT_EQ(resample(), E_FAIL);  // the last sample's sensor is missing
    EXPECT_EQ(library->RemoveContinuum(), E_FAIL);
    EXPECT_EQ(samplesOf(library)[0].id, stray);
    EXPECT_EQ(library->RemoveSample(&lost), S_OK);
    EXPECT_EQ(library->RemoveSample(&lost), E_FAIL);

    ASSERT_EQ(library->RemoveContinuum(), S_OK);
    const std::vector<Spectrum> removed = samplesOf(library);
    // With two values the continuum goes through both of them, so dividing 7 and 8 by it gives 1
    // and 1.
    EXPECT_EQ(removed[1].values, (std::vector<double>{1, 1}));
    add("d", coarse, {3, 4});
    ASSERT_EQ(library->RemoveContinuum(), S_OK);  // only of the new sample
    // The unchanged id shows that the second call left this sample's object alone.
    EXPECT_EQ(samplesOf(library)[1].id, removed[1].id);
    EXPECT_EQ(samplesOf(library)[2].values, (std::vector<double>{1, 1}));

    // Takes out "a", which leaves "b" and "d". The new sample "e" therefore has index 2 below.
    check(library->RemoveSample(&removed[0].id));
    add("e", fine, {1, 2, 3, 4, 5});
    ASSERT_EQ(resample(), S_OK);
    const std::vector<Spectrum> turned = samplesOf(library);
    EXPECT_EQ(turned[2].name, "e");
    EXPECT_EQ(turned[2].sensorId, target);
    // The values 1, 2, 3 lie at 450 to 550 nanometres and have the mean 2; 3, 4, 5 lie at 550 to
    // 650 and have the mean 4.
    EXPECT_EQ(turned[2].values, (std::vector<double>{2, 4}));
    ASSERT_EQ(sensorsOf(library).size(), 1u);
    EXPECT_EQ(sensorsOf(library)[0].wavelengths, (std::vector<double>{500, 600}));
}

// Gives the values as they would lie in a file of type T. It reverses the bytes for big-endian
// output and so expects to run on a little-endian machine.
template<class T> std::string rawBytes(std::initializer_list<double> values, bool bigEndian) {
    std::string bytes;
    for (double value : values) {
        const T number = static_cast<T>(value);
        char own[sizeof(T)];
        std::memcpy(own, &number, sizeof(T));
        if (bigEndian) std::reverse(own, own + sizeof(T));
        bytes.append(own, sizeof(T));
    }
    return bytes;
}

TEST_F(SpectralLibraries, ReadsEnviLibraries) {
    // Two spectra of three values, one after the other. 300 needs both bytes of a 16-bit number:
    // it is 0x012C, and in the wrong byte order it would read as 11265.
    const auto spectra = {0.0, 1.0, 300.0, -4.0, 5.0, 6.0};
    // The type text is put into the header right after "data type = " and brings a further header
    // line with it. The third case has three bytes to skip before the data and no unit, for which
    // nanometres are expected.
    const struct {
        const char* type;
        std::string bytes, unit;
        int32_t units;
    } cases[] = {{"4\nbyte order = 0", rawBytes<float>(spectra, false), "wavelength units = Nanometers", Nanometers},
                 {"2\nbyte order = 1", rawBytes<int16_t>(spectra, true), "Wavelength Units = Micrometers", Micrometers},
                 {"5\nheader offset = 3", "abc" + rawBytes<double>(spectra, false), "", Nanometers}};
    for (const auto& [type, bytes, unit, units] : cases) {
        SCOPED_TRACE(type);
        const std::string file = path("some.sli");
        // The description contains a line that looks like a field but must not be read as one.
        // Extra blanks, lists over several lines and a Latin-1 character are there to be coped
        // with as well.
        const std::string header =
            "ENVI\ndescription = {\n a = b}\nsamples = 3\nlines   = 2\nbands = 1\ndata type = " + std::string(type) +
            "\n" + unit + "\nspectra names = {Stone,\n Gr\xFCn }\nwavelength = {\n 400, 500.5,\n 600}\n";
        // The header of the previous case would otherwise still be there, and the import without a
        // header would succeed.
        removeFile(path("some.hdr"));
        replaceFile(file, bytes);
        const Ref<ISpectralLibrary> library = newLibrary();
        EXPECT_EQ(library->ImportENVILibrary(Bstr(file)), E_FAIL);  // the header is missing
        replaceFile(path("some.hdr"), header);
        ASSERT_EQ(library->ImportENVILibrary(Bstr(file)), S_OK);
        const std::vector<Spectrum> samples = samplesOf(library);
        ASSERT_EQ(samples.size(), 2u);
        EXPECT_EQ(samples[0].name, "Stone");
        EXPECT_EQ(samples[1].name, "Gr\u00FCn");  // the header is in Latin-1
        EXPECT_EQ(samples[0].values, (std::vector<double>{0, 1, 300}));
        EXPECT_EQ(samples[1].values, (std::vector<double>{-4, 5, 6}));
        const BandSet sensor = sensorsOf(library)[0];
        EXPECT_EQ(sensor.wavelengths, (std::vector<double>{400, 500.5, 600}));
        EXPECT_EQ(sensor.units, units);
        EXPECT_EQ(samples[1].sensorId, sensor.id);

        // One byte less than the header calls for. The import must fail and leave the library with
        // the one sensor it had.
        replaceFile(file, bytes.substr(1));
        EXPECT_EQ(library->ImportENVILibrary(Bstr(file)), E_FAIL);
        EXPECT_EQ(sensorsOf(library).size(), 1u);
    }
}

}  // namespace
}  // namespace vexa
