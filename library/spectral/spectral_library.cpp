// A library of spectra as hosts hold it. Every operation that changes it works on a copy of its lists, which takes their
// place at the end: what fails half way leaves the library as it was.
#include <vexa/text_forms.h>

#include "platform/com/class_entry.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "spectral/band_resampler.h"
#include "spectral/continuum.h"
#include "spectral/entry_part.h"
#include "spectral/envi_library.h"
#include "spectral/filter_weights.h"
#include "spectral/raster_moments.h"
#include "spectral/spectral_objects.h"
#include "spectral/usgs_import.h"
#include "spectral/wavelengths.h"

#include <nlohmann/json.hpp>

#include <set>

namespace vexa {
namespace {

struct Sample {
    Ref<ISpectralSample> object;
    bool withoutContinuum = false;  // it was removed here
};

struct Library {
    std::string source, version;
    int32_t type = OwnSpectralLibrary;
    std::vector<Ref<ISpectralSensor>> sensors;
    std::vector<Sample> samples;
};

const char* typeName(int32_t type) {
    switch (type) {
        case USGSSpectralLibrary: return "USGS Spectral Library";
        case ENVISpectralLibrary: return "ENVI Spectral Library";
        default: return "VEXA Spectral Library";
    }
}

void addFolder(Library& library, const std::string& folder, bool values) {
    UsgsFolder read = readUsgsFolder(folder, values);
    std::map<std::string, Guid> sensorOf;  // by origin; the first of several
    for (const auto& sensor : library.sensors)
        sensorOf.try_emplace(originOf(valueOf(sensor.get())), idOf(sensor.get()));
    for (BandSet& bands : read.bandSets) {
        bands.id = newGuid();
        sensorOf.try_emplace(originOf(bands), bands.id);
    }
    sensorOf.erase("");
    const auto sensorFor = [&](const Spectrum& spectrum) {
        const auto found = sensorOf.find(originOf(spectrum));
        return found == sensorOf.end() ? Guid() : found->second;
    };

    std::set<Guid> used;
    for (const Sample& sample : library.samples) {
        Guid sensor;
        check(sample.object->get_SensorId(&sensor));
        if (sensor == Guid()) {
            sensor = sensorFor(valueOf(sample.object.get()));
            if (sensor != Guid()) check(sample.object->put_SensorId(&sensor));
        }
        used.insert(sensor);
    }
    for (Spectrum& spectrum : read.spectra) {
        spectrum.id = newGuid();
        spectrum.sensorId = sensorFor(spectrum);
        used.insert(spectrum.sensorId);
        library.samples.push_back({newSample(std::move(spectrum))});
    }
    for (BandSet& bands : read.bandSets)
        if (library.samples.empty() || used.contains(bands.id)) library.sensors.push_back(newSensor(std::move(bands)));
    library.source = folder;
    library.version = "7.0";
    library.type = USGSSpectralLibrary;
}

void addEnviLibrary(Library& library, const std::string& path) {
    EnviLibrary read = readEnviLibrary(path);
    BandSet bands{{newGuid(), {}, {}}, std::move(read.wavelengths), read.units};
    bands.measure(bands.wavelengths);
    for (auto& [name, values] : read.spectra)
        library.samples.push_back({newSample({{newGuid(), std::move(name), {}}, bands.id, std::move(values)})});
    library.sensors.push_back(newSensor(std::move(bands)));
    library.type = ENVISpectralLibrary;
}

// The band sets of a library's sensors, to find those of its samples.
class BandSets {
public:
    explicit BandSets(const Library& library) {
        if (library.sensors.empty()) fail(E_FAIL, "The library has no sensor.");
        for (const auto& sensor : library.sensors) sets_.push_back(valueOf(sensor.get()));
    }
    size_t indexOf(const Spectrum& spectrum) const {
        const auto found = std::ranges::find(sets_, spectrum.sensorId, &BandSet::id);
        if (found == sets_.end()) fail(E_FAIL, "The sensor of " + spectrum.name + " isn't in the library.");
        return static_cast<size_t>(found - sets_.begin());
    }
    // Records that were cut off are found here: whoever has thousands of them needs the name.
    const std::vector<double>& wavelengthsOf(const Spectrum& spectrum, size_t sensor) const {
        const std::vector<double>& wavelengths = sets_[sensor].wavelengths;
        if (spectrum.values.size() != wavelengths.size())
            fail(E_FAIL, spectrum.name + " hasn't as many values as its sensor has bands.");
        return wavelengths;
    }
    size_t size() const { return sets_.size(); }
    const BandSet& operator[](size_t i) const { return sets_[i]; }

private:
    std::vector<BandSet> sets_;
};

void resample(Library& library, const BandLimits& limits, int32_t units, const Guid& id, std::string name,
              int32_t method) {
    const BandSets known(library);
    BandSet bands{{id, std::move(name), {}}, limits.centres, units};
    bands.measure(bands.wavelengths);
    std::vector<std::optional<BandResampler>> resamplers(known.size());
    for (Sample& sample : library.samples) {
        Spectrum spectrum = valueOf(sample.object.get());
        const size_t sensor = known.size() == 1 ? 0 : known.indexOf(spectrum);  // a single one serves all
        const std::vector<double>& wavelengths = known.wavelengthsOf(spectrum, sensor);
        std::optional<BandResampler>& resampler = resamplers[sensor];
        if (!resampler) resampler.emplace(wavelengths, unitFactor(known[sensor].units, units), limits, method);
        sample.object =
            newSample({{newGuid(), std::move(spectrum.name), {}}, id, resampler->resample(spectrum.values)});
    }
    library.sensors = {newSensor(std::move(bands))};
    library.source.clear();
}

void removeContinua(Library& library) {
    const BandSets known(library);
    if (library.samples.empty()) fail(E_FAIL, "The library has no sample.");
    for (Sample& sample : library.samples) {
        if (sample.withoutContinuum) continue;
        Spectrum spectrum = valueOf(sample.object.get());
        const std::vector<double>& wavelengths = known.wavelengthsOf(spectrum, known.indexOf(spectrum));
        if (wavelengths.size() < 2) fail(E_FAIL, spectrum.name + " has fewer than two values.");
        sample = {newSample({{newGuid(), std::move(spectrum.name), {}},
                             spectrum.sensorId,
                             removeContinuum(spectrum.values, wavelengths)}),
                  true};
        library.source.clear();
    }
}

template<class Entry> Json entryJson(Entry* entry, IPropertySet* options) {
    const auto writer = queryAs<IJSONObjectSerialize>(entry);
    const Ref<IJSONObject> object = newJsonObject(Json::object());
    if (!writer || writer->SerializeJSONObject(options, object.get()) != S_OK)
        fail(E_FAIL, "An entry of the library can't be written.");
    return std::move(jsonOf(object.get()));
}

void writeDocument(Json& document, const Library& library, IPropertySet* options) {
    const bool own = isOwnFormat(options);
    if (!own) document["Source"] = library.source;
    document["FileType"] = typeName(own ? int32_t{OwnSpectralLibrary} : library.type);
    document["Version"] = own ? "1.0" : library.version;
    Json sensors = Json::array(), samples = Json::array();
    for (const auto& sensor : library.sensors) sensors.push_back(entryJson(sensor.get(), options));
    for (const Sample& sample : library.samples) samples.push_back(entryJson(sample.object.get(), options));
    document["Sensors"] = std::move(sensors);
    document["Samples"] = std::move(samples);
}

void addDocument(Library& library, const Json& document) {
    const auto member = [&](const char* name, bool (Json::*isKind)() const noexcept) -> const Json& {
        const auto found = document.find(name);
        if (found == document.end() || !((*found).*isKind)())
            fail(E_FAIL, std::string("The document has no ") + name + ".");
        return *found;
    };
    const std::string fileType = member("FileType", &Json::is_string).get<std::string>();
    library.type = fileType == typeName(USGSSpectralLibrary)   ? USGSSpectralLibrary
                   : fileType == typeName(ENVISpectralLibrary) ? ENVISpectralLibrary
                                                               : OwnSpectralLibrary;
    if (fileType != typeName(library.type)) fail(E_FAIL, "The document is no spectral library but: " + fileType + ".");
    library.version = member("Version", &Json::is_string).get<std::string>();
    for (const Json& sensor : member("Sensors", &Json::is_array)) {
        BandSet bands;
        readEntry(sensor, bands);
        library.sensors.push_back(newSensor(std::move(bands)));
    }
    for (const Json& sample : member("Samples", &Json::is_array)) {
        Spectrum spectrum;
        readEntry(sample, spectrum);
        library.samples.push_back({newSample(std::move(spectrum))});
    }
}

class SpectralLibrary final : public Object<SpectralLibrary, ISpectralLibrary, IJSONObjectSerialize> {
public:
    static constexpr Guid clsid = classes::SpectralLibrary;
    static constexpr auto className = "SpectralLibrary";

