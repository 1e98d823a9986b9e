/*
 * Translates between Shape and well-known binary. Writer appends to one buffer, with a header
 * before each nested geometry, while Reader consumes its bytes from the front and calls itself for
 * nested geometries. fromWkb first looks at the type with a Reader of its own, then either hands
 * the untouched bytes to fromOtherWkb or reads them from the start with a second Reader. Bytes
 * that don't fit the format end in E_FAIL.
 */
#include "platform/geometry/wkb.h"

#include "platform/com/error.h"

#include <algorithm>
#include <cstring>

namespace vexa {
namespace {

enum Type : uint32_t {
    point = 1,
    line = 2,
    polygon = 3,
    multipoint = 4,
    multiline = 5,
    multipolygon = 6,
    collection = 7,
    withZ = 1000
};

class Writer {
public:
    explicit Writer(const Shape& shape) : shape_(shape) {}

    std::vector<uint8_t> write() {
        if (shape_.kind == ShapeKind::point) {
            head(point);
            // The format has no count for a single point, so NaN coordinates stand for an empty
            // one. Reader skips them again.
            if (shape_.isEmpty()) coords(Coord{std::nan(""), std::nan("")}, std::nan(""));
            else pointAt(0);
        } else if (shape_.kind == ShapeKind::multipoint) {
            head(multipoint);
            count(shape_.points.size());
            for (size_t i = 0; i < shape_.points.size(); ++i) {
                head(point);
                pointAt(i);
            }
        } else if (shape_.kind == ShapeKind::line) {
            // Lines are written as a multiline even if there is just one part; Reader maps both
            // types to ShapeKind::line.
            head(multiline);
            count(shape_.partCount());
            for (size_t i = 0; i < shape_.partCount(); ++i) {
                head(line);
                part(i);
            }
        } else {
            polygons();
        }
        return std::move(bytes_);
    }

private:
    // Writes each hole after the innermost ring that contains it.
    void polygons() {
        // For each ring, the list of rings that contain it. An even number makes it an outer ring,
        // an odd number a hole. An island in a lake has two around it and so begins a polygon of
        // its own.
        const auto outerRings = ringsAround(shape_);
        std::vector<std::vector<size_t>> groups;
        std::vector<size_t> groupOf(outerRings.size());
        for (size_t i = 0; i < outerRings.size(); ++i)
            if (outerRings[i].size() % 2 == 0) {
                groupOf[i] = groups.size();
                groups.push_back({i});
            }
        // Needs a second pass, since a hole may come before its outer ring. The innermost ring
        // around a hole has exactly one ring fewer around it: for land 0, lake 1 and island 2 the
        // groups become {0, 1} and {2}.
        for (size_t i = 0; i < outerRings.size(); ++i)
            for (const size_t k : outerRings[i])
                if (outerRings[i].size() % 2 == 1 && outerRings[k].size() + 1 == outerRings[i].size()) {
                    groups[groupOf[k]].push_back(i);
                    break;
                }
        head(multipolygon);
        count(groups.size());
        for (const auto& group : groups) {
            head(polygon);
            count(group.size());
            for (const size_t ring : group) part(ring);
        }
    }

    template<class T> void put(const T& value) {
        const auto* bytes = reinterpret_cast<const uint8_t*>(&value);
        bytes_.insert(bytes_.end(), bytes, bytes + sizeof value);
    }
    // The byte 1 announces little-endian numbers, matching put, which copies values as they lie in
    // memory. Heights add 1000 to the type, so a polygon becomes 1003.
    void head(uint32_t type) { bytes_.push_back(1), put(type + (shape_.hasZ() ? uint32_t{withZ} : 0)); }
    void count(size_t n) { put(static_cast<uint32_t>(n)); }
    void coords(Coord p, double z) {
        put(p.x);
        put(p.y);
        if (shape_.hasZ()) put(z);
    }
    void pointAt(size_t i) { coords(shape_.points[i], shape_.hasZ() ? shape_.z[i] : 0); }
    void part(size_t i) {
        const size_t first = static_cast<size_t>(shape_.parts[i]), size = shape_.part(i).size();
        count(size);
        for (size_t k = first; k < first + size; ++k) pointAt(k);
    }

    const Shape& shape_;
    std::vector<uint8_t> bytes_;
};

class Reader {
public:
    explicit Reader(std::span<const uint8_t> bytes) : remainder_(bytes) {}

