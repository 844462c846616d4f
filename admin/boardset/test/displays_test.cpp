// Tests how firmware data is displayed, and the number of buffers for ODI drivers.

#include "bus_display.hpp"
#include "odi_memory.hpp"

#include <gtest/gtest.h>
#include <vector>

TEST(pci, class_codes_in_words)
{
    const std::pair<unsigned, const char*> cases[] = {
        {0x020000, "Network controller - Ethernet controller"},
        {0x010185, "Mass storage controller - IDE controller - "
                   "Operating mode(primary)Operating mode(secondary)Master IDE device"},
        {0x0c0399, "Serial Bus controller - "},
        {0x0d0000, ""},
        {0xff0000, "device does not fit any of the defined classed codes"},
    };
    for (const auto& [code, words] : cases)
        EXPECT_EQ(describe_pci_class(code), words);
}

TEST(eisa, a_slot_in_words)
{
    std::vector<unsigned char> slot = {0x0e, 0x11, 0x12, 0x34, 1, 0, 2, 0, 0xcd, 0xab, 0, 0};
    std::vector<unsigned char> function(320), empty(320);
    function[34] = 0x02 | 0x04 | 0x10;
    // Every memory entry says that another one follows, even the ninth and last.
    for (size_t entry = 0; entry < 9; ++entry)
        function[115 + entry * 7] = 0x81;
    function[117] = 0x10;
    function[120] = 2;
    function[178] = 0x6b;
    function[200] = 0x1f;
    function[202] = 3;
    slot.insert(slot.end(), function.begin(), function.end());
    slot.insert(slot.end(), empty.begin(), empty.end());

    testing::internal::CaptureStdout();
    ca_eisa_parse_nvm(4, slot.data(), slot.size());
    const std::string shown = testing::internal::GetCapturedStdout();
    for (const char* expected :
         {"\nSlot 4 :\n\nBoard id : CPQ 12 34\nRevision : 1\nNumber of functions : 2\n",
          "Checksum : abcd\n",
          "\t\tMemory Section 1:\n\t\t\tLogical Characteristics:\n\t\t\t\tRead/Write\n",
          "\t\t\t\tStart address: 1000\n\t\t\t\tSize: 800\n",
          "\t\tInterrupt Request Line: 11\n\t\tLevel-triggerred\n\t\tShareable\n",
          "\t\tPort Address: 300\n\t\tSequential Ports: 31\n", "\n\tFunction number 1 :\n"})
        EXPECT_NE(shown.find(expected), std::string::npos) << expected << "\nin " << shown;
    EXPECT_EQ(shown.find("Memory Section 10"), std::string::npos);
}

TEST(odi_memory, buffers_grow_with_memory_and_boards)
{
    EXPECT_EQ(odi_buffers(16384000, 3), 64);
    EXPECT_EQ(odi_buffers(16777216, 3), 128);
    EXPECT_EQ(odi_buffers(48 << 20, 3), 192);
    EXPECT_EQ(odi_buffers(48 << 20, 9), 256);
}
