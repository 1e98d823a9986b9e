// Aligns the bands of cameras that have a lens for each band, in one image or in all images of a catalog.
#include <vexa/command_generators.h>
#include <vexa/mosaic.h>
#include <vexa/xforms.h>

#include "command/commander.h"
#include "command/new_command.h"
#include "command/open_input.h"
#include "matching/band_shift.h"
#include "platform/com/text.h"
#include "platform/core/messages.h"
#include "platform/function_rasters/band_alignment.h"
#include "platform/function_rasters/chain_input.h"
#include "platform/function_rasters/chosen_slices.h"
#include "platform/function_rasters/foreach_dataset.h"
#include "registration/base/catalog_images.h"
#include "registration/base/gray_band.h"
#include "registration/base/records.h"
#include "registration/base/registration_tables.h"
#include "registration/pairs/operations.h"
#include "xform/control_points.h"

#include <map>

namespace vexa {
namespace {

// The y axis points up here, so places below the top edge are negative. Pixel rows count
// downwards, which is why y changes its sign wherever these corners meet a band's transformation.
constexpr std::array<Coord, 4> corners{{{0, 0}, {500, 0}, {500, -500}, {0, -500}}};  // in image coordinates

// Gives an empty string when the dataset has no properties, lacks this one, or holds a value that
// can't become text. A number such as 7 becomes "7", so it can be compared and used as a key like
// any other name.
std::string keyOf(const Ref<IUnknown>& dataset, const char* name) {
    const auto properties = dataset.query<IRasterKeyProperties>();
    Variant value, text;  // flights may have numbers for names
    return properties && !failed(properties->GetProperty(Bstr(name), value.out())) &&
                   !failed(VariantChangeType(text.out(), &value.get(), VT_BSTR))
               ? text.text()
               : "";
}

// Returns an alignment for each band but the reference, in the form that the function which applies it expects. Raises
// when a band has too little in common with the reference.
Ref<IPropertySet> computeBandAlignment(const Ref<IUnknown>& dataset, std::string reference) {
    const auto result = newPropertySet();
    // Set before the early return below, so that an image which is already aligned reports its
    // flight too.
    setProperty(result.get(), "FlightID", keyOf(dataset, "FlightID"));
    if (!functionsOfClass(dataset.get(), BandAlignmentFunctionId).empty()) {
        // This result carries no coefficients and no MinCC. The image therefore takes no part in
        // the comparison within its flight, can't become the best alignment, and is skipped by
        // alignCameraBands.
        setProperty(result.get(), "Existing", true);
        return result;
    }
    const Pixels pixels = pixelsBehind(Variant(dataset));
    const size_t count = pixels->shape()->bands.size();
    if (count < 2) fail(E_INVALIDARG, "The image has only one band, so there is nothing to align.");
    std::vector<std::string> names = bandNamesOf(dataset);
    // Makes the list as long as the number of bands. Bands without a name get an empty one and
    // appear in the result as "Band_1", "Band_2" and so on.
    names.resize(count);
    if (reference.empty()) reference = keyOf(dataset, referenceBandProperty);
    const auto named = std::ranges::find_if(
        names, [&](const auto& name) { return !reference.empty() && equalNoCase(name, reference); });
    // The caller's name comes first, then the one stored with the dataset. If neither is given, or
    // no band has that name, the first band is the reference.
    const size_t referenceBand = named == names.end() ? 0 : static_cast<size_t>(named - names.begin());
    const GridGeometry& grid = pixels->shape()->grid;
    const CellWindow fullWindow{0, 0, grid.columns, grid.rows};
    const GrayImage referenceImage = readGray(*pixels, static_cast<int32_t>(referenceBand) + 1, fullWindow);
    std::vector<double> coefficients;
    double leastCorrelation = 1;
    for (size_t band = 0; band < count; ++band) {
        // The reference keeps this start value; its correlation of 1 can't lower the minimum over
        // all bands.
        BandShift shift{{}, 1};
        if (band != referenceBand) {
            const auto found =
                findBandShift(referenceImage, readGray(*pixels, static_cast<int32_t>(band) + 1, fullWindow));
            if (!found) fail(E_FAIL, "Band " + std::to_string(band + 1) + " shows too little of what the others do.");
            shift = *found;
        }
        const Affine& transform = shift.transform;
        // Six numbers for each band, in band order and with the reference included.
        // measureAlignments relies on this layout when it cuts the array into groups of six.
        coefficients.insert(coefficients.end(),
                            {transform.a, transform.b, transform.c, transform.d, transform.e, transform.f});
        leastCorrelation = std::min(leastCorrelation, shift.correlation);
        std::vector<Coord> shiftedCorners;
        for (const Coord corner : corners) {
            // The transformation counts y downwards, so the sign is changed before and after. With
            // a shift of (3.5, 0.25), the corner (500, -500) goes in as (500, 500), comes out as
            // (503.5, 500.25) and is stored as (503.5, -500.25).
            const Coord at = transform({corner.x, -corner.y});
            shiftedCorners.push_back({at.x, -at.y});
        }
        const auto xform = create<IPolynomialXform>(classes::PolynomialXform);
        check(xform->DefineFromControlPoints(newPoints(corners).get(), newPoints(shiftedCorners).get(), 1));
        const auto own = newPropertySet();
        setProperty(own.get(), "Xform", Variant(xform));
        setProperty(result.get(), names[band].empty() ? "Band_" + std::to_string(band + 1) : names[band], Variant(own));
    }
    setProperty(result.get(), "MinCC", leastCorrelation);
    setProperty(result.get(), alignmentOfBands, Variant(newDoubleArray(coefficients)));
    return result;
}

// Inserts the alignment below the function that gives the image its place. False when there is no such function, or no
// alignment.
bool applyBandAlignment(const Ref<IRasterDataset>& dataset, IPropertySet* alignment) {
    const Variant coefficients = property(alignment, alignmentOfBands);
    const FunctionChain place = functionOf(dataset.get());
    const Variant input = FunctionInputs(place.arguments.get()).value("Raster");
    // Leaves before anything has been changed, so a false result means that the dataset is as it
    // was.
    if (!coefficients.object() || input.empty()) return false;
    const auto arguments = create<IRasterFunctionArguments>(classes::RasterFunctionArguments);
    check(arguments->PutValue(Bstr("Raster"), input));
    check(arguments->PutValue(Bstr(alignmentOfBands), coefficients));
    // The old input becomes the input of the new alignment function, whose raster then takes the
    // old input's place in the outer function. The outer function itself stays on top.
    const FunctionChain aligned{create<IUnknown>(BandAlignmentFunctionId), arguments, nullptr};
    check(place.arguments->PutValue(Bstr("Raster"), Variant(newFunctionRaster(newTemplate(aligned).get()))));
    if (const auto item = dataset.query<IMemberDatasets>()) check(item->Save());
    return true;
}

HRESULT computeByCommand(const Args& args, Variant& result) {
    const auto dataset = openInput<IRasterDataset>(args, "Raster");
    try {
        result = Variant(computeBandAlignment(dataset, args.text(referenceBandProperty)));
    } catch (const Failure& failure) {
        // Cancelling has to go through to the caller. Other failures end in S_FALSE, which is a
        // success code, and leave the result unset: the image just has no alignment of its own.
        if (failure.code() == E_CANCELLED || failure.code() == E_ABORT) throw;
        return S_FALSE;
    }
    return S_OK;
}
CommandHandler aligning{"ComputeBandAlignment", &computeByCommand, "Raster [ReferenceBandName OID:number MTCOptions]"};

struct Aligned {
    Ref<IPropertySet> alignment;  // null: none was found
    std::string flight;
    std::vector<Coord> places;  // of the corners, in all bands
    bool isOdd = false;         // unlike most others of its flight

