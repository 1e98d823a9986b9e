// The mosaic that hosts see: a raster whose bands are those of a MosaicSource over its members. When a member or the
// grid has changed, the source is made anew before the next operation that needs it.
#include <vexa/mosaic_raster.h>

#include "mosaic/common_grid.h"
#include "mosaic/member_colors.h"
#include "mosaic/member_filters.h"
#include "mosaic/mosaic_members.h"
#include "mosaic/mosaic_source.h"
#include "mosaic/sliced_mosaic.h"
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/core/clone.h"
#include "platform/core/containers.h"
#include "platform/core/persisted.h"
#include "platform/mosaic/common_descriptions.h"
#include "platform/raster_core/bands_in.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/raster_input.h"
#include "raster/band_place.h"
#include "raster/basic_raster.h"
#include "raster/raster_band.h"
#include "raster/stored_settings.h"

namespace vexa {
namespace {

// The stored form. It holds the settings, too: chains of functions over a mosaic must show the same pixels when they are
// opened again, or in another process. Streams have no place for settings. There they are an attribute whose name has a
// single letter, which readers that don't know it ignore.
struct MosaicRasterState {
    std::vector<Ref<IUnknown>> names;
    Ref<IArray> rasters;
    Ref<IPropertySet> attributes, settings;

    // Streams get the names of the members' datasets, text gets the rasters themselves, and both
    // get the attributes. The settings have a field of their own only in text.
    void fields(auto& a) {
        a("Names", names, {.forms = inStream});
        a("Rasters", rasters, {.forms = inText, .type = "ArgumentArray"});
        a("Attributes", attributes, {.type = "PropertySet"});
        a("Settings", settings, {.forms = inText, .type = "PropertySet"});
    }
};
// Written by attributesWithSettings and read back by afterStateChange.
constexpr auto settingsInStream = "S";

// Keeps what hosts asked for (members_, settings_, the operator, the filter's correction) apart
// from what is made of it (place_, bands_, joinedColormap_). Setters change the first and call
// changed(), which marks the second as outdated; evaluate() then makes it anew through make(). A
// setter that skips changed() would leave hosts with the old pixels. Members come either from
// hosts or from a catalog, and those of a catalog can't be changed one by one.
class MosaicRaster final
    : public Object<MosaicRaster, BasicRaster, IMosaicRaster, IMosaicRaster2, IRasterCollection, IMosaicRasterImpl,
                    ICatalogRules, SlicedMosaic, StreamForm<MosaicRaster>, VersionForm<MosaicRaster>,
                    XmlForm<MosaicRaster>, JsonForm<MosaicRaster>, ClonedByAsking<MosaicRaster>> {
public:
    static constexpr Guid clsid = classes::MosaicRaster;
    static constexpr auto className = "MosaicRaster";
    static constexpr bool raisesErrors = true;
    static constexpr Versions versions = Versions::from(11);
    using State = MosaicRasterState;
    State state;  // the members stand in it only while the mosaic is loaded

    // Interfaces of rasters over bands are hidden, as the mosaic's bands belong to no dataset that callers could use.
    static bool hides(const Guid& id) {
        return id == IRasterBandCollection::iid || id == IRasterDefaultProps::iid || id == IRasterAnalysisProps::iid ||
               id == IRasterPrivate::iid || id == IRasterEdit::iid || id == IRasterResamplingControl::iid;
    }
    HRESULT get_RasterDataset(IRasterDataset** dataset) override { return give(dataset, Ref<IRasterDataset>()); }

    // IRasterCollection
    HRESULT get_RasterCount(int32_t* count) override {
        // Without a catalog, SlicedMosaic counts. With one, the count covers just the members that
        // Prepare has left to be shown.
        if (!members_.catalog.isGiven()) return SlicedMosaic::get_RasterCount(count);
        return guarded([&] {
            members_.readCatalog();
            return give(count, static_cast<int32_t>(members_.shownCount()));
        });
    }
    // An index of -1 means the end, and an index equal to the count is valid too. The member is
    // made before the list is touched, so a raster that is refused leaves the mosaic as it was.
    HRESULT Insert(int32_t index, IRaster* raster) override {
        return guarded([&] {
            members_.checkFree();
            const auto count = static_cast<int32_t>(members_.members.size());
            if (index < -1 || index > count) fail(E_INVALIDARG, "There is no such place among the members.");
            MosaicMember member = newMember(raster);
            const int32_t place = index < 0 ? count : index;
            members_.members.insert(members_.members.begin() + place, std::move(member));
            membersMoved(static_cast<size_t>(place), 1);
        });
    }
    HRESULT Append(IRaster* raster) override { return Insert(-1, raster); }
    HRESULT Remove(int32_t index) override {
        return guarded([&] {
            members_.checkFree();
            if (!members_.has(index)) fail(E_INVALIDARG, "There is no such member.");
            members_.members.erase(members_.members.begin() + index);
            membersMoved(static_cast<size_t>(index), -1);
        });
    }
    // Compares with the rasters that the mosaic holds. Since memberOf takes a copy where it can,
    // this finds a raster that came from get_Raster, but not the original of a copied one. Without
    // a match the index is -1 and the result S_FALSE.
    HRESULT Find(IRaster* raster, int32_t* index) override {
        if (!index) return E_POINTER;
        const auto found = std::ranges::find_if(members_.members, [&](const MosaicMember& member) {
            return raster && sameObject(member.raster.get(), raster);
        });
        *index = found == members_.members.end() ? -1 : static_cast<int32_t>(found - members_.members.begin());
        return *index < 0 ? S_FALSE : S_OK;
    }
    HRESULT get_Raster(int32_t index, IRaster** raster) override {
        return guarded(raster, [&] {
            members_.readCatalog();
            const auto place = static_cast<size_t>(index);
            if (index < 0 || place >= members_.shownCount()) return S_FALSE;
            // The index counts shown members: if members 2 and 5 are shown, index 1 is member 5.
            MosaicMember& member = members_.members[members_.shownMembers ? (*members_.shownMembers)[place] : place];
            if (members_.catalog.isGiven()) return give(raster, members_.catalog.raster(member.id));
            // From now on the caller may change the raster behind the mosaic's back, so follow()
            // has to look at this member at every evaluation.
            member.isHeld = member.raster.query<IPixelSource>() != nullptr;
            return give(raster, member.raster);
        });
    }
    HRESULT putref_Raster(int32_t index, IRaster* raster) override {
        return guarded([&] {
            members_.checkFree();
            if (!members_.has(index)) fail(E_INVALIDARG, "There is no such member.");
            // The new raster takes the place of the old one, so the attributes of the members
            // needn't move. Its number of bands must match that of the members, the replaced one
            // included.
            members_.members[static_cast<size_t>(index)] = newMember(raster);
            changed();
        });
    }
    // Removes all members. The grid stays as a setting, so that new members are shown in the same one.
    HRESULT Empty() override {
        // Turns the place that followed from the members into settings. This must happen before
        // they are cleared, as the place can't be derived without them.
        if (isComplete() && (isMade_ || evaluate() == S_OK)) settings_ = settingsAt(place_);
        members_.clear();
        state.attributes = nullptr;
        forgetSlices();
        return changed(), S_OK;
    }
    // Limits which images of a catalog are listed to those that share some area with the given
    // one; without an area all are listed. The mosaic's pixels and its extent don't depend on this
    // choice. Mosaics without a catalog ignore the call.
    HRESULT Prepare(IEnvelope* area) override {
        if (!members_.catalog.isGiven()) return S_OK;
        // Forgets the members and the earlier choice, so that the catalog is read again.
        catalogChanged();
        return whenEvaluated([&] {
            if (!area) return;
            // The area is brought into the mosaic's reference, where it may fall into several
            // boxes. One box that meets the extent of an image is enough.
            const std::vector<Box2> boxes = boxesIn(area, newReference(place_.reference).get(), place_.extent);
            const std::vector<Box2> extents = extentsIn(place_.reference, members_.images());
            std::vector<size_t> shown;
            for (size_t i = 0; i < extents.size(); ++i)
                if (std::ranges::any_of(boxes, [&](const Box2& box) { return isArea(extents[i].intersection(box)); }))
                    shown.push_back(i);
            members_.shownMembers = std::move(shown);
        });
    }

    // IMosaicRaster
    HRESULT get_Catalog(IUnknown** catalog) override {
        if (!catalog) return E_POINTER;
        give(catalog, members_.catalog.table.query<IRasterCatalog>());
        return members_.catalog.table ? S_OK : S_FALSE;
    }
    HRESULT putref_Catalog(IUnknown* catalog) override {
        // A table and an item source exclude each other, so setting one removes the other. The
        // members are dropped as well, including those that hosts had added.
        members_.catalog.table = queryAs<ITable>(catalog);
        members_.catalog.items = nullptr;
        return catalogChanged(), S_OK;
    }
    HRESULT get_WhereClause(BSTR* clause) override { return give(clause, members_.catalog.whereClause); }
    HRESULT put_WhereClause(BSTR clause) override { return choose(members_.catalog.whereClause, bstrToUtf8(clause)); }
    HRESULT get_OrderByField(BSTR* field) override { return give(field, members_.catalog.order.field); }
    HRESULT put_OrderByField(BSTR field) override { return choose(members_.catalog.order.field, bstrToUtf8(field)); }
    HRESULT get_Ascending(VARIANT_BOOL* ascending) override {
        return give(ascending, members_.catalog.order.isAscending);
    }
    HRESULT put_Ascending(VARIANT_BOOL ascending) override {
        return choose(members_.catalog.order.isAscending, ascending != VARIANT_FALSE);
    }
    HRESULT get_MosaicOperatorType(rstMosaicOperatorType* type) override {
        return give(type, static_cast<rstMosaicOperatorType>(overlap_));
    }
    HRESULT put_MosaicOperatorType(rstMosaicOperatorType type) override {
        // The order of the enumeration matters here: all values from MosaicFirst to MosaicSum are
        // taken, and MosaicCustom besides.
        if ((type < MosaicFirst || type > MosaicSum) && type != MosaicCustom) return E_INVALIDARG;
        return guarded([&] {
            // Mean and blend get an operator object that hosts can fetch and adjust. For the other
            // types operator_ keeps its old value, which ruleOfOperator ignores unless the type is
            // custom.
            if (type == MosaicMean) operator_ = create<IMosaicOperator>(classes::MeanMosaicker);
            if (type == MosaicBlend) operator_ = create<IMosaicOperator>(classes::BlendMosaicker);
            overlap_ = static_cast<Overlap>(type);
            changed();
        });
    }
    HRESULT get_MosaicOperator(IMosaicOperator** mosaicOperator) override { return give(mosaicOperator, operator_); }
    HRESULT putref_MosaicOperator(IMosaicOperator* mosaicOperator) override {
        operator_ = Ref(mosaicOperator);
        // A mean operator counts as custom at first; ruleOfOperator recognizes it later by its
        // class.
        overlap_ = operator_.query<IBlendMosaicker>() ? Overlap::blend : Overlap::custom;
        return changed(), S_OK;
    }
    HRESULT get_ColormapMode(int32_t* mode) override { return give(mode, static_cast<int32_t>(colorMode_)); }
    HRESULT put_ColormapMode(int32_t mode) override {
        return guarded([&] {
            // Checked before anything changes, so a refused mode leaves the old one in force.
            // newMember makes the same check for rasters that come later.
            if (mode == 0)
                for (const MosaicMember& member : members_.members)
                    if (colors().of(member)) fail(E_INVALIDARG, "A member has colours.");
            colorMode_ = static_cast<ColorMode>(mode);
            changed();
            // A colormap that was set before doesn't survive a change of the mode.
            return BasicRaster::putref_Colormap(nullptr);
        });
    }
    // Implements the operation of both IMosaicRaster and IRaster2.
    HRESULT get_Colormap(IRasterColormap** colormap) override {
        return guarded(colormap, [&] {
            // The joined colormap comes into being only when the mosaic is made, so it has to be
            // evaluated first. In the other modes the colormap that was set comes next, and then,
            // if the mosaic has a single band, one of a member.
            if (colorMode_ == ColorMode::joined && check(evaluate()) == S_OK && joinedColormap_)
                return give(colormap, joinedColormap_);
            check(BasicRaster::get_Colormap(colormap));
            members_.readCatalog();
            if (*colormap || members_.bandCount() != 1) return S_OK;
            return give(colormap, colors().anyColormap());
        });
    }
    HRESULT putref_Colormap(IRasterColormap* colormap) override {
        // In this mode the given colormap is what the members' colours are joined into, so the
        // pixels have to be made again.
        if (colorMode_ == ColorMode::joined) changed();
        return BasicRaster::putref_Colormap(colormap);
    }

    // The table of the first member, unless the mosaic was given one.
    HRESULT get_AttributeTable(ITable** table) override {
        if (!table) return E_POINTER;
        // Sets the result before the members are asked, so that it is defined even if that fails.
        give(table, givenTable());
        return guarded([&] {
            if (*table || memberCount() == 0) return;
            if (const auto first = member(0).query<IRaster2>()) check(first->get_AttributeTable(table));
        });
    }

    // ICatalogRules
    HRESULT PutCatalogRules(const ImageOrder& order, bool clipsToFootprints) override {
        // Set before choose(), which throws away the members if there is a catalog; the next
        // reading then follows both rules.
        members_.catalog.clips = clipsToFootprints;
        return choose(members_.catalog.order, order);
    }
    HRESULT GetScales(std::vector<ValueScale>& scales) override {
        // The scales are filled when the catalog is read, which evaluation makes sure of.
        return whenEvaluated([&] { scales = members_.catalogScales; });
    }

    // IMosaicRaster2
    HRESULT get_ItemSource(IUnknown** source) override { return give(source, members_.catalog.items); }
    HRESULT putref_ItemSource(IUnknown* source) override {
        members_.catalog.items = queryAs<IMosaicItems>(source);
        members_.catalog.table = nullptr;
        return catalogChanged(), S_OK;
    }
    // Sets the cell size from those of the members, measured in the mosaic's reference: 1 takes
    // the smallest, 2 the largest, 3 the mean. Widths of 2, 4 and 9 give 2, 9 or 5. Width and
    // height are treated separately, so they may come from different members.
    HRESULT DeriveCellSize(int32_t rule) override {
        if (members_.members.empty() && !members_.catalog.isGiven()) return E_FAIL;
        return whenEvaluated([&] {
            if (rule < 1 || rule > 3) fail(E_INVALIDARG, "There is no such rule for the size of cells.");
            double width = 0, height = 0;
            const auto join = [&](double& size, double own, bool isFirst) {
                // Sizes start at 0, which suits the sum of rule 3 but would win every comparison
                // for the smallest. The first member therefore replaces it.
                if (rule == 3) size += own / static_cast<double>(members_.members.size());
                else size = isFirst ? own : rule == 1 ? std::min(size, own) : std::max(size, own);
            };
            for (const MosaicMember& member : members_.members) {
                const auto [across, down] = cellIn(member.pixels, place_.reference);
                join(width, across, &member == &members_.members.front());
                join(height, down, &member == &members_.members.front());
            }
            // Reference and extent stay, and the columns and rows are fitted to the new size. All
            // of it becomes a setting, so members that are added later don't change the grid.
            settings_ = settingsAt(RasterPlace::fittedTo(place_.reference, place_.extent, width, height));
            changed();
        });
    }

    // IMosaicRasterImpl
    HRESULT AddFootprint(IGeometry* footprint) override {
        return guarded([&] {
            // Footprints wait in a queue, from which changed() serves the members that have none
            // yet. They can thus come before or after their members, but in the same order. A null
            // is queued like the others and says that its member has no footprint.
            footprints_.emplace_back(footprint);
            changed();
        });
    }
    HRESULT get_BlendWidth(double* width) override { return give(width, blendWidth_); }
    HRESULT put_BlendWidth(double width) override {
        // Written this way round to refuse NaN along with negative widths.
        if (!(width >= 0)) return E_INVALIDARG;
        return blendWidth_ = width, changed(), S_OK;
    }
    HRESULT get_BlendWidthUnit(int32_t* unit) override { return give(unit, blendUnit_); }
    HRESULT put_BlendWidthUnit(int32_t unit) override {
        if (unit != inPixels && unit != inMapUnits) return E_INVALIDARG;
        return blendUnit_ = unit, changed(), S_OK;
    }
    HRESULT InitFromArguments(IArray* rasters, IPropertySet* attributes) override {
        if (!rasters) return E_INVALIDARG;
        return guarded([&] {
            const std::vector<Ref<IUnknown>> arguments = objectsOf<IUnknown>(rasters);
            replaceMembers(arguments, memberAttributes(attributes, arguments.size()));
        });
    }
    HRESULT Reserved() override { return E_NOTIMPL; }
    HRESULT InitFromJSON(IJSONObject* object) override {
        if (!object) return E_INVALIDARG;
        return guarded([&] {
            const MosaicArguments arguments = argumentsIn(object);
            return InitFromArguments(arguments.rasters.get(), arguments.attributes.get());
        });
    }

    // A colour correction in the filter is taken out and applied to each member, before they are put together.
    HRESULT putref_PixelFilter(IPixelFilter* filter) override {
        return guarded([&] {
            // Comes before the filter is handed to the base class, which would otherwise apply the
            // correction to the finished mosaic.
            correction_ = takeCorrection(filter);
            // hasCorrectionChanged uses correction_->items as soon as this has a value. A value
            // left from the last correction would make it reach into a new one that may be null or
            // have no items.
            unknownAt_.reset();
            changed();
            return BasicRaster::putref_PixelFilter(filter);
        });
    }

    // IRaster
    HRESULT Read(IPnt* topLeft, IPixelBlock* block) override {
        // A block whose type has several elements for each pixel can take one slice in each. If
        // the mosaic's own type has several elements too, it is read in the normal way.
        if (block && elementCount(shapeOf(block).type) > 1)
            return whenEvaluated([&] {
                if (elementCount(type()) > 1) return BasicRaster::Read(topLeft, block);
                return readSlices(topLeft, block);
            });
        const HRESULT read = BasicRaster::Read(topLeft, block);
        // Looked at after the read, as showsNothing_ is set while the mosaic is made. S_FALSE
        // tells that no member lies in the chosen slices.
        return read == S_OK && showsNothing_ ? S_FALSE : read;
    }

    HRESULT put_ResampleMethod(rstResamplingTypes method) override {
        // The method is built into the sources when images are brought into the mosaic's grid, so
        // they have to be made again.
        return changed(), BasicRaster::put_ResampleMethod(method);
    }
    HRESULT get_Count(int32_t* count) override {
        return guarded([&] {
            // The number of bands follows from the first member, so the mosaic needn't be
            // evaluated, which could fail while its grid is still open. Without members it is 0.
            members_.readCatalog();
            return give(count, members_.bandCount());
        });
    }
    HRESULT CopyProperties(IRaster*) override { return E_NOTIMPL; }
    HRESULT get_IsInteger(VARIANT_BOOL* integer) override {
        const HRESULT result = BasicRaster::get_IsInteger(integer);
        // While the mosaic can't be made yet, the type that was set gives the answer, and without
        // one it is false.
        return result == E_PENDING ? give(integer, settings_.type && isInteger(*settings_.type)) : result;
    }
    // A single NoData value that was set applies to every band, and is returned once for each.
    HRESULT get_NoDataValue(VARIANT* noData) override {
        const HRESULT result = BasicRaster::get_NoDataValue(noData);
        if (result != S_OK || !settings_.noData || !settings_.noData->isNumber() || members_.bandCount() < 2)
            return result;
        // With three bands and a NoData value of 0, the caller gets an array of three zeros.
        return guarded([&] { return give(noData, ofEachBand(*settings_.noData, members_.bandCount())); });
    }

    // Stored forms
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        if (!stream) return E_POINTER;
        return store(
            [&] {
                return MosaicRasterState{members_.names(), {}, attributesWithSettings(), {}};
            },
            [&](MosaicRaster& stored) { return stored.StreamForm<MosaicRaster>::Save(stream, clearDirty); });
    }
    HRESULT Serialize(IXMLSerializeData* data) override {
        return store([&] { return textState(); },
                     [&](MosaicRaster& stored) { return stored.XmlForm<MosaicRaster>::Serialize(data); });
    }
    HRESULT SerializeJSONObject(IPropertySet* options, IJSONObject* object) override {
        return store(
            [&] { return textState(); },
            [&](MosaicRaster& stored) { return stored.JsonForm<MosaicRaster>::SerializeJSONObject(options, object); });
    }
    // Builds the mosaic from a state that was just loaded, and empties the state of members and
    // settings. If the state has both names and rasters, the rasters count.
    void afterStateChange() {
        std::vector<Ref<IUnknown>> arguments = std::exchange(state.names, {});
        if (const Ref<IArray> rasters = std::exchange(state.rasters, nullptr))
            arguments = objectsOf<IUnknown>(rasters.get());
        Ref<IPropertySet> settings = std::exchange(state.settings, nullptr);
        // Text has the settings as a field, streams as an attribute. A form without either leaves
        // the present settings in place.
        if (!settings) settings = property(state.attributes.get(), settingsInStream).object<IPropertySet>();
        replaceMembers(arguments, attributesIn(state.attributes.get()).empty()
                                      ? Ref<IPropertySet>()
                                      : memberAttributes(state.attributes.get(), arguments.size()));
        // Must follow the members: the footprints among the settings go to the members in their
        // order.
        if (settings) takeStored(settings.get());
    }

