#include "platform/files/log_file.h"

#include <gtest/gtest.h>

#include <thread>

#include "platform/files/files.h"
#include "platform/files/program_folders.h"

TEST(LogFile, EveryRunStartsAnewAndLinesStayWhole) {
    const TemporaryFolder temporary(testing::TempDir());
    const std::string path = temporary.Path() + "/render.log";
    LogFile(path).Write("an earlier run");
    {
        LogFile log(path);
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; i++) {
            threads.emplace_back([&] {
                for (int line = 0; line < 100; line++) {
                    log.Write("0123456789");
                }
            });
        }
    }
    const auto text = ReadTextFile(path);
    ASSERT_TRUE(text);
    ASSERT_EQ(text->size(), 400u * 11);
    for (size_t i = 0; i < text->size(); i++) {
        ASSERT_EQ((*text)[i], "0123456789\n"[i % 11]);
    }
    LogFile("/nowhere/x.log").Write("nothing happens");
}
