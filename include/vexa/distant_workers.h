// Workers on other machines, which help those of this process with long jobs. The host brings the machines and the way
// to them; an executor (commands.h) keeps them busy. The host gives its object to whatever starts workers: to an
// executor as its options, to an ImageRegistration as its server object.
//
//     struct Machines : Callback<IDistantWorkers> {
//         HRESULT get_Count(int32_t* count) override { return *count = 4, S_OK; }
//         HRESULT Run(IBlobStream* command, ITrackCancel* cancel, IBlobStream** answer) override {
//             return there->Run(command, cancel, answer);  // sends the bytes of the command, and returns those that come back
//         }
//         Ref<IDistantWorkers> there = create<IDistantWorkers>(classes::CommandExecutor);  // on the other machine
//     };
//
// The executor uses them from its next Execute on:
//
//     Machines machines;
//     const auto executor = create<ICommandExecutor>(classes::CommandExecutor);
//     check(executor->putref_Options(&machines));
//
// Some commands stay in the process of the host:
//   - those that can't be stored, or whose results can't be,
//   - those that take almost no time, compared with the way,
//   - "NoOp" and "Finish", which are for the workers of this process,
//   - those that a worker's own command starts.
//
// The machines need the same version of the library, and have to find each file under the same path. Relative paths
// count from the folder of the process that runs the command.
#pragma once

#include <vexa/commands.h>
#include <vexa/persist.h>

namespace vexa {

// Also answered by the class CommandExecutor, which runs the commands on its own workers: the half for the other machine.
struct IDistantWorkers : IUnknown {
    static constexpr Guid iid{"C2BE99F0-D150-4300-8BCF-05595581CBA5"};
    // How many commands Run takes at once. The number may change at any time, as machines come and go. A failure ends the
    // job that asks first.
    virtual HRESULT get_Count(int32_t* count) = 0;
    // Runs a stored command and returns its stored answer, which also tells of a command that failed. Several threads call
    // this at once. A command that fails, or whose call does, is tried once more by a worker of this process: the other
    // machine may have been lost, or lack something.
    virtual HRESULT Run(IBlobStream* command, ITrackCancel* cancel, IBlobStream** answer) = 0;
};

// Also answered by distant workers that have other work, too, so that a command may wait there before it begins.
struct IBusyWorkers : IUnknown {
    static constexpr Guid iid{"0BB48B2E-0554-4251-92D4-ACA85CE0F0A5"};
    // `count` workers of this process have nothing to do. For as many commands that haven't begun, Run should soon fail,
    // so that they are done here. Returns at once, as it is called many times a second while workers are idle.
    virtual HRESULT GiveBack(int32_t count) = 0;
};

// The executor that programs create for workers of a site. Class DistributedCommandExecutor. It runs commands as the class
// CommandExecutor does: on the workers of this process, and on the distant ones of its options.
struct IDistributedCommandExecutor : ICommandExecution {
    using Base = ICommandExecution;
    static constexpr Guid iid{"274F01B9-5DF8-4175-B879-F68981FC314C"};
    virtual HRESULT Recycle(HRESULT reason) = 0;
    virtual HRESULT put_InstanceCount(int32_t count) = 0;
    virtual HRESULT put_Option(int32_t option) = 0;  // pass 1; it has no effect
    virtual HRESULT put_MessageHandler(
        const Guid& classId) = 0;               // has no effect: workers know what to do with a command
    virtual HRESULT putref_Log(ILog* log) = 0;  // has no effect
    virtual HRESULT putref_Options(IUnknown* options) = 0;
};

// The folders in which several machines work for one job. Another machine may lack a folder, or see it without the locks in
// it, and then break files that several write.
struct ISharedFolders : IUnknown {
    static constexpr Guid iid{"4B0C6A52-97D8-4E13-A6F1-2C8E35D0B974"};
    // Here: returns a text for the other machines. It holds as long as this object. `needsLocks`: several machines write
    // into the same file.
    virtual HRESULT Mark(BSTR folder, VARIANT_BOOL needsLocks, BSTR* mark) = 0;
    // There: S_OK if that machine can work in the folder; otherwise S_FALSE and the reason, such as "it doesn't have the
    // folder /photos". Both calls let databases do without a write-ahead log, which only works on one machine. So make them
    // before any is opened.
    virtual HRESULT Check(BSTR mark, BSTR* trouble) = 0;
};

namespace classes {
// Answers IDistributedCommandExecutor.
inline constexpr Guid DistributedCommandExecutor{"21D77533-6F27-4D3A-BF14-E137D06F1715"};
// Answers ISharedFolders.
inline constexpr Guid SharedFolders{"E9A3D7F4-0B5C-46C2-8D1E-73F6A1C45B28"};
}  // namespace classes

}  // namespace vexa
