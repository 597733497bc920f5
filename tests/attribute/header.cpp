// The public header says for every attribute which handles accept it, its range and its default. These tests compare that text with the library.

#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <regex>
#include <vector>

#include "attribute/accessors.h"
#include "attribute/names.h"

namespace {

enum class Kind { buffer, number, choice };

struct Line {
    std::string name, comment;
    int id;

    Kind kind() const {
        const int hundred = id < 1000 ? id / 100 : id / 1000;
        return hundred == 2 ? Kind::buffer : hundred == 3 ? Kind::number : Kind::choice;
    }
    // Returns the whole match and its groups, or nothing if the comment does not match.
    std::vector<std::string> find(const std::regex& pattern) const {
        std::smatch match;
        std::regex_search(comment, match, pattern);
        return {match.begin(), match.end()};
    }
};

struct Header {
    std::vector<Line> attributes;
    std::map<std::string, int> values{{"on", ZVT_TRUE}, {"off", ZVT_FALSE}}, resultCodes;

    Header() {
        const std::regex definition(R"(#define (\w+) (\d+) *(?:/\* (.*) \*/)?)");
        std::ifstream file(ZVT_PUBLIC_HEADER);
        bool inAttributes = false, inResultCodes = false;
        for (std::string text; std::getline(file, text);) {
            if (text == " * Attributes" || text == " * Values of the enum attributes")
                inAttributes = !inAttributes;
            if (text == " * Result codes" || text == " * Attributes")
                inResultCodes = !inResultCodes;
            std::smatch match;
            const bool isDefinition = std::regex_match(text, match, definition);
            if (isDefinition && inAttributes)
                attributes.push_back({match[1], match[3], std::stoi(match[2])});
            else if (isDefinition)
                (inResultCodes ? resultCodes : values)[match[1]] = std::stoi(match[2]);
            else if (inAttributes && text.starts_with("#define"))
                ADD_FAILURE() << "not in the form of an attribute: " << text;
        }
        EXPECT_FALSE(attributes.empty());
    }

    int valueOf(const std::string& word) const { return values.contains(word) ? values.at(word) : std::stoi(word); }
};

// Returns the getter's code, and the value as text.
Read get(void* handle, const Line& line) {
    if (line.kind() == Kind::buffer)
        return read(handle, line.id);
    int value = 0;
    const int code = (line.kind() == Kind::number ? zvt_attribute_get_numeric_value : zvt_attribute_get_enum)(handle, line.id, &value);
    return {code, std::to_string(value)};
}

bool isReadable(void* handle, const Line& line) {
    return get(handle, line).code != ZVT_ATTRIBUTE_INVALID_ID;
}

// An attribute cannot be set if the setter answers ZVT_ATTRIBUTE_INVALID_ID. Other errors refuse only the value.
bool isSettable(void* handle, const Line& line) {
    if (line.kind() == Kind::buffer)
        return setText(handle, line.id, "NONE") != ZVT_ATTRIBUTE_INVALID_ID;
    return (line.kind() == Kind::number ? zvt_attribute_set_numeric_value : zvt_attribute_set_enum)(handle, line.id, 0) != ZVT_ATTRIBUTE_INVALID_ID;
}

// An environment with only default settings, unaffected by the variables of this process, and a new connection.
struct FreshHandles {
    OpenEnvironment environment{false}, initialised;
    OpenConnection connection{initialised};

    FreshHandles() { EXPECT_EQ(zvt_environment_misc(&environment.handle, ZVT_ENV_RESET), 0); }
    void* of(const Line& line) const { return line.comment.starts_with("connection") ? connection.handle : environment.handle; }
};

const char* nameOfHandles(bool environment, bool connection) {
    return environment ? (connection ? "both" : "environment") : (connection ? "connection" : "neither");
}

TEST(PublicHeader, namesTheHandlesOfEveryAttribute) {
    for (const Line& line : Header().attributes) {
        const FreshHandles fresh;
        void *const environment = fresh.environment.handle, *const connection = fresh.connection.handle;
        const bool environmentReads = isReadable(environment, line), connectionReads = isReadable(connection, line);
        const bool environmentSets = isSettable(environment, line), connectionSets = isSettable(connection, line);
        const bool reads = environmentReads || connectionReads, sets = environmentSets || connectionSets;

        std::string expected = sets ? nameOfHandles(environmentSets, connectionSets) : nameOfHandles(environmentReads, connectionReads);
        expected += reads == sets ? "; " : reads ? ", read-only; " : ", write-only; ";
        EXPECT_EQ(line.comment.substr(0, expected.size()), expected) << line.name;
    }
}

TEST(PublicHeader, namesAttributesAsTheTraceDoes) {
    const Header header;
    for (const Line& line : header.attributes)
        EXPECT_EQ(getAttributeName(line.id), line.name);
    for (const auto& [name, value] : header.values) {
        if (value / 100 == ZVT_IO_CALLBACK / 100) {
            EXPECT_EQ(getAttributeName(value), name);
        }
    }
    EXPECT_EQ(getAttributeName(-5), "-5");
}

TEST(PublicHeader, namesResultCodesAsTheLibraryDoes) {
    const Header header;
    EXPECT_FALSE(header.resultCodes.empty());
    for (const auto& [name, code] : header.resultCodes)
        EXPECT_EQ(zvt_strerror(code), name);
}

TEST(PublicHeader, statesTheDefaultsOfAFreshEnvironment) {
    const std::regex stated(R"re(\bdefault (?:(on|off|-?\d+|ZVT_\w+)\b|"([^"]*)"))re"), oneWay("^\\w+, (read|write)-only;");
    const Header header;
    const FreshHandles fresh;
    for (const Line& line : header.attributes) {
        const std::vector<std::string> found = line.find(stated);
        if (found.empty()) {
            EXPECT_TRUE(line.kind() == Kind::buffer || !line.find(oneWay).empty()) << line.name << " states no default";
            continue;
        }
        const std::string expected = line.kind() == Kind::buffer ? found[2] : std::to_string(header.valueOf(found[1]));
        EXPECT_EQ(get(fresh.of(line), line), text(expected)) << line.name;
    }
}

TEST(PublicHeader, statesTheRangesOfNumbers) {
    const std::regex stated(R"((\d+) (?:or more|to (\d+)),)");
    const FreshHandles fresh;
    for (const Line& line : Header().attributes) {
        const std::vector<std::string> found = line.find(stated);
        if (line.kind() != Kind::number || found.empty())
            continue;
        SCOPED_TRACE(line.name);
        const auto answer = [&](int value) { return zvt_attribute_set_numeric_value(fresh.of(line), line.id, value); };
        const int least = std::stoi(found[1]), greatest = found[2].empty() ? INT32_MAX : std::stoi(found[2]);
        EXPECT_EQ(answer(least - 1), ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE);
        EXPECT_EQ(answer(least), 0);
        EXPECT_EQ(answer(greatest), 0);
        if (greatest != INT32_MAX) {
            EXPECT_EQ(answer(greatest + 1), ZVT_ATTRIBUTE_INVALID_NUMERIC_VALUE);
        }
    }
}

}  // namespace
