// SARXform: the transform of radar products that have an orbit and line times, made of the metadata of their dataset.
#include "sensor/radar/radar_image.h"
#include "sensor/radar/sar_part.h"

namespace vexa {
namespace {

class SARXform final : public Object<SARXform, SarPart<SARXform, RadarImage>, StoredXform<SARXform>> {
public:
    static constexpr Guid clsid = classes::SARXform;
    static constexpr auto className = "SARXform";
    static constexpr Versions versions = Versions::from(320);
    using VersionWord = int32_t;
    using State = SarState;
    State state;

    SARXform() {
        state.reference = newReference(SpatialReference::fromCode(4326, SpatialReference::ellipsoidalHeights));
    }
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        if (!reference) return E_INVALIDARG;
        return guarded([&] {
            if (!systemOf(reference).isKnown()) fail(E_FAIL, "A radar image can't lead into an unknown reference.");
            return SarPart::putref_SpatialReference(reference);
        });
    }

    std::shared_ptr<const RadarImage> makeModel() const {
        const SarProduct product = SarProduct::fromProperties([this](const std::string& name) -> Json {
            const auto found = state.properties.find("SAR_Product_" + name);
            if (found == state.properties.end()) return {};
            const std::string& text = found->second;
            return text.starts_with('[') || text.starts_with('{') ? parseJson(text) : Json(text);
        });
        return std::make_shared<const RadarImage>(product, systemOf(state.reference.get()));
    }

protected:
    // A geocoded product is already in the map. Its pixels move only when a DEM is used.
    void moveWithHeights(vexaTransformDirection direction, std::span<WKSPointZ> points) override {
        if (usesDem() || !model()->product().isGeocoded()) SarPart::moveWithHeights(direction, points);
    }
};
REGISTER_CLASS(SARXform);

}  // namespace
}  // namespace vexa
