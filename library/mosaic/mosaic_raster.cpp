// The mosaic that hosts see: a raster whose bands are those of a MosaicSource over its members. It is made anew when a
// member or the grid has changed, before the next operation that needs it.
#include <vexa/mosaic_raster.h>

#include "mosaic/catalog_images.h"
#include "mosaic/common_grid.h"
#include "mosaic/member_filters.h"
#include "mosaic/mosaic_source.h"
#include "mosaic/sliced_mosaic.h"
#include "platform/com/activation.h"
#include "platform/com/class_entry.h"
#include "platform/core/clone.h"
#include "platform/core/containers.h"
#include "platform/core/persisted.h"
#include "platform/geometry/projection.h"
#include "platform/raster_store/computed_raster.h"
#include "platform/raster_store/raster_input.h"
#include "raster/band_place.h"
#include "raster/basic_raster.h"
#include "raster/raster_band.h"

namespace vexa {
namespace {

struct Member {
    Ref<IRaster> raster;  // null while nobody has asked the catalog for it
    SourceBands pixels;
    bool isHeld = false;                      // somebody else has it, and may change it
    std::optional<Ref<IGeometry>> footprint;  // null: it was told to have none
    int64_t id = 0;                           // in the catalog
    std::vector<int32_t> colorRoles;          // of its bands, as BandInfo has them
};

// Only the members are stored; a mosaic that is read again combines them as a new one does.
struct MosaicRasterState {
    std::vector<Ref<IUnknown>> names;
    Ref<IArray> rasters;
    Ref<IPropertySet> attributes;

