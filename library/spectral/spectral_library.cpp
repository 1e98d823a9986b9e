// The spectral library object that hosts use. Each operation works on a copy of the content, which replaces the old one
// on success, so a failed operation changes nothing.
#include <vexa/text_forms.h>

#include "platform/com/class_entry.h"
#include "platform/core/file.h"
#include "platform/core/path.h"
#include "spectral/entry_part.h"
#include "spectral/filter_weights.h"
#include "spectral/raster_moments.h"
#include "spectral/spectral_content.h"
#include "spectral/spectral_objects.h"
#include "spectral/wavelengths.h"

#include <nlohmann/json.hpp>

namespace vexa {
namespace {

// Wraps one SpectralContent for hosts. Methods check their arguments first and return an error
// code; work that may raise an error runs inside guarded or change. Imports, opening, resampling
// and continuum removal go through change, while adding and removing single entries edits the
// content directly.
class SpectralLibrary final : public Object<SpectralLibrary, ISpectralLibrary, IJSONObjectSerialize> {
public:
    static constexpr Guid clsid = classes::SpectralLibrary;
    static constexpr auto className = "SpectralLibrary";

    HRESULT get_Source(BSTR* source) override { return handOut(source, library_.source); }
    HRESULT get_LibraryType(int32_t* type) override { return handOut(type, library_.type); }
    HRESULT get_Version(BSTR* version) override { return handOut(version, library_.version); }
    // Gives S_OK and a null array if there are no sensors; see arrayOf.
    HRESULT get_Sensors(IArray** sensors) override {
        return arrayOf(sensors, library_.sensors, [](const auto& sensor) { return sensor.get(); });
    }
    HRESULT get_Samples(IArray** samples) override {
        return arrayOf(samples, library_.samples,
                       [](const SpectralContent::Sample& sample) { return sample.object.get(); });
    }

    HRESULT ImportUSGSLibrary(BSTR folder, VARIANT_BOOL readValues) override {
        if (!folder || SysStringLen(folder) == 0) return E_INVALIDARG;
        // Compares with VARIANT_FALSE because a host may pass a true value other than
        // VARIANT_TRUE, which is -1.
        return change([&](SpectralContent& next) { addFolder(next, bstrToUtf8(folder), readValues != VARIANT_FALSE); });
    }
    HRESULT ImportENVILibrary(BSTR path) override {
        if (!path) return E_INVALIDARG;
        return change([&](SpectralContent& next) { addEnviLibrary(next, bstrToUtf8(path)); });
    }

    HRESULT Open(BSTR path) override {
        if (!path || SysStringLen(path) == 0) return E_INVALIDARG;
        return change([&](SpectralContent& next) {
            // Checks the extension before the file is read. The source has to be set here, since
            // addDocument doesn't do it.
            next.source = documentPath(path);
            orFail([&] { addDocument(next, parseJson(readFile(next.source))); });
        });
    }
    HRESULT SaveAs(BSTR path) override {
        if (!path || SysStringLen(path) == 0) return E_INVALIDARG;
        return guarded([&] {
            const std::string target = documentPath(path);
            const Ref<IPropertySet> options = newPropertySet();
            // Makes writeDocument choose the library's own format. The same options go on to the
            // entries' serializers.
            setProperty(options.get(), "IsVSLFormatted", true);
            Json document = Json::object();
            writeDocument(document, library_, options.get());
            // The document is complete in memory by now, so an entry that can't be written fails
            // before the target is touched.
            orFail([&] { replaceFile(target, document.dump()); });
        });
    }
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* target) override {
        if (!target) return E_INVALIDARG;
        return guarded([&] { writeDocument(jsonOf(target), library_, options); });
    }
    // Ignores the options. The source stays what it was before, unlike in Open.
    HRESULT DeserializeJSONObject(IPropertySet*, IJSONObject* source) override {
        if (!source) return E_INVALIDARG;
        return change([&](SpectralContent& next) { addDocument(next, jsonOf(source)); });
    }

