/*
 * Answers questions about a mosaic dataset by name. The constructor opens the dataset and gathers
 * two sets: properties_ holds a copy of the dataset's own properties together with fixed answers,
 * the cell size and the mosaic definition, and keyProperties_ holds its key properties. find looks
 * a name up in the table of answers first, which leads to a stored key, a default and a rule that
 * answerBy applies to the value. Other names are searched for in the two sets as they are. find
 * works on these sets without opening the dataset again.
 */
#include "dataset/elements/mosaic_description.h"

#include <vexa/function_raster.h>
#include <vexa/mosaic.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/path.h"
#include "platform/core/record.h"

#include <algorithm>

namespace vexa {
namespace {

using Names = std::initializer_list<const char*>;

// The name of a code, which counts from `first`.
std::string nameOf(int32_t code, int32_t first, Names names) {
    // With `first` at 1, code 2 is at place 1 and gives the second name. A code outside of the
    // list gives an empty text instead of an error.
    const int32_t place = code - first;
    return place >= 0 && place < static_cast<int32_t>(names.size()) ? names.begin()[place] : "";
}

// How an answer is derived from the dataset's value under a key.
enum class Rule { asItIs, text, number, whole, flag, allOfList, firstOfList, resampling, blendUnits };

// Links the name that callers ask for to the key in properties_ and to the rule that turns the
// stored value into the answer.
struct Answer {
    const char* name;
    Rule rule;
    const char* key;
    const char* defaultValue = nullptr;  // null: a dataset without this property raises an error
};
// One key may serve two names: "None,JPEG" under AllowedCompressions gives "None;JPEG" as the
// allowed methods and "None" as the default one. Some names equal their key and are listed for
// their rule or default, as BlendWidthUnits, where a stored 1 becomes "Pixels". Defaults are texts
// that pass through the same rule as stored values, so they must be written in the stored form and
// not as the answer.
constexpr Answer answers[] = {
    {"MaxRequestSizeX", Rule::asItIs, "MaxImageWidth"},
    {"MaxRequestSizeY", Rule::asItIs, "MaxImageHeight"},
    {"AllowedCompressionMethods", Rule::allOfList, "AllowedCompressions"},
    {"DefaultCompressionMethod", Rule::firstOfList, "AllowedCompressions"},
    {"JPEGQuality", Rule::asItIs, "DefaultCompressionQuality"},
    {"LERCTolerance", Rule::number, "DefaultCompressionTolerance", "0.01"},
    {"DefaultResamplingMethod", Rule::resampling, "DefaultResamplingMethod"},
    {"CellSizeToleranceFactor", Rule::number, "CellSizeTolerance", "0.8"},
    {"AllowedMosaicMethods", Rule::allOfList, "AllowedMosaicMethods", ""},
    {"DefaultMosaicMethod", Rule::firstOfList, "AllowedMosaicMethods", ""},
    {"BlendWidthUnits", Rule::blendUnits, "BlendWidthUnits", "1"},
    {"BlendWidth", Rule::number, "BlendWidth", "10"},
    {"ViewpointSpacingX", Rule::asItIs, "ViewpointSpacingX"},
    {"ViewpointSpacingY", Rule::asItIs, "ViewpointSpacingY"},
    {"MinimumPixelContribution", Rule::whole, "MinimumPixelContribution", "1"},
    {"RasterMetadataLevel", Rule::asItIs, "AllowedItemMetadata"},
    {"MaxRecordsReturned", Rule::asItIs, "MaxRecordCount"},
    {"AllowedFields", Rule::allOfList, "AllowedFields", ""},
    {"UseTime", Rule::flag, "UseTime", "0"},
    {"StartTimeField", Rule::text, "StartTimeFieldName", ""},
    {"EndTimeField", Rule::text, "EndTimeFieldName", ""},
    {"TimeValueFormat", Rule::text, "TimeValueFormat", ""},
    {"MaxDownloadImageCount", Rule::asItIs, "MaxDownloadImageCount"},
    {"MaxDownloadSizeLimit", Rule::whole, "MaxDownloadSizeLimit", "2048"},
    {"AllowedMensurationCapabilities", Rule::allOfList, "AllowedMensurationCapabilities", "Basic"},
    {"DefaultMensurationCapability", Rule::firstOfList, "AllowedMensurationCapabilities", "Basic"},
    {"TimeInterval", Rule::number, "TimeInterval", "0"},
    {"TimeIntervalUnits", Rule::text, "TimeIntervalUnits", ""},
    {"VerticalDimension", Rule::text, "VerticalDimension", ""},
};

Variant answerBy(Rule rule, const Variant& value) {
    switch (rule) {
        case Rule::asItIs: return value;
        case Rule::text: return value.text();
        case Rule::number: return value.as<double>();
        // The value is read as a double and the cast drops the fraction, so 1.9 becomes 1.
        case Rule::whole: return static_cast<int32_t>(value.as<double>());
        case Rule::flag: return value.as<bool>();
        case Rule::allOfList: {
            // Lists are stored with commas but answered with semicolons.
            std::string list = value.text();
            std::replace(list.begin(), list.end(), ',', ';');
            return list;
        }
        case Rule::firstOfList: {
            const std::vector<std::string> items = splitList(value.text(), ",");
            // An empty list has no first item, and front() on an empty vector would be undefined.
            return items.empty() ? std::string() : items.front();
        }
        case Rule::resampling:
            // The seven names stand for the codes 0 to 6, so their order must not change. Code 1
            // gives "Bilinear Interpolation", and 7 gives an empty text.
            return nameOf(value.as<int32_t>(), 0,
                          {"Nearest Neighbor", "Bilinear Interpolation", "Cubic Convolution", "Majority",
                           "Bilinear Interpolation Plus", "Bilinear Gauss Blur", "Bilinear GaussBlur Plus"});
        case Rule::blendUnits: return nameOf(value.as<int32_t>(), 1, {"Pixels", "Mosaic Dataset Unit"});
    }
    return {};
}

// Calls one getter of the definition and returns its value. The type follows from the getter that
// is passed, and the value starts at zero.
template<class T> T answerOf(IMosaicDefinition* definition, HRESULT (IMosaicDefinition::*get)(T*)) {
    T value{};
    check((definition->*get)(&value));
    return value;
}

void describeDefinition(IMosaicDefinition* definition, IPropertySet* properties) {
    const auto put = [&](const char* name, const Variant& value) { setProperty(properties, name, value); };
    // VARIANT_BOOL is a 16-bit integer, so it is compared here to store a real bool in the
    // property and not a number.
    const auto flag = [&](HRESULT (IMosaicDefinition::*get)(VARIANT_BOOL*)) {
        return answerOf(definition, get) != VARIANT_FALSE;
    };
    const bool ascending = flag(&IMosaicDefinition::get_Ascending);
    Bstr field;
    Variant base;
    check(definition->get_OrderField(field.out()));
    check(definition->get_OrderBaseValue(base.out()));
    put("ApplyColorCorrection", flag(&IMosaicDefinition::get_ApplyColorCorrection));
    put("SortAscending", ascending);
    put("DefaultSortingOrder", ascending ? "Ascending" : "Descending");
    put("ClipToBoundary", flag(&IMosaicDefinition::get_ClipToBoundary));
    put("ClipToFootprint", flag(&IMosaicDefinition::get_ClipToFootprint));
    put("FootprintMayContainNoData", flag(&IMosaicDefinition::get_FootprintMayContainNoData));
    put("MaxRastersPerMosaic", answerOf(definition, &IMosaicDefinition::get_MaxRasterCount));
    put("DefaultMosaicOperator", nameOf(answerOf(definition, &IMosaicDefinition::get_MosaicOperatorType), MosaicFirst,
                                        {"First", "Last", "Min", "Max", "Mean", "Blend", "Sum"}));
    // An empty order field is answered with "MinPS", and a base value that was never set with 0.
    put("OrderField", field.str().empty() ? "MinPS" : field.str());
    put("OrderBaseValue", base.empty() ? 0.0 : base.as<double>());
}

}  // namespace

MosaicDescription::MosaicDescription(const std::string& path) {
    const auto dataset = create<IMosaicDataset>(classes::MosaicDataset);
    check(dataset->Open(Bstr(path)));

    Ref<IPropertySet> own;
    const auto functionDataset = dataset.query<IFunctionRasterDataset>();
    check(functionDataset->get_Properties(own.out()));
    // The answers below are written into this set, so it is a copy, and the dataset's own
    // properties stay as they are. A dataset without properties starts with an empty set.
    properties_ = own ? copyOf(own) : newPropertySet();

    Ref<IStringArray> names;
    Ref<IVariantArray> values;
    keyProperties_ = newPropertySet();
    check(dataset.query<IRasterKeyProperties>()->GetAllProperties(names.out(), values.out()));
    const std::vector<std::string> keys = valuesOf(names.get());
    // Names and values come as two lists, in which the same position belongs together.
    for (size_t i = 0; i < keys.size(); ++i) {
        Variant value;
        check(values->get_Element(static_cast<int32_t>(i), value.out()));
        setProperty(keyProperties_.get(), keys[i], value);
    }

    // Writes into the set that already holds the dataset's own properties, so an answer put here
    // takes the place of one with the same name.
    const auto put = [&](const char* name, const Variant& value) { setProperty(properties_.get(), name, value); };
    // Fixed answers: mosaic datasets store no function templates, datum transformations or overviews, and have
    // no dimensions beyond those of their images.
    put("ProcessingTemplates", "");
    put("DefaultProcessingTemplate", "None");
    put("GCSTransforms", Variant(newStringArray(std::vector<std::string>())));
    put("ClipOverviewsToFootprint", false);
    put("IsMultiDimensional", false);
    // This reads the key properties, so they have to be filled before. A dataset without a
    // DataType there is "Generic".
    const Variant kind = property(keyProperties_.get(), "DataType");
    put("DataSourceType", kind.empty() ? Variant("Generic") : kind);

    Ref<IRasterInfo> info;
    Ref<IPnt> cell;
    double width = 0, height = 0;
    check(functionDataset->get_RasterInfo(info.out()));
    check(info->get_CellSize(cell.out()));
    check(cell->get_X(&width));
    check(cell->get_Y(&height));
    put("CellSizeX", width);
    put("CellSizeY", height);

    Ref<IMosaicDefinition> definition;
    check(dataset->get_Definition(definition.out()));
    describeDefinition(definition.get(), properties_.get());
}

// Returns nothing for an unknown name, but raises an error for a name in the table whose property
// is missing and has no default. Callers must be ready for both.
std::optional<Variant> MosaicDescription::find(const std::string& name) const {
    for (const Answer& answer : answers) {
        if (!equalNoCase(answer.name, name)) continue;
        const Variant value = property(properties_.get(), answer.key);
        // An empty text counts as missing where there is a default: LERCTolerance answers 0.01 if
        // its key is absent or holds "". Without a default, only an absent value is an error, and
        // an empty text goes on to the rule.
        const bool isEmpty = value.empty() || (value.type() == VT_BSTR && value.text().empty());
        if (!answer.defaultValue && value.empty()) fail(E_FAIL, "The mosaic dataset has no " + name + ".");
        return answerBy(answer.rule, answer.defaultValue && isEmpty ? Variant(answer.defaultValue) : value);
    }
    // The order decides when both sets have the name: the dataset's properties and the answers put
    // by the constructor win over the key properties.
    for (IPropertySet* const set : {properties_.get(), keyProperties_.get()})
        if (const Variant value = property(set, name); !value.empty()) return value;
    return std::nullopt;
}

}  // namespace vexa
