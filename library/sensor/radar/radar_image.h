// A radar product as an image on the map. Converts between pixels and places with heights, in the spatial reference of
// the transform.
#pragma once

#include <vexa/geometry.h>

#include "platform/geometry/projection.h"
#include "sensor/radar/sar_product.h"

namespace vexa {

class RadarImage {
public:
    // If `map` is unknown, places are in degrees. Raises E_FAIL for a product without enough metadata.
    RadarImage(SarProduct product, const SpatialReference& map);

    // Moves points in either direction and keeps their heights, which are above the ellipsoid. x is the column and y
    // the negated row; in SICD images x is the line. Products that are geocoded on the ellipsoid have map coordinates
    // on both sides: they are moved from their place on the ellipsoid to that on the terrain.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const;

    // The extent in pixels; empty for a geocoded product, whose dataset has the extent.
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
    // Moves a place from height `from` to height `to` along its range and Doppler: the radar sees both places at the
    // same time and distance.
    WKSPointZ atOtherHeight(const WKSPointZ& place, double from, double to, double& near) const;

    SarProduct product_;
    RangeDopplerModel model_;
    std::optional<Projection> fromDegrees_, toDegrees_;
};

}  // namespace vexa