    HRESULT get_Source(BSTR* source) override { return handOut(source, library_.source); }
    HRESULT get_LibraryType(int32_t* type) override { return handOut(type, library_.type); }
    HRESULT get_Version(BSTR* version) override { return handOut(version, library_.version); }
    HRESULT get_Sensors(IArray** sensors) override {
        return listed(sensors, library_.sensors, [](const auto& sensor) { return sensor.get(); });
    }
    HRESULT get_Samples(IArray** samples) override {
        return listed(samples, library_.samples, [](const Sample& sample) { return sample.object.get(); });
    }

    HRESULT ImportUSGSLibrary(BSTR folder, VARIANT_BOOL readValues) override {
        if (!folder || SysStringLen(folder) == 0) return E_INVALIDARG;
        return change([&](Library& next) { addFolder(next, bstrToUtf8(folder), readValues != VARIANT_FALSE); });
    }
    HRESULT ImportENVILibrary(BSTR path) override {
        if (!path) return E_INVALIDARG;
        return change([&](Library& next) { addEnviLibrary(next, bstrToUtf8(path)); });
    }

    HRESULT Open(BSTR path) override {
        if (!path || SysStringLen(path) == 0) return E_INVALIDARG;
        return change([&](Library& next) {
            next.source = documentPath(path);
            addDocument(next, parseJson(readFile(next.source)));
        });
    }
    HRESULT SaveAs(BSTR path) override {
        if (!path || SysStringLen(path) == 0) return E_INVALIDARG;
        return guarded([&] {
            const std::string target = documentPath(path);
            const Ref<IPropertySet> options = newPropertySet();
            setProperty(options.get(), "IsVSLFormatted", true);
            Json document = Json::object();
            writeDocument(document, library_, options.get());
            orFail([&] { replaceFile(target, document.dump()); });
        });
    }
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* target) override {
        if (!target) return E_INVALIDARG;
        return guarded([&] { writeDocument(jsonOf(target), library_, options); });
    }
    HRESULT DeserializeJSONObject(IPropertySet*, IJSONObject* source) override {
        if (!source) return E_INVALIDARG;
        return change([&](Library& next) { addDocument(next, jsonOf(source)); });
    }