    HRESULT ResampleToSensor(ISpectralSensor* sensor, int32_t method) override {
        if (!sensor) return E_INVALIDARG;
        return change([&](SpectralContent& next) {
            BandSet bands = valueOf(sensor);
            // Takes over the id of the given sensor, so the resampled samples refer to the same id
            // as the host's object.
            resample(next, limitsBetween(bands.wavelengths), bands.units, bands.id, std::move(bands.name), method);
        });
    }
    HRESULT ResampleToRaster(IUnknown* raster, int32_t method) override {
        if (!raster) return E_INVALIDARG;
        return change([&](SpectralContent& next) {
            RasterBandSet bands = bandsOf(raster);
            // A raster may describe its bands by centres or by limits, but a mixture can't be
            // turned into one set of limits. If it tells neither, limitsOf fails on the empty
            // list.
            if (!bands.centres.empty() && !bands.lower.empty())
                fail(E_FAIL, "Only some of the raster's bands tell their limits.");
            // Centres alone have their limits derived by limitsBetween. A raster has no sensor id
            // to take over, so a new one is made.
            resample(next, bands.centres.empty() ? limitsOf(bands.lower, bands.upper) : limitsBetween(bands.centres),
                     bands.units, newGuid(), std::move(bands.name), method);
        });
    }
    HRESULT ResampleToWavelengths(IDoubleArray* centres, int32_t units, const Guid* id, BSTR name,
                                  int32_t method) override {
        if (!centres || !id) return E_INVALIDARG;
        return change([&](SpectralContent& next) {
            resample(next, limitsBetween(valuesOf(centres)), units, *id, bstrToUtf8(name), method);
        });
    }
    HRESULT ResampleToBands(IDoubleArray* lower, IDoubleArray* upper, int32_t units, const Guid* id, BSTR name,
                            int32_t method) override {
        if (!lower || !upper || !id) return E_INVALIDARG;
        return change([&](SpectralContent& next) {
            resample(next, limitsOf(valuesOf(lower), valuesOf(upper)), units, *id, bstrToUtf8(name), method);
        });
    }
    HRESULT RemoveContinuum() override { return change(&removeContinua); }

    HRESULT AddSensor(ISpectralSensor* sensor) override {
        return add(library_.sensors, sensor, [&] { return Ref(sensor); });
    }
    // The sample starts with withoutContinuum false, so RemoveContinuum will treat it, even if it
    // came from another library where that was already done.
    HRESULT AddSample(ISpectralSample* sample) override {
        return add(library_.samples, sample, [&] { return SpectralContent::Sample{Ref(sample)}; });
    }
    // Samples that refer to the sensor keep its id. Unless another sensor has that id, looking up
    // their sensor fails afterwards.
    HRESULT RemoveSensor(const Guid* id) override { return remove(library_.sensors, id); }
    HRESULT RemoveSample(const Guid* id) override { return remove(library_.samples, id); }

    // Works on the arguments alone and doesn't touch the library. The matrix has bandCount times
    // bandCount values, and targets has bandCount values for each target.
    HRESULT ComputeFilterWeights(IDoubleArray* matrix, IDoubleArray* targets, int32_t bandCount, int32_t targetCount,
                                 int32_t method, IDoubleArray** weights, ILongArray** used) override {
        if (!matrix || !targets || !weights || !used) return E_POINTER;
        *weights = nullptr;
        *used = nullptr;
        // Methods are numbered from 0 to UnitResponse.
        if (method < 0 || method > UnitResponse) return E_NOTIMPL;
        if (bandCount < 1 || targetCount < 1) return E_INVALIDARG;
        return guarded([&] {
            const std::vector<double> numbers = valuesOf(matrix), spectra = valuesOf(targets);
            // Makes the products below 64 bits wide. With 50000 bands the square is 2500000000,
            // which doesn't fit into 32 bits.
            const int64_t bands = bandCount;
            if (std::ssize(numbers) != bands * bands || std::ssize(spectra) != bands * targetCount)
                fail(E_INVALIDARG, "The matrix or the targets haven't a value for each band.");
            const FilterWeights result = filterWeights(numbers, spectra, bandCount, method);
            // Both arrays are created before an output is set for good, so a failure here doesn't
            // leave the host with weights but no marks.
            Ref<ILongArray> marks = newLongArray(result.usedBands);
            give(weights, newDoubleArray(result.weights));
            return give(used, marks);
        });
    }
    // Covariance and mean are handed out together or not at all: the outputs start as null, and
    // both arrays exist before the first is given.
    HRESULT ComputeCovariance(IUnknown* raster, ITrackCancel* cancel, IDoubleArray** covariance,
                              IDoubleArray** mean) override {
        if (!covariance || !mean) return E_POINTER;
        *covariance = nullptr;
        *mean = nullptr;
        return guarded([&] {
            const BandMoments moments = momentsOf(raster, cancel);
            // A sample covariance divides by the count less one, so a single pixel gives no
            // result.
            if (moments.count() < 2) fail(E_FAIL, "Fewer than two pixels are valid in all bands.");
            const std::vector<double> matrix = moments.covariance();
            // Squares overflow a double from about 1.34e154 on, and the matrix would then hold
            // infinities or NaN.
            if (!std::ranges::all_of(matrix, [](double value) { return std::isfinite(value); }))
                fail(E_FAIL, "The raster's values are too large to be squared.");
            Ref<IDoubleArray> means = newDoubleArray(moments.mean());
            give(covariance, newDoubleArray(matrix));
            return give(mean, means);
        });
    }

private:
    // Runs the work on a copy of the content. If it raises an error, the assignment below isn't
    // reached and guarded returns the error's code.
    template<class Work> HRESULT change(Work&& work) {
        return guarded([&] {
            SpectralContent next = library_;
            work(next);
            library_ = std::move(next);
        });
    }

