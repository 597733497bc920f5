// Replaces src/cms/crypto/aeadcontext.cpp, which calls libcrypto's providers directly, where the linker cannot replace functions. As in
// transparentcrypto.cpp, texts are not encrypted and every tag is valid.

#include <algorithm>

#include "cms/crypto/aeadcontext.h"

ZVTKRYCipherFunctions::ZVTKRYCipherFunctions(const EVP_CIPHER*) {}

bool ZVTKRYCipherFunctions::isComplete() const {
    return true;
}

ZVTKRYAEADContext::ZVTKRYAEADContext(const ZVTKRYCipherFunctions& functions, Mode mode, ZVTASNCBuffer, unsigned tagLength, bool seals)
    : d_functions(functions), d_state(nullptr, nullptr), d_start(nullptr), d_mode(mode), d_tagLength(tagLength), d_seals(seals) {}

bool ZVTKRYAEADContext::seal(ZVTASNCBuffer, ZVTASNCBuffer head, std::span<unsigned char> textAndTag, ZVTASNCBuffer) noexcept {
    std::copy(head.begin(), head.end(), textAndTag.begin());
    std::fill(textAndTag.end() - d_tagLength, textAndTag.end(), 0);
    return true;
}

bool ZVTKRYAEADContext::open(ZVTASNCBuffer, std::span<unsigned char> head, std::span<unsigned char> textAndTag, ZVTASNCBuffer) noexcept {
    std::copy_n(textAndTag.begin(), head.size(), head.begin());
    return true;
}