    HRESULT ResampleToSensor(ISpectralSensor* sensor, int32_t method) override {
        if (!sensor) return E_INVALIDARG;
        return change([&](Library& next) {
            BandSet bands = valueOf(sensor);
            resample(next, limitsBetween(bands.wavelengths), bands.units, bands.id, std::move(bands.name), method);
        });
    }
    HRESULT ResampleToRaster(IUnknown* raster, int32_t method) override {
        if (!raster) return E_INVALIDARG;
        return change([&](Library& next) {
            RasterBandSet bands = bandsOf(raster);
            if (!bands.centres.empty() && !bands.lower.empty())
                fail(E_FAIL, "Only some of the raster's bands tell their limits.");
            resample(next, bands.centres.empty() ? limitsOf(bands.lower, bands.upper) : limitsBetween(bands.centres),
                     bands.units, newGuid(), std::move(bands.name), method);
        });
    }
    HRESULT ResampleToWavelengths(IDoubleArray* centres, int32_t units, const Guid* id, BSTR name,
                                  int32_t method) override {
        if (!centres || !id) return E_INVALIDARG;
        return change([&](Library& next) {
            resample(next, limitsBetween(valuesOf(centres)), units, *id, bstrToUtf8(name), method);
        });
    }
    HRESULT ResampleToBands(IDoubleArray* lower, IDoubleArray* upper, int32_t units, const Guid* id, BSTR name,
                            int32_t method) override {
        if (!lower || !upper || !id) return E_INVALIDARG;
        return change([&](Library& next) {
            resample(next, limitsOf(valuesOf(lower), valuesOf(upper)), units, *id, bstrToUtf8(name), method);
        });
    }
    HRESULT RemoveContinuum() override { return change(&removeContinua); }

    HRESULT AddSensor(ISpectralSensor* sensor) override {
        return add(library_.sensors, sensor, [&] { return Ref(sensor); });
    }
    HRESULT AddSample(ISpectralSample* sample) override {
        return add(library_.samples, sample, [&] { return Sample{Ref(sample)}; });
    }
    HRESULT RemoveSensor(const Guid* id) override { return remove(library_.sensors, id); }
    HRESULT RemoveSample(const Guid* id) override { return remove(library_.samples, id); }

