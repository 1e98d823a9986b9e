// Finds points that several images of a mosaic dataset see.
#include "host/bar.h"
#include "host/interrupt.h"
#include "host/registration_tables.h"

#include <cstdio>
#include <thread>
#include <utility>

namespace host {
namespace {

using namespace vexa;

int64_t rowCount(ITable* table) {
    int64_t count = 0;
    check(table->RowCount(nullptr, &count), "counting rows");
    return count;
}

}  // namespace

void findTiePoints(const Arguments& arguments) {
    if (arguments.words.size() != 1) throw Usage("one catalog is needed");
    const RegistrationTables tables(arguments.words[0]);
    const auto registration = create<IImageRegistration3>(classes::ImageRegistration);
    // Features of whole images, each found once, and of these the strongest in all parts; matches that any ground allows.
    for (const auto& [name, text] : {std::pair("SampleBlockCount", "1"),
                                     {"ExtractNativeFeatures", "1"},
                                     {"CacheNativeFeatures", "1"},
                                     {"ReduceLimit", "8192"},
                                     {"BidirectionalMatching", "1"},
                                     {"EstimatorModel", "RANSAC_Fundamental"},
                                     {"EstimatorThreshold", "1"},
                                     {"IPSLimit", "36"}}) {
        const Bstr told(text);
        VARIANT value{};
        value.vt = VT_BSTR, value.text = told;
        check(registration->SetParameter(Bstr(name), value), "choosing a parameter");
    }
    check(registration->put_ThreadCount(static_cast<int32_t>(std::thread::hardware_concurrency())), "choosing threads");

    const Ref<ITable> points = tables.open(RegistrationTables::tiePoints);
    const int64_t before = rowCount(points.get());
    {
        const Bar bar;
        Interrupt interrupt;
        check(registration->ComputeAllTiePoints(tables.mosaic().get(), nullptr, nullptr, nullptr, nullptr, points.get(),
                                                &interrupt),
              "finding tie points");
    }
    std::printf("%lld\n", static_cast<long long>(rowCount(points.get()) - before));
}

}  // namespace host
