// Reads tables of a GeoPackage compared with OGR: the same file and rectangles, each row with its values and its shape.
#include "bench/stopwatch.h"
#include "platform/tables/table.h"

#include <ogrsf_frmts.h>

#include <cstdio>
#include <filesystem>
#include <random>

using namespace vexa;

namespace {

constexpr int rowCount = 200000, columns = 500, windows = 1000;

Box2 cell(int i) {
    const double x = 400000.25 + i % columns * 10, y = 5600000.25 + i / columns * 10;
    return {x, y, x + 8, y + 8};
}

void write(const std::string& path) {
    std::filesystem::remove(path);
    Database base = Database::open(path, Database::create);
    Table table = base.createTable(
        "cells", {.fields = {{"name", FieldType::text}, {"height", FieldType::real}, {"kind", FieldType::integer}},
                  .shape = ShapeKind::polygon,
                  .reference = SpatialReference::fromCode(32633)});
    Transaction all(base);
    for (int i = 0; i < rowCount; ++i)
        table.insert({0, {"cell " + std::to_string(i), i * 0.5, int64_t{i % 7}}, polygonOf(cell(i))});
    all.commit();
}

void writeWithOgr(const std::string& path) {
    std::filesystem::remove(path);
    GDALDataset* base =
        GetGDALDriverManager()->GetDriverByName("GPKG")->Create(path.c_str(), 0, 0, 0, GDT_Unknown, nullptr);
    OGRSpatialReference reference;
    reference.importFromEPSG(32633);
    OGRLayer* layer = base->CreateLayer("cells", &reference, wkbMultiPolygon);
    OGRFieldDefn name("name", OFTString), height("height", OFTReal), kind("kind", OFTInteger);
    for (auto* field : {&name, &height, &kind}) layer->CreateField(field);
    base->StartTransaction();
    for (int i = 0; i < rowCount; ++i) {
        OGRFeature feature(layer->GetLayerDefn());
        feature.SetField(0, ("cell " + std::to_string(i)).c_str());
        feature.SetField(1, i * 0.5);
        feature.SetField(2, i % 7);
        const Box2 box = cell(i);
        OGRLinearRing ring;
        for (const Coord p : polygonOf(box).points) ring.addPoint(p.x, p.y);
        OGRPolygon polygon;
        polygon.addRing(&ring);
        OGRMultiPolygon all;
        all.addGeometry(&polygon);
        feature.SetGeometry(&all);
        if (layer->CreateFeature(&feature) != OGRERR_NONE) std::exit(1);
    }
    base->CommitTransaction();
    GDALClose(base);
}

}  // namespace

int main() {
    GDALAllRegister();
    const std::string path = std::filesystem::temp_directory_path() / "vexa-bench-tables.gpkg",
                      other = path + ".ogr.gpkg";
    std::printf("%d rows written: %.2f s, OGR %.2f s\n", rowCount, bestSeconds(3, [&] { write(path); }),
                bestSeconds(3, [&] { writeWithOgr(other); }));

    const Database base = Database::open(path, Database::read);
    const Table table = base.table("cells");
    auto* ogr = GDALDataset::Open(path.c_str(), GDAL_OF_VECTOR | GDAL_OF_READONLY);
    OGRLayer* layer = ogr->GetLayerByName("cells");
    for (const double side : {30.0, 300.0, 1500.0}) {
        std::minstd_rand random(1);
        std::vector<Box2> boxes;
        for (int i = 0; i < windows; ++i) {
            const double x = 400000 + random() % 3500 + 0.5, y = 5600000 + random() % 2500 + 0.5;
            boxes.push_back({x, y, x + side, y + side});
        }
        if (side > 1000) boxes.resize(50);
        double sums[2] = {};
        size_t found[2] = {};
        const double own = bestSeconds(5, [&] {
            sums[0] = 0, found[0] = 0;
            for (const Box2& box : boxes) {
                Cursor rows = table.search({.area = polygonOf(box)});
                for (Row row; rows.next(row); ++found[0])
                    sums[0] += std::get<double>(row.values[1]) + row.shape.points[0].x;
            }
        });
        const double theirs = bestSeconds(5, [&] {
            sums[1] = 0, found[1] = 0;
            for (const Box2& box : boxes) {
                layer->SetSpatialFilterRect(box.xMin, box.yMin, box.xMax, box.yMax);
                for (const auto& feature : *layer) {
                    OGRPoint first;
                    const OGRPolygon* polygon = feature->GetGeometryRef()->toMultiPolygon()->getGeometryRef(0);
                    polygon->getExteriorRing()->getPoint(0, &first);
                    sums[1] += feature->GetFieldAsDouble(1) + first.getX();
                    ++found[1];
                }
            }
        });
        std::printf("%zu rectangles of %g m, %zu rows each: %.1f us, OGR %.1f us%s\n", boxes.size(), side,
                    found[0] / boxes.size(), own / static_cast<double>(boxes.size()) * 1e6,
                    theirs / static_cast<double>(boxes.size()) * 1e6,
                    found[0] == found[1] && sums[0] == sums[1] ? "" : "  THE ROWS DIFFER");
    }
    const auto clause = [&](const char* where, const char* what) {
        int64_t found[2] = {};
        const double own = bestSeconds(5, [&] { found[0] = table.count({.where = where}); });
        layer->SetSpatialFilter(nullptr);
        const double theirs =
            bestSeconds(5, [&] { layer->SetAttributeFilter(where), found[1] = layer->GetFeatureCount(); });
        std::printf("%s: %.1f ms, OGR %.1f ms%s\n", what, own * 1e3, theirs * 1e3,
                    found[0] == found[1] ? "" : "  THE COUNTS DIFFER");
    };
    clause("kind = 3 AND name LIKE '%99'", "rows counted by a clause");
    GDALClose(ogr);
    for (const std::string& file : {path, other}) std::filesystem::remove(file);
}
