// The parameters that a colour correction exchanges with its workers: it sends the settings of the whole mosaic, and
// gets back the measurements of one image.
#include <vexa/color_correction.h>
#include <vexa/geometry.h>
#include <vexa/table.h>

#include "platform/core/persisted.h"

#include <algorithm>
#include <cstring>

namespace vexa {
namespace {

// A level table with entries for each band. Its dimensions are stored in other fields; the stream contains the entries
// only.
struct StoredLevels {
    // Refers to the table in the state itself, so that loading fills it through this temporary
    // object. Entries and bands are copies, taken when the object is made, and have to be known by
    // then.
    Variant& table;
    int32_t entries, bands;
    ~StoredLevels() {}  // a declared destructor keeps the struct from being streamed as raw memory

    // Negative numbers are refused before the cast, which would turn them into huge sizes. For 256
    // entries and 3 bands this is 768; with no entries or no bands it is 0.
    size_t count() const {
        if (entries < 0 || bands < 0) fail(E_FAIL, "A table of levels has no size.");
        return static_cast<size_t>(entries) * static_cast<size_t>(bands);
    }
    // Size of an entry: one byte for 8-bit integers, two for 16-bit ones. 0 stands for any other
    // type, which callers take as a reason to fail.
    static size_t bytesOf(VARTYPE type) {
        return type == VT_UI1 || type == VT_I1 ? 1 : type == VT_UI2 || type == VT_I2 ? 2 : 0;
    }
    // Expects exactly `count()` entries of the type in `bytes`, as the length of the copy is taken
    // from there.
    void make(VARTYPE type, const std::vector<uint8_t>& bytes) {
        const SAFEARRAYBOUND bounds[] = {{static_cast<uint32_t>(entries), 0}, {static_cast<uint32_t>(bands), 0}};
        SafeArray array(SafeArrayCreate(type, 2, bounds));
        if (!array) fail(E_FAIL, "A stored table of levels is of an unknown type.");
        // A table without entries has no bytes, and `memcpy` must not be given a null pointer even
        // for a length of 0.
        if (!bytes.empty()) std::memcpy(array.get()->data, bytes.data(), bytes.size());
        table = Variant(std::move(array));
    }
};
// Writes the type of the entries and then the entries as they lie in memory, without any length.
// The reader has to work out the length from the same type, number of entries and number of bands.
void storeValue(StreamWriter& out, StoredLevels& levels) {
    const auto type = static_cast<VARTYPE>(levels.table.type() & ~VT_ARRAY);
    // Checked before anything is written. With another number of entries than the fields say, the
    // reader would stop too early or take the bytes of the next field for levels.
    if (!levels.table.isArray() || StoredLevels::bytesOf(type) == 0 || countOf(levels.table) != levels.count())
        fail(E_FAIL, "The table of levels has another size than is said.");
    out.put(static_cast<int32_t>(type));
    out.bytes(levels.table.get().array->data, levels.count() * StoredLevels::bytesOf(type));
}
void loadValue(StreamReader& in, StoredLevels& levels) {
    const auto type = static_cast<VARTYPE>(in.get<int32_t>());
    // For an unknown type the length below would be 0, so the entries would be left in the stream
    // and read as the fields after them.
    if (StoredLevels::bytesOf(type) == 0) fail(E_FAIL, "A stored table of levels is of an unknown type.");
    // 256 entries of 16 bits for 3 bands make 256 * 3 * 2 = 1536 bytes.
    levels.make(type, in.list<uint8_t>(static_cast<int64_t>(levels.count() * StoredLevels::bytesOf(type))));
}
// Text holds the table as an ordinary variant. Its size isn't compared with the other fields here,
// but when it is loaded.
template<class Element> void storeText(Element& element, const char* name, StoredLevels& levels) {
    if (!levels.table.isArray()) fail(E_FAIL, "There is no table of levels.");
    storeText(element, name, levels.table);
}
// Gives the entries their two dimensions back, whatever dimensions the array from the text has:
// only the total number has to agree. Without such an element the table stays as it is.
template<class Element> bool loadText(const Element& element, const char* name, StoredLevels& levels) {
    Variant flat;
    if (!loadText(element, name, flat)) return false;
    const auto type = static_cast<VARTYPE>(flat.type() & ~VT_ARRAY);
    const size_t size = levels.count() * StoredLevels::bytesOf(type);
    // The size is 0 for an unsupported type as well as for a table without entries or bands, so
    // one test refuses all of these.
    if (!flat.isArray() || size == 0 || countOf(flat) != levels.count())
        fail(E_FAIL, "A stored table of levels has another size than is said.");
    const auto* bytes = static_cast<const uint8_t*>(flat.get().array->data);
    levels.make(type, {bytes, bytes + size});
    return true;
}

// Getters answer S_FALSE for an object that isn't set, and leave the caller's pointer as it is.
#define OPTIONAL_OBJECT(Interface, Name, member)                                                                     \
    HRESULT get_##Name(Interface** object) override { return object && !(member) ? S_FALSE : give(object, member); } \
    HRESULT putref_##Name(Interface* object) override { return keep(member, object); }                               \
    static_assert(true)

// The properties give access to `state`, while `State::fields` decides what is stored. A new
// setting thus needs a member, a line in `fields` and a property.
class ColorCorrectionParameters final
    : public Object<ColorCorrectionParameters, IColorCorrectionParameters, StreamForm<ColorCorrectionParameters>,
                    VersionForm<ColorCorrectionParameters>, XmlForm<ColorCorrectionParameters>> {
public:
    static constexpr Guid clsid = classes::ColorCorrectionParameters;
    static constexpr auto className = "ColorCorrectionParameters";
    static constexpr Versions versions{-1, -1, -1, -1, -1, -1, 1};

    struct State {
        int32_t index = -1, bands = 0, rows = -1, columns = -1, pixelType = -1;
        bool hasTarget = false, isIncremental = false;
        // As stretch starts at 3 and there is no target, a new object stores neither levels nor
        // extremes, moments or target fields.
        int32_t targetRows = 4, targetColumns = 4, range = 0, stretch = 3, surface = 3, colors = 0;
        double cellSize = 0, minimum = 0, maximum = 0;
        Ref<IDoubleArray> targetExtent, targetParts, targetRange, targetMoments, cuts, localMeans, localDeviations,
            clippedRange, extremes, moments;
        Ref<ILongArray> targetCells, maskedImages;
        Ref<IFIDSet> newImages;
        Ref<IName> mask;
        Ref<ISpatialReference> reference;
        Variant levels;
        std::string message;

        // The order matters: conditions further down use `hasTarget`, `stretch`, `bands` and
        // `colors`, which must have been loaded before. A field that is moved or added also
        // changes the layout of the stream.
        void fields(auto& a) {
            a("CCDatasetIndex", index);
            a("CCNuBands", bands);
            a("CCNuRasterRows", rows);
            a("CCNuRasterCols", columns);
            a("PixelType", pixelType);
            a("CCNeedTargetSurface", as<int16_t>(hasTarget));
            if (hasTarget) {
                a("CCNuTargetRows", targetRows);
                a("CCNuTargetCols", targetColumns);
                a("CCTargetExtent", targetExtent);
                a("CCRasterInTargetWinRowCol", targetCells);
                a("CCRasterInTargetWinHist", targetParts);
                // Stored here if there is a target, or further down if there is none and stretch
                // is 0, but never twice. Without a target and with another stretch, it isn't
                // stored even if it is set.
                a("CCTarMinMaxPxlVs", targetRange);
            }
            a("CCPxlTypeRange", range);
            a("CCNormalCellSize", cellSize);
            a("CCStretchType", stretch);
            a("CCSurfaceType", surface);
            a("Name", mask);
            a("CCSourceRasterMaskOIDs", maskedImages);
            a("CCLocalMeans", localMeans);
            a("CCLocalStds", localDeviations);
            a("CCMinMaxInclusive", clippedRange);
            a("SpatialReference", reference, {.shared = true});
            if (stretch == 0) {
                if (!hasTarget) a("CCTarMinMaxPxlVs", targetRange);
                a("CCTarMeanStdPxlVs", targetMoments);
                a("CCStretchLowerUpperCutVs", cuts);
            }
            a("CCIncremental", as<int16_t>(isIncremental));
            if (isIncremental) a("CCIncOIDs", newImages);
            a("CCClrNuColors", colors);
            if (stretch != 3 && colors > 0) {
                a("CCClrMinV", minimum);
                a("CCClrMaxV", maximum);
                // Bands and colors are both loaded by now, and they give the table its size.
                a("CCClrData", StoredLevels{levels, colors, bands});
            }
            // Measurements of the image are stored only for a correction without a target surface,
            // and not for stretch 3.
            if (stretch != 3 && !hasTarget) {
                a("CCMinMax", extremes);
                a("CCMeanStdv", moments);
            }
            a("CCErrorMsg", message);
        }
        // Raises smaller numbers to 4, such as 0 or -1, and keeps larger ones.
        void check() { targetRows = std::max(targetRows, 4), targetColumns = std::max(targetColumns, 4); }
    };
    State state;

    PROPERTY(VARIANT_BOOL, CCIncremental, state.isIncremental);
    // Setting the images isn't enough to have them stored: `CCIncremental` has to be true, too.
    OPTIONAL_OBJECT(IFIDSet, CCIncOIDs, state.newImages);
    PROPERTY(VARIANT_BOOL, CCNeedTargetSurface, state.hasTarget);
    PROPERTY(int32_t, CCNuTargetRows, state.targetRows);
    PROPERTY(int32_t, CCNuTargetCols, state.targetColumns);
    OPTIONAL_OBJECT(IDoubleArray, CCTargetExtent, state.targetExtent);
    OPTIONAL_OBJECT(ILongArray, CCRasterInTargetWinRowCol, state.targetCells);
    OPTIONAL_OBJECT(IDoubleArray, CCRasterInTargetWinHist, state.targetParts);
    OPTIONAL_OBJECT(ISpatialReference, SpatialReference, state.reference);
    PROPERTY(int32_t, CCStretchType, state.stretch);
    PROPERTY(int32_t, CCSurfaceType, state.surface);
    PROPERTY(double, CCNormalCellSize, state.cellSize);
    OPTIONAL_OBJECT(IName, Name, state.mask);
    OPTIONAL_OBJECT(ILongArray, CCSourceRasterMaskOIDs, state.maskedImages);
    PROPERTY(int32_t, CCNuBands, state.bands);
    PROPERTY(int32_t, PixelType, state.pixelType);
    PROPERTY(int32_t, CCPxlTypeRange, state.range);
    PROPERTY(int32_t, CCDatasetIndex, state.index);
    OPTIONAL_OBJECT(IDoubleArray, CCTarMinMaxPxlVs, state.targetRange);
    OPTIONAL_OBJECT(IDoubleArray, CCTarMeanStdPxlVs, state.targetMoments);
    OPTIONAL_OBJECT(IDoubleArray, CCStretchLowerUpperCutVs, state.cuts);
    OPTIONAL_OBJECT(IDoubleArray, CCLocalMeans, state.localMeans);
    OPTIONAL_OBJECT(IDoubleArray, CCLocalStds, state.localDeviations);
    OPTIONAL_OBJECT(IDoubleArray, CCMinMaxInclusive, state.clippedRange);
    OPTIONAL_OBJECT(IDoubleArray, CCMinMax, state.extremes);
    OPTIONAL_OBJECT(IDoubleArray, CCMeanStdv, state.moments);
    PROPERTY(int32_t, CCClrNuColors, state.colors);
    PROPERTY(double, CCClrMinV, state.minimum);
    PROPERTY(double, CCClrMaxV, state.maximum);
    // If stretch isn't 3 and there are colors, the table must have `CCClrNuColors` times
    // `CCNuBands` entries of 8 or 16 bits when it is written to a stream, or else storing fails.
    PROPERTY(VARIANT, CCClrData, state.levels);
    PROPERTY(BSTR, CCErrorMsg, state.message);
    PROPERTY(int32_t, CCNuRasterRows, state.rows);
    PROPERTY(int32_t, CCNuRasterCols, state.columns);
};
REGISTER_CLASS(ColorCorrectionParameters);

}  // namespace
}  // namespace vexa
