#include "vst_host/host/vst3_objects.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "base/time.h"
#include "platform/plugin_window.h"

// The corners of what plug-ins may do with our objects, which the real ones at hand don't visit.
using namespace vst_host::vst3;

namespace {

class Handler final : public Object<IEventHandler> {
    void on_fd_is_set(int32_t) override {}
};

// Closes a descriptor that the host watches for it.
class ForgetfulView final : public Object<IPlugView> {
    Status is_platform_type_supported(const char*) override { return kOk; }
    Status attached(void*, const char*) override { return kOk; }
    Status removed() override { return kOk; }
    Status on_wheel(float) override { return kFalse; }
    Status on_key_down(char16_t, int16_t, int16_t) override { return kFalse; }
    Status on_key_up(char16_t, int16_t, int16_t) override { return kFalse; }
    Status get_size(ViewRect*) override { return kFalse; }
    Status on_size(ViewRect*) override { return kOk; }
    Status on_focus(uint8_t) override { return kOk; }
    Status set_frame(IPlugFrame* frame) override {
        if (!frame) return kOk;
        const int fd = ::dup(STDERR_FILENO);
        EXPECT_EQ(query<IRunLoop>(*frame)->register_event_handler(make<Handler>().get(), fd), kOk);
        return ::close(fd) == 0 ? kOk : kFalse;
    }
    Status can_resize() override { return kFalse; }
    Status check_size_constraint(ViewRect*) override { return kFalse; }
};

}  // namespace

TEST(Vst3Objects, AClosedDescriptorDoesNotKeepTheRunLoopSpinning) {
    auto editor = open_view(make<ForgetfulView>(), "", [] { return false; }).value();
    editor->window().show();
    const int64_t start = base::steady_millis();
    for (int i = 0; i < 50; ++i) editor->turn();
    EXPECT_GE(base::steady_millis() - start, 500) << "most turns have nothing to do but wait";
}

TEST(Vst3Objects, AStreamMayBeSoughtBeyondItsEndButNotGrowWithoutBounds) {
    auto stream = make<MemoryStream>();
    char bytes[] = "ab";
    int32_t count = -1;
    EXPECT_EQ(stream->seek(-5, kFromStart, nullptr), kInvalidArgument);
    EXPECT_EQ(stream->seek(3, kFromEnd, nullptr), kOk);
    EXPECT_EQ(stream->write(bytes, 2, nullptr), kOk);
    EXPECT_EQ(stream->seek(INT64_MAX, kFromPosition, nullptr), kInvalidArgument);
    EXPECT_EQ(stream->seek(INT64_MAX, kFromStart, nullptr), kOk);
    EXPECT_EQ(stream->read(bytes, 2, &count), kOk);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(stream->take(), std::string("\0\0\0ab", 5));
    EXPECT_EQ(stream->seek(INT64_MAX, kFromStart, nullptr), kOk);
    EXPECT_EQ(stream->write(bytes, 2, nullptr), kOutOfMemory);
    EXPECT_EQ(stream->take(), std::nullopt);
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
