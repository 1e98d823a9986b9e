/*
 * Implements sensors as objects around a plain BandSet and converts between the two. Storing
 * wavelengths also measures them, so that the range and count that the getters return fit the
 * list. Two further methods leave the stored value alone and just fill the caller's outputs:
 * GetKnownSensorBands looks a sensor up by name, and GetRasterBands takes the bands from the
 * properties of a raster.
 */
#include "platform/com/class_entry.h"
#include "spectral/entry_part.h"
#include "spectral/known_sensors.h"
#include "spectral/spectral_objects.h"
#include "spectral/wavelengths.h"

namespace vexa {
namespace {

class SpectralSensor final : public Object<SpectralSensor, EntryPart<ISpectralSensor, BandSet>> {
public:
    static constexpr Guid clsid = classes::SpectralSensor;
    static constexpr auto className = "SpectralSensor";

    HRESULT get_Wavelengths(IDoubleArray** wavelengths) override { return handOut(wavelengths, value.wavelengths); }
    HRESULT put_Wavelengths(IDoubleArray* wavelengths) override {
        if (!wavelengths) return E_INVALIDARG;
        return guarded([&] {
            value.wavelengths = valuesOf(wavelengths);
            // Without this, the stored range and count would still describe the previous list.
            value.measure(value.wavelengths);
        });
    }
    HRESULT get_WavelengthUnits(int32_t* units) override { return handOut(units, value.units); }
    // Sets the unit without converting: wavelengths, minimum and maximum keep their numbers, so
    // 0.4 micrometers would become 0.4 nanometers.
    HRESULT put_WavelengthUnits(int32_t units) override { return value.units = units, S_OK; }
    HRESULT get_MinWavelength(double* wavelength) override { return handOut(wavelength, value.minimum); }
    HRESULT get_MaxWavelength(double* wavelength) override { return handOut(wavelength, value.maximum); }
    HRESULT get_WavelengthCount(int32_t* count) override { return handOut(count, value.count); }

    HRESULT Initialize(const Guid* id, const char16_t* name, IDoubleArray* wavelengths, int32_t units) override {
        if (!id || !wavelengths) return E_INVALIDARG;
        return guarded([&] {
            // A null name keeps the current name, whereas id and wavelengths are required. The
            // bands are built and measured apart from `value`, so an exception on the way leaves
            // the sensor unchanged.
            BandSet bands{{*id, name ? toUtf8(name) : value.name, {}}, valuesOf(wavelengths), units};
            bands.measure(bands.wavelengths);
            value = std::move(bands);
        });
    }

    HRESULT GetKnownSensorBands(BSTR name, Guid* id, IDoubleArray** lower, IDoubleArray** upper,
                                int32_t* units) override {
        if (!id || !lower || !upper || !units) return E_INVALIDARG;
        return guarded([&] {
            *id = newGuid();  // for an unknown sensor the caller still gets a new id
            const std::optional<KnownSensor> sensor = knownSensor(bstrToUtf8(name));
            // On this path the limits and units aren't written, so a caller must look at the
            // result before using them.
            if (!sensor) return E_NOTIMPL;
            give(id, sensor->id);
            give(units, sensor->units);
            give(lower, newDoubleArray(sensor->lower));
            return give(upper, newDoubleArray(sensor->upper));
        });
    }
    HRESULT GetRasterBands(IUnknown* raster, BSTR* name, IDoubleArray** lower, IDoubleArray** upper,
                           IDoubleArray** centres, int32_t* units) override {
        if (!raster || !name || !lower || !upper || !centres || !units) return E_INVALIDARG;
        return guarded([&] {
            const RasterBandSet bands = bandsOf(raster);
            // For a raster without a sensor name, `name` isn't written and keeps what the caller
            // put there.
            if (!bands.name.empty()) give(name, bands.name);
            give(units, bands.units);
            give(lower, newDoubleArray(bands.lower));
            give(upper, newDoubleArray(bands.upper));
            return give(centres, newDoubleArray(bands.centres));
        });
    }
};
REGISTER_CLASS(SpectralSensor);

}  // namespace

Ref<ISpectralSensor> newSensor(BandSet value) {
    const Ref<SpectralSensor> sensor = make<SpectralSensor>();
    sensor->value = std::move(value);
    return sensor;
}

BandSet valueOf(ISpectralSensor* sensor) {
    BandSet value;
    Bstr name;
    Ref<IDoubleArray> wavelengths;
    Ref<IPropertySet> characteristics;
    check(sensor->get_Id(&value.id));
    check(sensor->get_Name(name.out()));
    check(sensor->get_Wavelengths(wavelengths.out()));
    check(sensor->get_WavelengthUnits(&value.units));
    // The range and count are asked for rather than measured from the list, because a sensor can
    // have a range without wavelengths.
    check(sensor->get_MinWavelength(&value.minimum));
    check(sensor->get_MaxWavelength(&value.maximum));
    check(sensor->get_WavelengthCount(&value.count));
    check(sensor->get_Characteristics(characteristics.out()));
    value.name = name.str();
    value.wavelengths = valuesOf(wavelengths.get());
    if (characteristics) value.characteristics = textsOf(characteristics.get());
    return value;
}

}  // namespace vexa
