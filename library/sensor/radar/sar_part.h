// The common part of the transforms of radar images, which keep the product's metadata as texts. A derived class has
// `makeModel`, which makes its model from the texts. The model has `move`. The model is made when it is first needed,
// and again after a change.
#pragma once

#include <vexa/satellite.h>

#include "platform/com/activation.h"
#include "platform/com/variant.h"
#include "platform/core/json.h"
#include "platform/raster_core/stored_raster.h"
#include "xform/xform_class.h"

#include <charconv>
#include <map>
#include <nlohmann/json.hpp>

namespace vexa {

// The property that holds the record of a SICD image, in datasets and in transforms.
constexpr auto sicdRecordKey = "Sensor Independent Complex Data (SICD) XML";

// The state that is stored with a transform. The heights, the reference and the elevation model
// come from SensorState. Reading and writing share `fields`, so both visit the values in the same
// order, and moving a call changes the layout of streams.
struct SarState : SensorState {
    std::map<std::string, std::string> properties;
    std::string fileName, modelName = "Generic RGZERO";
    double iterPrecision = 1e-4;
    // Serves `get_Domains` when the model doesn't know the extent of the image.
    Ref<IEnvelope> datasetExtent;  // in the product's own coordinates
    Ref<IRasterDataset> dataset;   // not stored, since the texts are all that the model needs

