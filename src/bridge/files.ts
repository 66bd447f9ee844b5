/** The files that the user drops or picks in a browser, and where they lie for the back end. */
import { WITH_FOLDER } from '../shared/bridge/drop.ts';

type Call = (name: string, args: unknown[]) => Promise<any>;
interface PickRequest {
  id: number;
  multiple: boolean;
  accept: string;
}

export function createFiles(call: Call, token: string) {
  const paths = new WeakMap<File, string>();
  // Only a debugger can tell a file's path, so the back end's one reads these.
  const shown: Record<number, File[]> = {};
  Object.assign(globalThis, { talveroFiles: shown });
  let lastId = 0;
  /** Questions for files that have no answer yet. */
  const asked = new Set<number>();

  /**
   * The real paths from the window's debugger. An ordinary browser has none, and a picture dragged out of another page
   * lies nowhere on the disk: of these the back end gets a copy.
   */
  async function locate(files: File[]): Promise<string[]> {
    const id = ++lastId;
    shown[id] = files;
    try {
      const paths: string[] = await call('host.locate', [id, files.length]);
      return await Promise.all(files.map((file, i) => paths[i] || upload(file)));
    } finally {
      delete shown[id];
    }
  }
  async function upload(file: File): Promise<string> {
    try {
      const response = await fetch(`/upload/${encodeURIComponent(file.name)}`, {
        method: 'POST',
        headers: { Authorization: token },
        body: file,
      });
      return response.ok ? await response.json() : '';
    } catch {
      return ''; // a folder can't be read, and a file without a path is left out by the page
    }
  }

  return {
    pathOf: (file: File) => paths.get(file) ?? '',

    pick({ id, multiple, accept }: PickRequest) {
      const input = Object.assign(document.createElement('input'), { type: 'file', multiple, accept });
      asked.add(id);
      const answer = async () => {
        asked.delete(id);
        // The browser shows one dialog at a time, and says nothing of another that was asked for meanwhile.
        for (const unseen of asked) void call('host.picked', [unseen, []]);
        asked.clear();
        await call('host.picked', [id, await locate([...(input.files ?? [])])]);
      };
      input.onchange = answer;
      input.oncancel = answer;
      input.click();
    },

    /** Holds a drop back until the paths are known, then the page gets an equal one with the same files. */
    holdDrop(event: DragEvent) {
      const files = [...(event.dataTransfer?.files ?? [])];
      const { target } = event;
      if (!event.isTrusted || !files.length || !target) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      const dataTransfer = new DataTransfer();
      for (const file of files) dataTransfer.items.add(file);
      const items = [...event.dataTransfer!.items];
      if (items.some(item => item.webkitGetAsEntry()?.isDirectory)) dataTransfer.setData(WITH_FOLDER, 'yes');
      const { clientX, clientY, ctrlKey, shiftKey, altKey } = event;
      const again = new DragEvent('drop', {
        bubbles: true,
        cancelable: true,
        composed: true,
        dataTransfer,
        clientX,
        clientY,
        ctrlKey,
        shiftKey,
        altKey,
      });
      void locate(files).then(found => {
        files.forEach((file, i) => void paths.set(file, found[i] ?? ''));
        // What lay there may have been drawn anew meanwhile, and nobody hears of a drop outside the page.
        const isThere = target instanceof Node && target.isConnected;
        const now = isThere ? target : document.elementFromPoint(clientX, clientY);
        (now ?? document).dispatchEvent(again);
      });
    },
  };
}
