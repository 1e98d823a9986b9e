// The rows of orientation tables: where the camera was for each image, how it was turned, and its interior orientation.
// Angles are in degrees and belong to the film: omega and phi are near 0 when the camera looked straight down.
//
// Tables of cameras only have the interior orientation, others only the place. Missing values are NaN.
#pragma once

#include "registration/base/records.h"

#include <array>
#include <map>

namespace vexa {

struct OrientationRow {
    int32_t image = 0, strip = 0;
    double omega = NAN, phi = NAN, kappa = NAN;
    WKSPointZ centre{NAN, NAN, NAN};
    std::string camera;
    std::array<double, 5> distortion{NAN, NAN, NAN, NAN, NAN};  // K0, K1, K2, P0, P1
    double principalX = NAN, principalY = NAN, focalLength = NAN;

    void fields(auto& a) {
        a("ImageID", image);
        a("StripID", strip);
        a("Omega", omega);
        a("Phi", phi);
        a("Kappa", kappa);
        a("PerspectiveX", centre.x);
        a("PerspectiveY", centre.y);
        a("PerspectiveZ", centre.z);
        a("CameraID", camera);
        const char* names[]{"K0", "K1", "K2", "P0", "P1"};
        for (size_t i = 0; i < distortion.size(); ++i) a(names[i], distortion[i]);
        a("PrincipalX", principalX);
        a("PrincipalY", principalY);
        a("FocalLength", focalLength);
    }
};

using OrientationTable = Records<OrientationRow>;

// The first row of each image, by the image's id.
inline std::map<int32_t, OrientationRow> orientationsOf(IUnknown* table) {
    std::map<int32_t, OrientationRow> rows;
    if (!table) return rows;
    for (OrientationRow& row : OrientationTable(table, {"ImageID"}).allRecords())
        rows.emplace(row.image, std::move(row));
    return rows;
}

}  // namespace vexa
