// The command `vexa batch`: runs commands from a file:
//
//     [{"command": "BuildPyramids", "Raster": "a.tif", "Levels": 4},
//      {"command": "CalculateStatistics", "Raster": "b.tif", "IgnoreValues": [0, 255]}]
//
// All keys but "command" are arguments. Lists of numbers are passed as such, lists of texts as datasets. An object is
// created from its text form by its "type", or is an area given by its corners. Without a type, it is a set of values,
// as in "Parameters": {"MaxFeaturePointCount": 500}. Commands that need the files of earlier ones wait for these
// (command_order.h). Ctrl-C stops the batch.
#include <vexa/commands.h>
#include <vexa/dataset.h>
#include <vexa/geometry.h>
#include <vexa/text_forms.h>

#include "host/bands.h"
#include "host/bar.h"
#include "host/command_files.h"
#include "host/command_order.h"
#include "host/dask_workers.h"
#include "host/interrupt.h"
#include "host/rows.h"
#include "host/values.h"

#include <algorithm>
#include <charconv>
#include <fstream>
#include <sstream>

namespace host {
namespace {

using namespace vexa;

// Reads geometries in the short forms {"xmin": 0, ...} and {"rings": ...}. Null for other objects.
Ref<IGeometry> areaIn(const Ref<IJSONObject>& object) {
    // The reference is read first, because ReadGeometry below takes it along. Without a
    // "spatialReference", or with one that isn't a text, it stays null.
    Ref<IGeometry> area;
    Ref<ISpatialReference> reference;
    Value named;
    check(object->GetValue(Bstr("spatialReference"), named.out(), nullptr), "reading an object");
    if (named.v.vt == VT_BSTR) reference = referenceNamed(bstrToUtf8(named.v.text));
    // The member that is present chooses the type: "xmin" gives an envelope and "rings" a polygon.
    // With neither, area stays null, and convert goes on to its other readings of the object.
    for (const auto& [member, type] : {std::pair("xmin", GeometryEnvelope), {"rings", GeometryPolygon}}) {
        Value ignored;
        VARIANT_BOOL isThere = VARIANT_FALSE;
        check(object->GetValue(Bstr(member), ignored.out(), &isThere), "reading an object");
        // Presence decides, not the value, so an area that begins at "xmin": 0 is still one.
        if (isThere)
            check(create<IGeometryJSONConverter>(classes::GeometryJSONConverter)
                      ->ReadGeometry(object.get(), type, reference.get(), area.out()),
                  "reading an area");
    }
    return area;
}

// A set of values may be written with its class, as any other object. Its stored form has a list of "properties".
bool isSetOfValues(const Ref<IJSONObject>& object) {
    Bstr type;
    Value list;
    VARIANT_BOOL hasType = VARIANT_FALSE, isStoredForm = VARIANT_FALSE;
    // {"type": "PropertySet", "A": 1} is a set with the value A. With a list of "properties"
    // beside the type it is the stored form, which convert leaves to the library's converter.
    check(object->GetString(Bstr("type"), type.out(), &hasType), "reading an object");
    check(object->GetValue(Bstr("properties"), list.out(), &isStoredForm), "reading an object");
    return !hasType || (type.str() == "PropertySet" && !isStoredForm);
}

// Declared ahead because valuesIn and convert call each other: a set may hold lists and objects,
// and these may hold sets again.
void convert(const Value& value, VARIANT* out);

// The members of an object, except for the one that tells what it is.
Ref<IPropertySet> valuesIn(const Ref<IJSONObject>& object, const std::string& kind) {
    const auto values = create<IPropertySet>(classes::PropertySet);
    int32_t members = 0;
    check(object->get_Count(&members), "reading the file");
    for (int32_t i = 0; i < members; ++i) {
        Bstr key;
        Value rawValue, value;
        check(object->GetMember(i, key.out(), rawValue.out()), "reading the file");
        // The caller says which key to leave out: make passes "command", convert passes "type". So
        // a command may have an argument named "type", and a nested set a value named "command".
        if (key.str() == kind) continue;
        // Commands get a reference as an object, not as its name. convert would copy the text
        // unchanged, so this key has to be caught before it.
        if (key.str() == "SpatialReference" && rawValue.v.vt == VT_BSTR) {
            put(values, key.str(), referenceNamed(bstrToUtf8(rawValue.v.text)));
            continue;
        }
        convert(rawValue, value.out());
        check(values->SetProperty(key, value), "reading the file");
    }
    return values;
}

// Converts a value of the file to the form that commands need.
void convert(const Value& value, VARIANT* out) {
    // Areas are tried first. Their short forms may have no type, and isSetOfValues would then take
    // {"xmin": 0, ...} for a plain set of values. What is neither goes to the library's converter.
    // The out variant must be empty on entry, since its members are overwritten without being
    // cleared.
    if (const auto object = value.object<IJSONObject>()) {
        Ref<IUnknown> newObject = areaIn(object);
        if (!newObject && isSetOfValues(object)) newObject = valuesIn(object, "type");
        if (!newObject)
            check(create<IObjectJSONConverter>(classes::JSONObjectConverter)
                      ->FromJSONObject(object.get(), nullptr, newObject.out()),
                  "reading an object");
        // detach gives the reference to the variant, so newObject doesn't release it at the end of
        // the block.
        out->vt = VT_UNKNOWN;
        out->unknown = newObject.detach();
    } else if (const auto array = value.object<IJSONArray>()) {
        int32_t count = 0;
        check(array->get_Count(&count), "reading a list");
        // One pass builds both forms, as the kind of list is known only at its end. [0, 255]
        // leaves as an array of two doubles. [1, "a"] leaves as a variant array with both
        // elements, and the doubles gathered so far are dropped.
        bool numbers = true;
        const auto list = create<IVariantArray>(classes::VariantArray);
        std::vector<double> values;
        for (int32_t i = 0; i < count; ++i) {
            Value raw, element, number;
            check(array->GetValue(i, raw.out()), "reading a list");
            convert(raw, element.out());
            // Texts are ruled out before the conversion, as VariantChangeType can turn "12" into a
            // number and a list of such names would become numbers. Once false, the flag stays
            // false, so number is read only after a conversion that succeeded.
            numbers =
                numbers && element.v.vt != VT_BSTR && succeeded(VariantChangeType(number.out(), &element.v, VT_R8));
            if (numbers) values.push_back(number.v.r8);
            check(list->Add(element), "reading a list");
        }
        // An empty list still counts as numbers here. The test of count sends it on as an empty
        // variant array.
        if (numbers && count > 0) {
            // The type is set once there is an array, and before the elements are put in. Thus the
            // variant describes what it holds even if one of the checks throws.
            out->array = SafeArrayCreateVector(VT_R8, 0, static_cast<uint32_t>(count));
            if (!out->array) throw std::bad_alloc();
            out->vt = VT_ARRAY | VT_R8;
            for (int32_t i = 0; i < count; ++i)
                check(SafeArrayPutElement(out->array, &i, &values[static_cast<size_t>(i)]), "reading a list");
        } else {
            // Also reached by lists of objects and of lists, whose elements were converted one by
            // one above.
            out->vt = VT_UNKNOWN;
            out->unknown = Ref<IUnknown>(list).detach();
        }
    } else check(VariantCopy(out, &value.v), "reading a value");
}

// The source from which the executor draws its commands. The constructor makes and checks them,
// putInOrder works out which wait for which, Next hands them out, and run calls finish for each
// result so that waiting ones become free. A command's id is its place in the file, counted from
// 1, and commands_[id - 1] holds it.
class Commands final : public Callback<IRasterCommands> {
public:
    // All commands are checked before the first one runs.
    explicit Commands(const Ref<IJSONArray>& list) {
        check(list->get_Count(&count), "reading the file");
        std::string trouble;
        for (int32_t i = 0; i < count; ++i) {
            // Faults are gathered instead of ending the loop, so that one message names them all,
            // such as those of commands 2 and 5. A faulty command leaves no entry in commands_,
            // which shifts the later ones. The throw after the loop keeps such a list from being
            // used.
            try {
                Value element;
                check(list->GetValue(i, element.out()), "reading the file");
                commands_.push_back(make(element, i + 1));
            } catch (const std::exception& problem) {
                trouble += "\n  command " + std::to_string(i + 1) + ": " + problem.what();
            }
        }
        if (!trouble.empty()) throw std::runtime_error("nothing was run:" + trouble);
    }
    // Opens mosaic datasets, so the folders of distant workers have to be marked before.
    void putInOrder() { order_ = commandFiles_.order(); }
    // Has three answers. If command 2 needs a file of command 1, the first call gives command 1,
    // and calls before finish(1) give E_COMMANDS_IN_FLIGHT. After it, a call gives command 2, and
    // the next one S_FALSE for the end.
    HRESULT Next(IRasterCommand** command) override {
        *command = nullptr;
        // Has to come before order_.next(), whose empty answer would otherwise be reported as
        // commands in flight although none are left to give.
        if (givenCount_ == commands_.size()) return S_FALSE;
        const std::optional<size_t> next = order_.next();
        if (!next) return E_COMMANDS_IN_FLIGHT;
        ++givenCount_;
        *command = Ref(commands_[*next]).detach();
        return S_OK;
    }
    // Ids start at 1 and the places in order_ at 0, so id 3 finishes place 2. run also calls this
    // for commands that failed, so those that wait for them are still given out.
    void finish(int32_t id) { order_.finish(static_cast<size_t>(id) - 1); }

