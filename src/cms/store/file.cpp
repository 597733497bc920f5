#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>

#include "cms/base/exception.h"
#include "cms/store/contents.h"

namespace {
constexpr unsigned longestFile = 64u << 20;  // a key file is far smaller; a device would never end

// If the process lacks descriptors or memory, the file may be good. So the error must not blame the file.
[[noreturn]] void throwFileError(int code, const ZVTString& text) {
    const int error = errno;
    if (error == EMFILE || error == ENFILE || error == ENOMEM)
        throw std::system_error(error, std::generic_category(), text);
    throwError<ZVTDBException>(code, text, error);
}

class File {
public:
    explicit File(const ZVTString& name) : d_descriptor(open(name.c_str(), O_RDONLY | O_CLOEXEC)) {
        if (d_descriptor < 0)
            throwFileError(ZVTError::fileNotFound, "Cannot open " + name);
    }
    ~File() { close(d_descriptor); }
    File(const File&) = delete;
    File& operator=(const File&) = delete;

    struct stat status() const {
        struct stat found {};
        if (fstat(d_descriptor, &found) != 0)
            throwError<ZVTDBException>(ZVTError::fileIO, "Cannot examine a key file", errno);
        return found;
    }
    ZVTBuffer read() const {
        ZVTBuffer content, step;
        content.setSensitiveData();
        step.setSensitiveData();
        step.resize(16384);
        for (;;) {
            const ssize_t count = ::read(d_descriptor, step.getValue(), step.getLength());
            if (count == 0)
                return content;
            if (count < 0 && errno != EINTR)
                throwError<ZVTDBException>(ZVTError::fileIO, "Cannot read a key file", errno);
            if (count > 0)
                content.append(ZVTASNCBuffer(step).sub(0, static_cast<unsigned>(count)));
            if (content.getLength() > longestFile)
                throwError<ZVTDBException>(ZVTError::badFormat, "Too long for a key file");
        }
    }

private:
    int d_descriptor;
};
}  // namespace

ZVTBuffer zvtReadKeyFile(const ZVTString& fileName) {
    return File(fileName).read();
}

// Checks owner and mode of the opened file, because the name may refer to another file a moment later.
ZVTPasswordEncryptor ZVTUtility::readStashFile(const ZVTString& fileName) {
    const File file(fileName);
    const struct stat status = file.status();
    if ((status.st_uid != geteuid() && status.st_uid != 0) || (status.st_mode & (S_IWGRP | S_IWOTH | S_IROTH)) != 0)
        throwError<ZVTDBException>(ZVTError::unsafeFile, "Others have access to the stash file " + fileName);
    ZVTBuffer content = file.read();
    unsigned end = 0;
    while (end < content.getLength() && content[end] != '\n')
        ++end;
    if (end > 0 && content[end - 1] == '\r')
        --end;
    content.truncate(end);
    return ZVTPasswordEncryptor(content);
}
