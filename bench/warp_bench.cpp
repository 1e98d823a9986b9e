// Projects rasters, and transforms them by third-order polynomials, from file to file, compared with gdalwarp. Both use
// the same number of threads and the default tolerance of an eighth of a cell: bench_warp [folder] [cells a side]
#include <vexa/raster_dataset.h>
#include <vexa/xforms.h>

#include "bench/stopwatch.h"
#include "platform/com/activation.h"
#include "platform/geometry/objects.h"
#include "xform/control_points.h"

#include <gdal_priv.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <thread>

using namespace vexa;

namespace {

// Unlike assert this also works in release builds, so calls with effects, such as writing a line,
// can stand in its argument.
void demand(bool good) {
    if (!good) abort();
}

// Control points of an image whose place bends like a third-order polynomial; places in pixels as GDAL counts them.
std::vector<GDAL_GCP> controlPoints(int size) {
    std::vector<GDAL_GCP> points(36);
    GDALInitGCPs(36, points.data());
    for (int i = 0; i < 36; ++i) {
        // The first division by or remainder of 6 is whole and the one by 5.0 isn't, which gives a
        // grid of 6 x 6 points from 0 to 1: point 8 has x = 2 / 5 = 0.4 and y = 1 / 5 = 0.2.
        const double x = i % 6 / 5.0, y = i / 6 / 5.0;
        points[static_cast<size_t>(i)].dfGCPPixel = x * size;
        points[static_cast<size_t>(i)].dfGCPLine = y * size;
        // No term goes beyond the third degree, so a third-order polynomial can follow the points
        // exactly. With 10000 cells the far corner, x = y = 1, lands at 505000, 5399000.
        points[static_cast<size_t>(i)].dfGCPX = 400000 + size * (10 * x + 0.3 * x * y + 0.2 * x * x * y);
        points[static_cast<size_t>(i)].dfGCPY = 5500000 - size * (10 * y + 0.2 * x * x - 0.1 * y * y * y);
    }
    return points;
}

// Writes a square image that is placed either by a plain transform, when there are no points, or
// by the control points. The file is complete once the dataset closes at the end of the function.
void makeFile(const std::string& path, int size, const std::vector<GDAL_GCP>& points) {
    char** const options = CSLSetNameValue(nullptr, "TILED", "YES");
    const std::unique_ptr<GDALDataset> made(
        GetGDALDriverManager()->GetDriverByName("GTiff")->Create(path.c_str(), size, size, 1, GDT_UInt16, options));
    CSLDestroy(options);
    OGRSpatialReference utm;
    utm.importFromEPSG(32633);
    // In GDAL's order: left edge, cell width, rotation, upper edge, rotation, and a negative cell
    // height because rows lead down.
    double place[]{400000, 10, 0, 5500000, 0, -10};
    demand((points.empty() ? made->SetGeoTransform(place)
                           : made->SetGCPs(static_cast<int>(points.size()), points.data(), &utm)) == CE_None);
    // SetGCPs has taken the reference along with the points, so it is set separately for the plain
    // image alone.
    if (points.empty()) made->SetSpatialRef(&utm);
    std::vector<uint16_t> line(static_cast<size_t>(size));
    for (int row = 0; row < size; ++row) {
        // The values lie between 1100 and 2900. The limits in difference rest on this range, so
        // change both together.
        for (int column = 0; column < size; ++column)
            line[static_cast<size_t>(column)] =
                static_cast<uint16_t>(2000 + 900 * std::sin(column / 40.0) * std::cos(row / 30.0));
        demand(made->GetRasterBand(1)->RasterIO(GF_Write, 0, row, size, 1, line.data(), size, 1, GDT_UInt16, 0, 0) ==
               CE_None);
    }
}

Ref<IGeodataXform> polynomial(const std::vector<GDAL_GCP>& points) {
    std::vector<Coord> from, to;  // the first pixel's centre is (0, 0) and y leads up
    for (const GDAL_GCP& p : points) {
        // Moves the origin by half a pixel and turns the axis: the image's corner 0, 0 becomes
        // -0.5, 0.5, and the opposite corner of 10000 cells becomes 9999.5, -9999.5.
        from.push_back({p.dfGCPPixel - 0.5, 0.5 - p.dfGCPLine});
        to.push_back({p.dfGCPX, p.dfGCPY});
    }
    const auto made = create<IPolynomialXform>(classes::PolynomialXform);
    // A third-order polynomial has ten coefficients for each axis, so at least ten points are
    // needed; controlPoints gives 36.
    check(made->DefineFromControlPoints(newPoints(from).get(), newPoints(to).get(), 3));
    check(made->putref_SpatialReference(newReference(SpatialReference::fromCode(32633)).get()));
    return made;
}

// The size and place of gdalwarp's result. Our raster is set to the same grid, so the two files
// can be compared cell by cell.
struct Grid {
    int columns = 0, rows = 0;
    Box2 extent;
    explicit Grid(const std::string& path) {
        const std::unique_ptr<GDALDataset> made(GDALDataset::Open(path.c_str()));
        double t[6] = {};
        demand(made->GetGeoTransform(t) == CE_None);
        columns = made->GetRasterXSize(), rows = made->GetRasterYSize();
        // Holds for a grid without rotation. The cell height t[5] is negative, so the lower edge
        // is t[3] + rows * t[5]: 5500000 with 10000 rows of -10 gives 5400000.
        extent = {t[0], t[3] + rows * t[5], t[0] + columns * t[1], t[3]};
    }
};

void warpOurs(const std::string& image, const std::string& copy, IGeodataXform* xform, int code, const Grid& grid,
              rstResamplingTypes method) {
    const auto dataset = create<IRasterDataset>(classes::RasterDataset);
    Ref<IRaster> raster;
    check(dataset->OpenFromFile(Bstr(image)));
    check(dataset->CreateDefaultRaster(raster.out()));
    // The plain image has no transformation of its own and comes with null here.
    if (xform) check(raster.query<IRaster2>()->put_GeodataXform(xform));
    const auto properties = raster.query<IRasterProps>();
    const auto reference = newReference(SpatialReference::fromCode(code));
    check(properties->put_SpatialReference(reference.get()));
    check(properties->put_Extent(newEnvelope(grid.extent, reference.get()).get()));
    check(properties->put_Width(grid.columns));
    check(properties->put_Height(grid.rows));
    check(raster->put_ResampleMethod(method));
    Ref<IRasterDataset> saved;
    check(raster.query<ISaveAs2>()->SaveAsRasterDataset(Bstr(copy), nullptr, Bstr("TIFF"), nullptr, saved.out()));
}

// How much the cells differ that both have.
double difference(const std::string& ours, const std::string& theirs) {
    const std::unique_ptr<GDALDataset> a(GDALDataset::Open(ours.c_str())), b(GDALDataset::Open(theirs.c_str()));
    const int columns = a->GetRasterXSize(), rows = a->GetRasterYSize();
    demand(columns == b->GetRasterXSize() && rows == b->GetRasterYSize());
    std::vector<float> one(static_cast<size_t>(columns)), other(one);
    double sum = 0, count = 0;
    // A sample of the rows is enough for a mean; for 10000 rows these are 104.
    for (int row = 0; row < rows; row += 97) {
        demand(a->GetRasterBand(1)->RasterIO(GF_Read, 0, row, columns, 1, one.data(), columns, 1, GDT_Float32, 0, 0) ==
               CE_None);
        demand(b->GetRasterBand(1)->RasterIO(GF_Read, 0, row, columns, 1, other.data(), columns, 1, GDT_Float32, 0,
                                             0) == CE_None);
        // Cells without data in either file lie outside 1000 to 3000 and would distort the mean.
        for (size_t i = 0; i < one.size(); ++i)
            if (one[i] >= 1000 && one[i] < 3000 && other[i] >= 1000 && other[i] < 3000)
                sum += std::fabs(one[i] - other[i]), ++count;
    }
    // More than about half of the sampled cells must have counted, for 10000 x 10000 at least
    // 515464. So an empty result can't pass as equal, and the division below has no zero under it.
    demand(count > 0.5 * columns * rows / 97);
    return sum / count;
}

}  // namespace

