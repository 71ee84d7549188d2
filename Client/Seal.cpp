#include "Client/Seal.h"

#include <openssl/evp.h>
#include <openssl/rand.h>

#include <stdexcept>

namespace Hub
{

namespace
{

// AES-256-GCM. A sealed text is the nonce, the encrypted text and the tag.
constexpr size_t NonceSize = 12, TagSize = 16;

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
    return GetRandomBytes(KeySize);
}

String Seal(const String& text, const String& key)
{
    if (key.GetSize() != KeySize) throw std::invalid_argument("A key has 32 bytes.");
    String sealed = GetRandomBytes(NonceSize); // never the same one twice for a key
    sealed.resize(NonceSize + text.size() + TagSize);
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int size = 0;
    Check(EVP_EncryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, Bytes(key), Bytes(sealed)));
    Check(EVP_EncryptUpdate(cipher.get(), Bytes(sealed, NonceSize), &size, Bytes(text), text.GetSize()));
    Check(EVP_EncryptFinal_ex(cipher.get(), Bytes(sealed, NonceSize + size), &size));
    Check(EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_GET_TAG, TagSize, Bytes(sealed, NonceSize + text.size())));
    return sealed;
}

std::optional<String> Unseal(const String& sealed, const String& key)
{
    if (key.GetSize() != KeySize || sealed.size() < NonceSize + TagSize) return std::nullopt;
    String text(std::string(sealed.size() - NonceSize - TagSize, '\0'));
    String tag = sealed.Right(TagSize);
    const Cipher cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    int size = 0;
    Check(EVP_DecryptInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, Bytes(key), Bytes(sealed)));
    Check(EVP_DecryptUpdate(cipher.get(), Bytes(text), &size, Bytes(sealed, NonceSize), text.GetSize()));
    Check(EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_GCM_SET_TAG, TagSize, Bytes(tag)));
    if (EVP_DecryptFinal_ex(cipher.get(), Bytes(text, size), &size) != 1) return std::nullopt;
    return text;
}

}
