// Writes and reads tables of a GeoPackage, compared with OGR: the same file and rectangles, each row with its values and
// its shape.
#include "bench/measure.h"
#include "platform/tables/table.h"

#include <ogrsf_frmts.h>

#include <cstdlib>
#include <filesystem>
#include <random>

using namespace vexa;

namespace {

constexpr int rowCount = 200000, columns = 500;

// Cells are 8 wide on a step of 10, so neighbours keep a gap of 2: cell 1234 lies in column 234 of
// row 2 and starts at 402340.25, 5600020.25. All cell edges end in .25 and those of the search
// rectangles in .5, so no two coincide and the libraries can't differ over shapes that merely
// touch.
Box2 cell(int i) {
    const double x = 400000.25 + i % columns * 10, y = 5600000.25 + i / columns * 10;
    return {x, y, x + 8, y + 8};
}

void write(const std::string& path) {
    // The file of the run before goes first, so that each repetition in main fills a new one.
    std::filesystem::remove(path);
    Database base = Database::open(path, Database::create);
    Table table = base.createTable(
        "cells", {.fields = {{"name", FieldType::text}, {"height", FieldType::real}, {"kind", FieldType::integer}},
                  .shape = ShapeKind::polygon,
                  .reference = SpatialReference::fromCode(32633)});
    // One transaction spans all rows, here and in writeWithOgr, so that both times cover the same
    // kind of work.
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
        // OGR copies the ring, the polygon and the multipolygon as they are handed on, so these
        // locals may end with the loop's turn. The outer multipolygon is there because the layer
        // was created as wkbMultiPolygon.
        for (const Coord p : polygonOf(box).points) ring.addPoint(p.x, p.y);
        OGRPolygon polygon;
        polygon.addRing(&ring);
        OGRMultiPolygon all;
        all.addGeometry(&polygon);
        feature.SetGeometry(&all);
        // A row that fails ends the program, or the time of an incomplete file would be printed.
        if (layer->CreateFeature(&feature) != OGRERR_NONE) std::exit(1);
    }
    base->CommitTransaction();
    GDALClose(base);
}

// What was read, so that it can be compared.
struct Sum {
    size_t rows = 0;
    double values = 0;
    void add(double value) {
        ++rows;
        values += value;
    }
    // Doubles can be compared exactly here: the added values are multiples of a quarter and their
    // sum stays far below 2^51, so nothing is rounded and the order of the rows doesn't matter.
    bool operator==(const Sum&) const = default;
};

}  // namespace

int main() {
    GDALAllRegister();
    const std::string path = std::filesystem::temp_directory_path() / "bench_tables.gpkg", other = path + ".ogr.gpkg";
    printHead({"OGR"});
    const double written = bestSeconds(3, [&] { write(path); });
    printRow(std::to_string(rowCount) + " rows written", written, {bestSeconds(3, [&] { writeWithOgr(other); })});

    // Both readers get the file that write made, so the layout of OGR's own file has no part in
    // the reading times.
    const Database base = Database::open(path, Database::read);
    const Table table = base.table("cells");
    auto* ogr = GDALDataset::Open(path.c_str(), GDAL_OF_VECTOR | GDAL_OF_READONLY);
    OGRLayer* layer = ogr->GetLayerByName("cells");
    for (const double side : {30.0, 300.0, 1500.0}) {
        // A side of 30 meets 9 to 16 cells, one of 1500 about 150 x 150 = 22500, so fifty
        // rectangles are work enough there.
        const int windows = side < 1000 ? 1000 : 50;
        // The fixed seed gives the same rectangles in every run of the program.
        std::minstd_rand random(1);
        std::vector<Box2> boxes;
        for (int i = 0; i < windows; ++i) {
            const double x = 400000 + random() % 3500 + 0.5, y = 5600000 + random() % 2500 + 0.5;
            boxes.push_back({x, y, x + side, y + side});
        }
        Sum ours, theirs;
        const double own = bestSeconds(5, [&] {
            // Cleared inside the timed function, since the repetitions would add up otherwise.
            ours = {};
            for (const Box2& box : boxes) {
                Cursor rows = table.search({.area = polygonOf(box)});
                for (Row row; rows.readNext(row);) ours.add(std::get<double>(row.values[1]) + row.shape.points[0].x);
            }
        });
        const double peer = bestSeconds(5, [&] {
            theirs = {};
            for (const Box2& box : boxes) {
                layer->SetSpatialFilterRect(box.xMin, box.yMin, box.xMax, box.yMax);
                for (const auto& feature : *layer) {
                    OGRPoint first;
                    const OGRPolygon* polygon = feature->GetGeometryRef()->toMultiPolygon()->getGeometryRef(0);
                    polygon->getExteriorRing()->getPoint(0, &first);
                    theirs.add(feature->GetFieldAsDouble(1) + first.getX());
                }
            }
        });
        if (ours != theirs) return std::puts("THE ROWS DIFFER"), 1;
        printRow(std::to_string(windows) + " rectangles with " + std::to_string(ours.rows / windows) + " rows each",
                 own, {peer});
    }
    // Row i matches when i % 7 is 3 and i % 100 is 99, which holds for 199, 899, 1599 and so on:
    // 286 of the 200000 rows.
    const char* const clause = "kind = 3 AND name LIKE '%99'";
    int64_t ours = 0, theirs = 0;
    // The last rectangle is still set on the layer and would narrow OGR's count.
    layer->SetSpatialFilter(nullptr);
    const double own = bestSeconds(5, [&] { ours = table.count({.where = clause}); });
    const double peer = bestSeconds(5, [&] {
        layer->SetAttributeFilter(clause);
        theirs = layer->GetFeatureCount();
    });
    if (ours != theirs) return std::puts("THE COUNTS DIFFER"), 1;
    printRow("rows counted by a clause", own, {peer});
    GDALClose(ogr);
    for (const std::string& file : {path, other}) std::filesystem::remove(file);
}