// Returns 1 when ours took longer than gdalwarp in at least one case, so a script can tell from
// the exit code.
int main(int argc, char** argv) {
    GDALAllRegister();
    const std::string folder = argc > 1 ? argv[1] : std::filesystem::temp_directory_path().string() + "/warp_bench";
    const int size = argc > 2 ? atoi(argv[2]) : 10000;
    std::filesystem::create_directories(folder);
    const std::vector<GDAL_GCP> points = controlPoints(size);
    const std::string plain = folder + "/plain.tif", bent = folder + "/bent.tif", ours = folder + "/ours.tif",
                      theirs = folder + "/theirs.tif";
    makeFile(plain, size, {}), makeFile(bent, size, points);

    bool slower = false;
    std::printf("%d x %d cells, best of two\n%-28s %9s %9s %6s %s\n", size, size, "", "ours", "gdalwarp", "ratio",
                "mean difference (values from 1100 to 2900)");
    const std::tuple<const char*, int, bool> ways[]{
        {"UTM to degrees", 4326, false}, {"UTM to web", 3857, false}, {"third order", 32633, true}};
    for (const auto& [name, code, isBent] : ways)
        for (const auto& [method, text] :
             {std::pair(ResampleNearest, "near"), {ResampleBilinear, "bilinear"}, {ResampleCubic, "cubic"}}) {
            const std::string image = isBent ? bent : plain,
                              command = "gdalwarp -q -overwrite -multi -wo NUM_THREADS=" +
                                        std::to_string(std::thread::hardware_concurrency()) +
                                        " -co TILED=YES -et 0.125 -t_srs EPSG:" + std::to_string(code) + " -r " + text +
                                        (isBent ? " -order 3 '" : " '") + image + "' '" + theirs + "'";
            // gdalwarp goes first, because it chooses the grid that is read from its file below
            // and given to warpOurs.
            const double other = bestSeconds(2, [&] { demand(std::system(command.c_str()) == 0); });
            const Grid grid(theirs);
            const Ref<IGeodataXform> xform = isBent ? polynomial(points) : nullptr;
            // The second function removes our file between repetitions. The last one must remain
            // for difference.
            const double own = bestSeconds(
                2, [&] { warpOurs(image, ours, xform.get(), code, grid, method); },
                [&] { std::filesystem::remove(ours); });
            std::printf("%-28s %7.2f s %7.2f s %6.2f %.3f\n", (std::string(name) + ", " + text).c_str(), own, other,
                        own / other, difference(ours, theirs));
            // Lines appear as they are measured, even when the output goes to a file or a pipe.
            std::fflush(stdout);
            slower = slower || own > other;
        }
    std::filesystem::remove_all(folder);
    return slower;
}
