/*
 * Fills a spectral library from USGS folders, ENVI files and JSON documents, writes it to JSON,
 * and transforms its spectra. Samples refer to their sensor by id: the USGS and ENVI imports
 * create new ids and hand them to the spectra, while documents bring their own. The
 * transformations look up the wavelengths through BandSets, then replace a sample's object by a
 * new one with a new id. Entries are held as objects, so their values are taken out with valueOf
 * and wrapped again with newSample or newSensor.
 */
#include "spectral/spectral_content.h"

#include "platform/com/error.h"
#include "platform/com/new_guid.h"
#include "spectral/continuum.h"
#include "spectral/entry_part.h"
#include "spectral/envi_library.h"
#include "spectral/spectral_objects.h"
#include "spectral/usgs_import.h"
#include "spectral/wavelengths.h"

#include <nlohmann/json.hpp>

#include <set>

namespace vexa {
namespace {

// These names are written to documents and compared when reading them, so changing one makes
// existing documents unreadable. A type without a case gets the name of the library's own format.
const char* typeName(int32_t type) {
    switch (type) {
        case USGSSpectralLibrary: return "USGS Spectral Library";
        case ENVISpectralLibrary: return "ENVI Spectral Library";
        default: return "VEXA Spectral Library";
    }
}

// The band sets of a library's sensors, with a lookup by sample.
class BandSets {
public:
    // Copies the sensors' values, so the library's list can be replaced while this object is in
    // use.
    explicit BandSets(const SpectralContent& library) {
        if (library.sensors.empty()) fail(E_FAIL, "The library has no sensor.");
        for (const auto& sensor : library.sensors) sets_.push_back(valueOf(sensor.get()));
    }
    // The index follows the order of library.sensors. A sample with the null id fails here unless
    // a sensor has that id.
    size_t indexOf(const Spectrum& spectrum) const {
        const auto found = std::ranges::find(sets_, spectrum.sensorId, &BandSet::id);
        if (found == sets_.end()) fail(E_FAIL, "The sensor of " + spectrum.name + " isn't in the library.");
        return static_cast<size_t>(found - sets_.begin());
    }
    // The wavelengths of a spectrum's values. Raises E_FAIL if their number differs, as in truncated records.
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

template<class Entry> Json entryJson(Entry* entry, IPropertySet* options) {
    const auto writer = queryAs<IJSONObjectSerialize>(entry);
    const Ref<IJSONObject> object = newJsonObject(Json::object());
    // Success codes other than S_OK, such as S_FALSE, count as failures too.
    if (!writer || writer->SerializeJSONObject(options, object.get()) != S_OK)
        fail(E_FAIL, "An entry of the library can't be written.");
    return std::move(jsonOf(object.get()));
}

}  // namespace

void addFolder(SpectralContent& library, const std::string& folder, bool values) {
    UsgsFolder folderContent = readUsgsFolder(folder, values);
    std::map<std::string, Guid> sensorOf;  // first sensor for each origin
    // Sensors already in the library go in first, and try_emplace keeps what is there. A band set
    // that comes again with another chapter therefore doesn't displace the one that samples refer
    // to.
    for (const auto& sensor : library.sensors)
        sensorOf.try_emplace(originOf(valueOf(sensor.get())), idOf(sensor.get()));
    for (BandSet& bands : folderContent.bandSets) {
        bands.id = newGuid();
        sensorOf.try_emplace(originOf(bands), bands.id);
    }
    sensorOf.erase("");
    // Gives the null id if no band set shares the spectrum's origin. Such a spectrum is imported
    // all the same.
    const auto sensorFor = [&](const Spectrum& spectrum) {
        const auto found = sensorOf.find(originOf(spectrum));
        return found == sensorOf.end() ? Guid() : found->second;
    };

    std::set<Guid> usedSensors;
    // Samples that found no sensor in an earlier import may get one from this folder. Those that
    // have one keep it.
    for (const SpectralContent::Sample& sample : library.samples) {
        Guid sensor;
        check(sample.object->get_SensorId(&sensor));
        if (sensor == Guid()) {
            sensor = sensorFor(valueOf(sample.object.get()));
            if (sensor != Guid()) check(sample.object->put_SensorId(&sensor));
        }
        usedSensors.insert(sensor);
    }
    for (Spectrum& spectrum : folderContent.spectra) {
        spectrum.id = newGuid();
        spectrum.sensorId = sensorFor(spectrum);
        // Noted before the next line moves the spectrum into its object.
        usedSensors.insert(spectrum.sensorId);
        library.samples.push_back({newSample(std::move(spectrum))});
    }
    // Leaves out band sets that no sample refers to, among them those whose origin an earlier
    // sensor already covers. If the library has no samples at all, there is nothing to choose by
    // and the folder's band sets are all kept.
    for (BandSet& bands : folderContent.bandSets)
        if (library.samples.empty() || usedSensors.contains(bands.id))
            library.sensors.push_back(newSensor(std::move(bands)));
    library.source = folder;
    library.version = "7.0";
    library.type = USGSSpectralLibrary;
}

void addEnviLibrary(SpectralContent& library, const std::string& path) {
    EnviLibrary read = readEnviLibrary(path);
    BandSet bands{{newGuid(), {}, {}}, std::move(read.wavelengths), read.units};
    bands.measure(bands.wavelengths);
    for (auto& [name, values] : read.spectra)
        library.samples.push_back({newSample({{newGuid(), std::move(name), {}}, bands.id, std::move(values)})});
    // Comes after the loop, because the samples need the id of the band set that is moved here.
    library.sensors.push_back(newSensor(std::move(bands)));
    library.type = ENVISpectralLibrary;
}

void resample(SpectralContent& library, const BandLimits& limits, int32_t units, const Guid& id, std::string name,
              int32_t method) {
    const BandSets bandSets(library);
    BandSet bands{{id, std::move(name), {}}, limits.centres, units};
    bands.measure(bands.wavelengths);
    // One for each sensor, built when its first sample comes up and reused for the others.
    std::vector<std::optional<BandResampler>> resamplers(bandSets.size());
    for (SpectralContent::Sample& sample : library.samples) {
        Spectrum spectrum = valueOf(sample.object.get());
        // A single sensor applies to all samples.
        const size_t sensor = bandSets.size() == 1 ? 0 : bandSets.indexOf(spectrum);
        const std::vector<double>& wavelengths = bandSets.wavelengthsOf(spectrum, sensor);
        std::optional<BandResampler>& resampler = resamplers[sensor];
        // The factor is needed because a sensor in micrometres may meet limits in nanometres.
        if (!resampler) resampler.emplace(wavelengths, unitFactor(bandSets[sensor].units, units), limits, method);
        // Replaces just the object, so withoutContinuum keeps its value and a later removeContinua
        // still skips the sample.
        sample.object =
            newSample({{newGuid(), std::move(spectrum.name), {}}, id, resampler->resample(spectrum.values)});
    }
    library.sensors = {newSensor(std::move(bands))};
    library.source.clear();
}

void removeContinua(SpectralContent& library) {
    const BandSets known(library);
    if (library.samples.empty()) fail(E_FAIL, "The library has no sample.");
    for (SpectralContent::Sample& sample : library.samples) {
        // Samples done by an earlier call keep their object and id.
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

void writeDocument(Json& document, const SpectralContent& library, IPropertySet* options) {
    // The library's own format leaves out the source and has a fixed type and version, whatever
    // the library was imported from.
    const bool own = isOwnFormat(options);
    if (!own) document["Source"] = library.source;
    document["FileType"] = typeName(own ? int32_t{OwnSpectralLibrary} : library.type);
    document["Version"] = own ? "1.0" : library.version;
    Json sensors = Json::array(), samples = Json::array();
    for (const auto& sensor : library.sensors) sensors.push_back(entryJson(sensor.get(), options));
    for (const SpectralContent::Sample& sample : library.samples)
        samples.push_back(entryJson(sample.object.get(), options));
    document["Sensors"] = std::move(sensors);
    document["Samples"] = std::move(samples);
}

// Appends the document's entries to those already present but replaces type and version. The
// source isn't read, so the caller has to set it.
void addDocument(SpectralContent& library, const Json& document) {
    // A member of the wrong kind is treated like a missing one. The reference points into the
    // document, so nothing is copied.
    const auto member = [&](const char* name, bool (Json::*isKind)() const noexcept) -> const Json& {
        const auto found = document.find(name);
        if (found == document.end() || !((*found).*isKind)())
            fail(E_FAIL, std::string("The document has no ") + name + ".");
        return *found;
    };
    const std::string fileType = member("FileType", &Json::is_string).get<std::string>();
    // An unknown name first ends up as the own type. The check below then refuses it, because
    // typeName gives a different text for that type.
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

}  // namespace vexa
