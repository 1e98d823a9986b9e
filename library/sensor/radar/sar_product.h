// What a radar product tells of its geometry, as plain values, and how it is read from the properties of a dataset. They
// have names that begin with "SAR_Product_"; whoever opens a product publishes them, and hosts can set them for products
// that nobody here opens.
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
    // "SLC" and "SICD" have samples along the slant range, all others along the ground.
    std::string productType, missionId;
    std::string lineTimeOrdering = "Increasing", pixelTimeOrdering = "Increasing";
    double radarFrequency = 0, inflationHeight = 0;
    double azimuthTimeInterval = -1, firstLineTime = -1, lastLineTime = -1;  // seconds since 17 November 1858
    double slantRangeTime = -1;                                              // there and back, to sample 0
    int32_t rows = -1, columns = -1;
    std::vector<double> orbitTimes;
    std::vector<Geocentric> orbitPositions, orbitVelocities;
    std::optional<Geocentric> targetPosition;
    double rangePixelSpacing = -1;
    std::vector<RangeScale::Record> conversions;
    std::optional<bool> looksRight;  // of its flight; not every product says it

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
    bool isSlant() const;  // samples lie along the slant range
    bool isCapella() const;
    // Its pixels lie on an ellipsoid already; what the orbit tells is where the terrain has moved them.
    bool isGeocoded() const { return isCapella() && !isSicd() && conversions.empty(); }
    // Lines of time: the columns of a SICD image, the rows of all others.
    int32_t lines() const { return isSicd() ? columns : rows; }
    bool isMirrored() const;  // its columns run from far to near

    // Raises E_FAIL while something is missing, or where lines and times don't agree.
    RangeDopplerScene scene() const;

    // The value of a property, named without "SAR_Product_"; null for one that isn't there.
    using Property = std::function<Json(const std::string& name)>;
    // A product that is told only in part leaves nothing behind.
    static SarProduct read(const Property& property);
};

// A time as products write it: days since 17 November 1858 as a number or its text, or a date. Raises E_FAIL for others.
double secondsOf(const Json& time);

}  // namespace vexa
