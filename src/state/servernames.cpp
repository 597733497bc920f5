/*
 * Fills and reads the server's table from host name to key labels; maps copied from each other
 * share one table until one of them adds a label.
 */
#include "state/settings.h"

void ZVTServerNameKeyMap::add(const ZVTString& hostName, const ZVTConstString& keyLabel) {
    d_entries.change()[hostName].push_back(keyLabel);
}

std::vector<ZVTConstString> ZVTServerNameKeyMap::getKeyLabels(const ZVTString& hostName) const {
    const auto found = d_entries->find(hostName);
    return found != d_entries->end() ? found->second : std::vector<ZVTConstString>{};
}

std::ostream& ZVTServerNameKeyMap::display(std::ostream& out, int, const ZVTString&) const {
    // Shows the first label of each name; there is one, because add creates a name together with
    // its first label.
    for (const auto& [hostName, keyLabels] : *d_entries)
        out << " name: " << hostName << " label: " << std::string_view(keyLabels.front()) << '\n';
    return out;
}
