// The geometry of a radar product as plain values, read from dataset properties whose names begin with "SAR_Product_".
// Datasets publish these properties when they open a known product; hosts can set them for other products.
#pragma once

#include <vexa/geometry.h>

#include "platform/core/json.h"
#include "sensor/radar/range_doppler.h"

#include <functional>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>

namespace vexa {

struct SarProduct {
    // Samples of "SLC" and "SICD" products are in slant range, those of all other types in ground range.
    std::string productType, missionId;
    std::string lineTimeOrdering = "Increasing", pixelTimeOrdering = "Increasing";
    double radarFrequency = 0, inflationHeight = 0;
    double azimuthTimeInterval = -1, firstLineTime = -1, lastLineTime = -1;  // seconds since 17 November 1858
    // The two-way travel time to sample 0, in seconds.
    double slantRangeTime = -1;
    int32_t rows = -1, columns = -1;
    std::vector<double> orbitTimes;
    std::vector<Geocentric> orbitPositions, orbitVelocities;
    std::optional<Geocentric> targetPosition;
    double rangePixelSpacing = -1;
    std::vector<RangeScale::Record> conversions;
    std::optional<bool> looksRight;  // of the flight direction; not every product tells it

    void fields(auto& a) {
        const auto vectors = [&](const char* name, std::vector<Geocentric>& all) {
            std::vector<WKSPointZ> points;
            for (const Geocentric& v : all) points.push_back({v[0], v[1], v[2]});
            a(name, points);
            all.clear();
            for (const WKSPointZ& p : points) all.push_back({p.x, p.y, p.z});
        };
        a("ProductType", productType);
        a("MissionId", missionId);
        a("LineTimeOrdering", lineTimeOrdering);
        a("PixelTimeOrdering", pixelTimeOrdering);
        a("RadarFrequency", radarFrequency);
        a("InflationHeight", inflationHeight);
        a("AzimuthTimeInterval", azimuthTimeInterval);
        a("FirstLineTime", firstLineTime);
        a("LastLineTime", lastLineTime);
        a("SlantRangeTime", slantRangeTime);
        a("Rows", rows);
        a("Cols", columns);
        a("RangePixelSpacing", rangePixelSpacing);
        a("OrbitTimes", orbitTimes);
        vectors("OrbitPositions", orbitPositions);
        vectors("OrbitVelocities", orbitVelocities);
        Geocentric target = targetPosition.value_or(Geocentric());
        if ((a.reading || targetPosition) && a("TargetPosition", target)) targetPosition = target;
        a("Conversions", conversions);
        bool right = looksRight.value_or(false);
        if ((a.reading || looksRight) && a("LooksRight", right)) looksRight = right;
    }

    bool isSicd() const;
    bool isSlant() const;  // samples are in slant range
    bool isCapella() const;
    // The product is already geocoded on an ellipsoid. The orbit then serves to correct the displacement by the
    // terrain.
    bool isGeocoded() const { return isCapella() && !isSicd() && conversions.empty(); }
    // The number of lines in azimuth: columns of a SICD image, rows of all others.
    int32_t lines() const { return isSicd() ? columns : rows; }
    bool isMirrored() const;  // the columns run from far range to near range

    // Raises E_FAIL when metadata are missing or the times of the lines contradict their number.
    RangeDopplerScene scene() const;

    // Returns the value of a property by its name without "SAR_Product_"; null for a missing property.
    using Property = std::function<Json(const std::string& name)>;
    // Raises E_FAIL for incomplete metadata.
    static SarProduct fromProperties(const Property& property);
};

// Reads a time: days since 17 November 1858 as a number or text, or a date. Raises E_FAIL for anything else.
double secondsOf(const Json& time);

}  // namespace vexa
