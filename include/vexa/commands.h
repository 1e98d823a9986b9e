// Long jobs as named commands. A generator (IRasterCommands) supplies them one at a time, an executor runs them on its
// workers, and their results are returned one by one:
//
//     const auto executor = create<ICommandExecutor>(classes::CommandExecutor);
//     check(executor->put_InstanceCount(8));
//     Ref<IRasterCommandResults> results;
//     check(executor->Execute(commands.get(), cancel.get(), results.out()));
//     for (Ref<IUnknown> next; check(results->Next(next.out())) == S_OK;) try {
//             int32_t status = 0;
//             check(next.query<IRasterCommandResult>()->get_Status(&status));
//             check(status);  // throws for a failed command, with the reason that Next has left
//         } catch (const Error& problem) {
//             std::fprintf(stderr, "%s\n", problem.what());
//         }
//
// `commands` is an object of the host's own, or one of command_generators.h.
//
// What generators and callers can rely on:
//   - The generator's `Next` is only called on the caller's thread, within Execute, Wait, TakeResults and the results'
//     Next, until it answers S_FALSE or fails. So neither the generator nor the caller needs a lock, and a generator
//     may use what it learnt from earlier results.
//   - Each command has one result. Results come in the order in which commands end, and refer to the same command
//     object that the generator supplied.
//   - A worker gets a copy of the command through its stored form, and open datasets in it by their names, so changes
//     to them must be saved before. A command that can't be stored is passed itself; nobody else may touch it then.
//     What a command returns isn't copied, and belongs to the caller from then on.
//   - "NoOp" and "Finish" run on every worker, after all commands supplied before them. They have a single result: that
//     of the first worker that fails, else of one that answered S_OK, else of any.
//   - Workers are threads. Execute starts them, and they live as long as the executor or its results, so the open
//     datasets and other things that a thread keeps are there for the next command. Recycle replaces all workers.
//   - When the caller's cancel object is cancelled, Next answers E_ABORT, and the workers are told: a running command
//     ends when it asks its own status (RasterStatusHelper, IRasterStatus2::FireContinue).
//
// The commands and their arguments, by name; arguments in brackets are optional. Datasets are objects or
// paths. The class RasterCommander lists the commands with the types of their arguments, and checks
// arguments (IRasterCommandList).
//   - BuildPyramids: Raster [Levels Resampling Compression Quality SkipExisting]. Resampling is a rstResamplingTypes.
//   - DeletePyramids: Raster
//   - CalculateStatistics: Raster [SkipX SkipY IgnoreValues SkipExisting SkipMemberDatasets]. A mosaic dataset has
//     statistics of its own; when SkipMemberDatasets is false, those of its images are computed before. Pyramids of a
//     mosaic dataset, in contrast, are always those of its images.
//   - ValidatePyramidsStatistics: Raster [Pyramids Statistics Histograms], each true or false. Returns texts that name
//     what is missing.
//   - GenerateRaster: Raster Extent Width Height [ResamplingType OutputURI ComputeStatistics ComputeUniqueValues LOD
//     xf]. Computes a tile and writes it into an existing dataset, or returns it as a pixel block. The tile has the
//     pyramid level LOD, or, with xf "COPY" or "DROP", the image's own pixels.
//   - Mosaic: the arguments of GenerateRaster. Merges the tile with the pixels of OutputURI by MosaicOperator (a
//     rstMosaicOperatorType). With AsPixelBlock the merged tile is returned in the cells that were asked for, and
//     nothing is written.
//   - SplitRaster: Raster Extent Width Height OutputWorkspace Format BaseName Extension [Counter TileName
//     ClippingGeometry NoData SpatialReference BuildPyramids CalcualteStats]. Writes a tile as a dataset of its own.
//     The ClippingGeometry may be the path of polygons.
//   - TransferFiles: supplied by TransferFilesCommands (transfer.h).
//   - Commands on whole mosaic datasets: see mosaic_commands.h. BellmanCommand: see operation.h.
#pragma once

#include <vexa/containers.h>
#include <vexa/track_cancel.h>

