/**
 * The speech model. Its address and digests come with its own release and have to be filled in before one of ours: as long
 * as a digest is missing, nobody can tell that file from a foreign one, and the model is neither fetched nor taken from a
 * folder.
 */
export interface SpeechModel {
  /** Its folder among the models. */
  dir: string;
  /** Each file lies there under its name. */
  baseUrl: string;
  files: { name: string; size: number /** In lower-case hexadecimal digits. */; sha256: string }[];
}

export const ORVIK_STT: SpeechModel = {
  dir: 'orvik-stt',
  // An office without Internet may have a copy of its own.
  baseUrl: process.env.TALVERO_STT_URL || 'https://update.talvero.example/models/orvik-stt/',
  files: [
    { name: 'encoder.int8.onnx', size: 72_828_389, sha256: '' },
    { name: 'decoder.onnx', size: 5_165_085, sha256: '' },
    { name: 'joiner.int8.onnx', size: 1_033_417, sha256: '' },
    { name: 'tokens.txt', size: 25_847, sha256: '' },
    { name: 'silero_vad.onnx', size: 2_327_524, sha256: '' },
  ],
};
