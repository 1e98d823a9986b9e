/*
 * Streams points into a draft file and gives it its final name at the end. The constructor writes
 * a header for 0 points and the record of the reference, add() appends one stored point at a time
 * and keeps count and bounds, and finish() writes the header again over the first one. That works
 * because the header has a fixed size and the record doesn't change in between. Places are stored
 * as whole steps of scale_, counted from offset_ in x and y and from 0 in height.
 */
#include "dense/las_writer.h"

#include "platform/com/error.h"
#include "platform/core/file.h"
#include "platform/core/file_rights.h"
#include "platform/geometry/proj_context.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace vexa {
namespace {

constexpr size_t headerSize = 375, recordHeaderSize = 54;
constexpr uint8_t coloredPoint = 2;  // the format of the points

#pragma pack(push, 1)
// These bytes go to the file as they are, so order and size of the fields are the format. Without
// the packing, the alignment of the places would stretch a point from 26 to 28 bytes.
struct StoredPoint {
    std::array<int32_t, 3> place;
    uint16_t intensity = 0;
    uint8_t echoes = 1 | 1 << 3;  // the first of one
    uint8_t kind;
    int8_t angle = 0;
    uint8_t own = 0;
    uint16_t source = 0;
    std::array<uint16_t, 3> color;
};
#pragma pack(pop)
static_assert(sizeof(StoredPoint) == 26);

// The value must fit between `place` and the end of the string, and its type decides how many
// bytes are written. A copy is needed since places such as 107 aren't aligned.
template<class T> void put(std::string& bytes, size_t place, const T& value) {
    std::memcpy(bytes.data() + place, &value, sizeof value);
}

// The format demands the first generation of WKT, in which heights above the ellipsoid need a system of their own.
std::string recordOf(const SpatialReference& reference) {
    if (!reference.isKnown()) return "";
    constexpr const char* options[]{"MULTILINE=NO", "ALLOW_ELLIPSOIDAL_HEIGHT_AS_VERTICAL_CRS=YES", nullptr};
    const char* const found = proj_as_wkt(projContext(), reference.handle(), PJ_WKT1_GDAL, options);
    // The text belongs to the PROJ object, so it is copied at once.
    const std::string text = found ? found : reference.text();
    std::string record(recordHeaderSize, '\0');
    record.replace(2, 15, "LASF_Projection");
    put(record, 18, uint16_t{2112});
    // The length counts the closing zero that is appended below.
    put(record, 20, static_cast<uint16_t>(text.size() + 1));
    return record + text + '\0';
}

}  // namespace

LasWriter::LasWriter(const std::string& path, const SpatialReference& reference, const Box2& area, double cell)
    : path_(path), draft_(Draft::fileFor(path)), record_(recordOf(reference)) {
    // The power of ten that splits a cell into 200 to 2000 steps: a cell of 0.25 gives 0.00125, so
    // the scale is 0.001 and a cell has 250 steps.
    scale_ = std::pow(10, std::floor(std::log10(cell / 200)));
    offset_ = {std::floor(area.xMin), std::floor(area.yMin)};
    giveRights(draft_.path(), path);
    file_.reset(std::fopen(draft_.path().c_str(), "wb"));
    if (!file_) failWithErrno(path_, "can't be written");
    // Must come before the first write. Points of 26 bytes then reach the system in large
    // portions.
    std::setvbuf(file_.get(), nullptr, _IOFBF, 1 << 20);
    const std::string start = header() + record_;
    write(start.data(), start.size());
}

void LasWriter::add(const LasPoint& point) {
    const WKSPointZ steps{std::round((point.place.x - offset_.x) / scale_),
                          std::round((point.place.y - offset_.y) / scale_), std::round(point.place.z / scale_)};
    // Checked before the casts below, which have no defined result beyond the range, and before
    // the bounds take the point in. At a scale of 0.001 the limit is 2147483.647 from the offset.
    if (!(std::max({std::fabs(steps.x), std::fabs(steps.y), std::fabs(steps.z)}) <= INT32_MAX))
        fail(E_INVALIDARG, path_ + " can't hold points so far from each other.");
    // The first point replaces the zeros, which would otherwise count as a place: heights from 100
    // to 200 would get a least of 0.
    least_ = count_ == 0
                 ? steps
                 : WKSPointZ{std::min(least_.x, steps.x), std::min(least_.y, steps.y), std::min(least_.z, steps.z)};
    most_ = count_ == 0 ? steps
                        : WKSPointZ{std::max(most_.x, steps.x), std::max(most_.y, steps.y), std::max(most_.z, steps.z)};
    const StoredPoint stored{
        .place = {static_cast<int32_t>(steps.x), static_cast<int32_t>(steps.y), static_cast<int32_t>(steps.z)},
        .kind = static_cast<uint8_t>(point.kind),
        .color = point.color};
    write(&stored, sizeof stored);
    ++count_;
}

void LasWriter::finish() {
    const std::string start = header();
    if (std::fseek(file_.get(), 0, SEEK_SET) != 0) failWithErrno(path_, "can't be written");
    write(start.data(), start.size());
    // Closing writes what is still buffered, so its failure must stop the renaming. The pointer
    // lets go first, as a file may not be closed twice, even after an error.
    if (std::fclose(file_.release()) != 0) failWithErrno(path_, "can't be written");
    renameFile(draft_.path(), path_);
}

void LasWriter::write(const void* bytes, size_t length) {
    if (std::fwrite(bytes, 1, length, file_.get()) != length) failWithErrno(path_, "can't be written");
}

std::string LasWriter::header() const {
    std::string bytes(headerSize, '\0');
    constexpr uint16_t tellsTextReference = 1 << 4;
    constexpr std::string_view maker = "vexa";
    bytes.replace(0, 4, "LASF");
    put(bytes, 6, tellsTextReference);
    put(bytes, 24, uint8_t{1});
    put(bytes, 25, uint8_t{4});
    bytes.replace(26, maker.size(), maker);
    bytes.replace(58, maker.size(), maker);
    put(bytes, 94, static_cast<uint16_t>(headerSize));
    // Where the points begin: right after the header if the reference is unknown and the record
    // empty.
    put(bytes, 96, static_cast<uint32_t>(headerSize + record_.size()));
    put(bytes, 100, static_cast<uint32_t>(!record_.empty()));
    put(bytes, 104, coloredPoint);
    put(bytes, 105, static_cast<uint16_t>(sizeof(StoredPoint)));
    // Older programs read the first two counts: of all points, and of the first echoes.
    const auto shortCount = static_cast<uint32_t>(count_ <= UINT32_MAX ? count_ : 0);
    // A count beyond 32 bits is stored as 0 here; the full one stands at 247.
    put(bytes, 107, shortCount);
    put(bytes, 111, shortCount);
    for (size_t i = 0; i < 3; ++i) put(bytes, 131 + i * 8, scale_);
    // Fills x and y. The offset of the heights stays 0, in line with add(), which subtracts none.
    put(bytes, 155, offset_);
    // An empty cloud lies at its offset.
    const std::array<double, 6> bounds{offset_.x + most_.x * scale_,
                                       offset_.x + least_.x * scale_,
                                       offset_.y + most_.y * scale_,
                                       offset_.y + least_.y * scale_,
                                       most_.z * scale_,
                                       least_.z * scale_};
    // The greatest value of an axis comes before its least.
    put(bytes, 179, bounds);
    put(bytes, 247, count_);
    put(bytes, 255, count_);
    return bytes;
}

}  // namespace vexa
