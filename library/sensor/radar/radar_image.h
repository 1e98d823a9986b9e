// A radar product as an image on the map: columns and rows for places with heights, and back, in the reference that the
// transforms of hosts lead to.
#pragma once

#include <vexa/geometry.h>

#include "platform/geometry/projection.h"
#include "sensor/radar/sar_product.h"

namespace vexa {

class RadarImage {
public:
    // An unknown reference stands for degrees. Raises E_FAIL for a product that tells too little.
    RadarImage(SarProduct product, const SpatialReference& map);

    // Both ways keep the heights, which count from the ellipsoid. x is the column, y the negated row; SICD images have
    // their lines along x. Products that lie on the ellipsoid already are moved from there to the ground: their image side
    // is the map, too.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const;

    // None for a product that lies in the map: its dataset tells where.
    std::optional<Box2> imageExtent() const {
        if (product_.isGeocoded()) return std::nullopt;
        const double width = product_.columns, height = product_.rows;
        return Box2{-0.5, 0.5 - height, width - 0.5, 0.5};
    }
    const SarProduct& product() const { return product_; }
    const RangeDopplerModel& model() const { return model_; }

private:
    WKSPointZ toImage(const WKSPointZ& place, double& near) const;
    WKSPointZ toMap(const WKSPointZ& pixel, double& near) const;
    // Between two heights the place that the radar sees as far away, at the same time.
    WKSPointZ raised(const WKSPointZ& place, double from, double to, double& near) const;

    SarProduct product_;
    RangeDopplerModel model_;
    std::optional<Projection> fromDegrees_, toDegrees_;
};

}  // namespace vexa
