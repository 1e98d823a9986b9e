#include "platform/commands/command_answer.h"

#include "platform/core/pack.h"
#include "platform/core/stream.h"

namespace vexa {

Ref<IBlobStream> storedAnswer(const CommandAnswer& answer) {
    const Ref<IBlobStream> memory = newMemoryStream();
    StreamWriter out(memory.get());
    out.put(answer.status);
    out.text(answer.error);
    out.put(int64_t{answer.took.count()});
    try {
        out.variant(answer.value);
    } catch (const Failure&) {
        return storedAnswer({.status = unstorable});
    }
    return memory;
}

CommandAnswer answerIn(IBlobStream& stored) {
    // The stream may come from a host, at any position.
    const Ref<IBlobStream> memory = newBlobStream(bytesIn(stored));
    StreamReader in(memory.get());
    CommandAnswer answer;
    answer.status = in.get<HRESULT>();
    answer.error = in.text();
    answer.took = std::chrono::steady_clock::duration(in.get<int64_t>());
    answer.value = in.variant();
    return answer;
}

}  // namespace vexa
