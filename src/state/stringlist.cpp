// The C lists of texts that callbacks see.

#include "cms/base/memory.h"
#include "state/connection.h"

// Returns the head of the list. The caller has to keep it, because for a null list the new node is
// the head.
ssl_strList* ssl_strListAppend(ssl_strList* list, const ZVTString& text) {
    struct Free {
        void operator()(void* memory) const { zvt_free(memory); }
    };
    std::unique_ptr<char, Free> copy(zvt_strdup(text.c_str()));
    auto* const node = static_cast<ssl_strList*>(zvt_malloc(sizeof(ssl_strList)));
    *node = {copy.release(), nullptr};

    // Points at the link to fill, so an empty list needs no case of its own.
    ssl_strList** end = &list;
    while (*end != nullptr)
        end = &(*end)->next;
    *end = node;
    return list;
}

void ssl_strListFree(ssl_strList* list) {
    while (list != nullptr) {
        // Read before the node is freed, as it is gone afterwards.
        ssl_strList* const next = list->next;
        zvt_free(list->text);
        zvt_free(list);
        list = next;
    }
}