    void fields(auto& a) {
        // Older readers need these fields. Here they have no effect.
        bool freeModel = true, byFileName = false, ownModel = false;
        int32_t version = 1;
        a("FreeSARSensorModel", freeModel);
        a("OkInitUsingFileName", byFileName);
        a("ProgramSpecificSM", ownModel);
        a("IterPrecision", iterPrecision);
        a("CurrentSARXformVersion", version);
        a("SARFilename", fileName);
        a("SensorModelName", modelName);
        texts(a);
        groundField(a, dem);
        a("SpatialReference", reference, {.type = "SpatialReference"});
        // Flags are stored as 32-bit integers here.
        a("CorrectGeoid", as<int32_t>(correctGeoid));
        a("RequireDEM", as<int32_t>(requireDem));
        a("Z", constantZ);
        a("ZFactor", zFactor);
        a("ZOffset", zOffset);
        extent(a);
    }

private:
    // There are two layouts. JSON archives hold a count and numbered pairs: two properties give
    // NumOfKeyValueSensorParameters = 2, then SARPropertyKey0, SARPropertyValue0, SARPropertyKey1
    // and SARPropertyValue1. Other archives hold one list of keys and one of values.
    void texts(auto& a) {
        std::vector<std::string> keys, values;
        for (const auto& [key, value] : properties) {
            keys.push_back(key);
            values.push_back(value);
        }
        bool isThere = true;
        if (a.json) {
            auto count = static_cast<int32_t>(keys.size());
            isThere = a("NumOfKeyValueSensorParameters", count);
            // Up to here the lists hold the present properties. They are emptied so that the
            // stored ones don't get appended to them.
            if (a.reading) {
                keys.clear();
                values.clear();
            }
            for (int32_t i = 0; i < count; ++i) {
                std::string key = a.reading ? "" : keys[static_cast<size_t>(i)],
                            value = a.reading ? "" : values[static_cast<size_t>(i)];
                const std::string number = std::to_string(i);
                // Raised before `properties` is touched, so a record with a gap leaves the old
                // texts in place.
                if (!a(("SARPropertyKey" + number).c_str(), key) || !a(("SARPropertyValue" + number).c_str(), value))
                    fail(E_FAIL, "The stored radar transform lacks some of its texts.");
                if (a.reading) {
                    keys.push_back(key);
                    values.push_back(value);
                }
            }
        } else {
            isThere = a("SARParamKeys", keys);
            a("SARParamVals", values);
        }
        // A record without these fields keeps the present properties; it doesn't empty them.
        if (!a.reading || !isThere) return;
        // Keys and values belong together by position, so lists of 3 and 2 entries can't be
        // matched.
        if (keys.size() != values.size()) fail(E_FAIL, "The stored radar transform lacks some of its texts.");
        properties.clear();
        // If a key is stored twice, the later value wins.
        for (size_t i = 0; i < keys.size(); ++i) properties[keys[i]] = values[i];
    }
    void extent(auto& a) {
        bool has = !!datasetExtent;
        // Only streams carry this flag. In the other forms the presence of the corners tells the
        // same.
        a("", as<int32_t>(has), {.forms = inStream});
        // In a stream the flag decides, whether it was just written or just read. Otherwise
        // writing stops without an extent, while reading goes on and looks for the corners.
        if (a.stream ? !has : !a.reading && !has) return;
        Ref<ISpatialReference> space;
        std::vector<double> corners;
        if (!a.reading) {
            const Box2 box = boxOf(datasetExtent.get());
            corners = {box.xMin, box.yMin, box.xMax, box.yMax};
            check(datasetExtent.query<IGeometry>()->get_SpatialReference(space.out()));
        }
        a("InputSpatialReference", space, {.type = "SpatialReference"});
        a("SARFullNativeExtent", counted(corners, 4));
        // Without four corners the extent stays as it was.
        if (a.reading && corners.size() == 4)
            datasetExtent = newEnvelope({corners[0], corners[1], corners[2], corners[3]}, space.get());
    }
};

// `Self` is the derived class, reached by a static cast, so `makeModel` needs no virtual call.
// Each method here that changes the texts has to end in `afterStateChange`; otherwise the old
// model would go on answering.
template<class Self, class Model> struct SarPart : SensorXform<Self, ISARXform>, ICustomXform, IGeodataXformInit {
    using Interfaces = Answers<SensorXform<Self, ISARXform>, ICustomXform, IGeodataXformInit>;
    using Sensor = SensorXform<Self, ISARXform>;

    // Takes over the metadata but doesn't hold on to the dataset, unlike `putref_RadarDataset`.
    HRESULT PrepareFromDataset(BSTR, IRasterDataset* dataset) override {
        if (!dataset) return E_FAIL;
        return guarded([&] { prepare(dataset); });
    }
    // Without a dataset the present texts are used. The model is made at once, so texts that don't
    // suffice are reported here and not at the first transform.
    HRESULT InitSensorModel(IRasterDataset* dataset) override {
        return guarded([&] {
            if (dataset) prepare(dataset);
            model();
        });
    }
    HRESULT putref_RadarDataset(IRasterDataset* dataset) override {
        // Lets go of the dataset only. The texts stay, so the transform goes on working.
        if (!dataset) return state().dataset = nullptr, S_FALSE;
        return guarded([&] {
            // Comes first, because it raises for a dataset without radar metadata, and the former
            // dataset is then kept.
            prepare(dataset);
            state().dataset = Ref(dataset);
        });
    }
    HRESULT get_RadarDataset(IRasterDataset** dataset) override { return give(dataset, state().dataset); }
    // The value is a text even where the dataset published a number or a JSON object, since
    // `prepare` keeps everything as text.
    HRESULT GetSensorModelProperty(BSTR key, VARIANT* value) override {
        if (!value) return E_POINTER;
        *value = {};
        return guarded([&] {
            const auto found = state().properties.find(bstrToUtf8(key));
            if (found == state().properties.end()) return E_FAIL;
            *value = Variant(found->second).detach();
            return S_OK;
        });
    }
    HRESULT PutSensorModelProperty(BSTR key, VARIANT value) override {
        return guarded([&] {
            const Variant given(value);
            const std::string name = bstrToUtf8(key);
            if (name.empty()) fail(E_INVALIDARG, "The name of the property is missing.");
            // An empty variant removes the property, and removing one that isn't there is no
            // error.
            if (given.empty()) state().properties.erase(name);
            else state().properties[name] = given.text();
            afterStateChange();
        });
    }
    HRESULT get_IterPrecision(double* precision) override { return give(precision, state().iterPrecision); }
    HRESULT put_IterPrecision(double precision) override {
        // Written so that NaN is refused too, since it fails the comparison.
        return precision >= 1e-10 ? (state().iterPrecision = precision, S_OK) : E_INVALIDARG;
    }
    PROPERTY(BSTR, SARFilename, state().fileName);
    PROPERTY(BSTR, SensorModelName, state().modelName);
    HRESULT SetSensorModel(void*, VARIANT_BOOL) override { return E_NOTIMPL; }

    // Reads the metadata of the dataset at `path`.
    HRESULT Initialize(BSTR path, BSTR) override {
        return guarded([&] {
            const auto dataset = create<IRasterDataset>(classes::RasterDataset);
            // Raises if the file can't be opened, before the file name is replaced.
            check(dataset->OpenFromFile(path));
            state().fileName = bstrToUtf8(path);
            return putref_RadarDataset(dataset.get());
        });
    }
    HRESULT get_Approximation(VARIANT_BOOL* approximation) override { return give(approximation, false); }

    HRESULT Init(IRasterDataset* dataset) override { return putref_RadarDataset(dataset); }
    HRESULT DefineFromControlPoints(IPointCollection*, IPointCollection*) override { return E_NOTIMPL; }
    HRESULT DefineFromEnvelopes(IEnvelope*, IEnvelope*) override { return E_NOTIMPL; }

    // Settings of heights are also written into the texts, for readers that make a model from the texts alone.
    HRESULT put_ConstantZ(double z) override { return withNewHeights(Sensor::put_ConstantZ(z)); }
    HRESULT put_ZFactor(double factor) override { return withNewHeights(Sensor::put_ZFactor(factor)); }
    HRESULT put_ZOffset(double offset) override { return withNewHeights(Sensor::put_ZOffset(offset)); }
    HRESULT put_CorrectGeoid(VARIANT_BOOL correct) override {
        return withNewHeights(Sensor::put_CorrectGeoid(correct));
    }
    HRESULT put_RequireDEM(VARIANT_BOOL require) override { return withNewHeights(Sensor::put_RequireDEM(require)); }
    HRESULT putref_DEM(IRaster* dem) override {
        // Whoever sets an elevation model also demands its use. Taking it away with null leaves
        // the demand as it is.
        if (dem) state().requireDem = true;
        return withNewHeights(Sensor::putref_DEM(dem));
    }

    // The domain is kept in the state until `afterStateChange` drops it, so the footprint isn't
    // computed at each call.
    HRESULT get_Domains(IGeometryCollection** domains) override {
        return guarded([&] {
            if (!state().domains) {
                const std::optional<Box2> image = model()->imageExtent();
                // With neither extent known, the answer is a null collection and success.
                if (!image && !state().datasetExtent) return give(domains, Ref<IGeometryCollection>());
                const Ref<IEnvelope> area =
                    newEnvelope(image ? *image : boxIn(state().datasetExtent.get(), state().reference.get()));
                // Changes `area` in place, from the image to the ground.
                check(this->TransformExtent(TransformForward, area.get()));
                // The footprint is that of level ground; with hills the image covers more.
                const Box2 ground = boxOf(area.get());
                // The margin is a quarter of the size: 50 km and 25 km for a footprint of 200 by
                // 100 km.
                const Box2 around = ground.grown(ground.width() / 4, ground.height() / 4);
                check(area->PutCoords(around.xMin, around.yMin, around.xMax, around.yMax));
                state().domains = create<IGeometryCollection>(classes::GeometryBag);
                const Ref<IGeometry> covered = newGeometry(shapeOf(area.get()), state().reference.get());
                check(state().domains->AddGeometry(covered.get()));
            }
            return give(domains, state().domains);
        });
    }

    // The shared pointer from `model()` lives until the move is done, so a change from another
    // thread meanwhile can't destroy the model in use.
    void move(vexaTransformDirection direction, std::span<WKSPointZ> points) const { model()->move(direction, points); }
    // Model and domains both follow from the state, so they are dropped together. The next call
    // that needs one makes it anew.
    void afterStateChange() { state().domains = nullptr, model_.store(nullptr); }

protected:
    using Sensor::state;
    bool isIdentity() override { return false; }

    // Two threads that both find no model may each make one. Either serves its caller, and the one
    // stored last stays. If `makeModel` raises, nothing is stored and the next call tries again.
    std::shared_ptr<const Model> model() const {
        std::shared_ptr<const Model> ready = model_.load();
        if (!ready) {
            ready = static_cast<const Self&>(*this).makeModel();
            model_.store(ready);
        }
        return ready;
    }

private:
    // The argument is the result of a setter that has already run. If that failed, texts and model
    // stay as they are.
    HRESULT withNewHeights(HRESULT done) {
        return failed(done) ? done : guarded([&] { putHeightsIntoProperties(), afterStateChange(); });
    }
    void putHeightsIntoProperties() {
        const auto text = [](double value) {
            // The longest double has 309 digits before the point; with sign, point and six
            // decimals that is 317 characters, so `to_chars` can't run out of room.
            char digits[400];
            // Doesn't depend on the locale, so the point stays a point: 12.5 becomes 12.500000.
            return std::string(digits, std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, 6).ptr);
        };
        const auto flag = [](bool value) { return value ? "TRUE" : "FALSE"; };
        auto& propertyTexts = state().properties;
        propertyTexts["ConstantZ"] = text(state().constantZ);
        propertyTexts["ZFactor"] = text(state().zFactor);
        propertyTexts["ZOffset"] = text(state().zOffset);
        propertyTexts["CorrectGeoid"] = flag(state().correctGeoid);
        propertyTexts["RequireDEM"] = flag(state().requireDem);
        Ref<IRasterDataset> dataset;
        Bstr path;
        // The text needs a path, which only a raster with a named dataset has. Otherwise the entry
        // is erased below, so that the path of a former elevation model doesn't remain.
        if (const auto raster = state().dem.template query<IRaster2>()) check(raster->get_RasterDataset(dataset.out()));
        if (dataset) check(dataset->get_CompleteName(path.out()));
        if (const std::string name = bstrToUtf8(path); !name.empty()) propertyTexts["DEM"] = name;
        else propertyTexts.erase("DEM");
    }

