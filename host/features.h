// Opens features that are named on the command line.
#pragma once

#include "host/command.h"

#include <vexa/table.h>

#include <cstdio>
#include <filesystem>
#include <string>

namespace host {

using namespace vexa;

// `name` is a shapefile, a GeoPackage (its first table with shapes is used), or a table in a GeoPackage:
// "places.gpkg/Fields".
inline Ref<IFeatureClass> openFeatures(const std::string& name) {
    const std::filesystem::path path(name);
    // "places.gpkg/Fields" has the parent "places.gpkg", so that is the home and "Fields" the
    // table. "places.gpkg" alone is its own home, and "data/roads.shp" opens the folder "data".
    const bool isInside = endsInExtension(path.parent_path(), ".gpkg");
    const bool isPackage = endsInExtension(name, ".gpkg") && !isInside;
    std::string home = isPackage ? name : path.parent_path().string();
    // A bare "roads.shp" has no parent, so the current folder is opened.
    if (home.empty()) home = ".";
    Ref<IFeatureWorkspace> workspace;
    check(create<ITableWorkspaceFactory>(classes::TableWorkspaceFactory)
              ->Open(Bstr(home), VARIANT_FALSE, workspace.out()),
          "opening " + home);
    Ref<ITable> table;
    if (isPackage) {
        Ref<IEnumDataset> all;
        Ref<IDataset> first, second;
        check(workspace.query<IWorkspace>()->get_Datasets(DatasetFeatureClass, all.out()), "reading " + name);
        // The second dataset is fetched only to learn whether the choice is ambiguous; the first
        // is used either way. The note goes to stderr and so stays out of the output.
        if (check(all->Next(first.out()), "reading " + name) == S_OK &&
            check(all->Next(second.out()), "reading " + name) == S_OK) {
            Bstr layer;
            check(first->get_Name(layer.out()), "reading " + name);
            std::fprintf(stderr, "%s has several tables of features, and %s is used. %s/NAME chooses another.\n",
                         name.c_str(), layer.str().c_str(), name.c_str());
        }
        table = first.query<ITable>();
    } else check(workspace->OpenTable(Bstr(path.filename().string()), table.out()), "opening " + name);
    // The query gives null for a table that doesn't offer this interface, which is reported here
    // rather than at first use.
    const auto features = table.query<IFeatureClass>();
    if (!features) throw std::runtime_error(name + " has no features");
    return features;
}

}  // namespace host
