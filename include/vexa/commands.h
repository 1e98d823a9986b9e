// Long jobs as named commands. A generator (IRasterCommands) hands them out one at a time, an executor runs them on its
// workers, and the results come back one by one:
//
//     const auto executor = create<ICommandExecutor>(classes::CommandExecutor);
//     check(executor->put_InstanceCount(8));
//     Ref<IRasterCommandResults> results;
//     check(executor->Execute(commands.get(), cancel.get(), results.out()));
//     for (Ref<IUnknown> next; check(results->Next(next.out())) == S_OK;) try {
//             int32_t status = 0;
//             check(next.query<IRasterCommandResult>()->get_Status(&status));
//             check(status);  // of a failed command: Next has left its reason for whoever asks first
//         } catch (const Error& problem) {
//             std::fprintf(stderr, "%s\n", problem.what());
//         }
//
// `commands` is an object of the host's own, or one of command_generators.h.
//
// What generators and callers can rely on:
//   - `Next` of the generator is only called on the caller's thread, within Execute, Wait, TakeResults and the results'
//     Next, until it answers S_FALSE or fails. So neither needs a lock, and a generator may use what it learnt from
//     earlier results.
//   - There is one result for each command, in the order in which they get done. It holds the very command that was given.
//   - A command crosses to its worker as a stored copy, and open datasets in it as their names: what the caller changed
//     in them must be saved. One that can't be stored goes itself: then nobody else may touch it. What a command answers
//     comes back uncopied, and belongs to the caller from then on.
//   - "NoOp" and "Finish" run on every worker, after all that was handed out before them, and have one result: that of
//     the first worker that fails, else of one that answered S_OK, else of any.
//   - A worker is a thread. They are started by Execute and live as long as the executor or its results, so what a thread
//     keeps (open datasets, claims) is there for the next command. Recycle gives the executor new ones.
//   - When the caller's cancel object says stop, Next answers E_ABORT and the workers are told: what they run ends when it
//     asks its own status (RasterStatusHelper, IRasterStatus2::FireContinue).
//
// What the commands take, by name; what stands in brackets may be missing. Datasets are objects or paths. The class
// RasterCommander tells the same with kinds, and checks arguments (IRasterCommandList).
//   - BuildPyramids: Raster [Levels Resampling Compression Quality SkipExisting]. Resampling is a rstResamplingTypes.
//   - DeletePyramids: Raster
//   - CalculateStatistics: Raster [SkipX SkipY IgnoreValues SkipExisting SkipMemberDatasets]. Those of a mosaic dataset are
//     its own; its images' come first when SkipMemberDatasets is false. Pyramids are built and deleted for the images.
//   - ValidatePyramidsStatistics: Raster [Pyramids Statistics Histograms], each true or false. Answers texts about what is
//     missing.
//   - GenerateRaster: Raster Extent Width Height [ResamplingType OutputURI ComputeStatistics ComputeUniqueValues LOD xf]: a
//     tile, written into a dataset that is there, or answered as a pixel block; of the pyramid level LOD, or with xf "COPY"
//     or "DROP" in the image's own pixels.
//   - Mosaic: the same, merged with what OutputURI holds, by MosaicOperator (a rstMosaicOperatorType). With AsPixelBlock
//     the merged tile is answered, in the cells that were asked for, and nothing is written.
//   - SplitRaster: Raster Extent Width Height OutputWorkspace Format BaseName Extension [Counter TileName ClippingGeometry
//     NoData SpatialReference BuildPyramids CalcualteStats]: a tile as a dataset of its own. The ClippingGeometry may be the
//     path of polygons.
//   - TransferFiles: made by TransferFilesCommands (transfer.h).
//   - Those on whole mosaic datasets: mosaic_commands.h. BellmanCommand: operation.h.
#pragma once

#include <vexa/containers.h>
#include <vexa/track_cancel.h>

