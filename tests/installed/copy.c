/* A program that uses the data of a library has its own copy of them. The library must still report its own place, not that of the copy. */
#include <stdio.h>
#include <zvtssl.h>

int main(void) {
    void* environment = NULL;
    const char* path = "";
    int length = 0;
    if (zvtssl_SCCSInfo[0] == '\0' || zvt_environment_open(&environment) != 0 ||
        zvt_attribute_get_buffer(environment, ZVT_SSL_LIB_PATH, &path, &length) != 0)
        return 1;
    printf("%.*s\n", length, path);
    return zvt_environment_close(&environment);
}
