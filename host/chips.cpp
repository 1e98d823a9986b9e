// The command `vexa chips`: cuts an image into chips with labels, for training detectors and classifiers.
#include <vexa/raster_dataset.h>
#include <vexa/table.h>
#include <vexa/training_data.h>

#include "host/bands.h"
#include "host/bar.h"
#include "host/dask_workers.h"
#include "host/features.h"
#include "host/interrupt.h"
#include "host/values.h"

#include <strings.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <set>

namespace host {
namespace {

using namespace vexa;

// Returns the distinct classes in ascending order, since a set gathers them: 3, 1, 3 gives 1, 3.
// All features are read, as the search has no filter.
Ref<ILongArray> classesIn(ITable* table, int32_t field) {
    Ref<ICursor> rows;
    std::set<int32_t> values;
    check(table->Search(nullptr, rows.out()), "reading the features");
    // The row is let go before the next one is fetched into the same variable.
    for (Ref<IRow> row; check(rows->NextRow(row.out()), "reading the features") == S_OK; row = nullptr) {
        Value value;
        check(row->get_Value(field, value.out()), "reading the features");
        // Many programs turn a field of whole numbers into one of real numbers as soon as a value is missing.
        const VARTYPE type = value.v.vt;
        // A missing value, a text or any other type becomes NaN, which the test below refuses.
        const double number = type == VT_I8   ? static_cast<double>(value.v.i8)
                              : type == VT_I4 ? value.v.i4
                              : type == VT_I2 ? value.v.i2
                              : type == VT_R8 ? value.v.r8
                              : type == VT_R4 ? value.v.r4
                                              : std::nan("");
        // Written as a negation because comparisons with NaN are false, so NaN is refused too. 2.0
        // passes, while 2.5 and 3000000000 don't. The range also keeps the cast to 32 bits below
        // within bounds.
        if (!(std::abs(number) <= INT32_MAX) || number != std::floor(number)) {
            int64_t id = 0;
            check(row->get_OID(&id), "reading the features");
            throw std::runtime_error("feature " + std::to_string(id) + " has no whole number as its class");
        }
        values.insert(static_cast<int32_t>(number));
    }
    const auto list = create<ILongArray>(classes::LongArray);
    for (const int32_t value : values) check(list->Add(value), "listing the classes");
    return list;
}

// Describes the classes of one set of features. The prefix keeps two sets apart in the same
// parameters: "" gives "NumClasses", and "Instance" gives "InstanceNumClasses".
void putClasses(const Ref<IPropertySet>& parameters, const std::string& prefix, const Ref<IFeatureClass>& features,
                const std::string& field) {
    int32_t place = -1, count = 0;
    check(features->FindField(Bstr(field), &place), "finding the field of classes");
    if (place < 0) throw Usage("the features have no field \"" + field + "\"");
    const Ref<ILongArray> values = classesIn(features.get(), place);
    check(values->get_Count(&count), "listing the classes");
    // Names of folders, for label formats with one folder for each class.
    const auto names = create<IStringArray>(classes::StringArray);
    // Goes through the values in their order, so that the name at each place belongs to the value
    // at the same place.
    for (int32_t i = 0; i < count; ++i) {
        int32_t value = 0;
        check(values->get_Element(i, &value), "listing the classes");
        check(names->Add(Bstr(std::to_string(value))), "listing the classes");
    }
    put(parameters, prefix + "ClassValueFieldIndex", place);
    put(parameters, prefix + "NumClasses", count);
    put(parameters, prefix + "ClassValuesArray", values);
    put(parameters, prefix + "ClassNamesArray", names);
}

// Takes the double straight from the variant without converting it, so it suits only results
// stored as VT_R8.
double numberIn(IPropertySet* set, const char* name) {
    Value value;
    check(set->GetProperty(Bstr(name), value.out()), "reading the result");
    return value.v.r8;
}

// The command line after checking. exportChips makes it first, so wrong options are refused before
// any file is opened.
struct ChipOptions {
    explicit ChipOptions(const Arguments& arguments);