    // Adds the members of the other mosaic after those of this one; the members are shared.
    void takeFrom(IUnknown& source) {
        const Ref<MosaicRaster> other = implementation<MosaicRaster>(&source);
        if (!other) fail(E_INVALIDARG, "Only another mosaic can be copied.");
        members_.checkFree();
        other->members_.checkFree();
        if (!members_.members.empty() && !other->members_.members.empty() &&
            members_.bandCount() != other->members_.bandCount())
            fail(E_INVALIDARG, "The raster has another number of bands than the members of the mosaic.");
        for (MosaicMember& member : other->members_.members) {
            // Both mosaics now hold the same raster, so a change made through one has to be
            // noticed by the other. The flag is set on the other's member first, and the copy
            // inherits it.
            member.isHeld = member.raster.query<IPixelSource>() != nullptr;
            members_.members.push_back(member);
        }
        changed();
        settings_ = other->settings_;
        place_ = other->place_;
        blendWidth_ = other->blendWidth_;
        blendUnit_ = other->blendUnit_;
        overlap_ = other->overlap_;
        operator_ = other->operator_;
        // The mutex goes along with the operator, as both mosaics now call the same object.
        operating_ = other->operating_;
        colorMode_ = other->colorMode_;
        state.attributes = other->state.attributes;
        // The other's attributes begin at its first member, but its members come last here. They
        // are moved up by one for each member that was here before: with 3 of the other and 2 of
        // this mosaic, the loop runs for counts 3 and 4.
        for (size_t count = other->members_.members.size(); count < members_.members.size(); ++count)
            state.attributes = attributesMoved(state.attributes.get(), count, 0, 1);
        takeChoice(*other);
        Ref<IPixelFilter> filter;
        Ref<IRasterColormap> colormap;
        check(other->get_PixelFilter(filter.out()));
        // Asks the base class for the colormap that was set. The mosaic's own getter could return
        // a joined one or that of a member, which would then count as set here.
        check(other->BasicRaster::get_Colormap(colormap.out()));
        check(putref_PixelFilter(filter.get()));
        check(putref_AttributeTable(other->givenTable().get()));
        check(BasicRaster::putref_Colormap(colormap.get()));
    }

protected:
    // SlicedMosaic
    size_t memberCount() override {
        // Callers count the members before they ask for one, so the catalog is read here.
        members_.readCatalog();
        return members_.members.size();
    }
    Ref<IRaster> member(size_t index) override { return members_.raster(members_.members.at(index)); }
    IPropertySet* attributes() override { return state.attributes.get(); }
    ITable* catalog() override { return members_.catalog.table.get(); }
    void choiceChanged() override { changed(); }

private:
    static Variant ofEachBand(const Variant& value, int32_t bands) {
        SafeArray all(SafeArrayCreateVector(value.type(), 0, static_cast<uint32_t>(bands)));
        // SafeArrayPutElement wants the address of the value. All numbers in a VARIANT begin at
        // the same address, so that of i8 serves for each type.
        for (int32_t i = 0; i < bands; ++i) check(SafeArrayPutElement(all.get(), &i, &value.get().i8));
        return all;
    }
    // Writes the state that `complete` makes. Another object holds it, as other threads may read or store the mosaic
    // meanwhile.
    template<class Complete, class Write> HRESULT store(Complete&& complete, Write&& write) {
        return guarded([&] {
            // A mosaic that shows a catalog can't be stored in this form, so storing it raises an
            // error.
            members_.checkFree();
            const Ref<MosaicRaster> stored = vexa::make<MosaicRaster>();
            stored->state = complete();
            return write(*stored);
        });
    }
    MosaicRasterState textState() { return {{}, members_.storable(), state.attributes, storedSettings()}; }
    Ref<IPropertySet> attributesWithSettings() {
        const auto attributes = newPropertySet();
        Variant names, values;
        if (state.attributes) {
            // Works on a copy, as the settings must not show up among the attributes that hosts
            // and SlicedMosaic see.
            check(state.attributes->GetAllProperties(names.out(), values.out()));
            check(attributes->SetProperties(names.get(), values.get()));
        }
        setProperty(attributes.get(), settingsInStream, Variant(storedSettings()));
        return attributes;
    }
    // An operator or a filter of a host that can't be stored makes the storing fail.
    Ref<IPropertySet> storedSettings() {
        Ref<IPropertySet> storedForm = propertiesOf(settings_);
        if (!storedForm) storedForm = newPropertySet();
        const auto put = [&](const char* name, const Variant& value) {
            check(storedForm->SetProperty(Bstr(name), value));
        };
        put("ColormapMode", Variant(static_cast<int32_t>(colorMode_)));
        put("BlendWidth", Variant(blendWidth_));
        put("BlendWidthUnit", Variant(blendUnit_));
        // Built-in operators are stored as a number, even if a host has set the object. Only an
        // operator of another class is stored itself, so one of the two properties is present.
        const Overlap rule = ruleOfOperator();
        if (rule == Overlap::custom) put("MosaicOperator", Variant(Ref<IUnknown>(operator_)));
        else put("MosaicOperatorType", Variant(static_cast<int32_t>(rule)));
        Ref<IPixelFilter> filter;
        check(get_PixelFilter(filter.out()));
        if (filter) put("PixelFilter", Variant(Ref<IUnknown>(filter)));
        Ref<IMultidimensionalDefinition> slices;
        check(get_MultidimensionalDefinition(slices.out()));
        if (slices) put("Slices", Variant(Ref<IUnknown>(slices)));
        if (overlap_ == Overlap::blend) {
            const Ref<IArray> footprints = newArray();
            const auto none = create<IGeometry>(classes::Polygon);  // lists lose a null when they are stored as text
            // The list has one entry for each member, in order, since takeStored gives the
            // footprints back in that order. A gap would move all later ones to the wrong member.
            for (const MosaicMember& member : members_.members) {
                const Ref<IGeometry> footprint = member.footprint.value_or(nullptr);
                check(footprints->Add((footprint ? footprint : none).get()));
            }
            put("Footprints", Variant(Ref<IUnknown>(footprints)));
        }
        return storedForm;
    }
    void takeStored(IPropertySet* storedForm) {
        settings_ = settingsIn(storedForm);
        // Set directly, because put_ColormapMode would refuse mode 0 for members with colours and
        // drop the colormap.
        colorMode_ = static_cast<ColorMode>(property(storedForm, "ColormapMode").as<int32_t>());
        check(put_BlendWidth(property(storedForm, "BlendWidth").as<double>()));
        check(put_BlendWidthUnit(property(storedForm, "BlendWidthUnit").as<int32_t>()));
        // The number comes first, as putref_MosaicOperator would otherwise set the rule to custom
        // when no operator was stored.
        if (const Variant type = property(storedForm, "MosaicOperatorType"); !type.empty())
            check(put_MosaicOperatorType(type.as<int32_t>()));
        else check(putref_MosaicOperator(property(storedForm, "MosaicOperator").object<IMosaicOperator>().get()));
        check(putref_PixelFilter(property(storedForm, "PixelFilter").object<IPixelFilter>().get()));
        check(putref_MultidimensionalDefinition(
            property(storedForm, "Slices").object<IMultidimensionalDefinition>().get()));
        // Adds to the queue one by one; each call hands its footprint to the first member that is
        // still without one.
        if (const auto footprints = property(storedForm, "Footprints").object<IArray>())
            for (const Ref<IGeometry>& footprint : objectsOf<IGeometry>(footprints.get()))
                check(AddFootprint(footprint.get()));
    }
    bool isComplete() const { return place_.columns > 0 && place_.rows > 0 && isArea(place_.extent); }
    // What hosts have set, with the grid replaced by the given place. The type, the NoData value
    // and the other settings stay.
    RasterSettings settingsAt(const RasterPlace& place) const {
        RasterSettings said = settings_;
        said.reference = place.reference;
        said.extent = {place.extent, place.reference};
        said.columns = place.columns;
        said.rows = place.rows;
        return said;
    }
    // The place follows what hosts set only when the mosaic is made. A reference that was set is known sooner; that of the
    // members isn't.
    SpatialReference referenceNow() override {
        if (settings_.reference) return *settings_.reference;
        evaluate();  // if it fails, the settings that are told now may mend it
        return place_.reference;
    }
    // Settings may come before there is any member.
    HRESULT editSettings(const std::function<void(RasterSettings&)>& edit) override {
        return guarded([&] {
            // The edit works on a copy, so one that raises an error leaves the settings as they
            // were.
            RasterSettings now = settings_;
            edit(now);
            settings_ = std::move(now);
            changed();
        });
    }
    // Has to follow every change that affects the pixels. It drops what was made but keeps place_,
    // from which evaluate() and Empty() still take the old grid.
    void changed() {
        // Waiting footprints go to the members in order. If the first of three members has one
        // already, two waiting ones go to the second and the third. A member whose footprint was
        // set to null has its answer and gets none.
        for (MosaicMember& member : members_.members)
            if (!member.footprint && !footprints_.empty()) {
                member.footprint = footprints_.front();
                footprints_.erase(footprints_.begin());
            }
        isMade_ = false;
        bands_.clear();
        forgetBlocks();
        invalidate();
    }
    MemberColors colors() const { return {members_, colorMode_}; }
    MosaicMember newMember(IRaster* raster) const {
        MosaicMember member = members_.memberOf(raster);
        if (colorMode_ == ColorMode::none && colors().of(member)) fail(E_INVALIDARG, "The raster has colours.");
        return member;
    }
    // Keeps the attributes of the others when a member was inserted (`by` is 1) or removed (-1).
    void membersMoved(size_t place, int by) {
        // The list has changed already, so the old count is worked out from the new one. With 5
        // members now, an insertion gives 4 and a removal 6; the conversion of -1 wraps around,
        // and the subtraction wraps back.
        const auto before = members_.members.size() - static_cast<size_t>(by);
        state.attributes = attributesMoved(state.attributes.get(), before, place, by);
        // A choice of slices refers to members by their place, which has just changed for those
        // behind this one.
        forgetSlices();
        changed();
    }
    void catalogChanged() {
        members_.clear();
        changed();
    }
    // Sets a rule that only matters to catalogs. Without one the members stay, as the rule has no
    // effect on them.
    template<class T> HRESULT choose(T& which, T now) {
        which = std::move(now);
        if (members_.catalog.isGiven()) catalogChanged();
        return S_OK;
    }
    // Replaces all members; after an error the old ones are back.
    void replaceMembers(const std::vector<Ref<IUnknown>>& arguments, const Ref<IPropertySet>& attributes) {
        // The list must be empty while the new members are made: memberOf compares the bands with
        // the first member in the list, which would still be an old one.
        std::vector<MosaicMember> before = std::exchange(members_.members, {});
        try {
            for (const Ref<IUnknown>& argument : arguments)
                members_.members.push_back(newMember(rasterBehind(Variant(argument)).get()));
        } catch (...) {
            members_.members = std::move(before);
            throw;
        }
        // From here on all new members are in place, so the rest that belonged to the old ones can
        // be replaced: attributes, slices, the catalog and the choice of shown members.
        state.attributes = attributes;
        forgetSlices();
        members_.catalog.table = nullptr;
        members_.catalog.items = nullptr;
        members_.shownMembers.reset();
        changed();
    }
    // The built-in operators are replaced by the mosaic's own rules, which don't depend on the window that is read.
    // Operators of hosts have to be called.
    Overlap ruleOfOperator() const {
        Guid id{};
        // Rules such as first or sum never look at the operator, and without an operator there is
        // no class to ask for.
        if ((overlap_ != Overlap::blend && overlap_ != Overlap::custom) || !operator_) return overlap_;
        if (const auto named = operator_.query<IClassID>()) check(named->get_ClassID(&id));
        if (id == classes::MeanMosaicker) return Overlap::mean;
        return id == classes::BlendMosaicker ? Overlap::blend : Overlap::custom;
    }
    // Gathers all that MosaicSource has to know about overlaps and colours. It reads place_ and
    // joinedColormap_, so make() has to set both before.
    MosaicRule rule(double cellWidth) const {
        // Turns the width into whole cells, and rounds up from a fraction of 0.2. A width of 10
        // map units with cells of 4 is 2.5 cells, and 2.5 + 0.8 gives 3; 2.1 cells give 2.
        const double cells = std::trunc((blendUnit_ == inMapUnits ? blendWidth_ / cellWidth : blendWidth_) + 0.8);
        if (const auto blend = operator_.query<IBlendMosaicker>())
            check(blend->put_BlendWidth(static_cast<int32_t>(std::min(cells, 1e9))));
        const Ref<IRasterColormap> colormap = joinedColormap_ ? joinedColormap_ : colors().anyColormap();
        int32_t first = 0, last = 0;
        // A colormap without this interface leaves first at 0, and so counts as one that doesn't
        // begin below 0.
        if (const auto byValue = colormap.query<IRasterColormap3>()) check(byValue->GetValueRange(&first, &last));
        // Colormaps that begin below 0 can be displayed, but no file can store them.
        Colors colors = colormap && first >= 0 ? colorsOf(colormap.get()) : Colors();
        MosaicRule rule{ruleOfOperator(), cells, operator_, std::move(colors), {}, members_.colorRoles()};
        rule.operating = operating_;
        if (rule.overlap != Overlap::blend) return rule;
        // One shape for each member, empty where there is no footprint, because make() looks them
        // up by the member's place.
        for (const MosaicMember& member : members_.members)
            rule.footprints.push_back(
                member.footprint.value_or(nullptr) ? shapeIn(member.footprint->get(), place_.reference) : Shape());
        return rule;
    }

