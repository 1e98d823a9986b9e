// Loads rasters into existing datasets. The loader decides how colours and background are handled and lets the dataset
// write the pixels. It never changes the raster that is loaded, only a copy of it.
#include <vexa/dataset_edit.h>
#include <vexa/focal_filters.h>
#include <vexa/mosaic_raster.h>
#include <vexa/pixel_filters.h>
#include <vexa/raster_loader.h>

#include "dataset/filtered_copy.h"
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/com/variant.h"
#include "platform/core/messages.h"
#include "raster/band_place.h"

namespace vexa {
namespace {

constexpr HRESULT hasColormap = static_cast<HRESULT>(0x80048021u);

std::vector<int32_t> packedColors(IRasterColormap* colormap) {
    Variant colors;
    if (!colormap || failed(colormap->get_Colors(colors.out()))) return {};  // the band has no colormap yet
    return colors.list<int32_t>();
}

// The colours of the values that occur. Files pad their colormap to its full length, which would leave no room for new
// colours.
Ref<IRasterColormap> usedColors(IRasterBand* band, IRasterColormap* colormap) {
    std::vector<int32_t> colors = packedColors(colormap);
    size_t end = colors.size();
    // Alpha isn't compared: one of the padding colours may be transparent, as that of NoData pixels.
    while (end > 1 && ((colors[end - 1] ^ colors[end - 2]) & 0xFFFFFF) == 0) --end;
    if (end < colors.size()) {
        Ref<IRasterStatistics> statistics;
        double greatest = -1;
        if (check(band->get_Statistics(statistics.out())) == S_OK && statistics)
            check(statistics->get_Maximum(&greatest));
        colors.resize(std::clamp(static_cast<size_t>(greatest + 1), end - 1, colors.size()));
    }
    const auto used = create<IRasterColormap>(classes::RasterColormap);
    if (!colors.empty()) check(used->put_Colors(Variant(colors)));
    return used;
}

class RasterLoader final : public Object<RasterLoader, IRasterLoader, IRasterLoaderImpl> {
public:
    static constexpr Guid clsid = classes::RasterLoader;
    static constexpr auto className = "RasterLoader";
    static constexpr bool raisesErrors = true;

    PROPERTY(double, MosaicTolerance, tolerance_);
    PROPERTY(VARIANT, Background, background_);
    PROPERTY(VARIANT, NoData, noData_);
    PROPERTY(int32_t, ColormapMode, mode_);
    PROPERTY_OBJECT(IUnknown, Context, context_);

    HRESULT LoadRasters(IRasterDataset* target, IArray* sources) override {
        if (!target || !sources) return E_INVALIDARG;
        return guarded([&] {
            const auto mosaic = create<IRaster>(classes::MosaicRaster);
            int32_t count = 0;
            check(sources->get_Count(&count));
            for (int32_t i = 0; i < count; ++i) {
                Ref<IUnknown> element;
                check(sources->get_Element(i, element.out()));
                if (const auto raster = element.query<IRaster>())
                    check(mosaic.query<IRasterCollection>()->Append(raster.get()));
            }
            return Load(target, mosaic.get());
        });
    }