    // Replaces the radar metadata by that of a dataset. Raises E_FAIL, and changes nothing, for a dataset without radar
    // metadata.
    void prepare(IRasterDataset* dataset) {
        const auto published = queryAs<IRasterKeyProperties>(dataset);
        if (!published) fail(E_FAIL, "This dataset publishes nothing of a radar.");
        Ref<IStringArray> names;
        Ref<IVariantArray> values;
        check(published->GetAllProperties(names.out(), values.out()));
        // Collected apart from the state, so an error while reading leaves the old metadata whole.
        std::map<std::string, std::string> radarProperties;
        const std::vector<std::string> allNames = valuesOf(names.get());
        for (size_t i = 0; i < allNames.size(); ++i) {
            if (!allNames[i].starts_with("SAR_Product_") && allNames[i] != sicdRecordKey) continue;
            Variant value;
            // Names and values correspond by position, so the index counts the skipped names too.
            check(values->get_Element(static_cast<int32_t>(i), value.out()));
            // Structured values are kept as JSON text, from which they can be parsed again.
            if (const auto array = value.object<IJSONArray>())
                radarProperties[allNames[i]] = jsonOf(array.get()).dump();
            else if (const auto object = value.object<IJSONObject>())
                radarProperties[allNames[i]] = jsonOf(object.get()).dump();
            else radarProperties[allNames[i]] = value.text();
        }
        if (radarProperties.empty()) fail(E_FAIL, "This dataset publishes nothing of a radar.");
        // Must come before the merge, since `std::map::merge` keeps an existing key and would drop
        // the new value. Texts of other names, such as those from `PutSensorModelProperty`,
        // survive.
        std::erase_if(state().properties, [](const auto& one) {
            return one.first.starts_with("SAR_Product_") || one.first == sicdRecordKey;
        });
        state().properties.merge(radarProperties);
        if (const auto geo = queryAs<IGeoDataset2>(dataset)) check(geo->get_NativeExtent(state().datasetExtent.out()));
        putHeightsIntoProperties();
        afterStateChange();
    }

    // Mutable because const methods make the model when needed, and atomic because they may run in
    // several threads.
    mutable std::atomic<std::shared_ptr<const Model>> model_;
};

}  // namespace vexa