    // Brings the mosaic up to date. Members are checked for changes first, so a mosaic that was
    // already made may be made again. E_PENDING means that neither the members nor the settings
    // give a complete grid yet. If make() raises an error, isMade_ stays false and the next call
    // tries again.
    HRESULT evaluate() override {
        return guarded([&] {
            // The check for isMade_ comes last, as follow() has to update the members in any case.
            // A mosaic that was never made has no grid to keep.
            const bool isFollowing = (members_.follow() || hasCorrectionChanged()) && isMade_;
            // Copied now, since make() overwrites place_ and keepGridOf needs the one from before.
            const RasterPlace oldPlace = place_;
            if (isFollowing) changed();
            if (isMade_) return S_OK;
            members_.readCatalog();
            if (!members_.members.empty()) make();
            else place_ = placeOf({}, settings_);
            if (!isComplete()) return E_PENDING;
            isMade_ = true;
            if (isFollowing) keepGridOf(oldPlace);
            return S_OK;
        });
    }

    // Whether the colour correction has changed since the mosaic was made with members that it didn't know: it may know
    // them now.
    bool hasCorrectionChanged() const { return unknownAt_ && *unknownAt_ != correction_->items->Revision(); }

    // Counts from 1, like band numbers: if the fourth role is that of opacity, the result is 4.
    static int32_t opacityBand(const MosaicMember& member) {  // 0: there is none
        const auto found = std::ranges::find(member.colorRoles, opacityRole);
        return found == member.colorRoles.end() ? 0 : static_cast<int32_t>(found - member.colorRoles.begin()) + 1;
    }

