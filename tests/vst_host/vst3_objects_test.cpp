#include "vst_host/host/vst3_objects.h"

#include <gtest/gtest.h>

// The corners of what plug-ins may do with our objects, which the real ones at hand don't visit.
using namespace vst_host::vst3;

TEST(Vst3Objects, AStreamMayBeSoughtBeyondItsEndButNotGrowWithoutBounds) {
    auto stream = make<MemoryStream>();
    char bytes[] = "ab";
    int32_t count = -1;
    EXPECT_EQ(stream->seek(-5, kFromStart, nullptr), kInvalidArgument);
    EXPECT_EQ(stream->seek(3, kFromEnd, nullptr), kOk);
    EXPECT_EQ(stream->write(bytes, 2, nullptr), kOk);
    EXPECT_EQ(stream->seek(INT64_MAX, kFromPosition, nullptr), kInvalidArgument);
    EXPECT_EQ(stream->seek(INT64_MAX, kFromStart, nullptr), kOk);
    EXPECT_EQ(stream->write(bytes, 2, nullptr), kOutOfMemory);
    EXPECT_EQ(stream->read(bytes, 2, &count), kOk);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(stream->take(), std::string("\0\0\0ab", 5));
}

TEST(Vst3Objects, AttributesKeepTheirKindAndFitTheCallersBuffer) {
    auto host = make_host_application();
    void* object = &object;
    EXPECT_EQ(host->create_instance(&IMessage::kId, &IAttributeList::kId, &object), kFalse);
    EXPECT_EQ(object, nullptr);
    ASSERT_EQ(host->create_instance(&IMessage::kId, &IMessage::kId, &object), kOk);
    const Ref<IMessage> message(static_cast<IMessage*>(object));
    IAttributeList& attributes = *message->get_attributes();

    double number = 0;
    attributes.set_int("x", 1);
    EXPECT_EQ(attributes.get_float("x", &number), kFalse);
    char16_t text[] = u"????";
    attributes.set_string("x", u"hello");
    EXPECT_EQ(attributes.get_string("x", text, 1), kInvalidArgument);
    EXPECT_EQ(attributes.get_string("x", text, 6), kOk);
    EXPECT_TRUE(std::u16string_view(text, 4) == std::u16string_view(u"he\0?", 4));
}
