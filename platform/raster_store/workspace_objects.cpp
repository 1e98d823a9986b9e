// Objects with which hosts reach rasters in folders: the factory that opens a folder as a workspace, the name of a
// workspace, and the storage settings of a new raster.
#include <vexa/empty_raster.h>
#include <vexa/raster_dataset.h>

#include "platform/com/activation.h"
#include "platform/core/containers.h"
#include "platform/core/persisted.h"
#include "platform/geometry/objects.h"
#include "platform/raster_core/block_planes.h"
#include "platform/tables/objects.h"

#include <filesystem>

namespace vexa {
namespace {

class RasterWorkspaceFactory final : public Object<RasterWorkspaceFactory, IWorkspaceFactory> {
public:
    static constexpr Guid clsid = classes::RasterWorkspaceFactory;
    static constexpr auto className = "RasterWorkspaceFactory";

    HRESULT OpenFromFile(BSTR path, int32_t window, IWorkspace** workspace) override {
        return guarded([&] {
            const Ref<IPropertySet> properties = newPropertySet();
            const std::string folder = bstrToUtf8(path);
            // An empty path stands for the current folder. The replacement happens only here: Open
            // takes DATABASE from its properties as it finds it.
            setProperty(properties.get(), "DATABASE", folder.empty() ? "." : folder);
            return Open(properties.get(), window, workspace);
        });
    }
    // The second parameter, the window, is ignored. The workspace is handed over only after
    // Connect has succeeded, so a failed step before that gives the caller an error and no
    // half-connected workspace.
    HRESULT Open(IPropertySet* properties, int32_t, IWorkspace** workspace) override {
        return guarded(workspace, [&] {
            const auto connection = create<IWorkspaceConnection>(classes::RasterWorkspace);
            // Connect gets no arguments, so the factory and the properties must be set before it
            // is called.
            check(connection->putref_WorkspaceFactory(this));
            check(connection->putref_ConnectionProperties(properties));
            // Read only for the text of the error. The connection takes the folder from the
            // properties themselves.
            const std::string folder = property(properties, "DATABASE").text();
            check(connection->Connect(), ("The folder \"" + folder + "\" can't be opened.").c_str());
            return give(workspace, connection.query<IWorkspace>());
        });
    }
    HRESULT IsWorkspace(BSTR path, VARIANT_BOOL* is) override {
        return guarded([&] {
            // With an error code, is_directory doesn't throw for a path that is missing or can't
            // be examined, but returns false. Such paths are therefore reported as no workspace
            // and not as a failed call. A path to a plain file gives false as well.
            std::error_code none;
            return give(is, std::filesystem::is_directory(bstrToUtf8(path), none));
        });
    }
    HRESULT get_WorkspaceClassID(IUID** id) override {
        return guarded([&] { return give(id, newUID(clsid)); });
    }
};
REGISTER_CLASS(RasterWorkspaceFactory);

// The quoted names in `fields` identify the values in the stored form, so they have to stay as
// they are even if a member is renamed.
struct WorkspaceNameState {
    std::string path, browseName, nameString;
    Ref<IPropertySet> properties;
    void fields(auto& a) {
        a("PathName", path);
        a("BrowseName", browseName);
        a("NameString", nameString);
        a("ConnectionProperties", properties);
    }
};
class WorkspaceName final : public Object<WorkspaceName, IWorkspaceName, IName, PersistedInText<WorkspaceName>> {
public:
    static constexpr Guid clsid = classes::WorkspaceName;
    static constexpr auto className = "WorkspaceName";
    static constexpr Versions versions{1};
    using State = WorkspaceNameState;
    State state;