    std::string format, classField, instances, imageFormat;
    // Size and stride are whole numbers of cells, 1 or more. The buffer is 0 or more, and 0 means
    // none.
    double size, stride, turn, buffer;
    bool areItems;                    // the images of a catalog are cut one by one, not as a mosaic
    std::vector<std::string> images;  // images, or catalogs
    std::string features, folder;
};

ChipOptions::ChipOptions(const Arguments& arguments) {
    // Quotes the option as it was typed, as in "--size 0.5 isn't a whole number of cells, 1 or
    // more".
    const auto fail = [&](const char* key, const char* fault) {
        throw Usage(std::string(key) + " " + arguments.text(key) + fault);
    };
    // An option left out gives the default, and end stays null. Otherwise the whole text must be a
    // number: for "12x", end points at the "x", and for "abc" at the start, so both are refused.
    const auto numberOf = [&](const char* key, double otherwise) {
        const std::string text = arguments.text(key);
        char* end = nullptr;
        const double number = text.empty() ? otherwise : std::strtod(text.c_str(), &end);
        if (end && *end) fail(key, " is no number");
        return number;
    };
    // The negated comparison also refuses "nan", which strtod reads as a number.
    const auto cellsOf = [&](const char* key, double otherwise) {
        const double cells = numberOf(key, otherwise);
        if (!(cells >= 1) || cells != std::floor(cells)) fail(key, " isn't a whole number of cells, 1 or more");
        return cells;
    };
    format = arguments.text("--format");
    classField = arguments.text("--class");
    instances = arguments.text("--instances");
    imageFormat = arguments.text("--images");
    size = cellsOf("--size", 256);
    // Without a stride, chips lie side by side, as it takes over the size. This is why the size is
    // read first. A size of 256 with a stride of 128 makes neighbours overlap by half.
    stride = cellsOf("--stride", size);
    turn = numberOf("--turn", 360);
    buffer = numberOf("--buffer", 0);
    if (!(buffer >= 0)) fail("--buffer", " is below 0");
    // Formats are compared without regard to case, so "imagenet" needs classes too. An empty
    // format matches none of them and gets its default in parametersOf.
    for (const char* named : {"RCNN_Masks", "Imagenet", "Panoptic_Segmentation"})
        if (strcasecmp(named, format.c_str()) == 0 && classField.empty())
            throw Usage(format + " needs classes: --class FIELD");
    if (strcasecmp(format.c_str(), "Panoptic_Segmentation") == 0 && instances.empty())
        throw Usage(format + " needs the single things: --instances FEATURES");
    areItems = arguments.has("--items");
    std::vector<std::string> words = arguments.words;
    // Must come before the words are taken apart from the end, which needs at least three. The
    // number given is its own upper limit, so there may be any number of images: "a.tif b.tif
    // roads.shp out" gives the folder "out", the features "roads.shp" and two images.
    checkCount(arguments, 3, words.size(), "images, features and a folder are needed");
    folder = words.back();
    features = words[words.size() - 2];
    words.resize(words.size() - 2);
    images = std::move(words);
}

// Translates the options into the names that the export knows. Instances may be null, and their
// classes are then left out.
Ref<IPropertySet> parametersOf(const ChipOptions& options, const Ref<IFeatureClass>& features,
                               const Ref<IFeatureClass>& instances) {
    const auto parameters = create<IPropertySet>(classes::PropertySet);
    put(parameters, "OutputFolder", options.folder);
    put(parameters, "MetaDataFormat", options.format.empty() ? "PASCAL_VOC_rectangles" : options.format);
    for (const char* name : {"TileSizeX", "TileSizeY"}) put(parameters, name, options.size);
    for (const char* name : {"StrideX", "StrideY"}) put(parameters, name, options.stride);
    put(parameters, "StrideDegree", options.turn);
    put(parameters, "HasClassData", 1);
    put(parameters, "CropTileModeName", std::string("FIXED_SIZE"));
    put(parameters, "BufferRadius", options.buffer);
    if (!options.imageFormat.empty()) put(parameters, "ImageFormat", options.imageFormat);
    // A single image needs no list, as exportChips passes it to the export itself. With --items
    // even one name is replaced by the items in it, and the flag below tells the export to cut
    // these one by one.
    if (options.areItems || options.images.size() > 1) {
        const auto images = create<IStringArray>(classes::StringArray);
        for (const std::string& name : options.images)
            for (const std::string& one : options.areItems ? itemsOf(name) : std::vector{name})
                check(images->Add(Bstr(one)), "listing the images");
        put(parameters, "ImageSequenceStringArray", images);
        put(parameters, "ProcessMDItemsSeparately", options.areItems ? 1 : 0);
    }
    // Both sets of features are searched for the same field. If the instances lack it, putClasses
    // throws just as it does for the features.
    if (!options.classField.empty()) putClasses(parameters, "", features, options.classField);
    if (instances && !options.classField.empty()) putClasses(parameters, "Instance", instances, options.classField);
    return parameters;
}

}  // namespace

void exportChips(const Arguments& arguments) {
    const ChipOptions options(arguments);
    // The workers are told of whatever the command reads and of map.txt in the folder it writes
    // to.
    std::vector<std::string> files = options.images;
    files.insert(files.end(), {options.features, options.folder + "/map.txt"});
    DaskWorkers distant(arguments, files);
    // Only the first image is opened here. Others reach the export by name, through the list in
    // the parameters.
    const Ref<IRasterDataset> image = openRaster(options.images[0]);
    const Ref<IFeatureClass> features = openFeatures(options.features),
                             instances =
                                 options.instances.empty() ? Ref<IFeatureClass>() : openFeatures(options.instances);
    const Ref<IPropertySet> parameters = parametersOf(options, features, instances);
    Ref<IPropertySet> result;
    {
        // The bar lives in a block of its own, so it has stopped listening before the result or an
        // error is printed.
        const Bar bar;
        Interrupt interrupt;
        const auto whole = create<IExportTrainingData>(classes::ExportTrainingData);
        check(whole->put_NumWorkers(processorCount()), "choosing the number of workers");
        check(whole->putref_ServerObjectName(distant.workers()), "choosing workers");
        check(whole->Export(image.get(), nullptr, nullptr, features.get(), instances.get(), parameters.get(),
                            &interrupt, result.out()),
              "making chips");
    }
    const double chips = numberIn(result.get(), "NumTilesWritten");
    // An export without chips succeeds for the library but is an error here. The hint about
    // --buffer is left out if the features are polygons or a buffer was given, as they then have
    // an area already.
    if (chips == 0) {
        vexaGeometryType type{};
        check(features->get_ShapeType(&type), "reading the features");
        const bool haveArea = type == GeometryPolygon || options.buffer > 0;
        throw std::runtime_error(std::string("no chips were made: the images show none of the features") +
                                 (haveArea ? "" : ", or these need an area: --buffer DISTANCE"));
    }
    // The count arrives as a double, so it is printed without decimals.
    std::printf(arguments.json ? "{\"chips\": %.0f}\n" : "%.0f chips, listed in map.txt\n", chips);
}

}  // namespace host
