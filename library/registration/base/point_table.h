// The rows of tables of points (registration_tables.h): what images see of tie points, and what an adjustment tells
// about them.
//
//     PointTable points(table);
//     TableChange change(points);
//     const int32_t id = nextPointID(points.table());
//     points.insert({.image = 7, .point = id, .place = ground, .v1 = image.x, .v2 = image.y});
//     change.commit();
//
// Code that adds points in several runs asks for the next id in each run, so that no id is ever used twice.
#pragma once

#include "platform/geometry/shape.h"
#include "registration/base/records.h"

namespace vexa {

enum : int32_t { tiePoint = 1, controlPoint = 2, checkPoint = 3 };  // types; others are possible

struct PointRow {
    int32_t image = 0;  // 0: the place on the ground of a control or check point
    int32_t point = 0;
    int32_t type = tiePoint;
    int32_t status = 1;              // 0: takes no part
    WKSPointZ place{NAN, NAN, NAN};  // in the table's reference
    // Image coordinates, y up. In rows of places on the ground: the accuracies in plan and in height.
    double v1 = NAN, v2 = NAN;
    double score = NAN, scale = NAN;
    int32_t rays = 0;
    std::optional<int32_t> feature;  // id of the feature within its extraction
    std::string tag;

    bool isGround() const { return image <= 0; }
    void fields(auto& a) {
        a("ImageID", image);
        a("PointID", point);
        a("Type", type);
        a("Status", status);
        a("Shape", place);
        a("V1", v1);
        a("V2", v2);
        a("Score", score);
        a("Scale", scale);
        a("Rays", rays);
        a("FPID", feature);
        a("Tag", tag);
    }
};

struct SolutionPointRow {
    int32_t image = 0, point = 0;  // ids of -1 stand for the centre of gravity
    int32_t type = tiePoint;
    int32_t status = 1;
    WKSPointZ place{NAN, NAN, NAN};
    double residual = NAN, xResidual = NAN, yResidual = NAN;

    bool isGround() const { return image <= 0; }
    void fields(auto& a) {
        a("ImageID", image);
        a("PointID", point);
        a("Type", type);
        a("Status", status);
        a("Shape", place);
        a("Residual", residual);
        a("XResidual", xResidual);
        a("YResidual", yResidual);
    }
};

using PointTable = Records<PointRow>;
using SolutionPointTable = Records<SolutionPointRow>;

// The name of a surveyed point, which tags hold as {"label": "North"}. Empty for any other text.
std::string labelIn(const std::string& tag);

inline Query ofImage(int64_t image) { return {.where = "ImageID = " + numberText(image)}; }
inline Query ofPoint(int64_t point) { return {.where = "PointID = " + numberText(point)}; }

// An id above all that are in the table.
inline int32_t nextPointID(const Table& table) {
    Row highest;
    if (!table.search({.fields = "PointID", .orderBy = "PointID DESC"}).readNext(highest)) return 1;
    const double id = numberOf(highest.values[static_cast<size_t>(table.schema().find("PointID"))]);
    return in32Bits(std::max<int64_t>(0, static_cast<int64_t>(id)) + 1, "point id");
}

}  // namespace vexa
