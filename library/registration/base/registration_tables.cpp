/*
 * Makes the tables of an adjustment from fixed layouts, one for each kind. A kind leads to its
 * layout, which becomes a schema; the table is created from that, and its indexes follow once the
 * fields exist. The layout of native features serves a second time, to recognise such tables by
 * their fields. The remaining functions open a table from its name and add a field to one.
 */
#include "registration/base/registration_tables.h"

#include "platform/com/activation.h"
#include "platform/com/new_guid.h"
#include "platform/geometry/objects.h"
#include "platform/tables/objects.h"

#include <algorithm>
#include <vector>

namespace vexa {
namespace {

using enum FieldType;

// The layouts fill this by position, so the order of the members matters. Members left out at the
// end mean no shape, no heights and no name of its own.
struct Layout {
    std::vector<Field> fields;
    // Each must also be among `fields`, as the index is added by name to the finished table.
    std::vector<const char*> indexedFields;
    ShapeKind shape = ShapeKind::none;
    bool hasZ = false;
    const char* ownName = "";  // how the name of an unnamed table begins
};

// Every layout starts with ImageID. Records find fields by name, not by place, and skip those a
// table lacks, so a field renamed here would lose its values without any error.
Layout layoutOf(RegistrationTable kind) {
    const Field image{"ImageID", integer}, point{"PointID", integer};
    switch (kind) {
        case RegistrationTable::featurePoints:
            return {{image, {"Data", blob}, {"PointCount", integer}},
                    {"ImageID"},
                    ShapeKind::polygon,
                    false,
                    "featurepoints_"};
        // Has all fields of PointRow, whose place is the shape. Heights are needed because the
        // place has a z.
        case RegistrationTable::tiePoints:
            return {{image,
                     point,
                     {"Type", integer},
                     {"Status", integer},
                     {"Score", real},
                     {"Rays", integer},
                     {"V1", real},
                     {"V2", real},
                     {"Tag", text, 256},
                     {"FPID", integer},
                     {"Scale", real}},
                    {"ImageID", "PointID"},
                    ShapeKind::point,
                    true};
        case RegistrationTable::solution:
            return {{image, {"RMS", real}, {"QUALITY", real}, {"Data", blob}, {"TiePtNum", integer}}, {"ImageID"}};
        // Matches SolutionPointRow in the same way.
        case RegistrationTable::solutionPoints:
            return {{image,
                     point,
                     {"Type", integer},
                     {"Status", integer},
                     {"Residual", real},
                     {"XResidual", real},
                     {"YResidual", real}},
                    {"ImageID", "PointID"},
                    ShapeKind::point,
                    true};
        case RegistrationTable::links:
            return {{image, point, {"Score", real}, {"LinkID", integer}}, {"ImageID", "LinkID"}, ShapeKind::line, true};
        // The second image is a text while the first is a number, so comparing the two takes a
        // conversion.
        case RegistrationTable::pairCoverage:
            return {{image,
                     {"ImageID2", text, 80},
                     {"ID", text, 80},
                     {"Count", integer},
                     {"PointCount", integer},
                     {"PointCoverage", real},
                     {"Multirays", integer},
                     {"Mask", integer}},
                    {"ImageID", "ID"},
                    ShapeKind::polygon};
        case RegistrationTable::coverage:
            return {{image, {"Coverage", real}, {"Count", integer}, {"Multirays", integer}},
                    {"ImageID"},
                    ShapeKind::polygon};
        // Has 17 fields: two at first, then six numbers, the camera and eight more numbers.
        case RegistrationTable::orientation: {
            Layout layout{{image, {"StripID", integer}}, {"ImageID"}, ShapeKind::line};
            for (const char* name : {"Kappa", "Omega", "Phi", "PerspectiveX", "PerspectiveY", "PerspectiveZ"})
                layout.fields.push_back({name, real});
            layout.fields.push_back({"CameraID", text});
            for (const char* name : {"K0", "K1", "K2", "P0", "P1", "PrincipalX", "PrincipalY", "FocalLength"})
                layout.fields.push_back({name, real});
            return layout;
        }
        // A positive 32-bit id has at most ten digits, as 2147483647 does, so it just fits in
        // ImageID2. Two of them with the point take 21 of the 24 characters of ID.
        case RegistrationTable::pairQuality:
            return {{image,
                     {"ImageID2", text, 10},
                     {"ID", text, 24},  // two ids with a point between them
                     {"PointCount", integer},
                     {"BlunderCount", integer},
                     {"BHR", real},
                     {"ViewAngle", real},
                     {"MaximumGSD", real},
                     {"MosaicMeanError", real},
                     {"MosaicRMSE", real},
                     {"EpipolarDistanceRMSE", real}},
                    {"ID"}};
        // Has no shape, and so no reference either. Names made for it start with a letter even
        // where the GUID starts with a digit.
        case RegistrationTable::nativeFeatures:
            return {{image, {"ImageWidth", integer}, {"ImageHeight", integer}, {"Data", blob}, {"PointCount", integer}},
                    {"ImageID"},
                    ShapeKind::none,
                    false,
                    "s"};
    }
    // Reached only by a number that is none of the enum's values.
    fail(E_INVALIDARG);
}

// Turns a GUID such as {3F2504E0-4F89-...} into 3f2504e0_4f89_... behind the prefix: without
// braces and hyphens, which a plain table name can't have in SQL.
std::string ownName(std::string name) {
    for (const char letter : toText(newGuid()))
        if (letter != '{' && letter != '}') name += letter == '-' ? '_' : static_cast<char>(std::tolower(letter));
    return name;
}

}  // namespace

Ref<ITable> createRegistrationTable(RegistrationTable kind, IUnknown* workspace, std::string name,
                                    ISpatialReference* reference) {
    // Asked before anything is created, so an unsuitable workspace is left as it was.
    const auto home = queryAs<IFeatureWorkspace>(workspace);
    if (!home) fail(E_INVALIDARG, "This workspace can't hold tables.");
    const Layout layout = layoutOf(kind);
    // Only the two kinds of feature tables have a prefix. For the others an empty name goes on to
    // CreateTable as it is.
    if (name.empty() && *layout.ownName) name = ownName(layout.ownName);
    TableSchema schema{.fields = layout.fields, .shapeName = "SHAPE", .shape = layout.shape, .hasZ = layout.hasZ};
    // A reference given for a kind without shapes is ignored.
    if (layout.shape != ShapeKind::none) schema.reference = systemOf(reference);
    Ref<ITable> table;
    check(home->CreateTable(Bstr(name), newFields(schema).get(), table.out()));
    for (const char* field : layout.indexedFields) check(table->AddIndex(Bstr(field)));
    return table;
}

Ref<ITable> tableFrom(IUnknown* tableOrName) {
    Ref<IUnknown> found(tableOrName);
    // An object that is a table already isn't opened, even if it is a name as well. `name` holds
    // its own reference, so the object survives while `found` is overwritten with what it opens.
    if (const auto name = found.query<IName>(); name && !found.query<ITable>()) check(name->Open(found.out()));
    return found.query<ITable>();
}

// A field object comes out of a whole set of fields, made for this one. It is looked up by name,
// so its place in the set doesn't matter.
void addField(ITable* table, const Field& field) {
    const auto fields = newFields({.fields = {field}});
    int32_t place = -1;
    Ref<IField> made;
    check(fields->FindField(Bstr(field.name), &place));
    check(fields->get_Field(place, made.out()));
    check(table->AddField(made.get()));
}

// Name and type must both fit, while further fields and a shape do no harm. A table of the kind
// `featurePoints` fails, as it has no ImageWidth.
bool isNativeFeatureTable(ITable* table) {
    Ref<IFields> fields;
    check(table->get_Fields(fields.out()));
    const TableSchema schema = schemaOf(fields.get());
    return std::ranges::all_of(layoutOf(RegistrationTable::nativeFeatures).fields, [&](const Field& wanted) {
        const int place = schema.find(wanted.name);
        return place >= 0 && schema.fields[static_cast<size_t>(place)].type == wanted.type;
    });
}

}  // namespace vexa