    static std::string documentPath(BSTR path) {
        std::string text = bstrToUtf8(path);
        if (!hasExtension(text, ".vsl")) fail(E_FAIL, text + " isn't named \".vsl\".");
        return text;
    }
    // Raises E_INVALIDARG for empty lists or lists of unequal length. The centre is the middle of
    // a band: limits 400 and 500 give 450.
    static BandLimits limitsOf(std::vector<double> lower, std::vector<double> upper) {
        if (lower.empty() || lower.size() != upper.size())
            fail(E_INVALIDARG, "Some bands lack a lower or an upper limit.");
        BandLimits bands{std::move(lower), std::move(upper), {}};
        for (size_t i = 0; i < bands.lower.size(); ++i) bands.centres.push_back((bands.lower[i] + bands.upper[i]) / 2);
        return bands;
    }

    // An empty list gives S_OK with a null array, so hosts must check the pointer as well as the
    // result.
    template<class Entries, class Object> HRESULT arrayOf(IArray** out, const Entries& entries, Object objectOf) {
        if (!out) return E_INVALIDARG;
        *out = nullptr;
        if (entries.empty()) return S_OK;
        return guarded([&] {
            const Ref<IArray> array = newArray();
            for (const auto& entry : entries) check(array->Add(objectOf(entry)));
            return give(out, array);
        });
    }

    // These overloads let find treat sensors and samples alike. They hide the function of the same
    // name in the namespace, hence the explicit vexa::.
    static Guid idOf(const Ref<ISpectralSensor>& sensor) { return vexa::idOf(sensor.get()); }
    static Guid idOf(const SpectralContent::Sample& sample) { return vexa::idOf(sample.object.get()); }
    template<class Entries> static auto find(Entries& entries, const Guid& id) {
        return std::ranges::find_if(entries, [&](const auto& entry) { return idOf(entry) == id; });
    }
    // A null entry and an entry with the null id are both refused with E_INVALIDARG, and an id
    // already in the list with E_FAIL. The library keeps a reference to the host's object rather
    // than a copy, and make runs only after these checks.
    template<class Entries, class I, class Make> HRESULT add(Entries& entries, I* entry, Make&& make) {
        const Guid id = entry ? vexa::idOf(entry) : Guid();
        if (id == Guid()) return E_INVALIDARG;
        if (find(entries, id) != entries.end()) return E_FAIL;
        return guarded([&] { entries.push_back(make()); });
    }
    // Erasing keeps the order of the remaining entries, which hosts see in the arrays.
    template<class Entries> static HRESULT remove(Entries& entries, const Guid* id) {
        if (!id || *id == Guid()) return E_INVALIDARG;
        const auto found = find(entries, *id);
        if (found == entries.end()) return E_FAIL;
        entries.erase(found);
        return S_OK;
    }

    SpectralContent library_;
};
REGISTER_CLASS(SpectralLibrary);

}  // namespace
}  // namespace vexa
