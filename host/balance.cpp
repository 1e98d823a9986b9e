// The commands that balance and match the colours of a mosaic dataset, and undo it. The images' files aren't changed.
#include <vexa/color_correction.h>
#include <vexa/commands.h>
#include <vexa/mosaic.h>
#include <vexa/spatial_reference.h>
#include <vexa/statistics.h>

#include "host/bands.h"
#include "host/bar.h"
#include "host/interrupt.h"
#include "host/rows.h"
#include "host/values.h"

#include <algorithm>
#include <cstdio>
#include <span>

namespace host {
namespace {

using namespace vexa;

// methodIn looks names up in these tables and takes the first entry when --method is absent, so
// the order of entries matters. The order also sets how the names are listed in its error message.
constexpr std::pair<const char*, int32_t> balanceMethods[] = {
    {"dodging", BalanceLocally}, {"histogram", BalanceHistograms}, {"deviation", BalanceDeviations}};
// This value stays inside the program. matchMosaic compares against it to choose between two
// setters, and passes BalanceAtPoints to the library in its place.
constexpr int32_t atPoints = -1;  // the library treats it as a balancing method, not as matching
constexpr std::pair<const char*, int32_t> matchMethods[] = {
    {"points", atPoints}, {"histogram", MatchHistograms}, {"deviation", MatchDeviations}, {"levels", MatchLevels}};

// The first method is the default.
int32_t methodIn(const Arguments& arguments, std::span<const std::pair<const char*, int32_t>> methods) {
    // The span must hold at least one entry, because front() supplies the default.
    const std::string wanted = arguments.text("--method", methods.front().first);
    std::string names;
    // The loop searches and collects names at once, so the list is complete when nothing matches.
    // For the balancing table it grows from "dodging" to "dodging, histogram" to "dodging,
    // histogram, deviation".
    for (const auto& [name, method] : methods) {
        if (wanted == name) return method;
        names += (names.empty() ? "" : ", ") + std::string(name);
    }
    throw Usage("there is no method \"" + wanted + "\"; known are " + names);
}

// Generates a CalculateStatistics command for each image. Images with statistics are skipped.
class Statistics final : public Callback<IRasterCommands> {
public:
    // The cursor is opened once and kept, so an object of this class can be run through a single
    // time. A failure here is thrown, while Next returns a failure to read a row to its caller as
    // an HRESULT.
    Statistics(std::string catalog, ITable* rows) : catalog_(std::move(catalog)) {
        check(rows->Search(nullptr, rows_.out()), "reading the catalog");
    }
    HRESULT Next(IRasterCommand** command) override {
        *command = nullptr;
        Ref<IRow> row;
        // Any code but S_OK ends the sequence. The end of the rows and a real failure both go back
        // unchanged, with the command already set to null.
        if (const HRESULT next = rows_->NextRow(row.out()); next != S_OK) return next;
        int64_t id = 0;
        if (const HRESULT found = row->get_OID(&id); failed(found)) return found;
        const auto argument = create<IPropertySet>(classes::PropertySet);
        const auto newCommand = create<IRasterCommand>(classes::RasterCommand);
        // All three calls run, in this order, before the loop looks at their results, so both
        // properties are set when Init receives them. The first failure is returned and the
        // command isn't handed out. The object id also becomes the command's id, by which
        // computeMissingStatistics later names the image.
        for (const HRESULT done :
             {argument->SetProperty(Bstr("SkipExisting"), Value(true)),
              argument->SetProperty(Bstr("Raster"), Value(catalog_ + "/Raster.OBJECTID=" + std::to_string(id))),
              newCommand->Init(Bstr("CalculateStatistics"), static_cast<int32_t>(id), Value(argument))})
            if (failed(done)) return done;
        *command = Ref(newCommand).detach();
        return S_OK;
    }

private:
    const std::string catalog_;
    Ref<ICursor> rows_;
};

// Computes missing statistics. Returns the errors of the first images that still have none. Images without valid pixels
// can't have any, and need none.
std::string computeMissingStatistics(const std::string& path, ITable* catalog, int32_t threads, Interrupt& interrupt) {
    // The name means the class above, not the struct in host/bands.h, because the unnamed
    // namespace is searched first. The object lives on the stack and is declared before the
    // executor and the results, so it outlives both.
    Statistics commands(path, catalog);
    const auto executor = create<ICommandExecutor>(classes::CommandExecutor);
    check(executor->put_InstanceCount(threads), "setting the number of workers");
    Ref<IRasterCommandResults> results;
    check(executor->Execute(&commands, &interrupt, results.out()), "computing statistics");
    Ref<IUnknown> next;
    std::string trouble;
    // Counts failed images, including those whose errors are left out of the text.
    int problemCount = 0;
    HRESULT answer = results->Next(next.out());
    for (; answer == S_OK; answer = results->Next(next.out())) {
        const auto result = next.query<IRasterCommandResult>();
        Ref<IRasterCommand> command;
        int32_t image = 0, status = 0;
        check(result->get_Status(&status), "computing statistics");
        // A success doesn't raise the count, because the second operand isn't evaluated then. With
        // 12 failures, the first ten are described and the last two are passed over, but the loop
        // still reads the results to their end.
        if (succeeded(status) || ++problemCount > 10) continue;
        check(result->get_Command(command.out()), "computing statistics");
        check(command->get_ID(&image), "computing statistics");
        // The status is passed through check just to turn its code into a readable message.
        // Catching it here lets the other images be reported too, so one bad image doesn't end the
        // command.
        try {
            check(status, "computing its statistics");
        } catch (const std::runtime_error& reason) {
            trouble += "\nimage " + std::to_string(image) + ": " + reason.what();
        }
    }
    // This comes before the check of the last answer, so that a cancelled run is reported as
    // cancelled and not as whatever code ended the loop.
    if (isInterrupted) throw std::runtime_error("The operation was cancelled.");
    check(answer, "computing statistics");
    return trouble;
}

// Returns the number of images with new colours. `run` computes the corrections.
template<class Run> int64_t correctColors(const std::string& path, IMosaicDataset* mosaic, Run&& run) {
    Ref<IFeatureClass> catalog;
    Ref<IMosaicDefinition> definition;
    check(mosaic->get_Catalog(catalog.out()), "opening the catalog");
    check(mosaic->get_Definition(definition.out()), "opening the mosaic dataset");
    Interrupt interrupt;
    const Bar bar;
    const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
    check(correction->put_ShowProgress(VARIANT_TRUE), "setting up");
    // Whether earlier corrections exist has to be asked before `run`, since afterwards the table
    // may be the new one.
    VARIANT_BOOL had = VARIANT_FALSE, adds = VARIANT_FALSE;
    check(correction->AuxiliaryTableExists(mosaic, &had), "looking for earlier corrections");
    // A failure code throws here. Other codes than S_OK get through and mean that the correction
    // wasn't made, for a reason that may be curable below.
    HRESULT result = check(run(correction.get()), "correcting colours");
    // Missing statistics are computed only after a first attempt has failed, because searching for them takes longer
    // than the attempt.
    Ref<IRasterStatistics> surveyed;
    // Stays empty if no statistics were computed. Otherwise it adds the reasons for single images
    // to the library's message.
    std::string trouble;
    // The second attempt is made just when the statistics of the whole mosaic are unavailable too.
    // If they can be read, the first result stands, and its message explains the failure.
    if (result != S_OK && check(correction->GetMosaicStatistics(surveyed.out()), "correcting colours") != S_OK) {
        int32_t threads = 0;  // those that read the images for the correction
        check(correction->get_ThreadCount(&threads), "counting threads");
        trouble = computeMissingStatistics(path, catalog.get(), threads, interrupt);
        result = check(run(correction.get()), "correcting colours");
    }
    // The message is read before the result is judged, because it serves both outcomes: as the
    // error's text after a failure, and as a note on stderr after a success. There it can't
    // disturb the answer on stdout.
    Bstr message;
    check(correction->get_Message(message.out()), "correcting colours");
    if (result != S_OK) throw std::runtime_error(message.str() + trouble);
    if (!message.str().empty()) std::fprintf(stderr, "%s\n", message.str().c_str());
    // The setting is read back from the object, because `run` made the choice and this function
    // doesn't know the options.
    check(correction->get_Incremental(&adds), "correcting colours");
    if (had && !adds)
        std::fprintf(stderr, "what `vexa balance` or `vexa match` did to these images before is replaced by this\n");
    check(correction->UpdateItemTimeStamps(), "telling when it was done");
    // Switched on after the correction has succeeded. A failed attempt throws earlier and leaves
    // the setting as it was.
    check(definition->put_ApplyColorCorrection(VARIANT_TRUE), "showing the images");
    Ref<ITable> corrections;
    check(mosaic->get_ColorCorrectionTable(corrections.out()), "counting the images");
    return countOf(corrections.get(), "ASSOCOBJECTID > 0");
}

// Both commands call this after checking their options, so a wrong option is reported without
// opening anything. The count is checked first because words[0] is read next.
Ref<IMosaicDataset> openMosaic(const Arguments& arguments) {
    checkCount(arguments, 1, 1, "a mosaic dataset is needed");
    const std::string& path = arguments.words[0];
    const auto mosaic = create<IMosaicDataset>(classes::MosaicDataset);
    check(mosaic.query<IRasterDataset>()->OpenFromFile(Bstr(path)), "opening " + path);
    return mosaic;
}

// A mask outside the images' area would have no effect, so it raises an error. In degrees this isn't checked, because
// longitudes aren't unique.
void checkMask(const Ref<IRaster>& mask, const Ref<IMosaicDataset>& mosaic) {
    // The steps below bring both extents into one reference before comparing them; `reference` is
    // the one in which the comparison is made.
    const auto images = mosaic.query<IGeoDataset>();
    Ref<ISpatialReference> reference, maskReference;
    Ref<IEnvelope> extent, maskExtent;
    check(images->get_SpatialReference(reference.out()), "reading the mosaic dataset");
    check(images->get_Extent(extent.out()), "reading the mosaic dataset");
    check(mask.query<IRasterProps>()->get_SpatialReference(maskReference.out()), "reading the mask");
    check(mask.query<IRasterProps>()->get_Extent(maskExtent.out()), "reading the mask");
    const auto isUnknown = [](const Ref<ISpatialReference>& one) { return referenceText(one.get()).empty(); };
    if (isUnknown(reference))
        reference = maskReference;  // if the images have no reference, coordinates are compared as they are
    // This also ends the check when the images have no reference and the mask's, taken over above,
    // is in degrees.
    if (reference.query<IGeographicCoordinateSystem>()) return;
    // Changes maskExtent in place. A mask without a reference can't be projected, so its numbers
    // are taken to be in the images' reference already.
    if (!isUnknown(maskReference)) check(maskExtent->Project(reference.get()), "placing the mask");
    if (!doOverlap(boxOf(extent), boxOf(maskExtent)))
        throw std::runtime_error("the mask shows nothing of these images: it lies elsewhere");
}

}  // namespace

void balanceMosaic(const Arguments& arguments) {
    const int32_t method = methodIn(arguments, balanceMethods);
    // With --new, the correction is incremental: earlier corrections are kept, and correctColors
    // doesn't announce their replacement.
    const bool adds = arguments.has("--new");
    const std::string like = arguments.text("--like"), mask = arguments.text("--mask");
    if (!like.empty() && method == BalanceDeviations)
        throw Usage("--like is for the methods dodging and histogram, not for deviation");
    const Ref<IMosaicDataset> mosaic = openMosaic(arguments);
    // Undoing needs no run of the correction. The corrections are deleted first and the display
    // setting is switched off second, so if deleting fails, the images are still shown as before.
    if (arguments.has("--undo")) {
        Ref<IMosaicDefinition> definition;
        check(mosaic->get_Definition(definition.out()), "opening the mosaic dataset");
        check(create<IRasterColorCorrection>(classes::RasterColorCorrection)->DeleteAuxiliaryTable(mosaic.get()),
              "removing the corrections");
        check(definition->put_ApplyColorCorrection(VARIANT_FALSE), "showing the images");
        std::printf(arguments.json ? "{\"undone\": true}\n" : "all images show their own colours\n");
        return;
    }
    const int64_t images = correctColors(arguments.words[0], mosaic.get(), [&](IRasterColorCorrection* correction) {
        // With --new alone no method is set, so the default from the table doesn't override the
        // one that the correction object has. In the other cases the method is set explicitly.
        if (arguments.has("--method") || !adds) check(correction->put_BalanceMethod(method), "choosing a method");
        check(correction->put_Incremental(adds ? VARIANT_TRUE : VARIANT_FALSE), "choosing images");
        check(correction->put_GroupingField(Bstr(arguments.text("--group"))), "choosing groups");
        Ref<IRaster> valid;
        // The mask is checked before the costly preparation starts. Without --mask, `valid` stays
        // null and the call below sets no mask.
        if (!mask.empty()) {
            check(openRaster(mask)->CreateDefaultRaster(valid.out()), "opening " + mask);
            checkMask(valid, mosaic);
        }
        check(correction->putref_SourceMask(nullptr, valid.get()), "choosing a mask");
        // `model` is a named variable so that the raster stays referenced until the preparation
        // below has returned.
        const Ref<IRaster> model = like.empty() ? nullptr : wholeRaster(like);
        check(correction->putref_TargetColorRaster(model.get()), "choosing a picture");
        // Returned without check, because correctColors has to tell S_OK from other codes that
        // aren't failures.
        return correction->PrepareMosaicDataset(nullptr, nullptr, mosaic.get());
    });
    std::printf(arguments.json ? "{\"balanced\": %lld}\n" : "%lld images were corrected\n",
                static_cast<long long>(images));
}

void matchMosaic(const Arguments& arguments) {
    const int32_t method = methodIn(arguments, matchMethods);
    const std::string like = arguments.text("--like"), heights = arguments.text("--heights");
    const bool searches = arguments.has("--search"), adds = arguments.has("--new");
    // The default is points, so another method means that --method was given and its text can be
    // quoted in the error. If both options are wrong, --search is the one named.
    if (method != atPoints && (searches || !heights.empty()))
        throw Usage((searches ? "--search" : "--heights") + std::string(" is for the method points, not for ") +
                    arguments.text("--method"));
    const Ref<IMosaicDataset> mosaic = openMosaic(arguments);
    const int64_t images = correctColors(arguments.words[0], mosaic.get(), [&](IRasterColorCorrection* correction) {
        check(correction->put_Incremental(adds ? VARIANT_TRUE : VARIANT_FALSE), "choosing images");
        check(correction->put_MatchTiePoints(searches ? VARIANT_TRUE : VARIANT_FALSE), "setting up");
        if (!heights.empty()) check(correction->putref_DEM(wholeRaster(heights).get()), "setting the heights");
        // The library has one setter for balancing and another for matching. Points belong to the
        // first, so a single setter can't serve the whole table.
        check(method == atPoints ? correction->put_BalanceMethod(BalanceAtPoints)
                                 : correction->put_ColorMatchingMethod(method),
              "choosing a method");
        // The dataset must be set before --like is handled, because the image is looked up among
        // the images of this dataset.
        check(correction->putref_MosaicDataset(nullptr, mosaic.get()), "opening the catalog");
        if (!like.empty()) {
            Ref<IName> name;
            check(openRaster(like).query<IDataset>()->get_FullName(name.out()), "choosing an image");
            // A code that is neither S_OK nor a failure means that the name was accepted as a call
            // but matches no image. Without this test, the id below would be read for an image
            // that wasn't found.
            if (check(correction->put_TargetRasterName(name.get()), "choosing an image") != S_OK)
                throw std::runtime_error(like + " is none of the images");
            int32_t id = -1;
            check(correction->get_TargetRasterOID(&id), "choosing an image");
            check(correction->put_MatchingReferenceOID(id), "choosing an image");
        }
        // Takes no dataset, unlike the preparation in balanceMosaic: it works on the one set
        // above.
        return correction->Reprepare();
    });
    std::printf(arguments.json ? "{\"matched\": %lld}\n" : "%lld images have the same colours\n",
                static_cast<long long>(images));
}

}  // namespace host
