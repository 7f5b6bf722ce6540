/*
 * Turns key store bytes into records, blobs and chains, and back. A payload holds blocks, each a
 * 4-byte length and its bytes, and a chain is a block of such blocks. Reading moves a view forward
 * and copies bytes only when it makes a blob; writing leaves room for a length, appends, and fills
 * the length in.
 */
#include "tarvex/crypto/key_store_file.h"

#include <climits>

#include "tarvex/core/exception.h"
#include "tarvex/crypto/key_impl.h"

namespace Tarvex::Crypto {

namespace {

constexpr size_t kTagSize = 256;
constexpr size_t kHeaderSize = kTagSize + 4;

uint32_t ReadLength(Bytes bytes) {
   // The last byte is widened first: as an int, 0x80 shifted by 24 would reach the sign bit. 05 01
   // 00 00 gives 5 + 256 = 261.
   return bytes[0] | bytes[1] << 8 | bytes[2] << 16 | uint32_t{bytes[3]} << 24;
}

void PutLength(unsigned char* out, size_t length) {
   if (length > INT_MAX) {
      throw InvalidArgumentException();
   }
   for (int i = 0; i < 4; ++i) {
      out[i] = static_cast<unsigned char>(length >> (8 * i));
   }
}

// Takes a length and as many bytes off the front.
Bytes TakeBlock(Bytes& bytes) {
   // The size is tested first, or the subtraction would wrap.
   if (bytes.size() < 4 || ReadLength(bytes) > bytes.size() - 4) {
      throw InvalidArgumentException();
   }
   const Bytes block = bytes.subspan(4, ReadLength(bytes));
   bytes = bytes.subspan(4 + block.size());
   return block;
}

Ref<Blob> MakeBlob(Bytes bytes) {
   return MakeRef<BlobImpl>(SecretBytes(bytes.begin(), bytes.end()));
}

void Append(SecretBytes& out, Bytes bytes) {
   out.insert(out.end(), bytes.begin(), bytes.end());
}

}  // namespace

std::vector<KeyStoreRecord> SplitKeyStore(Bytes file) {
   std::vector<KeyStoreRecord> records;
   while (!file.empty()) {
      // A negative length is too large as well.
      if (file.size() < kHeaderSize ||
          ReadLength(file.subspan(kTagSize)) > file.size() - kHeaderSize) {
         throw FileFormatException();
      }
      const Bytes payload = file.subspan(kHeaderSize, ReadLength(file.subspan(kTagSize)));
      const std::string_view field(reinterpret_cast<const char*>(file.data()), kTagSize);
      // Without a zero byte the tag is all 256 bytes.
      records.push_back(
            {field.substr(0, field.find('\0')), payload, file.first(kHeaderSize + payload.size())});
      file = file.subspan(kHeaderSize + payload.size());
   }
   return records;
}

Ref<Blob> ParseBlob(Bytes payload) {
   return MakeBlob(TakeBlock(payload));
}

Ref<CertificateImpl> ParseChain(Bytes& payload) {
   Bytes block = TakeBlock(payload);
   ChainBuilder chain;
   while (!block.empty()) {
      chain.Add(MakeRef<CertificateImpl>(MakeBlob(TakeBlock(block))));
   }
   return chain.GetHead();
}

void AppendBlob(SecretBytes& out, const Blob& blob) {
   const size_t start = out.size();
   out.resize(start + 4);
   PutLength(&out[start], blob.GetSize());
   Append(out, Bytes(blob.GetData(), blob.GetSize()));
}

// A null chain gives 4 zero bytes. For one-byte certificates a and b, 2 * (4 + 1) = 10 bytes
// follow, and 10 goes into the length.
void AppendChain(SecretBytes& out, const Certificate* chain) {
   const size_t start = out.size();
   out.resize(start + 4);
   for (; chain; chain = chain->GetNext()) {
      AppendBlob(out, *chain->GetBlob());
   }
   PutLength(&out[start], out.size() - start - 4);
}

// The tag must fit into 256 bytes; the zeros behind it end it when read.
void AppendRecord(SecretBytes& out, std::string_view tag, Bytes payload) {
   const size_t start = out.size();
   out.resize(start + kHeaderSize);
   tag.copy(reinterpret_cast<char*>(&out[start]), tag.size());
   PutLength(&out[start + kTagSize], payload.size());
   Append(out, payload);
}

}  // namespace Tarvex::Crypto