    // Both must have equally many places, as the loop indexes the other's by its own count;
    // markOddOnes checks that first. A single corner in one band that lies 10 or more apart makes
    // two alignments unlike.
    bool isLike(const Aligned& other) const {
        double farthest = 0;
        for (size_t i = 0; i < places.size(); ++i)
            farthest = std::max(farthest, std::hypot(places[i].x - other.places[i].x, places[i].y - other.places[i].y));
        return farthest < 10;
    }
};

// The number of bands; 0 when the image can't be read.
size_t bandsIn(const Ref<IUnknown>& dataset) {
    try {
        return dataset ? pixelsBehind(Variant(dataset))->shape()->bands.size() : 0;
    } catch (const Failure&) {
        return 0;
    }
}

struct QualityOf {
    double quality = NAN;
    void fields(auto& a) { a("BandAlignmentQuality", quality); }
};

using AlignedImages = std::map<int32_t, Aligned>;  // by id

AlignedImages measureAlignments(const Job& job, const Ref<ITable>& catalog, IQueryFilter* filter, size_t images) {
    int32_t field = -1;
    Ref<ICursor> rows;
    check(catalog.query<IRasterCatalog>()->get_RasterFieldIndex(&field));
    check(catalog->Search(filter, rows.out()));
    const auto pattern = newPropertySet();
    setProperty(pattern.get(), "MTCOptions", Variant(job.batchOptions()));
    const auto commands = create<ISimpleRasterCommands>(classes::SimpleRasterCommands);
    check(commands->Init(Bstr("ComputeBandAlignment"), pattern.get(), field, rows.get()));
    CommandOptions terms = job.commandOptions();
    terms.failuresToo = true;
    terms.expectedCount = static_cast<int64_t>(images);
    terms.message = messageText(message::aligningBands);
    AlignedImages alignments;
    runCommands(commands.get(), terms, [&](CommandResult& result) {
        int32_t id = 0;
        check(result.command->get_ID(&id));
        // Has to come before the entry is made and before the general check for failures, which
        // would take cancelling for an image that merely failed.
        if (result.status == E_CANCELLED || result.status == E_ABORT) result.checkStatus();
        // Creates the entry even if the command failed. alignCameraBands goes through these
        // entries, so an image without an alignment can still get one from its flight.
        Aligned& imageAlignment = alignments[id];
        if (failed(result.status)) return;
        imageAlignment.alignment = result.value.object<IPropertySet>();
        imageAlignment.flight = Args(result.value).text("FlightID");
        const auto numbers =
            valuesOf(property(imageAlignment.alignment.get(), alignmentOfBands).object<IDoubleArray>().get());
        // Four bands give 24 numbers and so 16 places, four for each band. An incomplete group at
        // the end is ignored, and an empty array leaves places empty.
        for (size_t i = 0; i + 6 <= numbers.size(); i += 6) {
            const double* n = numbers.data() + i;
            for (const Coord corner : corners)
                imageAlignment.places.push_back(Affine{n[0], n[1], n[2], n[3], n[4], n[5]}({corner.x, -corner.y}));
        }
    });
    return alignments;
}

// Compares each image with the others of its flight that have the same number of bands. It takes
// at least three of them to call an image odd: with four others, two similar ones are too few (2 <
// 2.4), while three are enough. Images without places are compared with nothing and so never odd.
void markOddOnes(AlignedImages& all) {
    for (auto& [id, one] : all) {
        int comparedCount = 0, similarCount = 0;
        for (const auto& [other, it] : all)
            if (other != id && it.flight == one.flight && !it.places.empty() && it.places.size() == one.places.size()) {
                ++comparedCount;
                similarCount += one.isLike(it);
            }
        one.isOdd = comparedCount > 2 && similarCount < 0.6 * comparedCount;
    }
}

// The best alignment of each flight and number of bands, as other cameras may have flown along.
using BestAlignments = std::map<std::pair<std::string, size_t>, Ref<IPropertySet>>;

BestAlignments bestOf(const AlignedImages& all) {
    BestAlignments bestAlignments;
    for (const auto& [id, one] : all) {
        if (one.isOdd) continue;
        // There is one place for each corner in each band, so the division gives the number of
        // bands: 16 places mean 4.
        Ref<IPropertySet>& bestAlignment = bestAlignments[{one.flight, one.places.size() / corners.size()}];
        // The comparison is strict and a missing MinCC counts as 0, so alignments without one
        // never win, and among equals the lowest id stays.
        if (property(one.alignment.get(), "MinCC", 0.0) > property(bestAlignment.get(), "MinCC", 0.0))
            bestAlignment = one.alignment;
    }
    return bestAlignments;
}

}  // namespace

// Measures all images first, then compares them, and only then changes datasets, because the best
// alignment of a flight is known only after the last measurement. Returns null for an empty
// catalog, otherwise one entry for each image that was measured and wasn't aligned before.
Ref<IArray> alignCameraBands(const Job& job, IUnknown* source, IQueryFilter* filter) {
    const CatalogImages images(source, filter);
    if (images.size() == 0) return nullptr;
    const auto catalog = images.catalog().query<ITable>();
    AlignedImages alignments = measureAlignments(job, catalog, filter, images.size());
    markOddOnes(alignments);
    BestAlignments bestAlignments = bestOf(alignments);
    if (fieldIndex(catalog.get(), "BandAlignmentQuality") < 0)
        addField(catalog.get(),
                 {.name = "BandAlignmentQuality", .type = FieldType::real, .alias = "Band Alignment Quality"});
    Records<QualityOf> qualities(catalog.get());
    const auto results = newArray();
    for (const auto& [id, one] : alignments) {
        const CatalogImage* image = images.find(id);
        if (!image || option(one.alignment.get(), "Existing")) continue;
        const auto dataset = image->dataset();
        const bool isOwn = one.alignment && !one.isOdd;
        // A failed measurement has recorded no flight, so it is read from the dataset itself.
        const std::string flight = one.alignment ? one.flight : keyOf(dataset, "FlightID");
        // An odd or failed image borrows the best alignment of its flight with the same number of
        // bands. If there is none, the lookup yields null and the image stays unaligned.
        const Ref<IPropertySet> alignment = isOwn ? one.alignment : bestAlignments[{flight, bandsIn(dataset)}];
        const bool isAligned = dataset && alignment && applyBandAlignment(dataset, alignment.get());
        // 1 stands for the image's own alignment, 0 for a borrowed one, and NaN for none. The
        // returned entry has an empty value in place of NaN.
        const double quality = isAligned ? isOwn : NAN;
        qualities.update(id, {quality});
        const auto entry = newPropertySet();
        setProperty(entry.get(), "OID", id);
        setProperty(entry.get(), "Quality", isAligned ? Variant(quality) : Variant());
        check(results->Add(entry.get()));
    }
    return results;
}

}  // namespace vexa
