// The tables that an adjustment of images uses, from features to results. All are ordinary tables with ordinary fields,
// made in whatever workspace the caller gives. The letter case of field names doesn't matter.
//
// In tables of tie points, each row is what one image sees of a point: rows with the same PointID are one point on the
// ground. Rows with an ImageID of 0 are places on the ground, of control points (Type 2) and check points (Type 3);
// their V1 and V2 are the accuracies in plan and in height. Rows with a Status of 0 take no part.
#pragma once

#include <vexa/dataset.h>
#include <vexa/ref.h>
#include <vexa/table.h>

#include "platform/tables/table.h"

#include <string>

namespace vexa {

enum class RegistrationTable {
    featurePoints,  // features of each image, as one object
    tiePoints,
    solution,        // the adjusted orientation of each image
    solutionPoints,  // the residuals of each point
    links,
    pairCoverage,
    coverage,
    orientation,
    pairQuality,
    nativeFeatures,  // features of each image, as bytes
};

// Tables of features without a name get one of their own. Raises E_INVALIDARG when the workspace can't hold tables.
Ref<ITable> createRegistrationTable(RegistrationTable kind, IUnknown* workspace, std::string name,
                                    ISpatialReference* reference = nullptr);

// `tableOrName` itself or the table with that name; null for anything else.
Ref<ITable> tableFrom(IUnknown* tableOrName);

// Adds a field to a table. Callers who hold the table already see the field, too.
void addField(ITable* table, const Field& field);

// Whether a table has the fields for features as bytes.
bool isNativeFeatureTable(ITable* table);

}  // namespace vexa
