#pragma once

typedef struct ossl_lib_ctx_st OSSL_LIB_CTX;

// The layer's own libcrypto context, with the default and the legacy provider. It reads no configuration file, its providers are not
// those of the application, and it is never freed: threads may still run when the process ends.
OSSL_LIB_CTX* cryptoLibrary();

// A static object of this class adds an algorithm of our own to that context, at the time when the context is made.
class ZVTLibraryExtension {
public:
    static constexpr int beforeOtherObjects = 101;  // the first init_priority that is not the compiler's own

    explicit ZVTLibraryExtension(void (*load)(OSSL_LIB_CTX*));

private:
    friend OSSL_LIB_CTX* cryptoLibrary();
    static inline const ZVTLibraryExtension* s_last = nullptr;
    const ZVTLibraryExtension* d_previous;
    void (*d_load)(OSSL_LIB_CTX*);
};
