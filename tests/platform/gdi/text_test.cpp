// Text: what is measured is what is drawn.

#include <gtest/gtest.h>
#include <lumenfold/platform/gdi.h>

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

using namespace lumenfold::platform;

namespace {

/// Black text on a white ground of 400 x 80 pixels.
class Text : public testing::Test {
 protected:
  static constexpr int width = 400, height = 80;
  HDC context = CreateCompatibleDC(nullptr);
  HBITMAP bitmap = nullptr;
  HGDIOBJ before = nullptr, fontBefore = nullptr;
  std::uint32_t* pixels = nullptr;

  void SetUp() override {
    BITMAPINFO info{};
    info.bmiHeader.biWidth = width;
    info.bmiHeader.biHeight = -height;
    info.bmiHeader.biBitCount = 32;
    void* bits = nullptr;
    // The height above is negative, so pixels starts with the upper row, as drawn() relies on.
    bitmap = CreateDIBSection(context, &info, DIB_RGB_COLORS, &bits, nullptr, 0);
    pixels = static_cast<std::uint32_t*>(bits);
    before = SelectObject(context, bitmap);
    fontBefore = SelectObject(context, GetStockObject(SYSTEM_FONT));
    clear();
  }
  void TearDown() override {
    // Puts the first font back and deletes the one chosen last, before the context goes.
    choose(static_cast<HFONT>(fontBefore));
    SelectObject(context, before);
    DeleteObject(bitmap);
    DeleteDC(context);
  }
  // Takes over the font and deletes the one it replaces, so a test need not keep handles. The
  // first call passes on the stock font, which DeleteObject leaves in place.
  void choose(HFONT font) { DeleteObject(SelectObject(context, font)); }
  void choose(const LOGFONTA& font) { choose(CreateFontIndirectA(&font)); }
  void clear(std::uint32_t color = 0xFFFFFF) { std::fill_n(pixels, width * height, color); }

  /// The box of everything that is not white.
  RECT drawn() const {
    // Starts inside out, so that the first pixel found sets all four sides. For a picture without
    // ink it stays that way, with left 400 and right 0.
    RECT box{width, height, 0, 0};
    for (int y = 0; y < height; ++y)
      for (int x = 0; x < width; ++x) {
        if (pixels[y * width + x] == 0xFFFFFF) continue;
        box = {std::min(box.left, x), std::min(box.top, y), std::max(box.right, x + 1),
               std::max(box.bottom, y + 1)};
      }
    return box;
  }
};

// The name has to fit into lfFaceName together with its closing zero.
LOGFONTA fontOf(const char* face, int height) {
  LOGFONTA font;
  font.lfHeight = height;
  std::strcpy(font.lfFaceName, face);
  return font;
}

}  // namespace

TEST_F(Text, OpaqueTextFillsExactlyWhatWasMeasured) {
  const char* text = "Quick brown \x96 jumps";
  const auto length = static_cast<int>(std::strlen(text));
  // A new context draws text on an opaque ground. In green that ground differs from the white
  // picture, so drawn() finds the whole box and not just the letters.
  SetBkColor(context, RGB(0, 255, 0));
  for (const char* face : {"System", "MS Sans Serif", "Liberation Serif", "Liberation Mono"})
    for (const int size : {-9, -14, -22, 20})
      for (const int style : {0, 1, 2, 3}) {
        // Bit 0 of style stands for bold and bit 1 for italic, and the plain style also gets
        // smooth edges. Negative sizes give the height of the letters, positive ones that of the
        // whole cell.
        LOGFONTA font = fontOf(face, size);
        font.lfWeight = style & 1 ? 700 : 0;
        font.lfItalic = style & 2 ? 1 : 0;
        font.lfQuality = style == 0 ? ANTIALIASED_QUALITY : 0;
        choose(font);
        SIZE extent{}, parts{}, part{};
        ASSERT_TRUE(GetTextExtentPoint32A(context, text, length, &extent));
        GetTextExtentPoint32A(context, text, 5, &parts);
        GetTextExtentPoint32A(context, text + 5, length - 5, &part);
        // Widths add up wherever the text is cut, here after "Quick", so nothing may depend on the
        // neighbouring letter.
        EXPECT_EQ(parts.cx + part.cx, extent.cx);
        GetTextExtentPoint32A(context, "Quick\tbrown", 11, &parts);
        GetTextExtentPoint32A(context, text, 11, &part);
        EXPECT_EQ(parts.cx, part.cx) << "a tab is a blank";
        TEXTMETRICA metrics;
        GetTextMetricsA(context, &metrics);
        EXPECT_EQ(metrics.tmAscent + metrics.tmDescent, extent.cy);
        clear();
        TextOutA(context, 10, 12, text, length);
        // Slanted letters may lean out of their boxes, by less than a letter.
        const RECT box = drawn();
        EXPECT_LE(box.left, 10);
        EXPECT_GE(box.right, 10 + extent.cx);
        // Upright text may stand out by one pixel at either side, italics by five. Top and bottom
        // have to fit exactly.
        EXPECT_NEAR(box.left, 10, style & 2 ? 5 : 1);
        EXPECT_NEAR(box.right, 10 + extent.cx, style & 2 ? 5 : 1);
        EXPECT_EQ(box.top, 12) << face << size;
        EXPECT_EQ(box.bottom, 12 + extent.cy) << face << size;
        // Some pixels must be pure black, or the green ground alone would satisfy the checks
        // above.
        EXPECT_GT(std::count(pixels, pixels + width * height, 0u), 20);
      }
}