    // The place of the mosaic, and the extents of its members in the mosaic's reference.
    std::pair<RasterPlace, std::vector<Box2>> placeOfMembers(const std::vector<SourceBands>& images) const {
        std::vector<Box2> extents;  // in the reference of the last call
        SpatialReference extentsReference;
        PlacedParts parts{images[0].source->shape()->reference, {}, {}, {}};
        parts.extentsIn = [&](const SpatialReference& reference) {
            // placeOf may ask several times. The extents of all images are worked out again only
            // if it asks for another reference.
            if (extents.empty() || reference.id() != extentsReference.id()) {
                extents = extentsIn(reference, images);
                extentsReference = reference;
            }
            return extents;
        };
        parts.cellIn = [&](const SpatialReference& reference) { return cellIn(images[0], reference); };
        // If the mosaic has a transform, its place in the settings is the one after the transform. The members are put
        // together before it is applied, so that place is ignored here.
        RasterSettings gridSettings = settings_.xform ? settings_.withoutPlace() : settings_;
        // An extent was set, but not both columns and rows. With an extent 1000 wide and 500
        // columns, cells are 2 wide; if the rows are missing, the height is that of the first
        // member's cells.
        if (gridSettings.extent && !(gridSettings.columns && gridSettings.rows)) {
            // Columns and rows that nobody set follow from the cell size of the first member.
            const SpatialReference reference = gridSettings.reference.value_or(parts.reference);
            const Box2 area = areaIn(*gridSettings.extent, reference);
            const auto [width, height] = parts.cellIn(reference);
            gridSettings = settingsAt(RasterPlace::fittedTo(
                reference, area, gridSettings.columns ? area.width() / *gridSettings.columns : width,
                gridSettings.rows ? area.height() / *gridSettings.rows : height));
        }
        const RasterPlace place = placeOf(parts, gridSettings);
        // The last call may have been for another reference. This one leaves the extents in the
        // final reference, and its result isn't needed because the lambda fills the variable that
        // is returned.
        parts.extentsIn(place.reference);
        return {place, std::move(extents)};
    }
    // If 0 marks NoData in the images but no longer in the mosaic, only pixels that are 0 in all bands stay NoData. A
    // strong colour may be 0 in a single band, and files have one mask for all bands.
    void keepWholePixels(std::vector<SourceBands>& images, const SourceShape& shape) const {
        // Expects the bands to have the mosaic's type already, which make() sees to.
        if (shape.bands.size() < 3 || shape.bands[0].type != PT_U8) return;
        const auto isLost = [](const SourceBand& one, const SourceBand& all) { return one.noData == 0 && !all.noData; };
        for (size_t i = 0; i < images.size(); ++i)
            if (!opacityBand(members_.members[i]) && std::ranges::equal(images[i].shape().bands, shape.bands, isLost))
                images[i] = withWholePixels(images[i]);
    }
    void joinColors(std::vector<SourceBands>& images, rstPixelType type) {
        joinedColormap_ = nullptr;
        if (colorMode_ != ColorMode::joined) return;
        Ref<IRasterColormap> given;
        // The base class is asked, because this class's get_Colormap evaluates the mosaic in the
        // joined mode. Called from within make(), it would start make() again without end.
        check(BasicRaster::get_Colormap(given.out()));
        joinedColormap_ = colors().joinedInto(given, images, type);
    }
    // The row by which the colour correction knows each member; 0 if it doesn't know the member, or if there is no
    // correction.
    std::vector<int64_t> correctedRows() {
        std::vector<int64_t> rows(members_.members.size());
        unknownAt_.reset();
        // A correction without items is applied by raster in changePixels, so all rows stay 0 and
        // no member counts as unknown.
        if (!correction_ || !correction_->items) return rows;
        for (size_t i = 0; i < rows.size(); ++i)
            if (members_.catalog.isGiven()) rows[i] = members_.members[i].id;
            else check(correction_->items->RowOf(member(i).get(), &rows[i]));
        // Remembers the state in which a member was unknown. When the items get another revision,
        // evaluate() makes the mosaic anew and asks again.
        if (std::ranges::count(rows, 0) > 0) unknownAt_ = correction_->items->Revision();
        return rows;
    }
    void changePixels(std::vector<SourceBands>& images, rstPixelType type) {
        for (size_t i = 0; i < images.size(); ++i) {
            // The correction gets the member's own pixels, before transparent ones are masked. The
            // result has as many bands as the image, so the number of the opacity band still fits.
            if (correction_ && !correction_->items) images[i] = correctedImage(images[i], type, correction_, member(i));
            if (const int32_t opacity = opacityBand(members_.members[i]))
                images[i] = withoutTransparent(images[i], opacity);
        }
    }
    // Hides the pixels of members whose slice isn't selected. The mosaic's extent still includes them.
    void hideOtherSlices(std::vector<SourceBands>& images) {
        showsNothing_ = false;
        const auto chosen = chosenSlices();
        if (!chosen) return;
        // Hidden members keep an empty place in the list, so that the images still match the
        // extents, rows and footprints by index.
        std::vector<SourceBands> shown(images.size());
        for (const size_t member : *chosen) shown[member] = images[member];
        images = std::move(shown);
        showsNothing_ = chosen->empty();
    }
    // Tiles of one grid are joined before they are resampled into another grid. Resampled one by one, they would end at
    // their edges and overlap. They have to follow one another, so that each image stays below the same others.
    void joinTilesOfOneGrid(std::vector<SourceBands>& images, std::vector<Box2>& extents, const MosaicRule& how,
                            const SourceShape& shape) const {
        // Blending and operators of hosts depend on the single images, so their tiles stay apart.
        // Pictures are left alone, too.
        if (how.overlap == Overlap::blend || how.overlap == Overlap::custom || isPicture(shape, how.colorRoles)) return;
        std::vector<SourceBands> joinedImages;
        std::vector<Box2> joinedExtents;
        // Each round takes as many images from the front as firstTiles reports and goes on behind
        // them, so the count must be at least 1. Five images whose first three are tiles of one
        // grid become three images.
        for (size_t i = 0; i < images.size();) {
            const std::span<const SourceBands> rest = std::span(images).subspan(i);
            const auto [count, together] = firstTiles(shape.grid, shape.reference, rest);
            // Nothing has been written to the arguments yet, so returning here leaves all images
            // apart. A mean is joined only if a single run covers all of them.
            if (how.overlap == Overlap::mean && count < images.size()) return;  // a mean of means would be another one
            const auto theirExtents = std::span(extents).subspan(i, count);
            i += count;
            if (!together) {
                joinedImages.insert(joinedImages.end(), rest.begin(), rest.begin() + static_cast<ptrdiff_t>(count));
                joinedExtents.insert(joinedExtents.end(), theirExtents.begin(), theirExtents.end());
                continue;
            }
            MosaicRule rule{how.overlap};
            rule.tellsAllLevels = false;
            std::vector<SourceBands> tiles(rest.begin(), rest.begin() + static_cast<ptrdiff_t>(count));
            joinedImages.push_back({std::make_shared<MosaicSource>(*together, std::move(tiles), std::move(rule)), 1,
                                    members_.bandCount()});
            // The joined image covers the extents of all its tiles.
            Box2& extent = joinedExtents.emplace_back();
            for (const Box2& one : theirExtents) extent.add(one);
        }
        images = std::move(joinedImages);
        extents = std::move(joinedExtents);
    }
    // Opens the source as a dataset that isn't registered, so that the base class gets ordinary
    // bands to work with.
    void showBandsOf(const std::shared_ptr<const PixelSource>& all) {
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset.query<IRasterDatasetPrivate>()->put_Registered(VARIANT_FALSE));
        check(dataset->OpenFromFile(Bstr(nameOf(all))));
        const RasterSettings said = settings_;
        // placeAnew gets the grid that was worked out. With a transform it gets the settings as
        // they are, since their place is the one after the transform.
        placeAnew(bandsIn(dataset.get()), said.xform ? said : settingsAt(place_));
        settings_ = said;  // what a host left open follows from the next members again
    }

