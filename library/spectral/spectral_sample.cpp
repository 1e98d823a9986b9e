/*
 * Implements samples as objects around a plain Spectrum and converts in both directions. newSample
 * moves a value straight into an object of the local class, while valueOf reads a sample through
 * interface calls alone and so also takes samples of other classes. The setters and Initialize
 * replace a part or the whole of the same stored value that the getters hand out.
 */
#include "platform/com/class_entry.h"
#include "spectral/entry_part.h"
#include "spectral/spectral_objects.h"

namespace vexa {
namespace {

class SpectralSample final : public Object<SpectralSample, EntryPart<ISpectralSample, Spectrum>> {
public:
    static constexpr Guid clsid = classes::SpectralSample;
    static constexpr auto className = "SpectralSample";

    HRESULT get_SensorId(Guid* id) override { return handOut(id, value.sensorId); }
    HRESULT put_SensorId(const Guid* id) override { return putId(value.sensorId, id); }
    HRESULT get_ReflectanceData(IDoubleArray** values) override { return handOut(values, value.values); }
    HRESULT put_ReflectanceData(IDoubleArray* values) override {
        if (!values) return E_INVALIDARG;
        // The array is converted before the assignment starts, so a conversion that throws leaves
        // the old values in place.
        return guarded([&] { value.values = valuesOf(values); });
    }
    HRESULT get_ScaleFactor(double* factor) override { return handOut(factor, value.scaleFactor); }
    HRESULT put_ScaleFactor(double factor) override { return value.scaleFactor = factor, S_OK; }

    HRESULT Initialize(const Guid* id, const char16_t* name, const Guid* sensorId, IDoubleArray* values,
                       double scaleFactor) override {
        if (!id || !name || !sensorId || !values) return E_INVALIDARG;
        // The new Spectrum is complete before it replaces the old one, so an exception from a
        // conversion changes nothing. Its characteristics are empty, which drops those of an
        // earlier value.
        return guarded([&] { value = Spectrum{{*id, toUtf8(name), {}}, *sensorId, valuesOf(values), scaleFactor}; });
    }
};
REGISTER_CLASS(SpectralSample);

}  // namespace

Ref<ISpectralSample> newSample(Spectrum value) {
    const Ref<SpectralSample> sample = make<SpectralSample>();
    sample->value = std::move(value);
    return sample;
}

Spectrum valueOf(ISpectralSample* sample) {
    Spectrum value;
    Bstr name;
    Ref<IDoubleArray> values;
    Ref<IPropertySet> characteristics;
    check(sample->get_Id(&value.id));
    check(sample->get_Name(name.out()));
    check(sample->get_SensorId(&value.sensorId));
    check(sample->get_ReflectanceData(values.out()));
    check(sample->get_ScaleFactor(&value.scaleFactor));
    check(sample->get_Characteristics(characteristics.out()));
    value.name = name.str();
    value.values = valuesOf(values.get());
    // The call may succeed without giving a property set; the map then stays empty.
    if (characteristics) value.characteristics = textsOf(characteristics.get());
    return value;
}

}  // namespace vexa
