// What coordinates mean: a coordinate system with its datum, and how heights are counted. A value that is cheap to copy
// and never changes; PROJ stands behind it.
//
// Axes are always x (longitude, east) and y (latitude, north), whatever the authority says. An unknown reference is a
// value too: nothing can be projected into or out of it.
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

    // Codes of vertical systems that aren't told by an authority: heights above the ellipsoid.
    static constexpr int ellipsoidalHeights = 115700;
    static constexpr int unnamedHeights = -1;  // in a vertical system that no registry knows

    SpatialReference() = default;
    static SpatialReference fromCode(int code, int verticalCode = 0);  // raises E_INVALIDARG for an unknown code
    static SpatialReference fromText(std::string_view text);           // WKT of any generation, "EPSG:25832", PROJ text
    static SpatialReference fromPrjFile(const std::string& path);

    Kind kind() const { return definition_ ? definition_->kind : Kind::unknown; }
    bool isKnown() const { return definition_ != nullptr; }
    bool isGeographic() const { return kind() == Kind::geographic; }
    bool isProjected() const { return kind() == Kind::projected; }

    std::string name() const { return definition_ ? definition_->name : "Unknown"; }
    int code() const { return definition_ ? definition_->code : 0; }                  // 0: none
    int verticalCode() const { return definition_ ? definition_->verticalCode : 0; }  // 0: heights without a meaning
    std::string text() const { return definition_ ? definition_->text : ""; }         // WKT 2
    std::string prjText() const;                                                      // as .prj files have it

    double unitFactor() const { return definition_ ? definition_->unitFactor : 1; }  // metres or radians a unit
    double verticalUnitFactor() const { return definition_ ? definition_->verticalUnitFactor : 1; }  // metres a unit
    Ellipsoid ellipsoid() const { return definition_ ? definition_->ellipsoid : Ellipsoid(); }
    double semiMajorAxis() const { return ellipsoid().semiMajorAxis; }
    double primeMeridian() const;           // where longitude 0 lies, in degrees east of Greenwich
    std::optional<Box2> areaOfUse() const;  // in degrees; it may cross 180 (then xMin > xMax)

    SpatialReference geographic() const;  // the geographic system below a projected one
    // Some geographic systems count in grads. Whatever turns longitudes works in degrees: with this twin of theirs, and
    // with coordinates that are multiplied first. Others are their own twin.
    SpatialReference inDegrees() const;
    double degreesPerUnit() const;
    SpatialReference withVertical(int verticalCode) const;  // 0 takes the heights' meaning away

    enum Compare : unsigned { everything = 0, exceptHeights = 1 };
    // The same system, whatever it is called and in whatever order its axes are described.
    bool sameAs(const SpatialReference& other, Compare how = everything) const;
    bool operator==(const SpatialReference& other) const { return sameAs(other); }
    bool sameDatum(const SpatialReference& other) const;  // nothing shifts between the two

    // PROJ's object for the calling thread. It stays with the thread.
    PJconsts* handle() const;
    uint64_t id() const { return definition_ ? definition_->id : 0; }  // of this definition, in this process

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

// Whether heights are counted alike: the same vertical system, or none in either.
bool sameHeights(const SpatialReference& a, const SpatialReference& b);

}  // namespace vexa
