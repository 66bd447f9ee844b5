/** What we use of the reader's compiled core; its package has no types. */
declare module 'tesseract.js-core/tesseract-core-simd-lstm.js' {
  interface Reader {
    /** Answers 0 when the language data is fine. */
    Init(folder: null, languages: string, engine: number): number;
    SetVariable(name: string, value: string): void;
    /** Takes the file "/input". Answers 0 when it is a picture. */
    SetImageFile(orientation: number, angle: number): number;
    Recognize(monitor: null): void;
    GetUTF8Text(): string;
    MeanTextConf(): number;
  }
  interface Core {
    TessBaseAPI: new () => Reader;
    FS: { writeFile(path: string, data: Uint8Array): void };
  }
  export default function createCore(options: { printErr(line: string): void }): Promise<Core>;
}
