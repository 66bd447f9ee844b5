/** Something that others may want to hear of: `changed.on(listener)`, and whoever changes it calls `changed()`. */
export function signal<T = void>() {
  const listeners: ((payload: T) => unknown)[] = [];
  const tell = (payload: T) => {
    for (const listener of listeners) listener(payload);
  };
  return Object.assign(tell, { on: (listener: (payload: T) => unknown) => void listeners.push(listener) });
}