namespace vexa {

// A named piece of work. Its argument is as a rule a property set.
struct IRasterCommand : IUnknown {
    static constexpr Guid iid{"7015C99D-2F08-44F9-88F0-8F85A766CB2B"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_ID(int32_t* id) = 0;
    virtual HRESULT get_Argument(VARIANT* argument) = 0;
    virtual HRESULT Init(BSTR name, int32_t id, VARIANT argument) = 0;
};
// Commands that can run themselves; all others are run by name, by a RasterCommander.
struct IRasterCommand2 : IRasterCommand {
    using Base = IRasterCommand;
    static constexpr Guid iid{"236C66A9-8008-46DC-A4BB-4818B9834EEA"};
    virtual HRESULT get_MachineName(BSTR* name) = 0;  // of the one that runs it
    virtual HRESULT put_MachineName(BSTR name) = 0;
    virtual HRESULT get_CanExecute(VARIANT_BOOL* can) = 0;
    virtual HRESULT Execute(VARIANT* result) = 0;  // on the calling thread
};
struct IRasterCommand3 : IRasterCommand2 {
    using Base = IRasterCommand2;
    static constexpr Guid iid{"965EF16A-59B6-4CA2-A9D9-5C911841EB09"};
    virtual HRESULT get_TrackCancel(ITrackCancel** cancel) = 0;
    virtual HRESULT putref_TrackCancel(ITrackCancel* cancel) = 0;
};

struct IRasterCommands : IUnknown {
    static constexpr Guid iid{"80729C30-3E01-4B32-8075-55C1CC4AB070"};
    // S_FALSE after the last one. E_COMMANDS_IN_FLIGHT: the next one depends on results that are still to come; ask again
    // when one of them has been handled.
    virtual HRESULT Next(IRasterCommand** command) = 0;
};

struct IRasterCommandResult : IUnknown {
    static constexpr Guid iid{"33C156E6-9808-4DDA-ACCB-9A698751C970"};
    virtual HRESULT get_Command(IRasterCommand** command) = 0;
    virtual HRESULT get_Result(VARIANT* result) = 0;  // of a failed one its reason, packed as bytes
    virtual HRESULT get_Status(int32_t* status) = 0;  // E_PENDING until there is one
    virtual HRESULT Init(IRasterCommand* command, VARIANT result, int32_t status) = 0;
};

struct IRasterCommandResults : IUnknown {
    static constexpr Guid iid{"A2A402A8-DB1E-4943-A887-243B83FAE327"};
    // Waits for the next IRasterCommandResult; S_FALSE and null when all have been handed over, E_ABORT when somebody
    // wants the job to stop. A failed command is a result, too: see its status.
    virtual HRESULT Next(IUnknown** result) = 0;
};
struct IRasterCommandResults2 : IRasterCommandResults {
    using Base = IRasterCommandResults;
    static constexpr Guid iid{"6F963247-9CBE-4B31-898B-D83F6B378CEB"};
    virtual HRESULT Reserved() = 0;  // E_NOTIMPL
};
struct IRasterCommandResults3 : IRasterCommandResults2 {
    using Base = IRasterCommandResults2;
    static constexpr Guid iid{"AA46F4EA-72EA-4855-950B-6D60B5E3DE12"};
    // As Next, and E_PENDING when none is there after so many milliseconds. Some sources answer S_OK and null for
    // "nothing yet".
    virtual HRESULT NextResult(int32_t wait, IRasterCommandResult** result) = 0;
};

// The executor; these three are one object. Class CommandExecutor.
struct ICommandExecution : IUnknown {
    static constexpr Guid iid{"2CACCB86-D745-4426-A513-4A41F5F92E6A"};
    virtual HRESULT Execute(IRasterCommands* commands, ITrackCancel* cancel, IRasterCommandResults** results) = 0;
    // S_FALSE when the result of every command has been handed over; S_OK when one is there to be taken, or after so many
    // milliseconds. A generator that asks within its Next hears only of what it has given so far.
    virtual HRESULT Wait(int32_t milliseconds) = 0;
    virtual HRESULT TakeResults(IArray** results) = 0;  // those that are there and weren't handed over
    virtual HRESULT Cancel() = 0;                       // waits for what the workers are at
};
struct ICommandRunner : ICommandExecution {
    using Base = ICommandExecution;
    static constexpr Guid iid{"8DE4C173-F416-463E-A89D-CFDBEE37C3CA"};
    // The workers end after the command that each is at, and new ones take over; callers give the reason, 0x8004805A.
    virtual HRESULT Recycle(HRESULT reason) = 0;
    virtual HRESULT put_Option(int32_t option) = 0;  // callers give 0; nothing follows from it here
    virtual HRESULT put_InstanceCount(
        int32_t count) = 0;      // of workers, from the next Execute on; below 1: one a processor
    virtual HRESULT Stop() = 0;  // ends the workers
    virtual HRESULT putref_Options(IUnknown* options) = 0;  // the server object of hosts that have one
};
struct ICommandExecutor : ICommandRunner {
    using Base = ICommandRunner;
    static constexpr Guid iid{"30F361A3-8E96-4D0E-8E07-65D283B48BBD"};
    virtual HRESULT Close() = 0;  // the same as Stop, and lets go of the options
    virtual HRESULT get_Options(IUnknown** options) = 0;
    virtual HRESULT get_WorkerType(BSTR* type) = 0;
    virtual HRESULT put_WorkerType(BSTR type) = 0;  // "LocalWorker"; others are kept, and run here all the same
    virtual HRESULT get_Option(int32_t* option) = 0;
    virtual HRESULT get_InstanceCount(int32_t* count) = 0;
    virtual HRESULT get_Running(VARIANT_BOOL* running) = 0;  // whether there are workers
    virtual HRESULT get_WorkerCount(int32_t* count) = 0;     // how many the next Execute gets
};

// Runs commands by name on the calling thread. Class RasterCommander.
struct IRasterCommander : IUnknown {
    static constexpr Guid iid{"93D0DC7B-6DF2-4B02-B411-E8DD2DF89CC0"};
    virtual HRESULT Execute(BSTR name, VARIANT argument, VARIANT* result) = 0;
};

// What commands there are, and what they take: "Raster [Levels:number SkipExisting:flag]", plain values with their kind
// (number, numbers, flag, text, or what is possible: "JPEG|LZW", "0=nearest|1=bilinear"). Class RasterCommander. Commands
// themselves pass over names that they don't know, which may be meant for others on the way: whoever runs what a person wrote
// asks first.
struct IRasterCommandList : IUnknown {
    static constexpr Guid iid{"6B0E3C52-8F4D-4A37-9C15-2D7E90A4B1F6"};
    virtual HRESULT get_Commands(IStringArray** names) = 0;
    virtual HRESULT get_Arguments(BSTR command, BSTR* arguments) = 0;
    // Fails for unknown commands and arguments, missing ones and those of another kind, with a text that tells the known
    // ones. Words are brought to their spelling in `arguments`.
    virtual HRESULT CheckArguments(BSTR command, IPropertySet* arguments) = 0;
};

// A command whose argument lists others, all of one name, that run side by side. Class MultithreadedCommand.
struct IMultithreadedCommand : IUnknown {
    static constexpr Guid iid{"E5B4C10E-A8C6-4F7A-817D-093CC912A60F"};
    virtual HRESULT Execute() = 0;                                     // only starts them
    virtual HRESULT Await(int32_t milliseconds, VARIANT* result) = 0;  // E_PENDING while there is more to come
};

// What the calling thread knows of the places where data lies; it travels with commands, so that their workers find the
// same. Answered by the class RasterStoreHelper, where there is one.
struct IDataStoreInfos : IUnknown {
    static constexpr Guid iid{"9D3E6F0A-52B1-4C0E-8F77-1B6A4D2C9E58"};
    virtual HRESULT PackDataStoreInfos(VARIANT* infos) = 0;  // an array
    virtual HRESULT UnpackDataStoreInfos(VARIANT infos) = 0;
};

inline constexpr HRESULT E_COPY_FAILED = static_cast<HRESULT>(0x80048005);
inline constexpr HRESULT E_NO_PYRAMIDS_NEEDED = static_cast<HRESULT>(0x80048070);  // the raster is too small for them

namespace classes {
// Answers IDataStoreInfos, IRasterStoreHelper.
inline constexpr Guid RasterStoreHelper{"3AA17A49-B95F-4FD0-AF9A-C66BD4D225FF"};
// Answers ICommandExecutor.
inline constexpr Guid CommandExecutor{"2656E528-9246-44E7-9FD4-C2AE1BC748D4"};
// Answers IRasterCommand.
inline constexpr Guid RasterCommand{"069189E3-29F5-4F06-B1DB-89FC4A56C731"};
// Answers IRasterCommandResult.
inline constexpr Guid RasterCommandResult{"80432F64-DC41-4A7D-9C49-1AEBE9266229"};
// Answers IRasterCommander, IRasterCommandList.
inline constexpr Guid RasterCommander{"E77B003B-0196-4F95-83E9-58E5188663AC"};
// Answers IRasterCommand3, IRasterCommands, IMultithreadedCommand.
inline constexpr Guid MultithreadedCommand{"08DF8EE0-CFCC-4A7C-AEEC-95AD78A33ECF"};
}  // namespace classes

}  // namespace vexa
