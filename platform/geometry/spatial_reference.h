// A spatial reference: a coordinate system with its datum, and a vertical system for heights. An immutable value that
// is cheap to copy. PROJ does the work.
//
// The axis order is always x (longitude, easting), y (latitude, northing), whatever the authority defines. The unknown
// reference is a valid value, but nothing can be projected into or out of it.
#pragma once

#include "platform/geometry/geodesy.h"

#include <memory>
#include <optional>
#include <string>
#include <string_view>

struct PJconsts;

namespace vexa {

class SpatialReference {
public:
    enum class Kind { unknown, geographic, projected, geocentric, local };

    // Codes for vertical systems that have none in the registries: heights above the ellipsoid.
    static constexpr int ellipsoidalHeights = 115700;
    static constexpr int unnamedHeights = -1;  // a vertical system that isn't in any registry

    SpatialReference() = default;
    static SpatialReference fromCode(int code, int verticalCode = 0);  // raises E_INVALIDARG for an unknown code
    static SpatialReference fromText(std::string_view text);           // WKT of any generation, "EPSG:25832", PROJ text
    static SpatialReference fromPrjFile(const std::string& path);

    Kind kind() const { return definition_ ? definition_->kind : Kind::unknown; }
    bool isKnown() const { return definition_ != nullptr; }
    bool isGeographic() const { return kind() == Kind::geographic; }
    bool isProjected() const { return kind() == Kind::projected; }

    std::string name() const { return definition_ ? definition_->name : "Unknown"; }
    int code() const { return definition_ ? definition_->code : 0; }                  // 0 without a code
    int verticalCode() const { return definition_ ? definition_->verticalCode : 0; }  // 0 without a vertical system
    std::string text() const { return definition_ ? definition_->text : ""; }         // WKT 2
    std::string prjText() const;                                                      // the WKT variant of .prj files

    double unitFactor() const { return definition_ ? definition_->unitFactor : 1; }  // metres or radians per unit
    double verticalUnitFactor() const { return definition_ ? definition_->verticalUnitFactor : 1; }  // metres per unit
    Ellipsoid ellipsoid() const { return definition_ ? definition_->ellipsoid : Ellipsoid(); }
    double semiMajorAxis() const { return ellipsoid().semiMajorAxis; }
    double primeMeridian() const;           // its longitude in degrees east of Greenwich
    std::optional<Box2> areaOfUse() const;  // in degrees; xMin > xMax when it crosses 180 degrees

    SpatialReference geographic() const;  // the geographic system that a projected one is based on
    // The same system with degrees as its unit, for functions that wrap longitudes: some geographic systems use grads.
    // Multiply their coordinates by `degreesPerUnit`.
    SpatialReference inDegrees() const;
    double degreesPerUnit() const;
    SpatialReference withVertical(int verticalCode) const;  // 0 removes the vertical system

    enum Compare : unsigned { everything = 0, exceptHeights = 1 };
    // Whether it is the same system; names and the defined order of axes are ignored.
    bool sameAs(const SpatialReference& other, Compare how = everything) const;
    bool operator==(const SpatialReference& other) const { return sameAs(other); }
    bool sameDatum(const SpatialReference& other) const;  // no datum shift between the two

    // The PROJ object for the calling thread, which owns it.
    PJconsts* handle() const;
    uint64_t id() const { return definition_ ? definition_->id : 0; }  // identifies this definition within the process

private:
    struct Definition {
        uint64_t id;
        Kind kind;
        std::string text, name;
        int code = 0, verticalCode = 0;
        double unitFactor = 1, verticalUnitFactor = 1;
        Ellipsoid ellipsoid;
    };
    static SpatialReference describe(PJconsts* owned, int verticalCode);
    std::shared_ptr<const Definition> definition_;
};

// Whether both have the same vertical system, or both have none.
bool sameHeights(const SpatialReference& a, const SpatialReference& b);

}  // namespace vexa
