/*
 * Compares the settings with those of the previous run to decide which steps have to be repeated.
 * A new survey makes balancing and matching due again, as far as the settings ask for them.
 */
#include "color/color_settings.h"

namespace vexa {

ColorSteps whatToDo(const ColorSettings& now, const std::optional<ColorSettings>& before) {
    ColorSteps steps{.survey =
                         !before || now.grouping != before->grouping || now.isIncremental != before->isIncremental};
    const auto isBalancedAlike = [&] {
        return now.balance == before->balance && now.surface == before->surface &&
               now.preStretch == before->preStretch && now.gamma == before->gamma && now.lowClip == before->lowClip &&
               now.highClip == before->highClip;
    };
    // Images are matched as they look when they have been balanced.
    const bool isNew = steps.survey || !isBalancedAlike();
    // With neither balance, stretch nor matching chosen, the balance step still runs.
    steps.balance = isNew && (now.balance != NoBalance || now.preStretch != NoPreStretch || now.matching == NoMatching);
    steps.match = now.matching != NoMatching && (isNew || now.matching != before->matching);
    return steps;
}

}  // namespace vexa
