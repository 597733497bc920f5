#include "attribute/getterstorage.h"

const ZVTBuffer& GetterStorage::keep(int id, const ZVTBuffer& answer) {
    const auto [place, isNew] = d_answers.try_emplace(id, answer);
    if (!isNew && place->second.compare(answer) != 0)
        place->second = answer;
    return place->second;
}

GetterStorage& getGetterStorage(std::shared_ptr<GetterStorage>& storage) {
    static std::mutex mutex;
    const std::lock_guard guard(mutex);
    if (!storage)
        storage = std::make_shared<GetterStorage>();
    return *storage;
}
