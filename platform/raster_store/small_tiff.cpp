/*
 * Builds uncompressed TIFF files as strings: a header of 8 bytes, the directory of the image, that
 * of a mask if there is one, the pixels, and the bits of the mask. The constructor has GDAL write
 * a tiny model file and keeps its georeference and metadata tags, which bytes() then puts into
 * each file; bytes() changes no members. referenceOf goes the opposite way and lets GDAL read a
 * file made from given keys. Numbers are in the byte order of the machine throughout, so they can
 * be copied as they are.
 */
#include "platform/raster_store/small_tiff.h"

#include "platform/com/numbers.h"
#include "platform/core/scratch.h"
#include "platform/raster_core/owned_plane.h"
#include "platform/raster_store/files.h"
#include "platform/raster_store/gdal.h"
#include "platform/raster_store/raster_describe.h"

#include <cpl_vsi.h>

#include <bit>
#include <cstring>

namespace vexa {
namespace {

// Numbers of the tags that are written or looked for. A directory must list its tags in ascending
// order, and nothing sorts them, so calls of put() have to follow the order of this list.
enum Tag : uint16_t {
    fileKind = 254,
    columns = 256,
    rows = 257,
    bitsPerSample = 258,
    compression = 259,
    photometric = 262,
    stripOffsets = 273,
    samplesPerPixel = 277,
    rowsPerStrip = 278,
    stripBytes = 279,
    extraSamples = 338,
    sampleFormat = 339,
    pixelScale = 33550,
    tiePoint = 33922,
    matrix = 34264,
    geoKeys = 34735,
    geoNumbers = 34736,
    geoTexts = 34737,
    metadataText = 42112,
    noDataText = 42113,
};
// The code of TIFF for the type of a value. A type without a specialization gets 0, which is no
// valid code, so only these four may be passed to put().
template<class T> constexpr uint16_t kindOf = 0;
template<> constexpr uint16_t kindOf<char> = 2;
template<> constexpr uint16_t kindOf<uint16_t> = 3;
template<> constexpr uint16_t kindOf<uint32_t> = 4;
template<> constexpr uint16_t kindOf<double> = 12;

// Has the layout of an entry in the file, so entries are copied to and from it as a whole. Padding
// would break this, hence the assertion below.
struct Entry {
    uint16_t tag, kind;
    uint32_t count, value;  // up to four bytes, or the offset of the values
};
static_assert(sizeof(Entry) == 12);

// The type of the value decides how many bytes are written, so callers must choose it with care,
// as in uint16_t{42}.
template<class T> void append(std::string& file, const T& value) {
    file.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// A TIFF directory (IFD) with its entries in ascending order of their tags.
class Directory {
public:
    // Values of up to four bytes are stored in the entry itself, starting at its first byte.
    // Longer ones go to moreValues_, and the entry gets their offset there, which appendTo() turns
    // into one in the file. Three 16-bit numbers, for example, have 6 bytes and are stored
    // outside.
    template<class T> void put(Tag tag, std::span<const T> values) {
        // No values mean no entry, so callers can pass empty lists for tags that don't apply.
        if (values.empty()) return;
        Entry entry{tag, kindOf<T>, static_cast<uint32_t>(values.size()), 0};
        if (values.size_bytes() <= 4) std::memcpy(&entry.value, values.data(), values.size_bytes());
        else {
            entry.value = static_cast<uint32_t>(moreValues_.size());
            moreValues_.append(reinterpret_cast<const char*>(values.data()), values.size_bytes());
            // Rounds up to a multiple of 8: 6 bytes become 8, while 16 stay 16. This keeps the
            // offsets of all values even, as TIFF demands.
            moreValues_.resize((moreValues_.size() + 7) & ~size_t{7});
            farEntries_.push_back(entries_.size());
        }
        entries_.push_back(entry);
    }
    template<class T> void put(Tag tag, std::initializer_list<T> values) {
        put(tag, std::span<const T>(values.begin(), values.size()));
    }
    void put(Tag tag, const std::string& text) {
        // TIFF counts the zero at the end of a text as part of it.
        if (!text.empty()) put(tag, std::span<const char>(text.c_str(), text.size() + 1));
    }

    // Two bytes for the number of entries, 12 for each entry, four for the offset of the next
    // directory, and the values outside of entries. Ten entries with 16 bytes of such values make
    // 2 + 120 + 4 + 16 = 142.
    uint32_t size() const {
        return static_cast<uint32_t>(2 + entries_.size() * sizeof(Entry) + 4 + moreValues_.size());
    }
    // May be called only once, as it adds to the offsets in the entries. Unless it is the last,
    // the next directory must be appended right after it, because the link points to the end of
    // this one.
    void appendTo(std::string& file, uint32_t pixels, bool isLast) {
        // Where moreValues_ will start in the file. With 8 bytes in the file and ten entries, that
        // is 8 + 126 = 134.
        const auto moreOffset = static_cast<uint32_t>(file.size() + size() - moreValues_.size());
        for (const size_t i : farEntries_) entries_[i].value += moreOffset;
        // The position of the pixels depends on the sizes of all directories, so put() was given a
        // 0 in its place.
        for (Entry& entry : entries_)
            if (entry.tag == stripOffsets) entry.value = pixels;
        append(file, static_cast<uint16_t>(entries_.size()));
        file.append(reinterpret_cast<const char*>(entries_.data()), entries_.size() * sizeof(Entry));
        // An offset of 0 ends the chain of directories.
        append(file, isLast ? 0 : static_cast<uint32_t>(moreOffset + moreValues_.size()));
        file += moreValues_;
    }

private:
    std::vector<Entry> entries_;
    std::vector<size_t> farEntries_;
    std::string moreValues_;  // values of more than four bytes
};

// Returns an empty string if there is no such file. The content is copied before the file is
// unlinked, since the buffer belongs to the file.
std::string takeFile(const std::string& name) {
    vsi_l_offset size = 0;
    const auto* bytes = reinterpret_cast<const char*>(VSIGetMemFileBuffer(name.c_str(), &size, FALSE));
    const std::string content = bytes ? std::string(bytes, static_cast<size_t>(size)) : std::string();
    VSIUnlink(name.c_str());
    return content;
}

// The counterpart of Directory::put(). T must be as large as an element of `values`. If the entry
// points beyond the end of the file, the values remain zeros.
template<class T, class Text> void takeValues(const std::string& file, const Entry& entry, Text& values) {
    values.resize(entry.count);
    const size_t bytes = entry.count * sizeof(T);
    if (bytes <= 4) std::memcpy(values.data(), &entry.value, bytes);
    else if (entry.value + bytes <= file.size()) std::memcpy(values.data(), file.data() + entry.value, bytes);
}

// The first two bytes of a TIFF tell its byte order.
constexpr const char* mark = std::endian::native == std::endian::little ? "II" : "MM";

}  // namespace

SpatialReference referenceOf(const GeoKeys& keys) {
    setUpGdal();
    const std::string name = "/vsimem/" + GetUniqueName("keys_") + ".tif";
    const OwnedPlane pixel(1, 1, PT_U8);
    // The NoData value of 0 has the effect that bytes() doesn't consult the mask of the pixel and
    // writes none.
    files::write(name, SmallTiffs(keys).bytes({0, 1, 0, 0, 0, -1}, {&pixel.plane(), 1}, 0));
    SpatialReference reference;
    {
        const GdalErrors errors(name);
        const char* const drivers[] = {"GTiff", nullptr};
        // If GDAL can't open the file, the reference stays as it was constructed. The dataset is
        // closed at the end of this statement, before its file is removed.
        if (const DatasetHandle file(GDALDataset::Open(name.c_str(), GDAL_OF_RASTER, drivers)); file)
            reference = referenceOf(file->GetSpatialRef());
    }
    files::remove(name);
    return reference;
}

// GDAL writes a tiny file with the reference and descriptions, whose tags are then copied into each file.
SmallTiffs::SmallTiffs(const SpatialReference& reference, const std::vector<Description>& descriptions) {
    setUpGdal();
    const GdalErrors errors("a TIFF in memory");
    const std::string name = "/vsimem/" + GetUniqueName("model_") + ".tif";
    // The tags are read below without swapping bytes, so GDAL has to write them in the order of
    // this machine.
    const char* const options[] = {"ENDIANNESS=NATIVE", nullptr};
    // The first description is that of the whole raster, so four of them mean three bands. Without
    // any, the model still needs one band.
    const int bands = std::max(1, static_cast<int>(descriptions.size()) - 1);
    DatasetHandle model(GetGDALDriverManager()->GetDriverByName("GTiff")->Create(name.c_str(), 1, 1, bands, GDT_Byte,
                                                                                 const_cast<char**>(options)));
    if (!model) errors.raise("can't be written");
    // Any transform will do, as its tags aren't among those copied below.
    double place[] = {0, 1, 0, 0, 0, -1};
    model->SetGeoTransform(place);
    if (reference.isKnown()) {
        const OGRSpatialReference known = gdalReferenceOf(reference);
        model->SetSpatialRef(&known);
    }
    writeDescriptionsTo(descriptions, *model);
    // Closing makes GDAL write the directory and, if needed, the .aux.xml. Files can be taken only
    // after that, and errors in closing are noticed by the check that follows.
    model.reset();
    errors.check("can't be written");
    companion_ = takeFile(name + ".aux.xml");
    const std::string file = takeFile(name);
    uint32_t offset = 0;
    uint16_t count = 0;
    // Bytes 4 to 7 of the header hold the offset of the directory, which starts with the number of
    // its entries.
    std::memcpy(&offset, file.data() + 4, 4);
    std::memcpy(&count, file.data() + offset, 2);
    for (uint16_t i = 0; i < count; ++i) {
        Entry entry;
        // With a directory at 8, the third entry starts at 8 + 2 + 2 * 12 = 34. Such positions may
        // be unaligned, so entries are copied rather than accessed in place.
        std::memcpy(&entry, file.data() + offset + 2 + i * sizeof entry, sizeof entry);
        if (entry.tag == geoKeys) takeValues<uint16_t>(file, entry, keys_.codes);
        if (entry.tag == geoNumbers) takeValues<double>(file, entry, keys_.numbers);
        if (entry.tag == geoTexts) takeValues<char>(file, entry, keys_.texts);
        if (entry.tag == metadataText) takeValues<char>(file, entry, metadata_);
    }
    // The zeros at the end were counted in the file, and put() adds one again.
    for (std::string* text : {&keys_.texts, &metadata_})
        while (text->ends_with('\0')) text->pop_back();
}

std::string SmallTiffs::bytes(const std::array<double, 6>& transform, std::span<const Plane> planes,
                              const std::optional<double>& noData, const std::string& metadata) const {
    const Plane& firstPlane = planes[0];
    const auto width = static_cast<uint32_t>(firstPlane.width), height = static_cast<uint32_t>(firstPlane.height);
    const size_t bands = planes.size(), pixelSize = static_cast<size_t>(bytesPerPixel(firstPlane.type));
    // One number for each band. The format is 3 for floating point, 2 for signed and 1 for
    // unsigned integers; the first case relies on floating-point types coming after PT_S32.
    const std::vector<uint16_t> bits(bands, static_cast<uint16_t>(pixelSize * 8)),
        format(bands, firstPlane.type > PT_S32               ? 3
                      : rangeOf(firstPlane.type).minimum < 0 ? 2
                                                             : 1);
    // Three or four bands of bytes are declared as RGB, and other rasters as gray. Bands beyond
    // these colors are extra samples: one for four bands of PT_U8, two for three bands of PT_U16,
    // and none for a single band, which then gets no such tag.
    const bool areColors = firstPlane.type == PT_U8 && (bands == 3 || bands == 4);
    const std::vector<uint16_t> extraKinds(areColors ? bands - 3
                                                     : bands - 1);  // extra samples without a defined meaning
    const auto size = static_cast<uint32_t>(firstPlane.size() * bands * pixelSize);

    Directory image, mask;
    // Adds the tags that image and mask have in common. All rows form a single strip, so one
    // offset and one size are enough.
    const auto describe = [&](Directory& directory, uint32_t kind, std::span<const uint16_t> depth, uint16_t meaning,
                              uint32_t bytes) {
        directory.put(fileKind, {kind});
        directory.put(columns, {width});
        directory.put(rows, {height});
        directory.put(bitsPerSample, depth);
        directory.put(compression, {uint16_t{1}});
        directory.put(photometric, {meaning});
        directory.put(stripOffsets, {uint32_t{0}}),
            directory.put(samplesPerPixel, {static_cast<uint16_t>(depth.size())});
        directory.put(rowsPerStrip, {height});
        directory.put(stripBytes, {bytes});
    };
    describe(image, 0, bits, areColors ? 2 : 1, size);
    image.put(extraSamples, std::span(extraKinds));
    image.put(sampleFormat, std::span(format));
    const auto& [left, x, xOfRow, top, yOfColumn, y] = transform;
    // An upright transform is told by the size of a cell, whose height is positive here (-0.25
    // becomes 0.25), and by the position of the upper left corner. Others need a matrix of 4 x 4,
    // given row by row.
    if (isUpright(transform)) {
        image.put(pixelScale, {x, -y, 0.0});
        image.put(tiePoint, {0.0, 0.0, 0.0, left, top, 0.0});
    } else image.put(matrix, {x, xOfRow, 0.0, left, yOfColumn, y, 0.0, top, 0.0, 0.0, 0.0, 0.0, 0.0, 0.0, 0.0, 1.0});
    image.put(geoKeys, std::span(keys_.codes));
    image.put(geoNumbers, std::span(keys_.numbers));
    image.put(geoTexts, keys_.texts);
    image.put(metadataText, metadata.empty() ? metadata_ : metadata);
    image.put(noDataText, noData ? numberText(*noData) : "");
    // The mask of the first band is written for all of them, so callers must have merged the
    // masks. With a NoData value, invalid pixels must already hold that value, as pixels are
    // copied unchanged.
    const bool isMasked = !noData && !firstPlane.mask.allValid();
    const uint32_t bytesOfRow = (width + 7) / 8;
    const uint16_t one = 1;
    if (isMasked) describe(mask, 4, {&one, 1}, 4, bytesOfRow * height);

    std::string file = mark;
    // Must equal the length of the file once both directories are appended, since it is written
    // into the first of them.
    const uint32_t pixelOffset = 8 + image.size() + (isMasked ? mask.size() : 0);
    file.reserve(size_t{pixelOffset} + size + (isMasked ? size_t{bytesOfRow} * height : 0));
    append(file, uint16_t{42});
    append(file, uint32_t{8});
    image.appendTo(file, pixelOffset, !isMasked);
    if (isMasked) mask.appendTo(file, pixelOffset + size, true);
    file.resize(file.size() + size);
    for (size_t band = 0; band < bands; ++band)
        visitPlane(planes[band], [&](auto view) {
            using T = typename decltype(view)::Value;
            // Bands alternate from pixel to pixel. With three bands of 16 bits, pixel 2 of the
            // second band is (2 * 3 + 1) * 2 = 14 bytes after the start. A single band needs no
            // such steps and is copied at once.
            char* to = file.data() + pixelOffset + band * sizeof(T);
            if (bands == 1) std::memcpy(to, view.pixels, size);
            else
                for (size_t i = 0; i < view.size(); ++i, to += bands * sizeof(T))
                    std::memcpy(to, view.pixels + i, sizeof(T));
        });
    // The loop below works in words of 64 bits, so the last one may reach beyond the row. A width
    // of 83 needs 11 bytes, but its two words cover 16; the 8 extra bytes leave room for that.
    std::vector<uint8_t> row(bytesOfRow + 8);
    for (size_t y = 0; isMasked && y < height; ++y) {
        const BitMask shown(row.data(), width);
        // In the plane's mask, rows follow each other without a gap, while in the file each starts
        // at a whole byte. With a width of 83, the second row starts at bit 83 here, but at bit 88
        // there, so rows are copied one by one.
        for (size_t x = 0; x < width; x += 64) shown.putWord(x, firstPlane.mask.wordFrom(y * width + x));
        file.append(reinterpret_cast<const char*>(row.data()), bytesOfRow);
    }
    return file;
}

}  // namespace vexa