    // The length of the list in the file. Once the constructor has returned, it equals the number
    // of commands made.
    int32_t count = 0;
    std::vector<std::string> files;  // that the commands name

private:
    // Turns one element of the list into a command. It throws for whatever can be found wrong
    // without running it, and the constructor adds the number of the command to the message.
    Ref<IRasterCommand> make(const Value& element, int32_t id) {
        const auto object = element.object<IJSONObject>();
        Bstr name;
        VARIANT_BOOL found = VARIANT_FALSE;
        if (object) check(object->GetString(Bstr("command"), name.out(), &found), "reading the file");
        // An element that is no object at all, such as a number, ends here too, since found is
        // then still false.
        if (!found) throw std::runtime_error("it has no \"command\"");
        if (name.str() == "TransferFiles")  // its items are objects that a class of the library makes
            throw std::runtime_error("hosts copy files by the class TransferFiles, which vexa/transfer.h tells of");
        const Ref<IPropertySet> argument = valuesIn(object, "command");
        // The arguments are checked in their converted form, the same that Init gets below.
        check(commandList_->CheckArguments(name, argument.get()), "looking at its arguments");
        // A command may lack either argument, so a failed GetProperty is passed over. Only single
        // texts are noted; runBatch hands them to DaskWorkers.
        for (const char* file : {"Raster", "OutputURI"}) {
            Value value;
            if (succeeded(argument->GetProperty(Bstr(file), value.out())) && value.v.vt == VT_BSTR)
                files.push_back(bstrToUtf8(value.v.text));
        }
        // Called once for each command in the order of the file, because Next uses the places that
        // come out of order_ as indexes into commands_.
        commandFiles_.add(name.str(), argument.get());
        const auto command = create<IRasterCommand>(classes::RasterCommand);
        check(command->Init(name, id, Value(argument)), "making a command");
        return command;
    }