    void fields(auto& a) {
        a("Names", names, {.forms = inStream});
        a("Rasters", rasters, {.forms = inText, .type = "ArgumentArray"});
        a("Attributes", attributes, {.type = "PropertySet"});
    }
};

class MosaicRaster final
    : public Object<MosaicRaster, BasicRaster, IMosaicRaster, IMosaicRaster2, IRasterCollection, IMosaicRasterImpl,
                    ICatalogRules, SlicedMosaic, StreamForm<MosaicRaster>, VersionForm<MosaicRaster>,
                    XmlForm<MosaicRaster>, ClonedByAsking<MosaicRaster>> {
public:
    static constexpr Guid clsid = classes::MosaicRaster;
    static constexpr auto className = "MosaicRaster";
    static constexpr bool raisesErrors = true;
    static constexpr Versions versions = Versions::from(11);
    using State = MosaicRasterState;
    State state;  // the members only on their way to and from a stored form

    // Its bands are those of no dataset that anybody knows.
    static bool hides(const Guid& id) {
        return id == IRasterBandCollection::iid || id == IRasterDefaultProps::iid || id == IRasterAnalysisProps::iid ||
               id == IRasterPrivate::iid || id == IRasterEdit::iid || id == IRasterResamplingControl::iid;
    }
    HRESULT get_RasterDataset(IRasterDataset** dataset) override { return give(dataset, Ref<IRasterDataset>()); }

    // IRasterCollection
    HRESULT get_RasterCount(int32_t* count) override {
        if (!catalog_.isGiven()) return SlicedMosaic::get_RasterCount(count);
        return guarded([&] {
            readCatalog();
            return give(count, static_cast<int32_t>(shownCount()));
        });
    }
    HRESULT Insert(int32_t index, IRaster* raster) override {
        return guarded([&] {
            checkFree();
            const auto count = static_cast<int32_t>(members_.size());
            if (index < -1 || index > count) fail(E_INVALIDARG, "There is no such place among the members.");
            Member member = newMember(raster);
            const int32_t place = index < 0 ? count : index;
            members_.insert(members_.begin() + place, std::move(member));
            membersMoved(static_cast<size_t>(place), 1);
        });
    }
    HRESULT Append(IRaster* raster) override { return Insert(-1, raster); }
    HRESULT Remove(int32_t index) override {
        return guarded([&] {
            checkFree();
            if (!isMember(index)) fail(E_INVALIDARG, "There is no such member.");
            members_.erase(members_.begin() + index);
            membersMoved(static_cast<size_t>(index), -1);
        });
    }
    HRESULT Find(IRaster* raster, int32_t* index) override {
        if (!index) return E_POINTER;
        const auto found = std::ranges::find_if(
            members_, [&](const Member& member) { return raster && sameObject(member.raster.get(), raster); });
        *index = found == members_.end() ? -1 : static_cast<int32_t>(found - members_.begin());
        return *index < 0 ? S_FALSE : S_OK;
    }
    HRESULT get_Raster(int32_t index, IRaster** raster) override {
        if (!raster) return E_POINTER;
        *raster = nullptr;
        return guarded([&] {
            readCatalog();
            const auto place = static_cast<size_t>(index);
            if (index < 0 || place >= shownCount()) return S_FALSE;
            Member& member = members_[shown_ ? (*shown_)[place] : place];
            if (catalog_.isGiven()) return give(raster, catalog_.raster(member.id));
            member.isHeld = member.raster.query<IPixelSource>() != nullptr;
            return give(raster, member.raster);
        });
    }
    HRESULT putref_Raster(int32_t index, IRaster* raster) override {
        return guarded([&] {
            checkFree();
            if (!isMember(index)) fail(E_INVALIDARG, "There is no such member.");
            members_[static_cast<size_t>(index)] = newMember(raster);
            changed();
        });
    }
    // Whoever fills it again finds the grid as it was.
    HRESULT Empty() override {
        if (isComplete()) settings_ = saidAs(place_);
        members_.clear();
        shown_.reset();
        state.attributes = nullptr;
        forgetSlices();
        return changed(), S_OK;
    }
    HRESULT Prepare(IEnvelope* area) override {
        if (!catalog_.isGiven()) return S_OK;
        catalogChanged();
        return evaluated([&] {
            if (!area) return;
            const Box2 box = boxIn(area, newReference(place_.reference).get());
            const std::vector<Box2> extents = extentsIn(place_.reference, images());
            std::vector<size_t> shown;
            for (size_t i = 0; i < extents.size(); ++i)
                if (isArea(extents[i].common(box))) shown.push_back(i);
            shown_ = std::move(shown);
        });
    }

    // IMosaicRaster
    HRESULT get_Catalog(IUnknown** catalog) override {
        if (!catalog) return E_POINTER;
        give(catalog, catalog_.table.query<IRasterCatalog>());
        return catalog_.table ? S_OK : S_FALSE;
    }
    HRESULT putref_Catalog(IUnknown* catalog) override {
        catalog_.table = queryAs<ITable>(catalog), catalog_.items = nullptr;
        return catalogChanged(), S_OK;
    }
    HRESULT get_WhereClause(BSTR* clause) override { return give(clause, catalog_.where); }
    HRESULT put_WhereClause(BSTR clause) override { return choose(catalog_.where, bstrToUtf8(clause)); }
    HRESULT get_OrderByField(BSTR* field) override { return give(field, catalog_.order.field); }
    HRESULT put_OrderByField(BSTR field) override { return choose(catalog_.order.field, bstrToUtf8(field)); }
    HRESULT get_Ascending(VARIANT_BOOL* ascending) override { return give(ascending, catalog_.order.isAscending); }
    HRESULT put_Ascending(VARIANT_BOOL ascending) override {
        return choose(catalog_.order.isAscending, ascending != VARIANT_FALSE);
    }
    HRESULT get_MosaicOperatorType(rstMosaicOperatorType* type) override {
        return give(type, static_cast<rstMosaicOperatorType>(overlap_));
    }
    HRESULT put_MosaicOperatorType(rstMosaicOperatorType type) override {
        if ((type < MosaicFirst || type > MosaicSum) && type != MosaicCustom) return E_INVALIDARG;
        return guarded([&] {
            if (type == MosaicMean) operator_ = create<IMosaicOperator>(classes::MeanMosaicker);
            if (type == MosaicBlend) operator_ = create<IMosaicOperator>(classes::BlendMosaicker);
            overlap_ = static_cast<Overlap>(type);
            changed();
        });
    }
    HRESULT get_MosaicOperator(IMosaicOperator** mosaicOperator) override { return give(mosaicOperator, operator_); }
    HRESULT putref_MosaicOperator(IMosaicOperator* mosaicOperator) override {
        operator_ = Ref(mosaicOperator);
        overlap_ = operator_.query<IBlendMosaicker>() ? Overlap::blend : Overlap::custom;
        return changed(), S_OK;
    }
    HRESULT get_ColormapMode(int32_t* mode) override { return give(mode, colormapMode_); }
    HRESULT put_ColormapMode(int32_t mode) override {
        return guarded([&] {
            if (mode < 0 || mode > joinedColors) fail(E_INVALIDARG, "There is no such way to join colours.");
            if (mode == 0)
                for (const Member& member : members_)
                    if (colormapOf(member)) fail(E_INVALIDARG, "A member has colours.");
            colormapMode_ = mode;
            changed();
            return BasicRaster::putref_Colormap(nullptr);
        });
    }
    // Of both interfaces.
    HRESULT get_Colormap(IRasterColormap** colormap) override {
        if (!colormap) return E_POINTER;
        *colormap = nullptr;
        return guarded([&] {
            if (colormapMode_ == joinedColors && check(evaluate()) == S_OK && joined_) return give(colormap, joined_);
            check(BasicRaster::get_Colormap(colormap));
            readCatalog();
            if (*colormap || bandCount() != 1) return S_OK;
            return give(colormap, colormapOfMembers());
        });
    }
    HRESULT putref_Colormap(IRasterColormap* colormap) override {
        if (colormapMode_ == joinedColors) changed();
        return BasicRaster::putref_Colormap(colormap);
    }

    // That of the first member, unless the mosaic was given one.
    HRESULT get_AttributeTable(ITable** table) override {
        if (!table) return E_POINTER;
        give(table, givenTable());
        return guarded([&] {
            if (*table || memberCount() == 0) return;
            if (const auto first = member(0).query<IRaster2>()) check(first->get_AttributeTable(table));
        });
    }

    // ICatalogRules
    HRESULT PutCatalogRules(const ImageOrder& order, bool clipsToFootprints) override {
        catalog_.clips = clipsToFootprints;
        return choose(catalog_.order, order);
    }

    // IMosaicRaster2
    HRESULT get_ItemSource(IUnknown** source) override { return give(source, catalog_.items); }
    HRESULT putref_ItemSource(IUnknown* source) override {
        catalog_.items = queryAs<IMosaicItems>(source), catalog_.table = nullptr;
        return catalogChanged(), S_OK;
    }
    HRESULT DeriveCellSize(int32_t rule) override {
        if (members_.empty() && !catalog_.isGiven()) return E_FAIL;
        return evaluated([&] {
            if (rule < 1 || rule > 3) fail(E_INVALIDARG, "There is no such rule for the size of cells.");
            double width = 0, height = 0;
            const auto join = [&](double& size, double own, bool isFirst) {
                if (rule == 3) size += own / static_cast<double>(members_.size());
                else size = isFirst ? own : rule == 1 ? std::min(size, own) : std::max(size, own);
            };
            for (const Member& member : members_) {
                const auto [across, down] = cellIn(member.pixels, place_.reference);
                join(width, across, &member == &members_.front());
                join(height, down, &member == &members_.front());
            }
            GridGeometry fitted = GridGeometry::fitted(place_.extent, width, height);
            fitted.columns = std::max(fitted.columns, 1), fitted.rows = std::max(fitted.rows, 1);
            settings_ = saidAs({place_.reference, fitted.extent(), fitted.columns, fitted.rows});
            changed();
        });
    }

    // IMosaicRasterImpl
    HRESULT AddFootprint(IGeometry* footprint) override {
        const auto next =
            std::ranges::find_if(members_, [](const Member& member) { return !member.footprint.has_value(); });
        if (next == members_.end()) return E_FAIL;
        next->footprint = Ref(footprint);
        return changed(), S_OK;
    }
    HRESULT get_BlendWidth(double* width) override { return give(width, blendWidth_); }
    HRESULT put_BlendWidth(double width) override {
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

    // A correction of colours in it is for the members, before they are put together.
    HRESULT putref_PixelFilter(IPixelFilter* filter) override {
        return guarded([&] {
            correction_ = takeCorrection(filter);
            changed();
            return BasicRaster::putref_PixelFilter(filter);
        });
    }

    // IRaster
    HRESULT Read(IPnt* topLeft, IPixelBlock* block) override {
        if (block && elementCount(shapeOf(block).type) > 1)
            return evaluated([&] {
                if (elementCount(type()) > 1) return BasicRaster::Read(topLeft, block);
                return readSlices(topLeft, block);
            });
        const HRESULT read = BasicRaster::Read(topLeft, block);
        return read == S_OK && showsNothing_ ? S_FALSE : read;
    }

    HRESULT put_ResampleMethod(rstResamplingTypes method) override {
        return changed(), BasicRaster::put_ResampleMethod(method);
    }
    HRESULT get_Count(int32_t* count) override {
        return guarded([&] {
            readCatalog();
            return give(count, bandCount());
        });
    }
    HRESULT CopyProperties(IRaster*) override { return E_NOTIMPL; }

    // Stored forms
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        if (!stream) return E_POINTER;
        return guarded([&] {
            checkFree();
            state.names.clear();  // a failure may have left some
            for (const Member& member : members_) {
                Ref<IRasterDataset> dataset;
                Ref<IName> name;
                if (const auto more = member.raster.query<IRaster2>()) check(more->get_RasterDataset(dataset.out()));
                const auto named = dataset.query<IDataset>();
                if (!named) fail(E_FAIL, "A member without a dataset has no name to store.");
                check(named->get_FullName(name.out()));
                state.names.push_back(name);
            }
            const HRESULT saved = StreamForm<MosaicRaster>::Save(stream, clearDirty);
            state.names.clear();
            return saved;
        });
    }
    HRESULT Serialize(IXMLSerializeData* data) override {
        return guarded([&] {
            checkFree();
            state.rasters = create<IArray>(classes::ArgumentArray);
            for (const Member& member : members_) check(state.rasters->Add(storable(member.raster).get()));
            const HRESULT written = XmlForm<MosaicRaster>::Serialize(data);
            state.rasters = nullptr;
            return written;
        });
    }
    void stateChanged() {
        std::vector<Ref<IUnknown>> arguments = std::exchange(state.names, {});
        if (const Ref<IArray> rasters = std::exchange(state.rasters, nullptr))
            arguments = objectsOf<IUnknown>(rasters.get());
        replaceMembers(arguments, state.attributes ? memberAttributes(state.attributes.get(), arguments.size())
                                                   : Ref<IPropertySet>());
    }

    // The members of the other one come behind those that are here; they are shared.
    void takeFrom(IUnknown& source) {
        const Ref<MosaicRaster> other = implementation<MosaicRaster>(&source);
        if (!other) fail(E_INVALIDARG, "Only another mosaic can be copied.");
        checkFree(), other->checkFree();
        if (!members_.empty() && !other->members_.empty() && bandCount() != other->bandCount())
            fail(E_INVALIDARG, "The members of a mosaic have the same number of bands.");
        for (Member& member : other->members_) {
            member.isHeld = member.raster.query<IPixelSource>() != nullptr;
            members_.push_back(member);
        }
        changed();
        settings_ = other->settings_, place_ = other->place_;
        blendWidth_ = other->blendWidth_, blendUnit_ = other->blendUnit_;
        overlap_ = other->overlap_, operator_ = other->operator_, colormapMode_ = other->colormapMode_;
        state.attributes = other->state.attributes;
        for (size_t count = other->members_.size(); count < members_.size(); ++count)
            state.attributes = attributesMoved(state.attributes.get(), count, 0, 1);
        takeChoice(*other);
        Ref<IPixelFilter> filter;
        Ref<IRasterColormap> colormap;
        check(other->get_PixelFilter(filter.out()));
        check(other->BasicRaster::get_Colormap(colormap.out()));
        check(putref_PixelFilter(filter.get()));
        check(putref_AttributeTable(other->givenTable().get()));
        check(BasicRaster::putref_Colormap(colormap.get()));
    }

protected:
    // SlicedMosaic
    size_t memberCount() override {
        readCatalog();
        return members_.size();
    }
    Ref<IRaster> member(size_t index) override {
        const Member& own = members_.at(index);
        return own.raster ? own.raster : catalog_.raster(own.id);
    }
    IPropertySet* attributes() override { return state.attributes.get(); }
    ITable* catalog() override { return catalog_.table.get(); }
    void choiceChanged() override { changed(); }

private:
    bool isMember(int32_t index) const { return index >= 0 && index < static_cast<int32_t>(members_.size()); }
    int32_t bandCount() const { return members_.empty() ? 0 : members_[0].pixels.count; }
    bool isComplete() const { return place_.columns > 0 && place_.rows > 0 && isArea(place_.extent); }
    RasterSettings saidAs(const RasterPlace& place) const {
        RasterSettings said = settings_;
        said.reference = place.reference, said.extent = {place.extent, place.reference};
        said.columns = place.columns, said.rows = place.rows;
        return said;
    }
    // Callers may say all before there is a member.
    HRESULT say(const std::function<void(RasterSettings&)>& edit) override {
        return guarded([&] {
            RasterSettings now = settings_;
            edit(now);
            settings_ = std::move(now);
            changed();
        });
    }
    void changed() {
        isMade_ = false;
        bands_.clear();
        forgetBlocks();
        invalidate();
    }
    // One came (1) or went (-1); what is said of the others stays with them.
    void membersMoved(size_t place, int by) {
        const auto before = members_.size() - static_cast<size_t>(by);
        state.attributes = attributesMoved(state.attributes.get(), before, place, by);
        forgetSlices();
        changed();
    }
    size_t shownCount() const { return shown_ ? shown_->size() : members_.size(); }
    // Members of a catalog come and go with it alone.
    void checkFree() const {
        if (catalog_.isGiven()) fail(E_FAIL, "The members of this mosaic are those of its catalog.");
    }
    void catalogChanged() {
        members_.clear();
        shown_.reset();
        changed();
    }
    template<class T> HRESULT choose(T& which, T now) {
        which = std::move(now);
        if (catalog_.isGiven()) catalogChanged();
        return S_OK;
    }
    void readCatalog() {
        if (!catalog_.isGiven() || !members_.empty()) return;
        for (CatalogImage& image : catalog_.images())
            members_.push_back({{},
                                std::move(image.pixels),
                                false,
                                std::move(image.footprint),
                                image.id,
                                std::move(image.colorRoles)});
    }
    // All or none of them come in.
    void replaceMembers(const std::vector<Ref<IUnknown>>& arguments, const Ref<IPropertySet>& attributes) {
        std::vector<Member> before = std::exchange(members_, {});
        try {
            for (const Ref<IUnknown>& argument : arguments)
                members_.push_back(newMember(rasterBehind(Variant(argument)).get()));
        } catch (...) {
            members_ = std::move(before);
            throw;
        }
        state.attributes = attributes;
        forgetSlices();
        catalog_.table = nullptr, catalog_.items = nullptr;
        shown_.reset();
        changed();
    }
    // Ours blends as the mosaic itself does, only not the same in all windows; others have to be asked.
    Overlap ruleOfOperator() const {
        Guid id{};
        if (overlap_ != Overlap::blend || !operator_) return overlap_;
        if (const auto named = operator_.query<IClassID>()) check(named->get_ClassID(&id));
        return id == classes::BlendMosaicker ? overlap_ : Overlap::custom;
    }
    MosaicRule rule(double cellWidth) const {
        const double cells = std::trunc((blendUnit_ == inMapUnits ? blendWidth_ / cellWidth : blendWidth_) + 0.8);
        if (const auto blend = operator_.query<IBlendMosaicker>())
            check(blend->put_BlendWidth(static_cast<int32_t>(std::min(cells, 1e9))));
        const Ref<IRasterColormap> colormap = joined_ ? joined_ : colormapOfMembers();
        int32_t first = 0, last = 0;
        if (const auto byValue = colormap.query<IRasterColormap3>()) check(byValue->GetValueRange(&first, &last));
        // Those of values below 0 can be seen, but no file keeps them.
        Colors colors = colormap && first >= 0 ? colorsOf(colormap.get()) : Colors();
        MosaicRule rule{ruleOfOperator(), cells, operator_, std::move(colors), {}, members_.front().colorRoles};
        if (overlap_ != Overlap::blend) return rule;
        for (const Member& member : members_)
            rule.footprints.push_back(
                member.footprint.value_or(nullptr) ? shapeIn(member.footprint->get(), place_.reference) : Shape());
        return rule;
    }

    Member newMember(IRaster* raster) const {
        if (!raster) fail(E_INVALIDARG, "There is no raster to take in.");
        Member member{Ref(raster), {}, queryAs<IPixelSource>(raster) != nullptr};
        if (const auto original = queryAs<IClone>(raster)) {
            Ref<IClone> copy;
            check(original->Clone(copy.out()));
            member = {copy.query<IRaster>(), {}, false};
            if (!member.raster) fail(E_FAIL, "The raster's copy is no raster.");
        }
        member.pixels = pixelsOf(member.raster.get());
        member.colorRoles = colorRolesOf(member.raster.get());
        if (member.pixels.count < 1 || (!members_.empty() && member.pixels.count != bandCount()))
            fail(E_INVALIDARG, "The members of a mosaic have the same number of bands.");
        if (colormapMode_ == 0 && colormapOf(member)) fail(E_INVALIDARG, "The raster has colours.");
        return member;
    }
    // Rasters without a text form are stored as the list of their bands.
    static Ref<IRaster> storable(const Ref<IRaster>& raster) {
        const auto original = raster.query<IClone>();
        if (raster.query<IXMLSerialize>() || !original) return raster;
        const auto bands = create<IRaster>(classes::GenericRaster);
        check(bands.query<IClone>()->Assign(original.get()));
        return bands;
    }
    Ref<IRasterColormap> colormapOf(const Member& member) const {
        Ref<IRasterColormap> colormap;
        if (member.pixels.count != 1) return colormap;
        // A catalog's own images tell it without being opened.
        const auto* own = dynamic_cast<const ColoredSource*>(member.pixels.source.get());
        if (own && !member.raster) return newColormap(own->colors(member.pixels.first));
        const Ref<IRaster> raster = member.raster ? member.raster : catalog_.raster(member.id);
        if (const auto more = raster.query<IRaster2>()) check(more->get_Colormap(colormap.out()));
        return colormap;
    }

    // take(member, its colormap), until it has enough. The colours of a member that can't be opened are left to the others;
    // where nobody has any, the failure is told.
    template<class Take> void forColormaps(Take&& take) const {
        std::optional<Failure> missing;
        bool isAny = false;
        const size_t count = members_.size();
        for (size_t i = 0; i < count; ++i) {
            const size_t member = colormapMode_ == 2 ? count - 1 - i : i;
            try {
                const Ref<IRasterColormap> own = colormapOf(members_[member]);
                isAny = isAny || own;
                if (own && take(member, own)) return;
            } catch (const Failure& problem) {
                missing = problem;
            }
        }
        if (missing && !isAny) throw Failure(*missing);
    }

    // The mosaic's colours begin with those that it was given. Members without colours keep their values; where the others
    // have the same ones, all do.
    void joinColors(std::vector<SourceBands>& images, rstPixelType type) {
        joined_ = nullptr;
        if (colormapMode_ != joinedColors) return;
        struct Palette {
            Ref<IRasterColormap> colors;
            std::vector<size_t> members;
        };
        std::vector<Palette> palettes;
        forColormaps([&](size_t member, const Ref<IRasterColormap>& own) {
            auto same = std::ranges::find_if(palettes, [&](const Palette& one) {
                VARIANT_BOOL equal = VARIANT_FALSE;
                if (const auto more = one.colors.query<IRasterColormapImpl>()) check(more->IsEqual(own.get(), &equal));
                return equal != VARIANT_FALSE;
            });
            if (same == palettes.end()) same = palettes.insert(same, {own, {}});
            same->members.push_back(member);
            return false;
        });
        Ref<IRasterColormap> given;
        check(BasicRaster::get_Colormap(given.out()));
        if (palettes.size() == 1 && !given) joined_ = palettes[0].colors;
        if (palettes.empty() || joined_) return;
        joined_ = given ? copyOf(given) : create<IRasterColormap>(classes::RasterColormap);
        const double values = isInteger(type) ? rangeOf(type).greatest + 1 : 0;
        for (const Palette& palette : palettes) {
            const auto recode = create<IColormapFilter>(classes::ColormapFilter);
            check(
                recode->Init(joined_.get(), palette.colors.get(), values <= 65536 ? static_cast<int32_t>(values) : 0));
            for (const size_t member : palette.members)
                images[member] = throughFilter(images[member], type, recode.query<IPixelFilter>());
        }
    }

    Ref<IRasterColormap> colormapOfMembers() const {
        Ref<IRasterColormap> found;
        forColormaps([&](size_t, const Ref<IRasterColormap>& own) { return found = own, true; });
        return found;
    }

    HRESULT evaluate() override {
        return guarded([&] {
            for (Member& member : members_)
                if (member.isHeld) {
                    SourceBands now = pixelsOf(member.raster.get());
                    if (now.source == member.pixels.source && now.first == member.pixels.first) continue;
                    member.pixels = std::move(now);
                    if (isMade_) changed();
                }
            if (isMade_) return S_OK;
            readCatalog();
            if (!members_.empty()) make();
            else place_ = placeOf({}, settings_);
            if (!isComplete()) return E_PENDING;
            isMade_ = true;
            return S_OK;
        });
    }

    std::vector<SourceBands> images() const {
        std::vector<SourceBands> images;
        for (const Member& member : members_) images.push_back(member.pixels);
        return images;
    }

    void make() {
        std::vector<SourceBands> images = this->images();
        const SpatialReference first = images[0].source->shape()->reference;
        std::vector<Box2> extents;  // in the last reference that was asked for
        SpatialReference extentsReference;
        PlacedParts parts{first, {}, {}, {}};
        parts.extentsIn = [&](const SpatialReference& reference) {
            if (extents.empty() || reference.id() != extentsReference.id())
                extents = extentsIn(reference, images), extentsReference = reference;
            return extents;
        };
        parts.cellIn = [&](const SpatialReference& reference) { return cellIn(images[0], reference); };
        // A transform leads from the mosaic as it lies to the map.
        const RasterSettings said = settings_.xform ? settings_.withoutPlace() : settings_;
        const RasterPlace place = placeOf(parts, said);
        parts.extentsIn(place.reference);

        SourceShape shape{place.grid(), place.reference, bandsOfAll(images), {}};
        const rstPixelType type = settings_.type.value_or(shape.type());
        for (SourceBand& band : shape.bands) band.type = type;
        if (members_[0].raster) check(members_[0].raster->get_ResampleMethod(&defaultMethod_));
        place_ = place;

        joinColors(images, type);
        if (correction_)
            for (size_t i = 0; i < images.size(); ++i)
                images[i] = throughFilter(images[i], type, newMemberCorrection(correction_, member(i)));
        for (size_t i = 0; i < images.size(); ++i) {
            const std::vector<int32_t>& roles = members_[i].colorRoles;
            if (const auto opacity = std::ranges::find(roles, opacityRole); opacity != roles.end())
                images[i] = withoutTransparent(images[i], static_cast<int32_t>(opacity - roles.begin()) + 1);
        }
        // The others leave their place in the grid empty.
        if (const auto chosen = chosenMembers()) {
            std::vector<SourceBands> shown(images.size());
            for (const size_t member : *chosen) shown[member] = images[member];
            images = std::move(shown);
            showsNothing_ = chosen->empty();
        } else {
            showsNothing_ = false;
        }
        images = broughtInto(shape.grid, place.reference, images, extents, method());
        const auto all =
            std::make_shared<MosaicSource>(std::move(shape), std::move(images), rule(place.grid().cellWidth));
        const auto dataset = create<IRasterDataset>(classes::RasterDataset);
        check(dataset.query<IRasterDatasetPrivate>()->put_Registered(VARIANT_FALSE));
        check(dataset->OpenFromFile(Bstr(nameOf(all))));
        const auto collection = dataset.query<IRasterBandCollection>();
        std::vector<Ref<IRasterBand>> bands;
        for (int32_t i = 0; i < bandCount(); ++i) check(collection->Item(i, bands.emplace_back().out()));
        placeAnew(std::move(bands), settings_);
    }

    ImageCatalog catalog_;
    std::vector<Member> members_;
    std::shared_ptr<ColorCorrection> correction_;
    std::optional<std::vector<size_t>> shown_;  // to callers, of those that a catalog gave
    Overlap overlap_ = Overlap::first;
    Ref<IMosaicOperator> operator_;
    static constexpr int32_t inPixels = 1, inMapUnits = 2, opacityRole = 6;
    double blendWidth_ = 10;
    int32_t blendUnit_ = inPixels;
    static constexpr int32_t joinedColors = 3;
    int32_t colormapMode_ = 1;
    Ref<IRasterColormap> joined_;  // of all members
    bool isMade_ = false;
    bool showsNothing_ = false;  // of what was asked for there is none
};
REGISTER_CLASS(MosaicRaster);

}  // namespace
}  // namespace vexa
