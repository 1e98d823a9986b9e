// SICDXform: complex radar images with a SICD record. Their map coordinates are always longitude and latitude.
#include "sensor/radar/sar_part.h"
#include "sensor/radar/sicd_model.h"

namespace vexa {
namespace {

// The part of the full SICD image that a file contains.
struct SicdImage {
    // The model knows the full image, so its pixels are counted from there. The rows and columns
    // of the file start at firstRow and firstColumn.
    SicdModel model;

    // Whole numbers lie at pixel centres, so the edges are half a pixel further out. A file of 100
    // rows and 200 columns gives x from -0.5 to 199.5 and y from -99.5 to 0.5.
    std::optional<Box2> imageExtent() const {
        return Box2{-0.5, 0.5 - static_cast<double>(model.rows()), static_cast<double>(model.columns()) - 0.5, 0.5};
    }
    // Here y is zero at the file's first row and negative below it. With firstRow 1000, y = -20 is
    // row 1020 of the full image, and the reverse gives 1000 - 1020 = -20 again.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const {
        const auto firstRow = static_cast<double>(model.firstRow()),
                   firstColumn = static_cast<double>(model.firstColumn());
        for (WKSPointZ& p : points) {
            if (direction == TransformForward) {
                const auto place = model.toGround({firstRow - p.y, firstColumn + p.x}, p.z);
                // A point that the model can't place becomes NAN but keeps its height, and the
                // loop goes on with the others.
                p = place ? WKSPointZ{place->longitude, place->latitude, p.z} : WKSPointZ{NAN, NAN, p.z};
            } else {
                const auto pixel = model.toImage(toGeocentric({p.x, p.y, p.z}));
                p = {pixel.column - firstColumn, firstRow - pixel.row, p.z};
            }
        }
    }
};

class SICDXform final : public Object<SICDXform, SarPart<SICDXform, SicdImage>, PersistedInText<SICDXform>> {
public:
    static constexpr Guid clsid = classes::SICDXform;
    static constexpr auto className = "SICDXform";
    static constexpr Versions versions = Versions::from(320);
    using VersionWord = int32_t;
    using State = SarState;
    State state;

    SICDXform() {
        state.reference = newReference(SpatialReference::fromCode(4326, SpatialReference::ellipsoidalHeights));
        state.modelName = "SICD Sensor Model";
    }
    HRESULT putref_SpatialReference(ISpatialReference* reference) override {
        // Nothing is stored: the model yields longitude and latitude whatever a host sets, so
        // another system has to be refused.
        return guarded([&] { return systemOf(reference).code() == 4326 ? S_OK : E_FAIL; });
    }
    HRESULT Transform(vexaTransformDirection direction, int32_t count, WKSPoint* points) override {
        return count < 1 ? E_INVALIDARG : SarPart::Transform(direction, count, points);
    }

    std::shared_ptr<const SicdImage> makeModel() const {
        const auto record = state.properties.find(sicdRecordKey);
        // Both conditions are tested before the XML is parsed, so a failure leaves no half-made
        // model.
        if (record == state.properties.end()) fail(E_FAIL, "The radar image has no record of its geometry.");
        if (state.requireDem && !state.dem)
            fail(E_FAIL, "The transform shall follow the ground, but has no heights of it.");
        return std::make_shared<const SicdImage>(SicdImage{SicdModel::fromXml(record->second)});
    }
};
REGISTER_CLASS(SICDXform);

}  // namespace
}  // namespace vexa
