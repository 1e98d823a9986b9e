/*
 * Lists the numeric arrays with two or more dimensions in a file, using GDAL's multidimensional
 * interface. variablesIn opens the file, walks its groups through visitArrays and describes each
 * array by name, unit, pixel type and dimensions, without reading its own values; only the places
 * along the dimensions are read.
 */
#include "platform/raster_store/slices/dimensions.h"

#include "platform/raster_store/files.h"
#include "platform/raster_store/gdal.h"

#include <functional>

namespace vexa {
namespace {

DatasetHandle openVariables(const std::string& path) {
    setUpGdal();
    const GdalErrors errors(path);
    // Checked before opening, so that a missing file gets its own error code.
    if (!files::exists(path)) fail(STG_E_FILENOTFOUND, "There is no " + path + ".");
    DatasetHandle file(
        GDALDataset::Open(files::gdalName(path).c_str(), GDAL_OF_MULTIDIM_RASTER | GDAL_OF_VERBOSE_ERROR));
    if (!file || !file->GetRootGroup()) errors.raise("holds no variables");
    return file;
}

std::vector<GUInt64> sizesOf(GDALMDArray& array) {
    std::vector<GUInt64> sizes;
    for (const auto& dimension : array.GetDimensions()) sizes.push_back(dimension->GetSize());
    return sizes;
}

std::vector<double> numbersOf(GDALMDArray& array) {
    const std::vector<GUInt64> sizes = sizesOf(array);
    // Empty means that there are no usable numbers. The limit keeps the result within 80 MB, at 8
    // bytes a value.
    if (sizes.size() != 1 || array.GetDataType().GetClass() != GEDTC_NUMERIC || sizes[0] > 10'000'000) return {};
    std::vector<double> values(sizes[0]);
    const GUInt64 start = 0;
    const size_t count = values.size();
    if (!array.Read(&start, &count, nullptr, nullptr, GDALExtendedDataType::Create(GDT_Float64), values.data()))
        return {};
    return values;
}

rstPixelType typeOf(GDALDataType type) {
    for (const rstPixelType known :
         {PT_U8, PT_S8, PT_U16, PT_S16, PT_U32, PT_S32, PT_F32, PT_CF32, PT_CF64, PT_CS16, PT_CS32})
        if (gdalTypeOf(known) == type) return known;
    // Types without a counterpart above are told as 64-bit floats.
    return PT_F64;
}

// Depth first: a group's own arrays come before those of the groups below it. What can't be opened
// is skipped.
void visitArrays(const std::shared_ptr<GDALGroup>& group, const std::function<void(GDALMDArray&)>& visit) {
    for (const std::string& name : group->GetMDArrayNames())
        if (const auto array = group->OpenMDArray(name)) visit(*array);
    for (const std::string& name : group->GetGroupNames())
        if (const auto below = group->OpenGroup(name)) visitArrays(below, visit);
}

}  // namespace

std::vector<Variable> variablesIn(const std::string& path) {
    const DatasetHandle file = openVariables(path);
    const GdalErrors errors(path);
    std::vector<Variable> variables;
    visitArrays(file->GetRootGroup(), [&](GDALMDArray& array) {
        // This also leaves out the one-dimensional arrays that merely hold the places along a
        // dimension.
        if (array.GetDimensionCount() < 2 || array.GetDataType().GetClass() != GEDTC_NUMERIC) return;
        // Full names start with a slash, which is cut off: "/ocean/temp" becomes "ocean/temp".
        Variable variable{
            array.GetFullName().substr(1), array.GetUnit(), typeOf(array.GetDataType().GetNumericDataType()), {}};
        for (const auto& dimension : array.GetDimensions()) {
            Dimension told{dimension->GetName(), "", dimension->GetSize(), {}};
            // Without an indexing variable, a dimension keeps its name and size, but its unit and
            // values stay empty.
            if (const auto places = dimension->GetIndexingVariable()) {
                told.unit = places->GetUnit();
                told.values = numbersOf(*places);
            }
            variable.dimensions.push_back(std::move(told));
        }
        variables.push_back(std::move(variable));
    });
    return variables;
}

}  // namespace vexa
