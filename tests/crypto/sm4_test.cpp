// The cipher gives the known answer of GB/T 32907.
#include "crypto/sm4crypto.h"

#include <gtest/gtest.h>

TEST(Sm4, EnciphersBlocksForPeersWithoutChains)
{
    sm4crypto crypto;
    crypto.chained = false;
    crypto.wk = { 0x01, 0x23, 0x45, 0x67, 0x89, 0xab, 0xcd, 0xef, 0xfe, 0xdc, 0xba, 0x98, 0x76, 0x54, 0x32,
        0x10 };
    const sm4_bytes answer = { 0x68, 0x1e, 0xdf, 0x34, 0xd2, 0x06, 0x96, 0x5e, 0x86, 0xb3, 0xe9, 0x4f, 0x53,
        0x6e, 0x42, 0x46 };
    sm4_bytes secret, plain;
    ASSERT_TRUE(sm4crypto_encrypt(&crypto, crypto.wk.data(), crypto.wk.size(), &secret));
    EXPECT_EQ(sm4_bytes(secret.begin(), secret.begin() + 16), answer);
    ASSERT_TRUE(sm4crypto_decrypt(&crypto, secret.data(), secret.size(), &plain));
    EXPECT_EQ(plain, crypto.wk);

    // Only the first 16 bytes of the answer go back in, whereas the whole of it did above. The
    // last byte of this text is 125, which is no possible count of padding for blocks of 16, so
    // the 16 bytes must come back uncut.
    const sm4_bytes text(16, '}');
    ASSERT_TRUE(sm4crypto_encrypt(&crypto, text.data(), text.size(), &secret));
    ASSERT_TRUE(sm4crypto_decrypt(&crypto, secret.data(), 16, &plain));
    EXPECT_EQ(plain, text) << "without padding nothing is cut off";
}
