#pragma once

typedef struct ossl_lib_ctx_st OSSL_LIB_CTX;

// The layer's own libcrypto context, with the default and the legacy provider. It reads no configuration file, nothing in it touches the
// application's own libcrypto state, and it is never freed: threads may still run when the process ends.
OSSL_LIB_CTX* cryptoLibrary();
