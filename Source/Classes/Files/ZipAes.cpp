#include "Files/ZipAes.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>

#include <memory>
#include <vector>

namespace Corvane::Core
{

/// In bytes; 0 for an entry without AES.
static int GetKeySize(const zip_stat_t& entry)
{
    switch (entry.encryption_method)
    {
    case ZIP_EM_AES_128: return 16;
    case ZIP_EM_AES_192: return 24;
    case ZIP_EM_AES_256: return 32;
    default: return 0;
    }
}

/// The bytes as they stand in the archive; none when some are missing.
static std::vector<unsigned char> ReadEncrypted(zip_t* zip, const zip_stat_t& entry)
{
    const std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> source(zip_fopen_index(zip, entry.index, ZIP_FL_ENCRYPTED),
                                                                   &zip_fclose);
    std::vector<unsigned char> bytes;
    while (source && bytes.size() < entry.comp_size)
    {
        unsigned char piece[16 * 1024];
        const zip_int64_t count = zip_fread(source.get(), piece, sizeof piece);
        if (count <= 0) return {};
        bytes.insert(bytes.end(), piece, piece + count);
    }
    return bytes;
}

bool LacksChecksum(const zip_stat_t& entry)
{
    return GetKeySize(entry) != 0 && entry.crc == 0;
}

/// An entry holds a salt, two bytes that tell a wrong password, the encrypted content and the code.
bool IsAuthentic(zip_t* zip, const zip_stat_t& entry, const std::string& password)
{
    constexpr int ROUNDS = 1000, CODE_SIZE = 10;
    const int keysize = GetKeySize(entry), saltsize = keysize / 2;
    const std::vector<unsigned char> bytes = ReadEncrypted(zip, entry);
    const size_t start = saltsize + 2;
    if (bytes.size() < start + CODE_SIZE) return false;
    const size_t end = bytes.size() - CODE_SIZE;

    unsigned char keys[64], code[EVP_MAX_MD_SIZE]; // the cipher's key, then that of the code
    return PKCS5_PBKDF2_HMAC_SHA1(password.c_str(), -1, bytes.data(), saltsize, ROUNDS, 2 * keysize, keys) &&
           HMAC(EVP_sha1(), keys + keysize, keysize, bytes.data() + start, end - start, code, nullptr) &&
           CRYPTO_memcmp(code, bytes.data() + end, CODE_SIZE) == 0;
}

}