    const Ref<IRasterCommandList> commandList_ = create<IRasterCommandList>(classes::RasterCommander);
    std::vector<Ref<IRasterCommand>> commands_;
    // Filled by putInOrder, which must run before the executor asks for the first command.
    CommandOrder order_;
    CommandFiles commandFiles_;
    // Counts the commands handed out, whether or not they have finished.
    size_t givenCount_ = 0;
};

// The result of a command as one line of text.
std::string textOf(const Value& value) {
    // The forms are tried from the most telling to the plainest, and one that can't be read in
    // full falls through to the next. An empty value gives an empty text, for which line() leaves
    // out the colon.
    Value text;
    if (value.v.vt == VT_EMPTY) return "";
    // The folder and the name are joined, so "/data" and "a.tif" give "/data/a.tif".
    if (const auto made = value.object<IDatasetName>()) {
        Ref<IWorkspaceName> place;
        Bstr folder, name;
        if (succeeded(made->get_Name(name.out())) && succeeded(made->get_WorkspaceName(place.out())) && place &&
            succeeded(place->get_PathName(folder.out())))
            return folder.str() + "/" + name.str();
    }
    if (const auto name = value.object<IName>()) {
        Bstr path;
        if (succeeded(name->get_NameString(path.out()))) return path.str();
    }
    if (const auto list = value.object<IStringArray>()) {
        std::string lines;
        for (const std::string& line : textsIn(list.get())) lines += (lines.empty() ? "" : "; ") + line;
        return lines;
    }
    // Objects end here in any case, as JSON or as "an object", and don't reach the conversion to
    // text below.
    if (value.v.vt == VT_UNKNOWN) {
        Bstr json;
        return succeeded(ToJSON(value.v.unknown, json.out())) ? json.str() : "an object";
    }
    return succeeded(VariantChangeType(text.out(), &value.v, VT_BSTR)) ? bstrToUtf8(text.v.text) : "a value";
}

// "4x" is refused because reading stops before the end. An empty text and a number too large for
// 32 bits both leave count at 0, so the second test refuses them.
int32_t workersIn(const std::string& text) {
    int32_t count = 0;
    const char* const end = text.data() + text.size();
    if (std::from_chars(text.data(), end, count).ptr != end || count < 1)
        throw Usage("\"" + text + "\" is no number of workers, which is 1 or more");
    return count;
}

// Lets check make the message, so that a failed command reads like any other error. The text is
// empty if check accepts the status.
std::string reasonOf(int32_t status) {
    try {
        check(status, "the command");
        return "";
    } catch (const Error& problem) {
        return problem.what();
    }
}

Ref<IJSONArray> listIn(const std::string& path) {
    std::ifstream file(path);
    std::stringstream text;
    if (!file) throw std::runtime_error(path + " can't be read");
    // Streaming a buffer that yields no characters sets the fail bit, which is how an empty file
    // is noticed.
    if (!(text << file.rdbuf())) throw std::runtime_error(path + " is empty");
    const auto list = create<IJSONArray>(classes::JSONArray);
    // The parser knows only the text, so the path is added to its message here.
    try {
        check(list->ParseString(Bstr(text.str())));
    } catch (const Error& problem) {
        throw std::runtime_error(path + ": " + problem.what());
    }
    return list;
}

// What is left of a finished command: text is its result, or the reason if it failed.
struct Answer {
    int32_t id = 0;
    std::string command, text;
    bool hasFailed = false;
};

// Turns the status and value of a result into an Answer. A command that failed doesn't throw here;
// only a result that can't be read does.
Answer answerIn(const Ref<IRasterCommandResult>& result) {
    int32_t status = 0;
    result->get_Status(&status);
    const std::string reason = reasonOf(status);  // first, because reading it removes it from the thread
    Ref<IRasterCommand> command;
    Bstr name;
    Value value;
    Answer answer;
    check(result->get_Command(command.out()), "reading a result");
    check(result->get_Result(value.out()), "reading a result");
    command->get_Name(name.out());
    command->get_ID(&answer.id);
    answer.command = name.str();
    // This code counts as a failure for failed(), yet a raster too small for pyramids is no
    // trouble. It is therefore reported as a success with a text of its own.
    const bool needsNothing = status == E_NO_PYRAMIDS_NEEDED;
    answer.hasFailed = failed(status) && !needsNothing;
    answer.text = answer.hasFailed ? reason : textOf(value);
    if (needsNothing) answer.text = "too small to need pyramids";
    // S_FALSE passes as a success above. For SplitRaster it is turned into a failure, with the
    // warning added after the result; for other commands it stays a success.
    if (status == S_FALSE && answer.command == "SplitRaster") {
        answer.hasFailed = true;
        answer.text += " may lack pixels, as its raster is damaged";
    }
    return answer;
}

std::string json(const Answer& answer) {
    return "{\"id\": " + std::to_string(answer.id) + ", \"command\": " + host::quoted(answer.command) +
           ", \"succeeded\": " + (answer.hasFailed ? "false" : "true") + ", \"answer\": " + host::quoted(answer.text) +
           "}";
}

// Gives "3 BuildPyramids: a.tif" for a success with a text, "3 BuildPyramids" without one, and "3
// BuildPyramids FAILED: reason" for a failure.
std::string line(const Answer& answer) {
    return std::to_string(answer.id) + " " + answer.command + (answer.hasFailed ? " FAILED" : "") +
           (answer.text.empty() ? "" : ": " + answer.text) + "\n";
}

// Returns why the commands ended early; empty if all were run.
std::string run(Commands& commands, int32_t workers, IUnknown* distant, std::vector<Answer>& answers) {
    // The bar is made after the interrupt and before FireStart, so it already listens when the
    // first event is fired.
    Interrupt interrupt;
    const Bar bar;
    const auto status = create<IRasterStatus>(classes::RasterStatus);
    const auto executor = create<ICommandExecutor>(classes::CommandExecutor);
    check(executor->put_InstanceCount(workers), "setting the number of workers");
    check(executor->putref_Options(distant), "setting the distant workers");
    Ref<IRasterCommandResults> results;
    std::string end;
    // The bar counts finished commands. With 4 commands and a width of 40, the first result fills
    // 10 places.
    status->FireStart(0, commands.count);
    try {
        check(executor->Execute(&commands, &interrupt, results.out()), "running the commands");
        // check throws for failures and returns other codes, so any success code but S_OK ends the
        // loop.
        for (Ref<IUnknown> next; check(results->Next(next.out()), "running the commands") == S_OK;) {
            answers.push_back(answerIn(next.query<IRasterCommandResult>()));
            // Must follow each result: commands that wait for this one are held back by Next until
            // it is told here.
            commands.finish(answers.back().id);
            status->FireStep(static_cast<int32_t>(answers.size()));
        }
    } catch (const Error& problem) {  // results so far are printed all the same
        end = problem.code == E_ABORT ? "stopped" : problem.what();
    }
    // Reached after an error as well, so the bar is wiped before runBatch prints.
    status->FireStop();
    return end;
}

}  // namespace

void runBatch(const Arguments& arguments) {
    checkCount(arguments, 1, 2, "a file with commands is needed");
    // 0: one for each processor
    const int32_t workers = arguments.words.size() > 1 ? workersIn(arguments.words[1]) : 0;
    // Nothing has run yet when this throws. It also fills files, which DaskWorkers needs next.
    Commands commands(listIn(arguments.words[0]));
    DaskWorkers distant(arguments, commands.files, true);
    commands.putInOrder();
    std::vector<Answer> answers;
    const std::string end = run(commands, workers, distant.workers(), answers);

    // The answers stand in the order in which their results came, which may differ from the
    // file's. Each carries its id for that reason.
    std::string text;
    for (const Answer& answer : answers)
        text += arguments.json ? (text.empty() ? "" : ",\n ") + json(answer) : line(answer);
    std::printf(arguments.json ? "[%s]\n" : "%s", text.c_str());
    const std::string done = std::to_string(answers.size());
    // Thrown after the printing, so the answers are complete on the output even if the batch ended
    // early. The message reads like "stopped after 3 of 10 commands".
    if (!end.empty()) throw Answered(end + " after " + done + " of " + std::to_string(commands.count) + " commands");
    if (const auto failures = std::ranges::count(answers, true, &Answer::hasFailed))
        throw Answered(std::to_string(failures) + " of " + done + " commands failed");
}

// Asks the same class that make checks arguments with, so the help follows what the library
// offers. The words passed to it aren't used.
std::string helpOnBatches(const std::vector<std::string>&) {
    const auto commandList = create<IRasterCommandList>(classes::RasterCommander);
    Ref<IStringArray> names;
    std::string text = "Commands and their arguments; those in brackets are optional:\n";
    check(commandList->get_Commands(names.out()), "asking for the commands");
    for (const std::string& name : textsIn(names.get())) {
        Bstr arguments;
        check(commandList->get_Arguments(Bstr(name), arguments.out()), "asking for the commands");
        text += "  " + name + " " + arguments.str() + "\n";
    }
    return text;
}

}  // namespace host