    HRESULT ComputeFilterWeights(IDoubleArray* matrix, IDoubleArray* targets, int32_t bandCount, int32_t targetCount,
                                 int32_t method, IDoubleArray** weights, ILongArray** used) override {
        if (!matrix || !targets || !weights || !used) return E_POINTER;
        *weights = nullptr, *used = nullptr;
        if (method < 0 || method > UnitResponse) return E_NOTIMPL;
        if (bandCount < 1 || targetCount < 1) return E_INVALIDARG;
        return guarded([&] {
            const std::vector<double> numbers = valuesOf(matrix), spectra = valuesOf(targets);
            const int64_t bands = bandCount;
            if (std::ssize(numbers) != bands * bands || std::ssize(spectra) != bands * targetCount)
                fail(E_INVALIDARG, "The matrix or the targets haven't a value for each band.");
            const FilterWeights result = filterWeights(numbers, spectra, bandCount, method);
            Ref<ILongArray> marks = newLongArray(result.used);
            give(weights, newDoubleArray(result.weights));
            return give(used, marks);
        });
    }
    HRESULT ComputeCovariance(IUnknown* raster, ITrackCancel* cancel, IDoubleArray** covariance,
                              IDoubleArray** mean) override {
        if (!covariance || !mean) return E_POINTER;
        *covariance = nullptr, *mean = nullptr;
        return guarded([&] {
            const BandMoments moments = momentsOf(raster, cancel);
            if (moments.count() < 2) fail(E_FAIL, "Fewer than two pixels are valid in all bands.");
            const std::vector<double> matrix = moments.covariance();
            if (!std::ranges::all_of(matrix, [](double value) { return std::isfinite(value); }))
                fail(E_FAIL, "The raster's values are too large to be squared.");
            Ref<IDoubleArray> means = newDoubleArray(moments.mean());
            give(covariance, newDoubleArray(matrix));
            return give(mean, means);
        });
    }

private:
    template<class Work> HRESULT change(Work&& work) {
        return guarded([&] {
            Library next = library_;
            work(next);
            library_ = std::move(next);
        });
    }

    static std::string documentPath(BSTR path) {
        std::string text = bstrToUtf8(path);
        if (!hasExtension(text, ".vsl")) fail(E_FAIL, text + " isn't named \".vsl\".");
        return text;
    }
    static BandLimits limitsOf(std::vector<double> lower, std::vector<double> upper) {
        if (lower.empty() || lower.size() != upper.size())
            fail(E_INVALIDARG, "Each band needs a lower and an upper limit.");
        BandLimits bands{std::move(lower), std::move(upper), {}};
        for (size_t i = 0; i < bands.lower.size(); ++i) bands.centres.push_back((bands.lower[i] + bands.upper[i]) / 2);
        return bands;
    }

    template<class Entries, class Object> HRESULT listed(IArray** out, const Entries& entries, Object objectOf) {
        if (!out) return E_INVALIDARG;
        *out = nullptr;
        if (entries.empty()) return S_OK;
        return guarded([&] {
            const Ref<IArray> array = newArray();
            for (const auto& entry : entries) check(array->Add(objectOf(entry)));
            return give(out, array);
        });
    }

    static Guid idOf(const Ref<ISpectralSensor>& sensor) { return vexa::idOf(sensor.get()); }
    static Guid idOf(const Sample& sample) { return vexa::idOf(sample.object.get()); }
    template<class Entries> static auto find(Entries& entries, const Guid& id) {
        return std::ranges::find_if(entries, [&](const auto& entry) { return idOf(entry) == id; });
    }
    template<class Entries, class I, class Make> HRESULT add(Entries& entries, I* entry, Make&& make) {
        const Guid id = entry ? vexa::idOf(entry) : Guid();
        if (id == Guid()) return E_INVALIDARG;
        if (find(entries, id) != entries.end()) return E_FAIL;
        return guarded([&] { entries.push_back(make()); });
    }
    template<class Entries> static HRESULT remove(Entries& entries, const Guid* id) {
        if (!id || *id == Guid()) return E_INVALIDARG;
        const auto found = find(entries, *id);
        if (found == entries.end()) return E_FAIL;
        entries.erase(found);
        return S_OK;
    }

    Library library_;
};
REGISTER_CLASS(SpectralLibrary);

}  // namespace
}  // namespace vexa