namespace vexa {

// A named piece of work. Its argument is usually a property set.
struct IRasterCommand : IUnknown {
    static constexpr Guid iid{"7015C99D-2F08-44F9-88F0-8F85A766CB2B"};
    virtual HRESULT get_Name(BSTR* name) = 0;
    virtual HRESULT get_ID(int32_t* id) = 0;
    virtual HRESULT get_Argument(VARIANT* argument) = 0;
    virtual HRESULT Init(BSTR name, int32_t id, VARIANT argument) = 0;
};
// Answered by commands that can run themselves; a RasterCommander runs all others by name.
struct IRasterCommand2 : IRasterCommand {
    using Base = IRasterCommand;
    static constexpr Guid iid{"236C66A9-8008-46DC-A4BB-4818B9834EEA"};
    virtual HRESULT get_MachineName(BSTR* name) = 0;  // the machine that runs the command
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
    // S_FALSE after the last command. E_COMMANDS_IN_FLIGHT: the next command depends on results that haven't arrived
    // yet; ask again when one of them has been handled.
    virtual HRESULT Next(IRasterCommand** command) = 0;
};

struct IRasterCommandResult : IUnknown {
    static constexpr Guid iid{"33C156E6-9808-4DDA-ACCB-9A698751C970"};
    virtual HRESULT get_Command(IRasterCommand** command) = 0;
    virtual HRESULT get_Result(VARIANT* result) = 0;  // for a failed command the reason, packed as bytes
    virtual HRESULT get_Status(int32_t* status) = 0;  // E_PENDING until there is a result
    virtual HRESULT Init(IRasterCommand* command, VARIANT result, int32_t status) = 0;
};

struct IRasterCommandResults : IUnknown {
    static constexpr Guid iid{"A2A402A8-DB1E-4943-A887-243B83FAE327"};
    // Waits for the next IRasterCommandResult. S_FALSE and null: all results have been returned. E_ABORT: the job was
    // cancelled. A failed command has a result, too: see its status.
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
    // Like Next, but answers E_PENDING when there is no result after `wait` milliseconds. Some sources
    // answer S_OK and null instead.
    virtual HRESULT NextResult(int32_t wait, IRasterCommandResult** result) = 0;
};

// The executor. Class CommandExecutor, which answers this and the two interfaces that extend it.
struct ICommandExecution : IUnknown {
    static constexpr Guid iid{"2CACCB86-D745-4426-A513-4A41F5F92E6A"};
    virtual HRESULT Execute(IRasterCommands* commands, ITrackCancel* cancel, IRasterCommandResults** results) = 0;
    // S_FALSE: the results of all commands have been returned. S_OK: a result is ready, or the time is over. A
    // generator that calls this within its Next hears only of the commands that it has supplied so far.
    virtual HRESULT Wait(int32_t milliseconds) = 0;
    virtual HRESULT TakeResults(IArray** results) = 0;  // all that are ready and weren't returned yet
    virtual HRESULT Cancel() = 0;                       // waits until the current commands have ended
};
struct ICommandRunner : ICommandExecution {
    using Base = ICommandExecution;
    static constexpr Guid iid{"8DE4C173-F416-463E-A89D-CFDBEE37C3CA"};
    // Each worker ends after its current command, and new ones take over. `reason` is 0x8004805A.
    virtual HRESULT Recycle(HRESULT reason) = 0;
    virtual HRESULT put_Option(int32_t option) = 0;  // pass 0; it has no effect
    // The number of workers from the next Execute on; below 1: one for each processor that the process may use.
    virtual HRESULT put_InstanceCount(int32_t count) = 0;
    virtual HRESULT Stop() = 0;                             // ends the workers
    virtual HRESULT putref_Options(IUnknown* options) = 0;  // the server object, for hosts that have one
};
struct ICommandExecutor : ICommandRunner {
    using Base = ICommandRunner;
    static constexpr Guid iid{"30F361A3-8E96-4D0E-8E07-65D283B48BBD"};
    virtual HRESULT Close() = 0;  // like Stop, and releases the options
    virtual HRESULT get_Options(IUnknown** options) = 0;
    virtual HRESULT get_WorkerType(BSTR* type) = 0;
    virtual HRESULT put_WorkerType(BSTR type) = 0;  // "LocalWorker"; other types are stored, but run as this one
    virtual HRESULT get_Option(int32_t* option) = 0;
    virtual HRESULT get_InstanceCount(int32_t* count) = 0;
    virtual HRESULT get_Running(VARIANT_BOOL* running) = 0;  // whether there are workers
    virtual HRESULT get_WorkerCount(int32_t* count) = 0;     // the number that the next Execute starts
};

// Runs commands by name on the calling thread. Class RasterCommander.
struct IRasterCommander : IUnknown {
    static constexpr Guid iid{"93D0DC7B-6DF2-4B02-B411-E8DD2DF89CC0"};
    virtual HRESULT Execute(BSTR name, VARIANT argument, VARIANT* result) = 0;
};

// Lists the commands and their arguments, like "Raster [Levels:number SkipExisting:flag]". Behind the colon is the kind
// of a plain value: number, numbers, flag, text, or the possible values ("JPEG|LZW", "0=nearest|1=bilinear"). Class
// RasterCommander. Commands ignore arguments that they don't know, because these may be meant for others. So programs
// that run what a person has typed should call CheckArguments first.
struct IRasterCommandList : IUnknown {
    static constexpr Guid iid{"6B0E3C52-8F4D-4A37-9C15-2D7E90A4B1F6"};
    virtual HRESULT get_Commands(IStringArray** names) = 0;
    virtual HRESULT get_Arguments(BSTR command, BSTR* arguments) = 0;
    // Fails for unknown commands, and for arguments that are unknown, missing or of the wrong kind; the text lists the
    // known ones. Corrects the spelling of words in `arguments`.
    virtual HRESULT CheckArguments(BSTR command, IPropertySet* arguments) = 0;
};

// A command whose argument lists other commands of one name, which run in parallel. Class MultithreadedCommand.
struct IMultithreadedCommand : IUnknown {
    static constexpr Guid iid{"E5B4C10E-A8C6-4F7A-817D-093CC912A60F"};
    virtual HRESULT Execute() = 0;                                     // starts them and returns at once
    virtual HRESULT Await(int32_t milliseconds, VARIANT* result) = 0;  // E_PENDING while some are still running
};

// The stores that the calling thread knows. They travel with commands, so that workers know the same ones. Answered by
// the class RasterStoreHelper, where it exists.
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
