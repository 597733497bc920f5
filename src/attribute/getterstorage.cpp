/*
 * Keeps the latest answer for each attribute id, and creates the storage of a handle when it is
 * first asked for.
 */
#include "attribute/getterstorage.h"

const ZVTBuffer& GetterStorage::keep(int id, const ZVTBuffer& answer) {
    const auto [place, isNew] = d_answers.try_emplace(id, answer);
    if (!isNew && place->second.compare(answer) != 0)
        place->second = answer;
    return place->second;
}

GetterStorage& getGetterStorage(const Target& target) {
    static std::mutex mutex;  // for environments, which have no lock of their own
    std::unique_lock lock(mutex, std::defer_lock);
    if (!target.isConnection())
        lock.lock();
    std::shared_ptr<GetterStorage>& storage = target.isConnection() ? target.connection->getterStorage : target.environment->getterStorage;
    if (!storage)
        storage = std::make_shared<GetterStorage>();
    // The static mutex guards only the creation and is released on return; callers then take the
    // storage's own lock.
    return *storage;
}