    PROPERTY(BSTR, PathName, state.path);
    HRESULT get_Type(int32_t* type) override { return give(type, 0); }
    PROPERTY_OBJECT(IPropertySet, ConnectionProperties, state.properties);
    PROPERTY(BSTR, BrowseName, state.browseName);
    PROPERTY(BSTR, NameString, state.nameString);
    // Each call opens the path anew, since the name keeps no workspace. The path alone selects the
    // factory.
    HRESULT Open(IUnknown** object) override {
        // Refuses a null target before a factory is made or a folder is opened.
        if (!object) return E_POINTER;
        return guarded([&] {
            Ref<IWorkspace> workspace;
            // A database goes to the table factory, which is created by its class id, while any
            // other path goes to the factory above, which is made directly. The explicit
            // conversion gives both branches of the condition the same type.
            const Ref<IWorkspaceFactory> factory = Database::isOne(state.path)
                                                       ? create<IWorkspaceFactory>(classes::TableWorkspaceFactory)
                                                       : Ref<IWorkspaceFactory>(make<RasterWorkspaceFactory>());
            check(factory->OpenFromFile(Bstr(state.path), 0, workspace.out()));
            return give(object, workspace);
        });
    }
};
REGISTER_CLASS(WorkspaceName);

struct StorageState {
    std::string compression;
    int32_t quality = 75, pyramidLevels = 0, tileWidth = 0, tileHeight = 0;
    rstResamplingTypes pyramidMethod = ResampleNearest;
    bool isTiled = true;
    Ref<IPoint> origin;
    Ref<IPoint> cellSize;  // hosts get and set a Pnt, which has no stored form
    std::string options;
    void fields(auto& a) {
        a("CompressionType", compression);
        a("CompressionQuality", quality);
        a("PyramidLevel", pyramidLevels);
        a("PyramidResampleType", pyramidMethod);
        a("Tiled", isTiled);
        a("TileWidth", tileWidth);
        a("TileHeight", tileHeight);
        // Fields that came after version 1 name the version that brought them. For example,
        // version 2 has Origin and CreationOptions but no CellSize. Another field needs a higher
        // number here and the same number in `versions` of RasterStorageDef.
        a("Origin", origin, {.since = 2});
        a("CreationOptions", options, {.since = 2});
        a("CellSize", cellSize, {.since = 3});
    }
};
class RasterStorageDef final
    : public Object<RasterStorageDef, IRasterStorageDef, IRasterCellSizeDef, PersistedInText<RasterStorageDef>> {
public:
    static constexpr Guid clsid = classes::RasterStorageDef;
    static constexpr auto className = "RasterStorageDef";
    static constexpr Versions versions{3};
    using State = StorageState;
    State state;

    PROPERTY(BSTR, CompressionType, state.compression);
    HRESULT get_CompressionQuality(int32_t* quality) override { return give(quality, state.quality); }
    HRESULT put_CompressionQuality(int32_t quality) override {
        // Accepts 1 to 100. With 0 or 101 the former quality stays. The comma operator lets the
        // branch that assigns yield S_OK.
        return quality < 1 || quality > 100 ? E_INVALIDARG : (state.quality = quality, S_OK);
    }
    HRESULT get_PyramidLevel(int32_t* levels) override { return give(levels, state.pyramidLevels); }
    HRESULT put_PyramidLevel(int32_t levels) override {
        // Accepts -1 as well as 0 and positive numbers; -2 is refused and changes nothing.
        return levels < -1 ? E_INVALIDARG : (state.pyramidLevels = levels, S_OK);
    }
    PROPERTY(rstResamplingTypes, PyramidResampleType, state.pyramidMethod);
    PROPERTY(VARIANT_BOOL, Tiled, state.isTiled);
    HRESULT get_TileWidth(int32_t* width) override { return give(width, state.tileWidth); }
    // 0 is allowed and is also the initial value. Width and height are checked separately, so one
    // of them can be 0 while the other isn't.
    HRESULT put_TileWidth(int32_t width) override { return width < 0 ? E_INVALIDARG : (state.tileWidth = width, S_OK); }
    HRESULT get_TileHeight(int32_t* height) override { return give(height, state.tileHeight); }
    HRESULT put_TileHeight(int32_t height) override {
        return height < 0 ? E_INVALIDARG : (state.tileHeight = height, S_OK);
    }
    PROPERTY(IPoint*, Origin, state.origin);
    PROPERTY(BSTR, CreationOptions, state.options);
    // Builds a new Pnt from the stored point at each call, with x as the width and y as the
    // height. If a host changes the Pnt it got, the settings stay the same until it puts the Pnt
    // back.
    HRESULT get_CellSize(IPnt** size) override {
        if (!size) return E_POINTER;
        return guarded([&] {
            double width = 0, height = 0;
            if (state.cellSize) check(state.cellSize->QueryCoords(&width, &height));
            // Without a stored size the host gets null, which differs from a size of 0 by 0.
            return give(size, state.cellSize ? newPnt(width, height) : nullptr);
        });
    }
    // Copies the two numbers into a new point and keeps no reference to the caller's object, so
    // later changes to that object have no effect here. A Pnt of 30 by 20 is kept as the point
    // (30, 20), and null removes the size.
    HRESULT putref_CellSize(IPnt* size) override {
        return guarded([&] {
            const auto [width, height] = coordsOf(size);
            state.cellSize = size ? newPoint({width, height}) : nullptr;
        });
    }
};
REGISTER_CLASS(RasterStorageDef);

}  // namespace
}  // namespace vexa
