// Tells the caller how far the work is, as documents.h describes. This is an estimate, because nobody knows in advance
// how many rounds an adjustment takes.
#pragma once

#include <fstream>
#include <string>

namespace vexa {

class Progress {
public:
    explicit Progress(const std::string& path) : file_(path, std::ios::binary) {}

    // Begins a stage that ends at this part of the whole work.
    void beginStage(double end) {
        done_ = end_;
        end_ = end;
        report();
    }
    // Comes nearer to the end of the stage, but never reaches it.
    void step() {
        constexpr double share = 0.08;  // stages of usual blocks take 10 to 50 steps
        done_ += share * (end_ - done_);
        report();
    }

private:
    void report() {
        for (; writtenCount_ < static_cast<int>(100 * done_); ++writtenCount_) file_.put('.');
        file_.flush();
    }
    std::ofstream file_;  // the work goes on if it can't be written
    double done_ = 0, end_ = 0;
    int writtenCount_ = 0;
};

}  // namespace vexa
