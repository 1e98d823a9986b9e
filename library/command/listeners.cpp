// Listeners for a job's events: progress to the host's progress bar, cancelling by an object of the host or by a file,
// and messages as lines of text.
#include <vexa/job_listeners.h>

#include "command/status_listener.h"
#include "platform/com/class_entry.h"
#include "platform/com/give.h"
#include "platform/core/file.h"
#include "platform/core/progress.h"

#include <nlohmann/json.hpp>

#include <atomic>
#include <cstdio>
#include <memory>

namespace vexa {
namespace {

// Hears events from its construction until its last reference is released, so its owner must hold
// it for as long as a job should be heard. Without a cancel object it lets the job go on.
class CancelListener final : public Object<CancelListener, ICancelListener, StatusListener> {
public:
    static constexpr Guid clsid = classes::CancelListener;
    static constexpr auto className = "CancelListener";

    CancelListener() { listen(static_cast<ICancelListener*>(this)); }
    void lastRelease() override { stopListening(); }

    PROPERTY_OBJECT(ITrackCancel, TrackCancel, cancel_);

    HRESULT Start(int32_t, int32_t) override { return S_OK; }
    // Moves the bar first, then asks the host. Anything but S_OK together with true is answered
    // with S_FALSE, so a Continue that fails counts as a cancel, too.
    HRESULT Step(int32_t position) override {
        if (!cancel_) return S_OK;
        if (const auto bar = progressorOf(cancel_.get())) bar->put_Position(position);
        VARIANT_BOOL goOn = VARIANT_TRUE;
        return cancel_->Continue(&goOn) == S_OK && goOn ? S_OK : S_FALSE;
    }
    HRESULT Stop() override { return S_OK; }
    HRESULT Title(BSTR) override { return S_OK; }
    HRESULT Message(BSTR) override { return S_OK; }
    HRESULT Continue(VARIANT_BOOL* goOn) override { return cancel_ ? cancel_->Continue(goOn) : give(goOn, true); }

private:
    Ref<ITrackCancel> cancel_;
};
REGISTER_CLASS(CancelListener);

// Cancelled by a call of Cancel or by a file that exists at the path. The file is looked for only
// when Continue is called, and an empty path turns this off.
class FileTrackCancel final : public Object<FileTrackCancel, ITrackCancel, IFileTrackCancel> {
public:
    static constexpr Guid clsid = classes::FileTrackCancel;
    static constexpr auto className = "FileTrackCancel";
    static constexpr bool raisesErrors = true;

    PROPERTY(BSTR, Path, path_);
    HRESULT Cancel() override { return isCancelled_ = true, S_OK; }
    // If the file still exists, the next Continue cancels again.
    HRESULT Reset() override { return isCancelled_ = false, S_OK; }
    HRESULT Continue(VARIANT_BOOL* goOn) override {
        if (!goOn) return E_POINTER;
        // Finding the file sets the flag, so deleting the file later does not resume the job; that
        // takes a Reset.
        if (!path_.empty() && fileExists(path_)) isCancelled_ = true;
        *goOn = isCancelled_ ? VARIANT_FALSE : VARIANT_TRUE;
        return isCancelled_ ? S_FALSE : S_OK;
    }

private:
    std::string path_;
    // Atomic, because Cancel can come from another thread while the job's thread asks Continue.
    std::atomic<bool> isCancelled_ = false;
};
REGISTER_CLASS(FileTrackCancel);

class RasterMessagesCallback final
    : public Object<RasterMessagesCallback, IGPMessagesCallback, IRasterMessagesCallback> {
public:
    static constexpr Guid clsid = classes::RasterMessagesCallback;
    static constexpr auto className = "RasterMessagesCallback";

    HRESULT get_Messages(IGPMessages** messages) override {
        const HRESULT given = give(messages, messages_);
        return given == S_OK && !messages_ ? S_FALSE : given;
    }
    HRESULT putref_Messages(IGPMessages* messages) override { return messages_ = Ref(messages), S_OK; }
    HRESULT get_LogPath(BSTR* path) override {
        if (!path) return E_POINTER;
        *path = nullptr;
        return path_.empty() ? S_FALSE : give(path, path_);
    }
    HRESULT put_LogPath(BSTR path) override {
        return guarded([&] {
            path_ = bstrToUtf8(path);
            // Closes the former log; OnMessage then opens the new path at the next message.
            log_.reset();
        });
    }

    HRESULT OnMessage(IGPMessage* message) override {
        if (!message) return S_OK;
        guarded([&] {
            if (messages_) messages_->Add(message);
            Bstr text;
            int32_t type = 0, code = 0;
            // If one of these checks fails, the message is already in the list, but no line is
            // written for it.
            check(message->get_Text(text.out()));
            check(message->get_Type(&type));
            check(message->get_Code(&code));
            std::string line = text.str();
            // With a path each message becomes a JSON object on one line, without one the bare
            // text is written. Bytes that are not UTF-8 are replaced, because dump would otherwise
            // throw and the line would be lost.
            if (!path_.empty())
                line = nlohmann::ordered_json{{"type", type}, {"code", code}, {"description", line}}.dump(
                    -1, ' ', false, nlohmann::json::error_handler_t::replace);
            // Appends, so earlier lines stay. For a path of four bytes or fewer, or when opening
            // fails, the JSON lines go to stdout; a failed opening is tried again at the next
            // message.
            if (!log_ && path_.size() > 4) log_.reset(std::fopen(path_.c_str(), "a"));
            std::FILE* out = log_ ? log_.get() : stdout;
            std::fprintf(out, "%s \n", line.c_str());
            std::fflush(out);
        });
        return S_OK;  // a message that can't be delivered must not stop the job
    }

private:
    struct Close {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };
    Ref<IGPMessages> messages_;
    std::string path_;
    std::unique_ptr<std::FILE, Close> log_;
};
REGISTER_CLASS(RasterMessagesCallback);

}  // namespace
}  // namespace vexa
