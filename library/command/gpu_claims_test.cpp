// Each worker of a job gets its own graphics processor, and releases it at the end.
#include "command/gpu_claims.h"

#include <vexa/function_raster.h>

#include "command/open_input.h"
#include "platform/com/activation.h"
#include "platform/core/file.h"
#include "platform/core/test_gpu.h"
#include "platform/core/scratch.h"
#include "platform/raster_store/raster_writer.h"
#include "platform/raster_store/test_folder.h"

#include <gtest/gtest.h>

#include <thread>

namespace vexa {
namespace {

class GpuClaims : public TestFolder {
protected:
    // Processor 0 lies exactly at the limit and is skipped. 1 has plenty of memory, and 2 is one
    // byte above the limit, so two processors can be claimed.
    GpuClaims() { setGpuMemory({0x7FFFFFFF, uint64_t{8} << 30, 0x80000000}); }
    ~GpuClaims() override { setGpuMemory({}); }

    // The name of a function raster.
    static Ref<IName> nameOver(const std::string& image, const Variant& device = {}) {
        const auto bands = create<IRasterFunctionArguments>(classes::BandExtractionFunctionArguments);
        check(bands->PutValue(Bstr("Raster"), Variant(image)));
        check(bands->PutValue(Bstr("Bands"), Variant(newLongArray(std::vector<int32_t>{0}))));
        // Left out unless given, because a missing "Device" is a case of its own for the code
        // under test.
        if (!device.empty()) check(bands->PutValue(Bstr("Device"), device));
        const auto raster = create<IFunctionRasterDataset>(classes::FunctionRasterDataset);
        check(raster->Init(create<IUnknown>(classes::BandExtractionFunction).get(), bands.get()));
        Ref<IName> name;
        check(raster.query<IDataset>()->get_FullName(name.out()));
        return name;
    }
    // Like a worker, each thread opens the raster from its own copy of the arguments.
    static int32_t deviceOf(const std::string& image, const std::string& job, int32_t count) {
        const auto set = newPropertySet();
        setProperty(set.get(), "Raster", Variant(nameOver(image)));
        setProperty(set.get(), "GpuInstance", job);
        setProperty(set.get(), "nGpus", count);
        const auto opened = openInput<IFunctionRasterDataset>(Args(Variant(set)), "Raster");
        Ref<IRasterFunctionArguments> arguments;
        check(opened->get_FunctionArguments(arguments.out()));
        Variant device;
        // Without a claim the argument is missing, which is told as -1 here.
        return failed(arguments->GetValue(Bstr("Device"), device.out())) ? -1 : device.as<int32_t>();
    }
};

TEST_F(GpuClaims, EachWorkerHasItsOwn) {
    // The lock files lie among the temporary files, where a fixed job name could meet the locks of
    // another test run.
    const std::string image = path("image.tif"), job = GetUniqueName("job");
    RasterWriter(image, formatNamed("TIFF"), {.columns = 5, .rows = 5}).finish();
    // Plays a second worker: a new thread starts without claims and has to compete for the lock
    // files. It releases its processor before it ends, because the list of claims isn't destroyed
    // with the thread.
    const auto elsewhere = [&] {
        int32_t device = 0;
        std::thread([&] {
            device = deviceOf(image, job, 9);
            releaseGpus();
        }).join();
        return device;
    };
    // With a count of 0 no processor is wanted, and the name is returned as it was.
    EXPECT_EQ(deviceOf(image, job, 0), -1);
    EXPECT_EQ(deviceOf(image, job, 1), -1);  // the first processor has too little memory
    // More than the three processors there are: the search ends with the shorter of the two
    // numbers.
    EXPECT_EQ(deviceOf(image, job, 9), 1);
    EXPECT_EQ(deviceOf(image, job, 9), 1);  // the same processor again, without a second lock
    // This thread still holds processor 1, so 2 is the next free one. The second call gets it too,
    // which shows that the first gave it back.
    EXPECT_EQ(elsewhere(), 2);
    EXPECT_EQ(elsewhere(), 2);
    EXPECT_TRUE(fileExists(temporaryPath(job + "__gpuid__1")));
    // Another job's name must not free processor 1, so the other thread still gets 2.
    releaseGpus("another");
    EXPECT_EQ(elsewhere(), 2);
    releaseGpus(job);
    EXPECT_FALSE(fileExists(temporaryPath(job + "__gpuid__1")));
    EXPECT_EQ(elsewhere(), 1);
    // The slash is refused, but onOwnGpu catches the failure, and the raster opens without a
    // processor.
    EXPECT_EQ(deviceOf(image, "../" + job, 9), -1);
}

TEST_F(GpuClaims, AreTakenOutOfAChain) {
    const std::string image = path("image.tif");
    RasterWriter(image, formatNamed("TIFF"), {.columns = 5, .rows = 5}).finish();
    const Ref<IName> name = nameOver(image, Variant(2));
    EXPECT_TRUE(withoutGpus(name.get()));
    // The first call has set the device to -1, which no longer counts as a processor.
    EXPECT_FALSE(withoutGpus(name.get()));
    Ref<IUnknown> opened;
    // Opened from the same name, to show that the chain within the name has changed and not a copy
    // of it.
    check(name->Open(opened.out()));
    Ref<IRasterFunctionArguments> arguments;
    check(opened.query<IFunctionRasterDataset>()->get_FunctionArguments(arguments.out()));
    Variant device;
    check(arguments->GetValue(Bstr("Device"), device.out()));
    EXPECT_EQ(device.as<int32_t>(), -1);
}

}  // namespace
}  // namespace vexa
