/*
 * Encrypts texts with AES-256-GCM through OpenSSL and opens them again. Seal and Unseal share one
 * layout, so a change to either must be made in both. A call that fails in OpenSSL throws from
 * Check, while a sealed text that does not fit the key makes Unseal return nothing.
 */
#include "Client/Seal.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <stdexcept>

namespace Hub
{

namespace
{

// AES-256-GCM. A sealed text is the nonce, the encrypted text and the tag.
constexpr size_t NONCE_SIZE = 12, TAG_SIZE = 16;

using Cipher = std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)>;

unsigned char* Bytes(String& text, size_t position = 0)
{
    return reinterpret_cast<unsigned char*>(text.data()) + position;
}

const unsigned char* Bytes(const String& text, size_t position = 0)
{
    return reinterpret_cast<const unsigned char*>(text.data()) + position;
}

void Check(int result)
{
    if (result != 1) throw std::runtime_error("The cipher failed.");
}

String GetRandomBytes(size_t count)
{
    String bytes(std::string(count, '\0'));
    Check(RAND_bytes(Bytes(bytes), static_cast<int>(count)));
    return bytes;
}

}

String MakeKey()
{
    return GetRandomBytes(KEY_SIZE);
}

String Seal(const String& text, const String& key)
{
    if (key.GetSize() != KEY_SIZE) throw std::invalid_argument("A key has 32 bytes.");
    String sealed = GetRandomBytes(NONCE_SIZE); // never the same one twice for a key
    // GCM adds no padding: a text of 5 bytes makes 12 + 5 + 16 = 33.
    sealed.resize(NONCE_SIZE + text.size() + TAG_SIZE);
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int size = 0;
    Check(EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, Bytes(key), Bytes(sealed)));
    Check(EVP_EncryptUpdate(cipher.get(), Bytes(sealed, NONCE_SIZE), &size, Bytes(text), text.GetSize()));
    // Writes no more bytes in this mode but completes the tag, so it must come before the tag is
    // fetched.
    Check(EVP_EncryptFinal_ex(cipher.get(), Bytes(sealed, NONCE_SIZE + size), &size));
    Check(EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, TAG_SIZE, Bytes(sealed, NONCE_SIZE + text.size())));
    return sealed;
}

std::optional<String> Unseal(const String& sealed, const String& key)
{
    // Fewer than 28 bytes would make the subtraction below wrap round to a huge size.
    if (key.GetSize() != KEY_SIZE || sealed.size() < NONCE_SIZE + TAG_SIZE) return std::nullopt;
    String text(std::string(sealed.size() - NONCE_SIZE - TAG_SIZE, '\0'));
    String tag = sealed.Right(TAG_SIZE);
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int size = 0;
    Check(EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, Bytes(key), Bytes(sealed)));
    Check(EVP_DecryptUpdate(cipher.get(), Bytes(text), &size, Bytes(sealed, NONCE_SIZE), text.GetSize()));
    Check(EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, TAG_SIZE, Bytes(tag)));
    // The tag is compared only here, so the text decrypted above must not be used before. A
    // mismatch is an expected answer and does not go through Check.
    if (EVP_DecryptFinal_ex(cipher.get(), Bytes(text, size), &size) != 1) return std::nullopt;
    return text;
}

}
