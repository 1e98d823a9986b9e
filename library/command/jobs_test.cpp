// Generators, listeners, and what a job leaves behind.
#include <vexa/command_generators.h>
#include <vexa/command_messages.h>
#include <vexa/job_listeners.h>

#include "command/args.h"
#include "command/new_command.h"
#include "command/site_message.h"
#include "platform/com/numbers.h"
#include "platform/com/give.h"
#include "platform/core/file.h"
#include "platform/core/pack.h"
#include "platform/core/test_persisted.h"
#include "platform/core/server_site.h"
#include "platform/raster_store/test_folder.h"

#include <gtest/gtest.h>

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

namespace vexa {
namespace {

class Jobs : public TestFolder {
protected:
    static Ref<IPropertySet> set(std::initializer_list<std::pair<const char*, Variant>> values) {
        const auto made = newPropertySet();
        for (const auto& [name, value] : values) setProperty(made.get(), name, value);
        return made;
    }
    static Args argumentOf(IRasterCommand* command) {
        Variant argument;
        check(command->get_Argument(argument.out()));
        return Args(argument);
    }
    // The ids of all commands, for batches with the number of subcommands, and the final answer.
    static std::string all(IRasterCommands* commands) {
        std::string told;
        for (;;) {
            Ref<IRasterCommand> command;
            int32_t id = 0, count = 0;
            const HRESULT answer = commands->Next(command.out());
            if (answer != S_OK) return told + (answer == S_FALSE ? "end" : "failure");
            check(command->get_ID(&id));
            // A batch is recognized by its "Subcommands"; for a single command the count stays 0
            // and isn't told.
            if (const auto batch = argumentOf(command.get()).object<IVariantArray>("Subcommands"))
                check(batch->get_Count(&count));
            told += numberText(id) + (count ? "x" + numberText(count) : "") + " ";
        }
    }
};

// Rows with the ids 1 to `count`. Their raster is given by name; every third row has none.
class Rows final : public Object<Rows, ICursor> {
public:
    // Field 1 holds the text "name " with the id, and any other field the raster. An empty
    // property set stands in for the raster's name, because the generator merely asks whether
    // there is an object.
    class Row final : public Object<Row, IRow> {
    public:
        explicit Row(int64_t id) : id(id) {}
        HRESULT get_Value(int32_t field, VARIANT* value) override {
            if (field == 1) *value = Variant("name " + numberText(id)).detach();
            else *value = id % 3 == 0 ? VARIANT{} : Variant(newPropertySet()).detach();
            return S_OK;
        }
        HRESULT put_Value(int32_t, VARIANT) override { return E_NOTIMPL; }
        HRESULT get_Fields(IFields**) override { return E_NOTIMPL; }
        HRESULT get_OID(int64_t* out) override { return give(out, id); }
        HRESULT get_Table(ITable**) override { return E_NOTIMPL; }
        HRESULT Store() override { return E_NOTIMPL; }
        HRESULT Delete() override { return E_NOTIMPL; }
        const int64_t id;
    };
    // `broken` is the id at which reading fails. Ids start at 1, so the default of 0 never
    // matches.
    explicit Rows(int64_t count, int64_t broken = 0) : count_(count), broken_(broken) {}
    // Knows the field "Name" alone; any other name gets -1, as from a table without that field.
    HRESULT FindField(BSTR name, int32_t* index) override { return give(index, bstrToUtf8(name) == "Name" ? 1 : -1); }
    HRESULT get_Fields(IFields**) override { return E_NOTIMPL; }
    HRESULT NextRow(IRow** row) override {
        *row = nullptr;
        // next_ doesn't move, so the error comes again with each further call.
        if (next_ == broken_) return STG_E_READFAULT;
        return next_ > count_ ? S_FALSE : give(row, make<Row>(next_++));
    }
    HRESULT UpdateRow(IRow*) override { return E_NOTIMPL; }
    HRESULT DeleteRow() override { return E_NOTIMPL; }
    HRESULT InsertRow(IRow*, int64_t*) override { return E_NOTIMPL; }
    HRESULT Flush() override { return E_NOTIMPL; }

private:
    int64_t next_ = 1;
    const int64_t count_, broken_;
};

TEST_F(Jobs, GeneratorsLeaveNothingOut) {
    // The field "None" doesn't exist in the rows and must be passed over without an error.
    const auto batches = set({{"MTCOptions", Variant(set({{"BatchSize", 3}, {"Concurrency", 2}}))},
                              {"AttributeNames", Variant(newStringArray(std::vector<std::string>{"Name", "None"}))}});
    const auto simple = create<ISimpleRasterCommands>(classes::SimpleRasterCommands);
    check(simple->Init(Bstr("Test"), batches.get(), 0, make<Rows>(7).get()));
    // The rows 1, 2 and 4 fill the first batch, 5 and 7 the second. A batch bears the id of its
    // last row.
    EXPECT_EQ(all(simple.get()), "4x3 7x2 end");  // rows 3 and 6 have no raster
    Ref<IRasterCommand> command;
    // The end was told once and the rows were dropped, so the generator now counts as not
    // initialized.
    EXPECT_EQ(simple->Next(command.out()), E_FAIL);
    // Without a pattern there are no batches: 1, 2 and 4 come singly, then row 5 can't be read.
    check(simple->Init(Bstr("Test"), nullptr, 0, make<Rows>(7, 5).get()));
    EXPECT_EQ(all(simple.get()), "1 2 4 failure");  // a read error isn't the end

    // A single row still becomes a batch when the pattern asks for batches, so the argument is
    // looked for in the first subcommand.
    check(simple->Init(Bstr("Test"), batches.get(), 0, make<Rows>(1).get()));
    ASSERT_EQ(simple->Next(command.out()), S_OK);
    Variant first;
    check(argumentOf(command.get()).object<IVariantArray>("Subcommands")->get_Element(0, first.out()));
    const Args one(property(first.object<IPropertySet>().get(), "Argument"));
    EXPECT_EQ(one.number("OID", 0), 1);
    EXPECT_EQ(Args(one.value("AttributeSet")).text("Name"), "name 1");

    const auto ids = create<IFIDSetCommands>(classes::FIDSetCommands);
    check(ids->Init(Bstr("Test"), nullptr, make<Rows>(250).get(), 100));
    // Three commands with 100, 100 and 50 ids, numbered from 0.
    EXPECT_EQ(all(ids.get()), "0 1 2 end");
    EXPECT_EQ(ids->Next(command.out()), E_PENDING);

    const auto generic = create<IGenericPropertySetCommands>(classes::GenericPropertySetCommands);
    const Ref<IArray> own = newArray();
    for (int i = 0; i < 3; ++i) check(own->Add(set({{"Value", i}}).get()));
    check(generic->Init(Bstr("Test"), set({{"Value", 9}, {"Common", 1}}).get(), own.get()));
    ASSERT_EQ(generic->Next(command.out()), S_OK);
    // Checks both values at once: 0 + 10 * 1 = 10. If the pattern's 9 won over the set's own
    // value, the sum would be 19; if "Common" were lost, it would be -10.
    EXPECT_EQ(argumentOf(command.get()).number("Value", -1) + 10 * argumentOf(command.get()).number("Common", -1), 10);
    // Command 0 has been taken above. The second call shows that the end can be asked for
    // repeatedly.
    EXPECT_EQ(all(generic.get()), "1 2 end");
    EXPECT_EQ(all(generic.get()), "end");

    for (const char* name : {"a.TIF", "b.tif", "c.txt"}) replaceFile(path(name), "");
    // Far longer than usual path buffers, to show that a line of the list isn't cut. The file
    // doesn't exist, and the generator doesn't look for it.
    const std::string longName(3000, 'x');
    // Mixes a byte order mark, both kinds of line ends and a name that the filter refuses.
    replaceFile(path("list.txt"), "\xEF\xBB\xBF" + path("b.tif") + "\r\n" + longName + ".tif\nno.txt\n");
    const auto files = create<IFileCommands>(classes::FileCommands);
    check(files->Init(Bstr("Test"), Bstr(path("")), Bstr("*.tif;*.img"), nullptr));
    // a.TIF and b.tif match, so the filter ignores case; c.txt and list.txt don't. The ids of
    // files start at 1.
    EXPECT_EQ(all(files.get()), "1 2 end");
    check(files->Init(Bstr("Test"), Bstr(path("list.txt")), Bstr("*.tif"), nullptr));
    ASSERT_EQ(files->Next(command.out()), S_OK);
    // Equal only if the byte order mark has been removed from the first line.
    EXPECT_EQ(argumentOf(command.get()).text("Path"), path("b.tif"));
    ASSERT_EQ(files->Next(command.out()), S_OK);
    EXPECT_EQ(argumentOf(command.get()).text("Path"), longName + ".tif");
}

TEST_F(Jobs, AnotherProcessHearsTheEventsAndCantStopTheJob) {
    const int server = ::socket(AF_INET, SOCK_STREAM, 0);
    // Port 0 lets the system choose a free port, which getsockname reads back below. A fixed port
    // could be in use.
    sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    ASSERT_EQ(::bind(server, reinterpret_cast<sockaddr*>(&address), size), 0);
    ASSERT_EQ(::listen(server, 1), 0);
    // A limit of 30 seconds for waiting, so that the test fails instead of hanging if nobody
    // connects.
    const timeval patience{30, 0};
    ASSERT_EQ(::setsockopt(server, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience), 0);
    ASSERT_EQ(::getsockname(server, reinterpret_cast<sockaddr*>(&address), &size), 0);

    const auto listener = create<ISocketListener>(classes::SocketListener);
    const auto status = create<IRasterStatus>(classes::RasterStatus);
    // A port has 16 bits, so 65535 is the highest.
    EXPECT_EQ(listener->put_Address(Bstr("localhost:70000")), E_INVALIDARG);
    EXPECT_EQ(status->FireStep(1), S_OK);  // no client is connected
    ASSERT_EQ(listener->put_Address(Bstr("127.0.0.1:" + numberText(ntohs(address.sin_port)))), S_OK);
    const int client = ::accept(server, nullptr, nullptr);
    ASSERT_GE(client, 0) << "nobody has connected";
    EXPECT_EQ(status->FireStep(7), S_OK);
    char got[18];
    // A stream may deliver the bytes in pieces; MSG_WAITALL waits until all 18 are there.
    ASSERT_EQ(::recv(client, got, sizeof got, MSG_WAITALL), 18);
    // The length comes first, as 32 bits with the lowest byte first: 14 bytes for "STEP 7" and its
    // closing zero, 7 characters of 2 bytes. With the 4 bytes of the length that makes 18. The
    // zero before the 7 is written as three octal digits, because "\07" would be read as one
    // character.
    EXPECT_EQ(std::string(got, sizeof got), std::string("\x0e\0\0\0S\0T\0E\0P\0 \0007\0\0\0", 18));
    ::close(client);  // the client disconnects
    ::close(server);
    // Several events, because the first one sent after the other side has closed can still seem to
    // succeed. The error comes with a later one, and the job must go on all the same.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(status->FireStep(i), S_OK);
}

TEST_F(Jobs, CancelObjectsStopWhatRunsOnTheThread) {
    const auto listener = create<ICancelListener>(classes::CancelListener);
    const auto file = create<IFileTrackCancel>(classes::FileTrackCancel);
    const auto status = create<IRasterStatus>(classes::RasterStatus);
    check(file->put_Path(Bstr(path("stop"))));
    // The status object isn't given the listener: the two find each other because they work on the
    // same thread.
    check(listener->putref_TrackCancel(file.query<ITrackCancel>().get()));
    EXPECT_EQ(status->FireStep(1), S_OK);
    replaceFile(path("stop"), "");
    // The existence of the file is the signal; it is empty.
    EXPECT_EQ(status->FireStep(1), S_FALSE);
    removeFile(path("stop"));
    VARIANT_BOOL goOn = VARIANT_TRUE;
    EXPECT_EQ(file.query<ITrackCancel>()->Continue(&goOn), S_FALSE);  // stays cancelled until it is reset
    // The file is gone by now, so nothing cancels again after the reset.
    check(file.query<ITrackCancel>()->Reset());
    EXPECT_EQ(file.query<ITrackCancel>()->Continue(&goOn), S_OK);
}

// Keeps the codes of the messages, so that the test can count the entries and tell them apart.
class Lines final : public Object<Lines, ILog> {
public:
    HRESULT AddMessage(int32_t, int32_t code, BSTR) override { return codes.push_back(code), S_OK; }
    std::vector<int32_t> codes;
};

TEST_F(Jobs, WorkersOfASiteAnswerWithResultsOrReasons) {
    const auto handler = create<IDCMessageHandler>(classes::RasterCommanderHandler);
    const auto site = newPropertySet();
    // Sends a command as a site would: saved into the body of a request. The same response is used
    // for several calls, so each must overwrite what the one before has left.
    const auto handle = [&](const char* name, const Ref<Message>& response) {
        const Ref<Message> request = make<Message>();
        request->body = newMemoryStream();
        SaveObject(newCommand(name, 1, Variant(set({{"Duration", 0}, {"Message", "done"}}))).get(),
                   request->body.get());
        return handler->Handle(request.get(), response.get(), nullptr);
    };
    const Ref<Message> response = make<Message>();
    // Refused, because no server environment is set up yet.
    EXPECT_EQ(handle("Test", response), static_cast<HRESULT>(0x80048072));
    // In force until the end of the test. It refers to the same property set, so values that are
    // added to `site` below count for the later calls.
    const ServerEnvironment serving(site.get());
    // The environment exists now, but it names no session folder yet.
    EXPECT_EQ(handle("Test", response), static_cast<HRESULT>(0x80048073));
    setProperty(site.get(), "DCSessionDir", "/session");
    ASSERT_EQ(handle("Test", response), S_OK);
    EXPECT_EQ(response->successCount, 1);
    // The result is read from the start of the stream.
    check(response->body->Seek(0, IStream::FromStart, nullptr));
    EXPECT_EQ(StreamReader(response->body.get()).variant().text(), "done");

    const Ref<Lines> log = make<Lines>();
    setProperty(site.get(), "DCServerLog", Variant(Ref<ILog>(log)));
    EXPECT_EQ(handle("Nonsense", response), E_INVALID_COMMAND);
    // Exactly one entry: the successful command before has logged nothing, because the log was
    // added after it.
    ASSERT_EQ(log->codes, std::vector{300001});
    // Was 1 after the successful command, so the handler has set it anew.
    EXPECT_EQ(response->successCount, 0);
    const std::string record = response->text(), start = R"("error":")";
    EXPECT_TRUE(record.starts_with(R"({"success":false,"sessionDir":"/session","requestId":"r7","hr":-2147188687,)"))
        << record;
    // The error is the last value of the record. Taking 2 off the remaining length removes the
    // closing quote and brace and leaves the Base64 text.
    const size_t from = record.find(start) + start.size();
    // The error information survives the way through the text and yields the code that Handle
    // returned.
    EXPECT_EQ(LoadErrorInfoFromBlob(fromBase64(record.substr(from, record.size() - from - 2))), E_INVALID_COMMAND);
}

TEST_F(Jobs, StoredBatchesAreSafeAndResultsTellNoSecrets) {
    const auto subcommands = create<IVariantArray>(classes::VariantArray);
    check(subcommands->Add(Variant(set({{"ID", 3}, {"Argument", Variant(set({{"Duration", 0}}))}}))));
    // "DataStoreInfos" and "OrgAndUserId" are the values that must not reach the result file; the
    // searches below look for their bytes.
    const auto batch = newCommand("Test", 1,
                                  Variant(set({{"Subcommands", Variant(subcommands)},
                                               {"JobDirectory", path("")},
                                               {"ResultSerFileName", "result.ser"},
                                               {"DataStoreInfos", std::vector<double>{1234.5}},
                                               {"OrgAndUserId", "secret"}})),
                                  classes::MultithreadedCommand);
    checkPersisted(batch);
    Variant result;
    ASSERT_EQ(batch.query<IRasterCommand2>()->Execute(result.out()), S_OK);
    // The command answers with the path of the file, made from "JobDirectory" and
    // "ResultSerFileName", not with the results themselves.
    EXPECT_EQ(result.text(), path("result.ser"));
    const std::string file = readFile(path("result.ser"));
    const double number = 1234.5;
    // Shows that the file stores text with 2 bytes per character, 16 for these 8 letters. Without
    // this proof, not finding "secret" in the same form would mean little. The lengths are given
    // because the text contains zeros.
    EXPECT_NE(file.find(std::string("D\0u\0r\0a\0t\0i\0o\0n\0", 16)), std::string::npos);
    EXPECT_EQ(file.find(std::string("s\0e\0c\0r\0e\0t\0", 12)), std::string::npos);
    // A number would be stored as its 8 bytes, so these are searched for instead of a text.
    EXPECT_EQ(file.find(std::string(reinterpret_cast<const char*>(&number), 8)), std::string::npos);
}

}  // namespace
}  // namespace vexa
