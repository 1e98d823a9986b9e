// Notes on a cloud of photos, which lie beside the points of its pairs: "clouds/pairs/City.txt" tells what the cloud is
// made of. So a later run knows what it can keep of an interrupted one, and two mosaic datasets of one name don't replace
// each other's points.
#pragma once

#include <filesystem>
#include <string>

namespace host {

class CloudNotes {
public:
    // `madeOf` has a line for all that the points depend on. Fails while another run is working on the cloud, and if the
    // cloud belongs to another mosaic dataset.
    CloudNotes(const std::filesystem::path& file, const std::string& mosaic, std::string madeOf);

    // An earlier run has begun with the same photos and options.
    bool isBegun() const { return earlier_.starts_with(madeOf_); }
    // An earlier release may have chosen other pairs, so that its clouds are never complete.
    bool isComplete() const { return earlier_.starts_with(madeOf_ + complete) && earlier_.ends_with(ownChoice); }
    void begin() const { write(""); }
    void finish() const { write(complete); }

private:
    // Lets one run work on a cloud at a time: another would remove what it takes for the rest of an interrupted one.
    class Turn {
    public:
        explicit Turn(const std::filesystem::path& file);
        ~Turn();
        Turn(const Turn&) = delete;

    private:
        const int file_;
    };

    void checkOwner() const;
    void write(const char* state) const;

    static constexpr auto complete = "complete\n", ownChoice = "pairs=whole ground\n";
    const std::filesystem::path file_;
    const Turn turn_;
    const std::string madeOf_;
    const std::string owner_;  // as seen from the notes, so that a copied project isn't taken for its model
    std::string earlier_;      // what an earlier run has written
};

}  // namespace host
