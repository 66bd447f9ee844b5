/**
 * What other areas add to this screen. Each part of it appears as soon as the area has added it: the choice between own
 * documents and those of colleagues, the search inside documents, and the assistant beside an open one.
 */
import type { FmFile } from '../../shared/bridge/library.ts';
import { signal } from '../ui/signal.ts';

export interface Panels {
  /** Colleagues' documents, in a column and a view of their own. */
  colleagues: {
    show(column: HTMLElement, view: HTMLElement): void;
    hide(): void;
    /** What this computer shares with them. */
    openSharing(): void;
  };
  /** Finds what stands inside documents, and shows it in the place of the list. */
  content: {
    show(found: HTMLElement): void;
    search(query: string): void;
    openSettings(): void;
    /** What the index keeps, for the notice on privacy; empty while there is none. */
    privacyNote(): string;
  };
  /** Answers questions about the open document. */
  assistant: {
    supports(file: FmFile): boolean;
    isOpen(): boolean;
    /** Opens and closes the panel, which lies above the document. */
    toggle(file: FmFile, panel: HTMLElement): void;
    /** Another document is open, or none. */
    fileChanged(file: FmFile | null): void;
  };
}

export const panels: Partial<Panels> = {};
/** A panel was added, opened or closed. */
export const panelsChanged = signal();

export function addPanel<K extends keyof Panels>(name: K, panel: Panels[K]) {
  panels[name] = panel;
  panelsChanged();
}
