/*
 * Prepares what is needed to place posts in space, and interpolates heights between them. The
 * constructor does the trigonometry once per row and per column, so that placeOfPost needs just
 * multiplications and additions. Heights start as not-a-number until the caller writes them
 * through heights(), and heightAt reads them on demand.
 */
#include "elevation/terrain_posts.h"

#include <numbers>

namespace vexa {
namespace {

constexpr double degree = std::numbers::pi / 180, noHeight = std::numeric_limits<double>::infinity();
constexpr double border = 1e-6;  // tolerance, in cells, for a place on the line between two posts

const Ellipsoid earth;  // WGS 84

struct Angle {
    double sine, cosine;
    explicit Angle(double degrees) : sine(std::sin(degrees * degree)), cosine(std::cos(degrees * degree)) {}
};

double mercatorLatitude(double y) { return std::atan(std::sinh(y / earth.semiMajorAxis)) / degree; }
double mercatorY(double latitude) { return earth.semiMajorAxis * std::asinh(std::tan(latitude * degree)); }

}  // namespace

TerrainPosts::TerrainPosts(const GridGeometry& grid, bool mercator)
    : grid_(grid),
      mercator_(mercator),
      degreesPerUnit_(mercator ? 1 / (earth.semiMajorAxis * degree) : 1),
      firstCentre_(grid.centreOf(0, 0)),
      stride_(static_cast<size_t>(patchColumns()) * patchCells + patchCells) {
    const auto latitudeOf = [&](double y) { return mercator ? mercatorLatitude(y) : y; };
    // Whole patches may reach past the grid: 6 columns of posts have 5 cells between them, which
    // take 2 patches and thus posts 0 to 8. Those from 6 on stay not-a-number, so there is no
    // ground.
    const int32_t lastColumn = patchColumns() * patchCells, lastRow = patchRows() * patchCells;
    // One additional row and column of posts, so that the last posts have cells below and beside them, too.
    heights_.assign(stride_ * static_cast<size_t>(lastRow + 2), std::numeric_limits<float>::quiet_NaN());

    const Coord middle = grid.extent().centre();
    const double longitude = middle.x * degreesPerUnit_, latitude = latitudeOf(middle.y);
    const Angle x(longitude), y(latitude);
    origin_ = toGeocentric({longitude, latitude, 0}, earth);
    // The rows are the unit vectors east, north and up at the origin, in geocentric coordinates.
    axes_ = {{{-x.sine, x.cosine, 0},
              {-y.sine * x.cosine, -y.sine * x.sine, y.cosine},
              {y.cosine * x.cosine, y.cosine * x.sine, y.sine}}};

    // A row's terms don't depend on longitude, so they are computed in the plane of the zero
    // meridian, where the second coordinate is 0. Turning the difference to this point by the
    // middle latitude gives north and up.
    const Geocentric under = toGeocentric({0, latitude, 0}, earth);
    for (int32_t row = 0; row <= lastRow; ++row) {
        const double here = latitudeOf(grid.centreOf(0, row).y);
        const Angle angle(here);
        const Geocentric place = toGeocentric({0, here, 0}, earth);
        const double out = place[0] - under[0], north = place[2] - under[2];
        rows_.push_back({place[0], angle.cosine, y.cosine * north - y.sine * out,
                         y.cosine * angle.sine - y.sine * angle.cosine, y.cosine * out + y.sine * north,
                         y.cosine * angle.cosine + y.sine * angle.sine});
    }
    for (int32_t column = 0; column <= lastColumn; ++column) {
        // For 0.01 degrees, 1 - cosine is about 1.5e-8; subtracting directly would lose about half
        // of a double's digits.
        const double aside = grid.centreOf(column, 0).x * degreesPerUnit_ - longitude, half = Angle(aside / 2).sine;
        const double bend = 2 * half * half;  // 1 - cosine, without loss of digits near 0
        // Away from the middle column a parallel curves back towards the earth's axis. Seen from
        // the middle, that shifts a post north by the sine of the latitude and down by its cosine,
        // hence the signs.
        columns_.push_back({Angle(aside).sine, bend * y.sine, -bend * y.cosine});
    }
}

Vector3 TerrainPosts::inLocalFrame(const Vector3& direction) const {
    Vector3 result{};
    for (size_t i = 0; i < 3; ++i)
        for (size_t j = 0; j < 3; ++j) result[i] += axes_[i][j] * direction[j];
    return result;
}

double TerrainPosts::heightAt(Coord place) const {
    // A full turn in cells, for a longitude given on the other side of the date line. With cells
    // of 1 degree and a first centre at 170.5, longitude -175 gives -345.5, and adding 360 gives
    // 14.5.
    const double turn = 360 / degreesPerUnit_ / grid_.cellWidth, lastColumn = grid_.columns - 1 + border,
                 lastRow = grid_.rows - 1 + border;
    double right = (place.x / degreesPerUnit_ - firstCentre_.x) / grid_.cellWidth;
    if (right < -border) right += turn;
    else if (right > lastColumn) right -= turn;
    const double down = (firstCentre_.y - (mercator_ ? mercatorY(place.y) : place.y)) / grid_.cellHeight;
    // The condition is negated so that not-a-number, which fails each comparison, also ends here
    // and is returned as such.
    if (!(right >= -border && right <= lastColumn && down >= -border && down <= lastRow))
        return std::isnan(right + down) ? right + down : noHeight;

    // A place within the tolerance left of or above the first post is cut to 0, not -1, so the
    // index stays valid. At the last post the neighbours read are the additional ones.
    const auto column = static_cast<int32_t>(right), row = static_cast<int32_t>(down);
    const double x = right - column, y = down - row, least = std::min(x, y), most = std::max(x, y);
    const float* const upper = heights(row) + column;
    const float* const lower = upper + stride_;
    // Right of the diagonal the triangle has the upper right post, otherwise the lower left one.
    // For x = 0.75 and y = 0.25 the shares are 0.25 upper left, 0.5 upper right and 0.25 lower
    // right.
    const std::array<double, 3> corners{upper[0], x >= y ? upper[1] : lower[0], lower[1]},
        shares{1 - most, most - least, least};
    const double height = corners[0] * shares[0] + corners[1] * shares[1] + corners[2] * shares[2];
    // Not-a-number is the one value that differs from itself, and it spreads through the sum even
    // with a share of 0.
    if (height == height) return height;

    // A corner of the triangle has no height. On the line between two posts, or exactly at a post, the other corners
    // aren't needed.
    double sum = 0, totalShare = 0;
    for (size_t i = 0; i < 3; ++i)
        if (shares[i] > border) {
            sum += corners[i] * shares[i];
            totalShare += shares[i];
        }
    // Dividing by the shares used makes up for those left out. If a corner that counts has no
    // height, the sum is not-a-number.
    return sum == sum ? sum / totalShare : noHeight;
}

}  // namespace vexa
