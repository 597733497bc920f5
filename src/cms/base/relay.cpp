#include "cms/base/relay.h"

#include <string_view>

namespace {

std::string_view firstName(const OSSL_ALGORITHM& algorithm) {
    const std::string_view names = algorithm.algorithm_names;
    return names.substr(0, names.find(':'));
}

// "RSA:rsaEncryption:1.2.840.113549.1.1.1" becomes "1.2.840.113549.1.1.1:RSA:rsaEncryption". Names without an identifier stay as they are.
std::string identifierFirst(std::string names) {
    const std::size_t colon = names.rfind(':');
    const std::string last = names.substr(colon + 1);
    return colon != names.npos && last.find_first_not_of("0123456789.") == last.npos ? last + ':' + names.substr(0, colon) : names;
}

// True for the kinds of ciphers that the library uses. Only these get a second name, because libcrypto walks through all names of a context several
// times in each handshake.
bool hasModeOfRecords(std::string_view cipher) {
    return cipher.ends_with("-CBC") || cipher.ends_with("-GCM") || cipher.ends_with("-CCM") || cipher.ends_with("-Poly1305");
}

template <class Take>
void forEachOffered(const OSSL_PROVIDER* provider, int operation, Take take) {
    int isTransient = 0;
    const OSSL_ALGORITHM* offered = OSSL_PROVIDER_query_operation(provider, operation, &isTransient);
    for (; offered != nullptr && offered->algorithm_names != nullptr; ++offered)
        take(*offered);
}

}  // namespace

ZVTOffer::ZVTOffer(OSSL_PROVIDER* provider, Extent extent) : d_provider(provider) {
    const bool isWhole = extent == Extent::whole;
    const auto isWanted = [&](const OSSL_ALGORITHM& each) { return isWhole || firstName(each) == "RSA" || firstName(each) == "EC"; };
    forEachOffered(provider, OSSL_OP_KEYMGMT, [&](OSSL_ALGORITHM each) {
        if (!isWanted(each))
            return;
        each.algorithm_names = d_names.emplace_back(identifierFirst(each.algorithm_names)).c_str();
        d_lists[OSSL_OP_KEYMGMT].push_back(each);
    });
    if (isWhole) {
        addAgain(OSSL_OP_CIPHER);
        addAgain(OSSL_OP_DIGEST);
    } else {
        forEachOffered(provider, OSSL_OP_DECODER, [&](const OSSL_ALGORITHM& each) {
            if (isWanted(each) && std::string_view(each.property_definition).find("SubjectPublicKeyInfo") != std::string_view::npos)
                d_lists[OSSL_OP_DECODER].push_back(each);
        });
    }
    for (auto& [operation, list] : d_lists)
        list.push_back({});  // an empty entry ends the list
}

void ZVTOffer::addAgain(int operation) {
    forEachOffered(d_provider, operation, [&](OSSL_ALGORITHM each) {
        d_lists[operation].push_back(each);
        if (operation == OSSL_OP_CIPHER && !hasModeOfRecords(firstName(each)))
            return;
        each.algorithm_names = d_names.emplace_back(ownNameOf(std::string(firstName(each)).c_str())).c_str();
        d_lists[operation].push_back(each);
    });
}

const OSSL_ALGORITHM* ZVTOffer::find(int operation, int* isTransient) const {
    *isTransient = 0;
    const auto list = d_lists.find(operation);
    return list != d_lists.end() ? list->second.data() : OSSL_PROVIDER_query_operation(d_provider, operation, isTransient);
}

const char* nameOfWorker(const OSSL_PROVIDER* provider) {
    constexpr std::string_view prefix = "zvt-";
    const char* const name = OSSL_PROVIDER_get0_name(provider);
    return std::string_view(name).starts_with(prefix) ? name + prefix.size() : name;
}
