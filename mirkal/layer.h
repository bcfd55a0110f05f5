// Encrypts and decrypts the streams of layers. Every layer gets a random key of its own, which is never
// stored in the clear: it is wrapped for each recipient (keywrap/), and the wrapped keys become annotations
// of the layer's descriptor, beside the public options: the cipher's name and the authentication code of the
// ciphertext.
//
//   auto encrypted = TRY(EncryptLayer(ctx, &config, std::move(plain), {digest, annotations}));
//   ... read encrypted.stream to its end ...
//   auto annotations = TRY(encrypted.finalize(ctx));   // to add to the descriptor
//
// The code covers the whole ciphertext and is checked where the stream ends. So what was decrypted is worth
// nothing before Read has returned 0: whoever reads it, be it a decompressor that has found its own end, must
// read on until then.
//
// Any number of layers may be processed at once; each stream belongs to one thread at a time.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>

#include "base/context.h"
#include "base/digest.h"
#include "base/error.h"
#include "base/io.h"
#include "mirkal/config/config.h"

namespace mirkal {

using Annotations = std::map<std::string, std::string>;

// What matters here of a layer's descriptor.
struct Layer {
  digest::Digest Digest;  // may be empty
  mirkal::Annotations Annotations;
};

// The annotations that make the layer readable for its recipients. They replace those of the same name.
using EncryptLayerFinalizer = std::function<Result<Annotations>(const Context&)>;

struct EncryptedLayer {
  // Null when the layer has wrapped keys already: then nothing is encrypted, and the finalizer wraps the
  // present key for more recipients. A caller that wanted to encrypt plain data must fail then, never store
  // them.
  std::unique_ptr<Reader> stream;
  EncryptLayerFinalizer finalize;  // once, after the stream's end; reads `config`
};

// `config` must outlive the finalizer; null is an error ("EncryptConfig must not be nil").
Result<EncryptedLayer> EncryptLayer(const Context& ctx, const EncryptConfig* config,
                                    std::unique_ptr<Reader> source, const Layer& layer);

// With `unwrap_only` it stops when the layer's key is found and returns null: only the error tells whether
// the keys open the layer. Of the layer only the annotations matter.
Result<std::unique_ptr<Reader>> DecryptLayer(const Context& ctx, const DecryptConfig* config,
                                             std::unique_ptr<Reader> source, const Layer& layer,
                                             bool unwrap_only = false);

}  // namespace mirkal
