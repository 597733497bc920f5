#pragma once

typedef struct ossl_lib_ctx_st OSSL_LIB_CTX;

// libcrypto knows a forked child by its process number, and the first process of every PID namespace has the same one: workers that are each alone in
// theirs would draw the same numbers. So the generators of these contexts are seeded anew behind each fork, before anything is drawn from them.
// Out of reach is the generator inside the FIPS module, from which the keys come that it makes.
void zvtKeepSeeded(OSSL_LIB_CTX* library);  // for good: it is never freed
void zvtRenewSeeds();                       // for whoever draws next, or has libcrypto do so. Throws while there is no seed.