    HRESULT Load(IRasterDataset* target, IRaster* source) override {
        if (!target || !source) return E_INVALIDARG;
        return guarded([&] {
            const auto bands = queryAs<IRasterBandCollection>(target);
            const auto edit = queryAs<IRasterDatasetEdit2>(target);
            const auto counted = queryAs<IRasterImpl>(source);
            if (!bands || !edit || !counted) fail(E_NOINTERFACE, "Nothing can be loaded into this dataset.");
            int32_t count = 0, there = 0;
            check(counted->get_BandCount(&count));
            check(bands->get_Count(&there));
            if (count != there) fail(E_INVALIDARG, "The raster and the dataset have different numbers of bands.");

            Ref<IRasterBand> band;
            Ref<IRasterColormap> ownColormap, sourceColormap;
            check(bands->Item(0, band.out()));
            if (count == 1) {
                check(band->get_Colormap(ownColormap.out()));
                if (const auto more = queryAs<IRaster2>(source)) check(more->get_Colormap(sourceColormap.out()));
                // An empty target may have a colormap already, because some formats always have one.
                if (mode_ == RefuseColormaps && (sourceColormap || (ownColormap && !isEmpty(target))))
                    fail(hasColormap, errorMessage(hasColormap));
            }
            Palette palette{typeOf(band.get())};
            palette.values = rangeOf(palette.type).maximum + 1;
            Variant noData;
            check(band.query<IRasterProps>()->get_NoDataValue(noData.out()));
            if (noData.isNumber() && noData.as<double>() == palette.values - 1) --palette.values;
            if (mode_ == MatchColormaps && sourceColormap && (ownColormap || isEmpty(target)))
                palette.colors = usedColors(band.get(), ownColormap.get());
            const std::vector<int32_t> knownColors = packedColors(palette.colors.get());
            const Ref<IRaster> preparedRaster = prepare(source, palette);
            // New colours are appended, which changes no pixel; so they can be stored before the pixels.
            if (std::vector<int32_t> colors = packedColors(palette.colors.get()); colors != knownColors) {
                // Black colours at the end were taken for padding, but some values may have them.
                if (colors.size() < knownColors.size())
                    colors.insert(colors.end(), knownColors.begin() + static_cast<ptrdiff_t>(colors.size()),
                                  knownColors.end());
                const auto all = create<IRasterColormap>(classes::RasterColormap);
                check(all->put_Colors(Variant(colors)));
                check(edit->AlterColormap(all.get()));
            }
            check(edit->Mosaic(preparedRaster.get(), tolerance_));
            if (mode_ == TakeColormap && count == 1 && (ownColormap || sourceColormap)) {
                if (const auto all = preparedRaster.query<IMosaicRaster>())
                    check(all->get_Colormap(sourceColormap.out()));
                check(sourceColormap ? edit->AlterColormap(sourceColormap.get()) : edit->DeleteColormap());
            }
        });
    }

private:
    struct Palette {
        rstPixelType type;            // of the dataset
        double values = 0;            // how many values can stand for colours, from 0 on
        Ref<IRasterColormap> colors;  // the colormap to which colours are matched; null: colours aren't matched
    };

    static bool isEmpty(IRasterDataset* dataset) {
        VARIANT_BOOL is = VARIANT_FALSE;
        if (const auto more = queryAs<IRasterDataset2>(dataset)) check(more->get_IsEmpty(&is));
        return is != VARIANT_FALSE;
    }

    // In a collection, background and colours are prepared for each raster by itself.
    Ref<IRaster> prepare(IRaster* source, const Palette& palette) const {
        const auto members = queryAs<IRasterCollection>(source);
        if (!members) return prepareOne(source, palette);
        const Ref<IRaster> preparedCopy = filteredCopy(source, {});
        if (const auto colored = preparedCopy.query<IMosaicRaster>();
            colored && (mode_ == KeepColormap || mode_ == TakeColormap))
            check(colored->put_ColormapMode(mode_));
        int32_t count = 0;
        check(members->get_RasterCount(&count));
        for (int32_t i = 0; i < count; ++i) {
            Ref<IRaster> member;
            check(members->get_Raster(i, member.out()));
            check(preparedCopy.query<IRasterCollection>()->putref_Raster(i, prepareOne(member.get(), palette).get()));
        }
        return preparedCopy;
    }

    Ref<IRaster> prepareOne(IRaster* raster, const Palette& palette) const {
        std::vector<Ref<IPixelFilter>> filters{nullptr};
        if (background_.isNumber()) {
            const auto filter = create<IBackgroundFilter>(classes::BackgroundFilter);
            check(filter->put_BackgroundValue(background_.get()));
            filters.push_back(filter.query<IPixelFilter>());
        }
        if (!noData_.empty()) {
            const auto filter = create<IRemapFilter>(classes::RemapFilter);
            check(filter->put_KeepUnmatched(VARIANT_TRUE));
            check(filter->AddClass(1, 1, noData_.as<int32_t>()));
            filters.push_back(filter.query<IPixelFilter>());
        }
        Ref<IRasterColormap> colors;
        if (const auto more = queryAs<IRaster2>(raster); more && palette.colors)
            check(more->get_Colormap(colors.out()));
        if (colors) {
            const auto filter = create<IColormapFilter>(classes::ColormapFilter);
            check(filter->Init(palette.colors.get(), colors.get(),
                               static_cast<int32_t>(std::min(palette.values, 65536.0))));
            filters.push_back(filter.query<IPixelFilter>());
        }
        if (filters.size() == 1) return Ref(raster);
        const Ref<IRaster> copy = filteredCopy(raster, filters);
        // The pixel type must hold the values that the filters give.
        const auto properties = copy.query<IRasterProps>();
        rstPixelType type = palette.type;
        check(properties->get_PixelType(&type));
        check(properties->put_PixelType(typeHolding(type, palette.type)));
        return copy;
    }

    int32_t mode_ = RefuseColormaps;
    Variant background_, noData_;
    double tolerance_ = 0;
    Ref<IUnknown> context_;
};
REGISTER_CLASS(RasterLoader);

}  // namespace
}  // namespace vexa