TEST_F(Text, ACentSignIsNoBlotInItalics) {
  // Counts the pixels that are no longer white, whatever their shade.
  const auto inkOf = [this](const char* letter) {
    clear();
    TextOutA(context, 20, 12, letter, 1);
    return width * height - std::count(pixels, pixels + width * height, 0xFFFFFFu);
  };
  for (const char* face : {"System", "MS Sans Serif", "Liberation Serif", "Liberation Mono"})
    for (const int size : {-9, -12, -16, -32}) {
      LOGFONTA font = fontOf(face, size);
      font.lfItalic = 1;
      choose(font);
      // The sign may have less than two and a half times the ink of a plain c. If c has 20 pixels,
      // 49 pass and 50 do not.
      EXPECT_LT(2 * inkOf("\xA2"), 5 * inkOf("c")) << face << size;
    }
}

TEST_F(Text, TheTransformScalesPlaceAndSize) {
  choose(fontOf("Liberation Sans", -12));
  SetBkMode(context, OPAQUE);
  // A black ground makes the box of the text visible as a whole, not just its letters.
  SetBkColor(context, 0);
  SIZE plain{}, scaled{};
  GetTextExtentPoint32W(context, u"Word", 4, &plain);
  SetGraphicsMode(context, GM_ADVANCED);
  XFORM transform;
  transform.eM11 = 3;
  transform.eM22 = 2;
  ASSERT_TRUE(SetWorldTransform(context, &transform));
  SetTextAlign(context, TA_BASELINE);
  TextOutW(context, 10, 20, u"Word", 4);
  GetTextExtentPoint32W(context, u"Word", 4, &scaled);
  const RECT box = drawn();
  // The place is scaled too: x = 10 lands on 3 * 10 = 30. The measured size stays in units before
  // the transform, so scaled should match plain.
  EXPECT_EQ(box.left, 30);
  EXPECT_NEAR(box.right - box.left, 3 * plain.cx, 6);
  EXPECT_NEAR(box.bottom - box.top, 2 * plain.cy, 2);
  EXPECT_NEAR(scaled.cx, plain.cx, 2);
  // A factor of 0 would flatten everything and could not be reversed, so the transform is refused.
  transform.eM11 = 0;
  EXPECT_FALSE(SetWorldTransform(context, &transform));
}

TEST_F(Text, FamiliesAreListedOnceWithSystemAmongThem) {
  std::vector<std::string> names;
  // Without captures the lambda can serve as the callback, so the list travels as the number
  // parameter. Returning 1 asks for the next family.
  const auto note = [](const ENUMLOGFONTA* font, const TEXTMETRICA*, std::uint32_t,
                       std::intptr_t parameter) {
    reinterpret_cast<std::vector<std::string>*>(parameter)->push_back(font->elfLogFont.lfFaceName);
    return 1;
  };
  EnumFontFamiliesA(context, nullptr, note, reinterpret_cast<std::intptr_t>(&names));
  EXPECT_EQ(std::count(names.begin(), names.end(), "System"), 1);
  EXPECT_GT(names.size(), 4u);
  std::sort(names.begin(), names.end());
  // unique finds only neighbours that are equal, hence the sorting. It returns the end if there
  // was nothing to drop.
  EXPECT_EQ(std::unique(names.begin(), names.end()), names.end());
}

TEST_F(Text, WrappedTextStaysInItsRectangle) {
  choose(fontOf("MS Sans Serif", -11));
  const char* text = "One two three four five\r\nsix Incomprehensibilities";
  RECT measured{50, 10, 110, 20};
  // DT_CALCRECT draws nothing but fits the rectangle to the text. The height of 20 given is no
  // limit, for at least four lines are expected.
  const int all = DrawTextA(context, text, -1, &measured, DT_WORDBREAK | DT_CALCRECT);
  SIZE line{};
  GetTextExtentPoint32A(context, "x", 1, &line);
  EXPECT_EQ(all, measured.bottom - measured.top);
  EXPECT_EQ(all % line.cy, 0);
  EXPECT_GE(all / line.cy, 4);
  EXPECT_LE(measured.right, 110);
  for (const std::uint32_t side : {DT_LEFT, DT_CENTER, DT_RIGHT}) {
    clear();
    RECT area{50, 10, 110, 40};  // lower than the text
    // The text is cut at the bottom of the area, so the ink ends at 40 in each alignment.
    DrawTextA(context, text, -1, &area, DT_WORDBREAK | DT_NOPREFIX | DT_VCENTER | side);
    const RECT box = drawn();
    EXPECT_GE(box.left, 50);
    EXPECT_LE(box.right, 110);
    EXPECT_EQ(box.bottom, 40);
    // Only text set to the left begins at the edge; centred and right-aligned lines leave at least
    // two pixels free.
    EXPECT_EQ(box.left < 52, side == DT_LEFT);
  }
}
