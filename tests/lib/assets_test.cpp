#include "lib/assets.h"

#include <gtest/gtest.h>

#include "base/files.h"

TEST(Assets, EveryPageFileComesBackWhole) {
    auto files = lib::page_files();
    EXPECT_GT(files.size(), 100u);
    for (const std::string& path : files)
        EXPECT_TRUE(lib::page_file(path).bytes == base::read_file(KORVEL_SOURCE "/ui" + path).value())
            << path;
}

TEST(Assets, RequestsFindTheirPage) {
    auto page = [](const char* name) { return *base::read_file(std::string(KORVEL_SOURCE "/ui/") + name); };
    struct Case {
        const char* request;
        const char* file;
        const char* type;
    };
    for (const Case& c :
         {Case{"", "index.html", "text/html"}, Case{"/", "index.html", "text/html"},
          Case{"/index", "index.html", "text/html"}, Case{"none/such", "index.html", "text/html"},
          Case{"/index.html?soon&1", "index.html", "text/html"},
          Case{"/src/app%2Ejs#x", "src/app.js", "text/javascript"},
          Case{"/styles.css/", "styles.css", "text/css"}}) {
        auto answer = lib::page_file(c.request);
        EXPECT_TRUE(answer.bytes == page(c.file)) << c.request;
        EXPECT_EQ(answer.type, c.type) << c.request;
    }
}
