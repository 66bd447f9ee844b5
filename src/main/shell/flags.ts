/** The store's settings: text by key, kept across starts. */
export interface Flags {
  getFlag(key: string): string | undefined;
  setFlag(key: string, value: string): void;
}
