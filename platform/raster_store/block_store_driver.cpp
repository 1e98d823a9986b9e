// The GDAL driver of block stores. Reads go through GDAL's block cache. Writes bypass it and remove the blocks in it,
// because other processes may be writing other parts of the same blocks.
#include "platform/raster_store/block_store.h"
#include "platform/raster_store/gdal_classes.h"
#include "platform/raster_store/gdal_driver.h"
#include "platform/raster_store/raster_describe.h"
#include "platform/raster_core/mask_bytes.h"
#include "platform/raster_core/owned_mask.h"
#include "platform/raster_core/owned_plane.h"

namespace vexa {
namespace {

// A block store as GDAL sees it. Setters change only the layout in memory and mark it as changed;
// flush writes it to raster.json. Pixels and masks take another way: the bands hand them to the
// store at once, and flush merely announces them.
class StoreDataset final : public OwnDataset {
public:
    StoreDataset(BlockStore store, const std::string& path, GDALAccess access);
    // Flushes while the store and the layout still exist. In the destructor of a base class,
    // virtual calls no longer reach the overrides of this class.
    ~StoreDataset() override { FlushCache(true); }

    // Each step runs even if an earlier one failed, and the worst result is returned, as GDAL's
    // error classes rise with severity. The flags are cleared before the work, so a second flush,
    // such as that of the destructor, doesn't repeat it.
    CPLErr flush(bool closing) override {
        CPLErr result = OwnDataset::flush(closing);
        if (std::exchange(isChanged_, false))
            result = std::max(result, callForGdal([&] { store.changeLayout(layout); }));
        if (std::exchange(hasWritten, false)) result = std::max(result, callForGdal([&] { store.announceWrites(); }));
        return result;
    }
    CPLErr GetGeoTransform(GDALGeoTransform& transform) const override {
        // A store without a transform of its own leaves the answer to the base class.
        if (!layout.transform) return OwnDataset::GetGeoTransform(transform);
        std::copy(layout.transform->begin(), layout.transform->end(), transform.data());
        return CE_None;
    }
    CPLErr SetGeoTransform(const GDALGeoTransform& transform) override {
        layout.transform.emplace();
        std::copy_n(transform.data(), 6, layout.transform->begin());
        return change();
    }
    const OGRSpatialReference* GetSpatialRef() const override {
        return reference_.IsEmpty() ? GDALPamDataset::GetSpatialRef() : &reference_;
    }
    // Keeps the reference twice: as WKT for raster.json, and as the object whose address
    // GetSpatialRef hands out. Both are emptied first, so null or an empty reference removes the
    // old one.
    CPLErr SetSpatialRef(const OGRSpatialReference* reference) override {
        layout.reference.clear();
        reference_.Clear();
        if (reference && !reference->IsEmpty()) {
            layout.reference = wktOf(*reference);
            reference_ = *reference;
            // Puts x, or longitude, first, as the geotransform expects. WKT doesn't carry this
            // setting, so the constructor sets it again after reading.
            reference_.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
        }
        return change();
    }
    char** GetFileList() override {
        char** files = GDALPamDataset::GetFileList();
        // The folder itself stands for the raster if the base class lists nothing. The caller owns
        // the list.
        return files ? files : CSLAddString(nullptr, GetDescription());
    }
    // The setters end here: it refuses them for a dataset that was opened for reading only, and
    // otherwise leaves the writing to the next flush.
    CPLErr change() {
        if (eAccess != GA_Update) return CE_Failure;
        isChanged_ = true;
        return CE_None;
    }

