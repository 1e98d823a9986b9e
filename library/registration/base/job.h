// The settings of an operation on images: copies of its object's settings, and named parameters. An operation may
// change them and set others for its commands, without anybody else seeing it.
#pragma once

#include "command/run_commands.h"
#include "platform/core/record.h"

namespace vexa {

struct JobSettings {
    int32_t matchMethod = 0, generationMode = 1, threads = 0;
    int32_t sampleBlockSize = 512, sampleBlockCount = 9;  // in pixels; blocks of an image
    std::string correlator = "SIFT";
    Ref<IUnknown> server;
};

struct Job : JobSettings {
    Ref<IPropertySet> parameters;
    ITrackCancel* cancel = nullptr;

    Job(const JobSettings& settings, const Ref<IPropertySet>& parameters, ITrackCancel* cancel)
        : JobSettings(settings), parameters(copyOf(parameters)), cancel(cancel) {}

    Args args() const { return Args(Variant(parameters)); }
    // Whether features come from whole images, at the resolution of their files.
    bool usesNativeFeatures() const { return sampleBlockCount == 1 && correlator == "SIFT"; }

    // Tells where commands run: on the calling thread, on workers, or on those that a host's server object describes.
    CommandOptions commandOptions() const;
    // The "MTCOptions" of commands: how many make a batch, and how many of a batch run at once.
    Ref<IPropertySet> batchOptions() const;
};

// Runs the work of an operation, which ends with E_ABORT when its caller cancels it.
template<class Work> auto cancellable(Work&& work) {
    try {
        return work();
    } catch (const Failure& failure) {
        if (failure.code() != E_CANCELLED) throw;
        fail(E_ABORT, failure.text());
    }
}

}  // namespace vexa