    // Makes the bands from the members: find the common grid, change each image in its own cells,
    // bring the images into the grid, and put a MosaicSource over them. The lists of images,
    // extents, rows and footprints belong together by index, so a step that drops or joins images
    // affects all that follow.
    void make() {
        std::vector<SourceBands> images = members_.images();
        auto [place, extents] = placeOfMembers(images);
        SourceShape shape{place.grid(), place.reference, bandsOfAll(images), {}};
        const rstPixelType type = settings_.type.value_or(shape.type());
        // All bands get the mosaic's type before keepWholePixels, which tests it.
        for (SourceBand& band : shape.bands) band.type = type;
        keepWholePixels(images, shape);
        // Images of a catalog that aren't open have no raster to ask, and leave the default method
        // as it was.
        if (members_.members[0].raster) check(members_.members[0].raster->get_ResampleMethod(&defaultMethod_));
        // Set before rule(), which brings the footprints into this reference.
        place_ = place;

        // Comes before changePixels, so that colours are joined from images that are neither
        // corrected nor masked, and before rule(), which takes the joined colormap.
        joinColors(images, type);
        const std::vector<int64_t> rows = correctedRows();
        changePixels(images, type);
        hideOtherSlices(images);
        MosaicRule mosaicRule = rule(place.grid().cellWidth);
        const bool isCorrectedByItem = std::ranges::any_of(rows, [](int64_t row) { return row != 0; });
        // Joining breaks the match between images and members, so it is left out when a row has to
        // be corrected one by one. Otherwise all rows are 0 and their order doesn't matter below;
        // footprints exist only for blending, where nothing is joined.
        if (!isCorrectedByItem) joinTilesOfOneGrid(images, extents, mosaicRule, shape);

        std::vector<SourceBands> placedImages;
        std::vector<Shape> footprints;
        for (const auto& [pixels, i, extent] : broughtInto(shape.grid, place.reference, images, extents, method())) {
            // How far the image was moved to fit the grid's range of longitudes: one that began at
            // -170 and now begins at 190 was turned by 360. The correction needs this to find the
            // original place.
            const double turned = extent.xMin - extents[i].xMin;
            // Holds only as long as broughtInto returns the sources it was given, so a single
            // image that needed another source ends it.
            mosaicRule.isOneGrid = mosaicRule.isOneGrid && pixels.source == images[i].source;
            placedImages.push_back(rows[i] > 0 ? correctedItem(pixels, correction_->items, rows[i], turned) : pixels);
            // The result may list images in another number or order, so the footprints are
            // collected again to match placedImages, each moved along with its image.
            if (!mosaicRule.footprints.empty())
                footprints.push_back(inTurnOf(extent, mosaicRule.footprints[i], place.reference));
        }
        mosaicRule.footprints = std::move(footprints);
        CommonDescriptions told;  // images of a catalog have none here
        for (const MosaicMember& member : members_.members) told.add(member.descriptions);
        mosaicRule.descriptions = told.descriptions(!joinedColormap_);
        // Comes last, as the source takes over the shape, the images and the rule, which can't be
        // used after this.
        showBandsOf(std::make_shared<MosaicSource>(std::move(shape), std::move(placedImages), std::move(mosaicRule)));
    }

    MosaicMembers members_;
    // Taken out of the current filter by putref_PixelFilter; null if the filter has none.
    std::shared_ptr<ColorCorrection> correction_;
    std::optional<uint64_t> unknownAt_;  // revision of the correction's items when some member was unknown to it
    Overlap overlap_ = Overlap::first;
    Ref<IMosaicOperator> operator_;
    // Handed to the sources along with the operator. It is shared, so a source or a copied mosaic
    // that outlives this object can still lock it.
    std::shared_ptr<std::recursive_mutex> operating_ = std::make_shared<std::recursive_mutex>();
    static constexpr int32_t inPixels = 1, inMapUnits = 2;
    double blendWidth_ = 10;
    int32_t blendUnit_ = inPixels;
    ColorMode colorMode_ = ColorMode::first;
    std::vector<Ref<IGeometry>> footprints_;  // for members that are added later
    Ref<IRasterColormap> joinedColormap_;     // the joined colormap of all members
    // Set by evaluate() after make() has succeeded, and reset by changed().
    bool isMade_ = false;
    bool showsNothing_ = false;  // no member lies in the chosen slices
};
REGISTER_CLASS(MosaicRaster);

}  // namespace
}  // namespace vexa
