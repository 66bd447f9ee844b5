/** What we use of the speech runtime; its package has no types. */
declare module 'sherpa-onnx-node' {
  interface SpeechStream {
    acceptWaveform(wave: { samples: Float32Array; sampleRate: number }): void;
  }
  class OfflineRecognizer {
    static createAsync(config: object): Promise<OfflineRecognizer>;
    createStream(): SpeechStream;
    decodeAsync(stream: SpeechStream): Promise<{ text: string }>;
  }
  class Vad {
    constructor(config: object, bufferSeconds: number);
    acceptWaveform(samples: Float32Array): void;
    isEmpty(): boolean;
    front(isExternal: boolean): { samples: Float32Array };
    pop(): void;
    flush(): void;
  }
  const runtime: { OfflineRecognizer: typeof OfflineRecognizer; Vad: typeof Vad };
  export default runtime;
}