    // Must be declared before layout, which the constructor copies from it.
    BlockStore store;
    BlockStoreLayout layout;  // as the next flush will write it
    bool hasWritten = false;  // blocks, since the last flush

private:
    OGRSpatialReference reference_;
    bool isChanged_ = false;
};

// The validity of one band, as bytes. It belongs to its StoreBand and shares the store with it.
// Reads unpack a whole block and keep just its mask; writes go straight to BlockStore::writeMask.
class StoreMask final : public GDALRasterBand {
public:
    StoreMask(StoreDataset& owner, int band) : owner_(owner), band_(band) {
        // SetBand never sees this band, so nobody else fills in its size and access.
        nRasterXSize = owner.GetRasterXSize();
        nRasterYSize = owner.GetRasterYSize();
        eAccess = owner.GetAccess();
        eDataType = GDT_Byte;
        nBlockXSize = owner.layout.blockWidth;
        nBlockYSize = owner.layout.blockHeight;
    }
    bool IsMaskBand() const override { return true; }
    CPLErr IReadBlock(int column, int row, void* out) override {
        return callForGdal([&] {
            if (!block_) block_.emplace(nBlockXSize, nBlockYSize, owner_.layout.type);
            const Plane& block = block_->plane();
            owner_.store.read(band_, column, row, block);
            maskToBytes(block.mask, 0, block.size(), static_cast<uint8_t*>(out));
        });
    }
    // Reads take GDAL's usual way through the cache and IReadBlock. Writes must match the window
    // cell by cell, as validity can't be resampled or converted here.
    CPLErr IRasterIO(GDALRWFlag flag, int x, int y, int width, int height, void* data, int bufferWidth,
                     int bufferHeight, GDALDataType type, GSpacing pixelSpace, GSpacing lineSpace,
                     GDALRasterIOExtraArg* extra) override {
        if (flag == GF_Read)
            return GDALRasterBand::IRasterIO(flag, x, y, width, height, data, bufferWidth, bufferHeight, type,
                                             pixelSpace, lineSpace, extra);
        return callForGdal([&] {
            if (bufferWidth != width || bufferHeight != height || type != GDT_Byte)
                fail(E_NOTIMPL, "Validity is written cell by cell, as bytes.");
            const size_t count = static_cast<size_t>(width) * height;
            // The caller's cells may lie apart by any pixelSpace and lineSpace; bytesToMask gets
            // them without gaps.
            std::vector<uint8_t> bytes(count);
            for (int j = 0; j < height; ++j)
                GDALCopyWords64(static_cast<const uint8_t*>(data) + j * lineSpace, GDT_Byte,
                                static_cast<int>(pixelSpace), &bytes[static_cast<size_t>(j) * width], GDT_Byte, 1,
                                width);
            const OwnedMask valid(count, false);
            bytesToMask(bytes.data(), valid.size(), valid);
            // Set before the write: if that fails after some blocks, those are on the disk and
            // still have to be announced.
            owner_.hasWritten = true;
            owner_.store.writeMask(band_, x, y, width, valid);
            // Drops the cached blocks, so that the next read gets the new validity from the store.
            GDALRasterBand::FlushCache(false);
        });
    }

private:
    StoreDataset& owner_;
    int band_;
    std::optional<OwnedPlane> block_;  // kept between calls to save allocations
};

// The pixels of one band, together with its mask band. Reading a block fills the caches of both.
// Writing goes past the cache, so afterwards both caches are emptied.
class StoreBand final : public GDALPamRasterBand {
public:
    StoreBand(StoreDataset& owner, int band) : owner_(owner), mask_(owner, band) {
        poDS = &owner;
        nBand = band;
        eAccess = owner.GetAccess();
        eDataType = gdalTypeOf(owner.layout.type);
        nBlockXSize = owner.layout.blockWidth;
        nBlockYSize = owner.layout.blockHeight;
        const rstPixelType type = owner.layout.type;
        // Pixels of 1, 2 or 4 bits appear as bytes in GDAL, and NBITS tells their real size. The
        // call names GDALMajorObject to get past the PAM class, which would note a change to be
        // saved in a file of its own.
        if (type < PT_U8)
            GDALMajorObject::SetMetadataItem("NBITS", std::to_string(bitsPerPixel(type)).c_str(), "IMAGE_STRUCTURE");
        if (type == PT_S8 && marksSignedBytes)
            GDALMajorObject::SetMetadataItem("PIXELTYPE", "SIGNEDBYTE", "IMAGE_STRUCTURE");
    }
    CPLErr IReadBlock(int column, int row, void* out) override {
        return callForGdal([&] {
            const size_t count = owner_.layout.pixelsPerBlock();
            const OwnedMask valid(count, false);
            // The plane wraps GDAL's own buffer, so the pixels are unpacked right where the cache
            // wants them.
            owner_.store.read(nBand, column, row, {out, valid, nBlockXSize, nBlockYSize, owner_.layout.type});
            // Readers of pixels ask for the mask next. It is put into GDAL's cache now, so that the block isn't
            // unpacked twice.
            if (GDALRasterBlock* mask = mask_.GetLockedBlockRef(column, row, TRUE)) {
                maskToBytes(valid, 0, valid.size(), static_cast<uint8_t*>(mask->GetDataRef()));
                mask->DropLock();
            }
        });
    }
    // Converts the caller's pixels to the band's type, without gaps, and writes them as valid.
    // Whoever wants some of them invalid writes the mask afterwards, or gives them the band's
    // NoData value; writing pixels again after the mask makes them valid once more.
    CPLErr IRasterIO(GDALRWFlag flag, int x, int y, int width, int height, void* data, int bufferWidth,
                     int bufferHeight, GDALDataType type, GSpacing pixelSpace, GSpacing lineSpace,
                     GDALRasterIOExtraArg* extra) override {
        if (flag == GF_Read)
            return GDALPamRasterBand::IRasterIO(flag, x, y, width, height, data, bufferWidth, bufferHeight, type,
                                                pixelSpace, lineSpace, extra);
        const CPLErr result = callForGdal([&] {
            if (bufferWidth != width || bufferHeight != height) fail(E_NOTIMPL, "Pixels are written cell by cell.");
            const size_t count = static_cast<size_t>(width) * height;
            const int bytes = GDALGetDataTypeSizeBytes(eDataType);
            std::vector<uint8_t> pixels(count * static_cast<size_t>(bytes));
            for (int j = 0; j < height; ++j)
                GDALCopyWords64(static_cast<const uint8_t*>(data) + j * lineSpace, type, static_cast<int>(pixelSpace),
                                pixels.data() + static_cast<size_t>(j) * width * bytes, eDataType, bytes, width);
            owner_.hasWritten = true;
            owner_.store.write(nBand, x, y, {pixels.data(), OwnedMask(count, true), width, height, owner_.layout.type});
        });
        // Done after failures too, since some blocks may have changed by then. The mask's cache
        // goes as well, because writing pixels changes their validity.
        GDALRasterBand::FlushCache(false);
        mask_.FlushCache(false);
        return result;
    }
    double GetNoDataValue(int* found) override {
        const std::optional<double>& value = owner_.layout.noData[static_cast<size_t>(nBand - 1)];
        if (found) *found = value.has_value();
        return value.value_or(0);
    }
    // Changes the dataset's layout only. The store masks blocks with its own copy, so the new
    // value counts for validity once flush has passed it on.
    CPLErr SetNoDataValue(double value) override {
        owner_.layout.noData[static_cast<size_t>(nBand - 1)] = value;
        return owner_.change();
    }
    CPLErr DeleteNoDataValue() override {
        owner_.layout.noData[static_cast<size_t>(nBand - 1)].reset();
        return owner_.change();
    }
    GDALRasterBand* GetMaskBand() override { return &mask_; }
    // 0 means a mask that is the band's own and follows from neither a NoData value nor an alpha
    // band, so readers have to ask each band for its mask.
    int GetMaskFlags() override { return 0; }

private:
    StoreDataset& owner_;
    StoreMask mask_;
};

// Size, access and layout come before the bands, whose constructors copy them. SetBand takes
// ownership of each band.
StoreDataset::StoreDataset(BlockStore blocks, const std::string& path, GDALAccess access)
    : store(std::move(blocks)), layout(store.layout()) {
    eAccess = access;
    nRasterXSize = layout.columns;
    nRasterYSize = layout.rows;
    if (!layout.reference.empty()) {
        reference_.importFromWkt(layout.reference.c_str());
        reference_.SetAxisMappingStrategy(OAMS_TRADITIONAL_GIS_ORDER);
    }
    for (int band = 1; band <= layout.bands; ++band) SetBand(band, new StoreBand(*this, band));
    SetDescription(path.c_str());
    SetMetadataItem("COMPRESSION", "LZ4", "IMAGE_STRUCTURE");
    // Needs the description, from which PAM derives the name of its file. It also clears PAM's
    // mark for unsaved changes, so the metadata set above doesn't cause a file to be written.
    TryLoadXML();
    // Lets GDAL find and build overviews in a file next to the folder.
    oOvManager.Initialize(this, path.c_str());
}

// Asks for a folder first, so ordinary files cost no further look at the disk.
int identify(GDALOpenInfo* info) { return info->bIsDirectory && BlockStore::isOne(info->pszFilename); }

// If the store can't be read, callForGdal reports it and opened stays null, which tells GDAL of
// the failure.
GDALDataset* open(GDALOpenInfo* info) {
    if (!identify(info)) return nullptr;
    GDALDataset* opened = nullptr;
    callForGdal(
        [&] { opened = new StoreDataset(BlockStore::open(info->pszFilename), info->pszFilename, info->eAccess); });
    return opened;
}

GDALDataset* create(const char* path, int columns, int rows, int bands, GDALDataType type, CSLConstList options) {
    GDALDataset* dataset = nullptr;
    callForGdal([&] {
        BlockStoreLayout layout{.columns = columns, .rows = rows, .bands = bands};
        // Goes down from the last type to the first one that GDAL calls by this name. It stops at
        // PT_U8 even without a match, hence the check that follows.
        for (layout.type = PT_CS32; layout.type > PT_U8 && gdalTypeOf(layout.type) != type;) --layout.type;
        if (gdalTypeOf(layout.type) != type) fail(E_INVALID_PIXEL_TYPE, "A raster can't have pixels of this type.");
        // Bytes are unsigned unless PIXELTYPE says otherwise. NBITS comes later and wins with 1, 2
        // or 4; other numbers change nothing.
        if (const char* kind = CSLFetchNameValue(options, "PIXELTYPE"); type == GDT_Byte)
            layout.type = kind && EQUAL(kind, "SIGNEDBYTE") ? PT_S8 : PT_U8;
        if (const char* bits = CSLFetchNameValue(options, "NBITS"); bits && type == GDT_Byte)
            layout.type = atoi(bits) == 1 ? PT_U1 : atoi(bits) == 2 ? PT_U2 : atoi(bits) == 4 ? PT_U4 : layout.type;
        // Blocks are square here, then cut to the raster: 300 x 2000 pixels get blocks of 300 x
        // 512 by default. Text that is no number becomes 0, which BlockStore::create refuses.
        if (const char* size = CSLFetchNameValue(options, "BLOCKSIZE"))
            layout.blockWidth = layout.blockHeight = atoi(size);
        layout.blockWidth = std::min(layout.blockWidth, columns);
        layout.blockHeight = std::min(layout.blockHeight, rows);
        dataset = new StoreDataset(BlockStore::create(path, layout), path, GA_Update);
    });
    return dataset;
}

// Checks for raster.json before deleting, because CPLUnlinkTree removes a folder with all that is
// in it.
CPLErr remove(const char* path) { return BlockStore::isOne(path) && CPLUnlinkTree(path) == 0 ? CE_None : CE_Failure; }

}  // namespace

void registerBlockStore() {
    GDALDriver* const driver = newDriver("CRF", "Raster blocks in a folder", identify, open);
    driver->SetMetadataItem(GDAL_DMD_EXTENSION, "crf");
    driver->SetMetadataItem(GDAL_DMD_CREATIONDATATYPES,
                            "Byte Int8 UInt16 Int16 UInt32 Int32 Float32 Float64 CInt16 CInt32 CFloat32 CFloat64");
    driver->SetMetadataItem(GDAL_DMD_CREATIONOPTIONLIST,
                            "<CreationOptionList><Option name='BLOCKSIZE' type='int'/><Option name='NBITS' type='int'/>"
                            "<Option name='PIXELTYPE' type='string'/></CreationOptionList>");
    // GDAL's releases differ in the type of the options.
    driver->pfnCreate = [](const char* path, int columns, int rows, int bands, GDALDataType type, auto options) {
        return create(path, columns, rows, bands, type, options);
    };
    driver->pfnDelete = remove;
    // Comes last, as GDAL derives what a driver can do, such as creating files, from the functions
    // that are set by now.
    GetGDALDriverManager()->RegisterDriver(driver);
}

}  // namespace vexa
