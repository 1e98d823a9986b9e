// The tables that an adjustment of images goes through, from their features to what it achieved. All are ordinary tables with
// ordinary fields, made in whatever workspace the caller gives; field names count without regard to letter case.
//
// Of tie points, each row is what one image sees of a point: rows with one PointID are one point on the ground. Rows with an
// ImageID of 0 tell places on the ground, of control points (Type 2) and check points (Type 3); their V1 and V2 are the
// accuracies along the ground and in height. A Status of 0 leaves a row out.
#pragma once

#include <vexa/dataset.h>
#include <vexa/ref.h>
#include <vexa/table.h>

#include "platform/tables/table.h"

#include <string>

namespace vexa {

enum class RegistrationTable {
    featurePoints,  // of each image, as one object
    tiePoints,
    solution,        // the adjusted place of each image
    solutionPoints,  // and what each point was off then
    links,
    pairCoverage,
    coverage,
    orientation,
    pairQuality,
    nativeFeatures,  // of each image, as bytes
};

// An empty name gives tables of features one of their own. E_INVALIDARG where the workspace can't hold tables.
Ref<ITable> createRegistrationTable(RegistrationTable kind, IUnknown* workspace, std::string name,
                                    ISpatialReference* reference = nullptr);

// A table, or the one with this name; null for anything else.
Ref<ITable> tableFrom(IUnknown* tableOrName);

// For a table that callers hold already, who see the field, too.
void addField(ITable* table, const Field& field);

// Whether a table has the fields that features are kept in as bytes.
bool isNativeFeatureTable(ITable* table);

}  // namespace vexa
