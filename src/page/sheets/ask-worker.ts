/** Has a worker of its own do one thing beside the page. */
export async function askWorker<Answer>(
  file: string,
  order: unknown,
  transfer: Transferable[] = [],
): Promise<Answer> {
  const worker = new Worker(file, { type: 'module' });
  try {
    return await new Promise<Answer>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<Answer>) => resolve(data);
      worker.onerror = ({ message }) => reject(new Error(message || `${file} ended`));
      worker.postMessage(order, transfer);
    });
  } finally {
    worker.terminate();
  }
}