    // Consumes the header, so this Reader can't be used for read afterwards. The flags and the
    // thousands are dropped: 1003 gives 3.
    uint32_t type() {
        const bool swap = take<uint8_t>(false) == 0;
        return (take<uint32_t>(swap) & 0x0FFFFFFFu) % 1000;
    }
    // `outerType` is the type of the surrounding collection, or 0.
    void read(Shape& shape, uint32_t outerType = 0) {
        const bool swap = take<uint8_t>(false) == 0;
        uint32_t type = take<uint32_t>(swap);
        // Flags of the extended format (EWKB); ISO uses other type numbers.
        bool hasZ = (type & 0x80000000u) != 0, hasM = (type & 0x40000000u) != 0;
        type &= 0x0FFFFFFFu;
        // For example, 3006 has both heights and measures, and its remainder 6 is a multipolygon.
        hasZ |= type / 1000 == 1 || type / 1000 == 3;
        hasM |= type / 1000 == 2 || type / 1000 == 3;
        type %= 1000;
        constexpr ShapeKind kinds[] = {ShapeKind::none,       ShapeKind::point, ShapeKind::line,   ShapeKind::polygon,
                                       ShapeKind::multipoint, ShapeKind::line,  ShapeKind::polygon};
        // Each multi type is 3 above the type of its members, such as 6 and 3. Demanding this also
        // limits the recursion to one level, however the bytes are nested.
        if (type == 0 || type >= std::size(kinds) || (outerType != 0 && type + 3 != outerType))
            fail(E_FAIL, "The stored shape is damaged or of an unknown kind.");
        if (outerType == 0) shape.kind = kinds[type];
        const auto coords = [&](size_t count) {
            const size_t each = 8 * (2 + hasZ + hasM);
            // Checked before the loop, so a damaged count can't fill the memory first. Dividing
            // avoids an overflow: with heights a point takes 24 bytes, and 100 remaining bytes
            // hold 4.
            if (count > remainder_.size() / each) fail(E_FAIL, "The stored shape is damaged.");
            for (; count > 0; --count) {
                Coord p;
                p.x = take<double>(swap);
                p.y = take<double>(swap);
                const double z = hasZ ? take<double>(swap) : 0;
                // Shape keeps no measures, but they must be consumed to reach the next point.
                if (hasM) take<double>(swap);
                if (type == point && std::isnan(p.x)) continue;  // an empty point
                shape.points.push_back(p);
                if (hasZ) shape.z.push_back(z);
            }
        };
        const auto part = [&] {
            const uint32_t size = take<uint32_t>(swap);
            // A part is the index of its first point, so it has to be stored before coords appends
            // any. Empty parts leave no entry.
            if (size > 0) shape.parts.push_back(static_cast<int32_t>(shape.points.size()));
            coords(size);
        };
        if (type == point) return coords(1);
        if (type == line) return part();
        // Rings of a polygon follow without headers, whereas members of a multi type are complete
        // geometries, each with its own byte order.
        for (uint32_t count = take<uint32_t>(swap); count > 0; --count) type == polygon ? part() : read(shape, type);
    }

private:
    template<class T> T take(bool swap) {
        if (remainder_.size() < sizeof(T)) fail(E_FAIL, "The stored shape ends too early.");
        uint8_t bytes[sizeof(T)];
        std::copy_n(remainder_.begin(), sizeof(T), bytes);
        if (swap) std::reverse(std::begin(bytes), std::end(bytes));
        remainder_ = remainder_.subspan(sizeof(T));
        T value;
        // Copied instead of cast, because the bytes needn't be aligned for T.
        std::memcpy(&value, bytes, sizeof value);
        return value;
    }
    std::span<const uint8_t> remainder_;
};

}  // namespace

std::vector<uint8_t> toWkb(const Shape& shape) { return Writer(shape).write(); }

Shape fromWkb(std::span<const uint8_t> bytes) {
    if (Reader(bytes).type() >= collection) return fromOtherWkb(bytes);
    Shape shape;
    Reader(bytes).read(shape);
    // Members state for themselves whether they have heights. If only some do, there are fewer
    // heights than points and they can't be matched.
    if (shape.hasZ() && shape.z.size() != shape.points.size()) fail(E_FAIL, "The stored shape is damaged.");
    return shape;
}

}  // namespace vexa
