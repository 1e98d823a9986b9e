// Listeners with which a host follows and stops long jobs. A listener hears the status events of the thread that
// created it, for as long as it lives.
#pragma once

#include <vexa/events.h>
#include <vexa/track_cancel.h>

namespace vexa {

// Connects the thread's jobs to a cancel object: shows their progress in its progress bar, and stops them when it is
// cancelled. Positions rise from 0 to 200; the host sets the range of the bar. Class CancelListener.
//
//     const auto listener = create<ICancelListener>(classes::CancelListener);  // works until it is released
//     check(listener->putref_TrackCancel(cancel.get()));
//     Ref<IDataset> saved;
//     check(raster.query<ISaveAs>()->SaveAs(Bstr("saved.tif"), folder.get(), nullptr, saved.out()));
struct ICancelListener : IUnknown {
    static constexpr Guid iid{"5AB22D9C-392D-4A9E-873A-3A67ABDAA9A7"};
    virtual HRESULT get_TrackCancel(ITrackCancel** cancel) = 0;
    virtual HRESULT putref_TrackCancel(ITrackCancel* cancel) = 0;
};

// Sends each event to another process: its length in bytes as 32 bits, then a text like "STEP 7" in UTF-16 with a
// terminating zero. Nothing is read back, and jobs continue when the connection fails. Class SocketListener.
struct ISocketListener : IUnknown {
    static constexpr Guid iid{"9CCC3FBD-E547-48D8-B8B7-FABCE8F07CE0"};
    virtual HRESULT get_Address(BSTR* address) = 0;
    virtual HRESULT put_Address(BSTR address) = 0;  // "host:port" or a port of this machine; connects
};

// A cancel object that is cancelled as soon as a file exists, which any process can create. Class FileTrackCancel.
struct IFileTrackCancel : IUnknown {
    static constexpr Guid iid{"8E98A86C-39A9-4FB2-AA96-E3C84E384696"};
    virtual HRESULT get_Path(BSTR* path) = 0;
    virtual HRESULT put_Path(BSTR path) = 0;
};

// Messages of a job, and the list that collects them. Types: 50 a warning, 100 an error.
struct IGPMessage : IUnknown {
    static constexpr Guid iid{"B7D40C5E-6B1F-4C19-9F0E-5C0D0B6C2E11"};
    virtual HRESULT get_Type(int32_t* type) = 0;
    virtual HRESULT put_Type(int32_t type) = 0;
    virtual HRESULT get_Code(int32_t* code) = 0;
    virtual HRESULT put_Code(int32_t code) = 0;
    virtual HRESULT put_Text(BSTR text) = 0;
    virtual HRESULT get_Text(BSTR* text) = 0;
};
struct IGPMessages : IUnknown {
    static constexpr Guid iid{"8EA14C01-0660-40DB-9D24-B8080A641B76"};
    virtual HRESULT Add(IGPMessage* message) = 0;
    virtual HRESULT get_Count(int32_t* count) = 0;
    virtual HRESULT AddMessage(int32_t type, int32_t code, BSTR text) = 0;
};
struct IGPMessagesCallback : IUnknown {
    static constexpr Guid iid{"0E1C8F53-94C7-4B0B-8C3E-6A2B7E0E4D72"};
    virtual HRESULT OnMessage(IGPMessage* message) = 0;
};

// Passes messages on, and writes each as a line: its text to standard output, or as JSON to the end of a log file.
// Class RasterMessagesCallback.
struct IRasterMessagesCallback : IUnknown {
    static constexpr Guid iid{"5F0A1B6D-3B7E-4E55-A6C9-2D8C6F1E9A34"};
    virtual HRESULT get_Messages(IGPMessages** messages) = 0;  // S_FALSE when there is none
    virtual HRESULT putref_Messages(IGPMessages* messages) = 0;
    virtual HRESULT get_LogPath(BSTR* path) = 0;  // S_FALSE when there is none
    virtual HRESULT put_LogPath(BSTR path) = 0;   // with four characters or less, standard output is used
};

namespace classes {
// Answers ICancelListener, IRasterStatusEvent, IRasterStatusEvent2.
inline constexpr Guid CancelListener{"2585D67E-609B-4F43-B2F2-ABBA6CB27A6F"};
// Answers ISocketListener, IRasterStatusEvent, IRasterStatusEvent2.
inline constexpr Guid SocketListener{"D1324C1E-6E9B-47AB-BEBB-15C8B1856FDE"};
// Answers IFileTrackCancel, ITrackCancel.
inline constexpr Guid FileTrackCancel{"2BE588B4-F988-4F5A-B500-EA302E64E93D"};
// Answers IGPMessagesCallback, IRasterMessagesCallback.
inline constexpr Guid RasterMessagesCallback{"F1288A2C-D4A3-4AAB-ACB2-91DE05B4CF2A"};
}  // namespace classes

}  // namespace vexa
