// What the benchmarks share: the time of some work, and the table that compares it with other programs.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <initializer_list>
#include <string>

// The best of several runs, because other processes can only make them longer. `prepare` comes before each run and
// isn't counted.
template<class Work, class Prepare> double bestSeconds(int runs, Work&& work, Prepare&& prepare) {
    double best = 1e9;
    for (int run = 0; run < runs; ++run) {
        prepare();
        const auto start = std::chrono::steady_clock::now();
        work();
        best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}
template<class Work> double bestSeconds(int runs, Work&& work) {
    return bestSeconds(runs, work, [] {});
}

// A Markdown table of our times, in one or several ways, and those of the other programs. The last column is our first
// time divided by the least of theirs.
using Names = std::initializer_list<const char*>;
using Times = std::initializer_list<double>;

inline void printHead(Names ours, Names others) {
    std::string names, lines;
    for (const Names& some : {ours, others})
        for (const char* const name : some) {
            names += std::string(name) + " | ";
            lines += "---|";
        }
    std::printf("| | %sratio |\n|---|%s---|\n", names.c_str(), lines.c_str());
}
inline void printHead(Names others) { printHead({"ours"}, others); }

inline void printRow(const std::string& work, Times ours, Times others) {
    std::printf("| %s |", work.c_str());
    for (const Times& some : {ours, others})
        for (const double seconds : some) {
            if (seconds < 0.1) std::printf(" %.3f ms |", seconds * 1e3);
            else std::printf(" %.2f s |", seconds);
        }
    std::printf(" %.2f |\n", *ours.begin() / std::min(others));
    std::fflush(stdout);
}
inline void printRow(const std::string& work, double ours, Times others) { printRow(work, {ours}, others); }
