// The command that measures one image for a colour correction, and the generator that makes such a command for each row
// of a catalog.
#include <vexa/color_correction.h>
#include <vexa/function_raster.h>
#include <vexa/mosaic.h>
#include <vexa/raster_dataset.h>

#include "command/commander.h"
#include "command/new_command.h"
#include "command/open_input.h"
#include "platform/com/class_entry.h"
#include "platform/com/numbers.h"
#include "platform/com/text.h"
#include "platform/core/clone.h"
#include "platform/core/messages.h"

namespace vexa {
namespace {

// Walks once through a cursor and turns its rows into commands. Init comes first,
// putref_ColorCorrection is optional, and then Next is called until it returns something other
// than a command.
class ColorCorrectionCommands final : public Object<ColorCorrectionCommands, IColorCorrectionCommands> {
public:
    static constexpr Guid clsid = classes::ColorCorrectionCommands;
    static constexpr auto className = "ColorCorrectionCommands";

    // Only the cursor is checked here; an empty name shows up in Next. The pattern is copied, so
    // values that the caller sets in it afterwards don't reach the commands.
    HRESULT Init(BSTR name, IPropertySet* pattern, ICursor* rows) override {
        if (!rows) return E_POINTER;
        return guarded([&] { name_ = bstrToUtf8(name), pattern_ = copyOfValues(pattern), rows_ = Ref(rows); });
    }
    HRESULT putref_ColorCorrection(IRasterColorCorrection* correction) override {
        return correction_ = Ref(correction), S_OK;
    }
    // Returns S_OK with a command, or S_FALSE when the rows have run out. After that, and before
    // Init has given a cursor, the results are E_PENDING and E_FAIL respectively, because the name
    // is tested before the cursor. A name other than ColorCorrection, compared without regard to
    // case, gives S_OK and a null command.
    HRESULT Next(IRasterCommand** command) override {
        if (!command) return E_POINTER;
        *command = nullptr;
        if (name_.empty()) return E_FAIL;
        if (!equalNoCase(name_, "ColorCorrection")) return S_OK;
        if (!rows_) return E_PENDING;
        return guarded([&] {
            // A row without a raster dataset makes no command and is passed over, so one call may
            // consume several rows.
            for (Ref<IRow> row; check(rows_->NextRow(row.out())) == S_OK;)
                if (const Ref<IRasterCommand> made = commandFor(row)) return give(command, made);
            rows_ = nullptr;
            return S_FALSE;
        });
    }

private:
    Ref<IRasterCommand> commandFor(const Ref<IRow>& row) const {
        Ref<IRasterDataset> dataset;
        if (const auto item = row.query<IRasterCatalogItem>()) check(item->get_RasterDataset(dataset.out()));
        if (!dataset) return nullptr;
        int64_t id = 0;
        check(row->get_OID(&id));
        // Each row starts from a fresh copy of the pattern; in a shared set, the footprint of one
        // row would stay behind for a next row that has none.
        const Ref<IPropertySet> job = copyOfValues(pattern_.get());
        Ref<IGeometry> footprint;
        if (const auto feature = row.query<IFeature>()) check(feature->get_Shape(footprint.out()));
        setProperty(job.get(), "Raster", Variant(dataset));
        if (footprint) setProperty(job.get(), "Footprint", Variant(copyOf(footprint)));
        setProperty(job.get(), "DatasetOID", Variant(in32Bits(id)));
        // The index stays -1 without a correction. RasterColorCorrection also leaves it alone
        // before a survey, and for -1 its two getters return S_FALSE and no array, so RasMinMax
        // and RasMeanStdv are left out of the job.
        int32_t index = -1;
        Ref<IDoubleArray> ends, moments;
        if (correction_) {
            check(correction_->GetRasterIndex(in32Bits(id), &index));
            check(correction_->GetRasterMinMax(index, ends.out()));
            check(correction_->GetRasterMeanStdDev(index, moments.out()));
        }
        setProperty(job.get(), "DatasetIndex", Variant(index));
        if (ends) setProperty(job.get(), "RasMinMax", Variant(ends));
        if (moments) setProperty(job.get(), "RasMeanStdv", Variant(moments));
        // The executor finds commands by this exact name.
        return newCommand("ColorCorrection", in32Bits(id), Variant(job));
    }

    std::string name_;
    Ref<IPropertySet> pattern_;
    Ref<ICursor> rows_;
    Ref<IRasterColorCorrection> correction_;
};
REGISTER_CLASS(ColorCorrectionCommands);

Ref<IRaster> rasterIn(const Args& args) {
    auto dataset = openInput<IRasterDataset2>(args, "Raster");
    // With a footprint, the dataset is wrapped in a clip function, so that the measurement sees
    // the image as clipped to that shape.
    if (const auto footprint = args.object<IGeometry>("Footprint")) {
        const auto clip = create<IClipFunctionArguments>(classes::ClipFunctionArguments);
        check(clip->putref_Raster(dataset.get()));
        check(clip->putref_ClippingGeometry(footprint.get()));
        const auto function = create<IRasterFunction>(classes::ClipFunction);
        const auto clipped = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(clipped->Init(function.get(), clip.get()));
        dataset = clipped.query<IRasterDataset2>();
    }
    Ref<IRaster> raster;
    check(dataset->CreateFullRaster(raster.out()));
    return raster;
}

// An image that can't be measured is a result, not a failure: the correction reports it with the image's row.
HRESULT correctColors(const Args& args, Variant& result) {
    if (!args.set()) return E_INVALIDARG;
    const auto id = args.number<int32_t>("DatasetOID", -1);
    Ref<IColorCorrectionParameters> computedParameters;
    int32_t trouble = message::invalidColorParameters;  // the message for a failure in the steps that follow
    // Each step sets trouble before it starts, so the handler can tell which one failed. If the
    // raster of image 17 can't be opened, trouble is rasterNotMade, and the text is that message,
    // then "17. ", then the closing message.
    try {
        const auto correction = create<IRasterColorCorrection>(classes::RasterColorCorrection);
        const auto parameters = args.required("CCParameters").object<IColorCorrectionParameters>("CCParameters");
        trouble = message::colorWorkerFailed;
        check(correction->LoadParameters(parameters.get()));
        trouble = message::rasterNotMade;
        const Ref<IRaster> raster = rasterIn(args);
        trouble = message::localStatisticsFailed;
        check(correction->ComputeRasterParameters(raster.get(), args.set(), computedParameters.out()));
    } catch (const Failure& failure) {
        // The failed step may have left no object, so a new one carries the text.
        computedParameters = create<IColorCorrectionParameters>(classes::ColorCorrectionParameters);
        std::string text = messageText(trouble) + std::to_string(id) + ". ";
        if (trouble == message::localStatisticsFailed) text += failure.text() + " ";
        check(computedParameters->put_CCErrorMsg(Bstr(text + messageText(message::inWorkThread))));
    }
    // The index goes back unchanged after success and failure alike, so that a result can be
    // assigned to its image.
    check(computedParameters->put_CCDatasetIndex(args.number<int32_t>("DatasetIndex", -1)));
    result = Variant(computedParameters);
    return S_OK;
}
// These names must agree with the properties that commandFor sets and rasterIn and correctColors
// read. CCParameters isn't set for each row, so it has to come from the pattern.
CommandHandler correcting{"ColorCorrection", &correctColors,
                          "CCParameters Raster RasMinMax RasMeanStdv [Footprint "
                          "MosaicDataset DatasetOID:number DatasetIndex:number PreStretchGamma:number]"};

}  // namespace
}  // namespace vexa
