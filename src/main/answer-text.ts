import { MIB } from '../shared/units.ts';

/** More than any server has to say. A few megabytes may be packed so that they fill the memory once they are unpacked. */
const MOST = 25 * MIB;

/** What a server has answered; null when that is too much, whatever length it announced. */
export async function answerText({ body }: Response): Promise<string | null> {
  const parts: Uint8Array[] = [];
  let size = 0;
  for await (const part of body ?? []) {
    size += part.length;
    if (size > MOST) return null; // leaving the loop ends the connection
    parts.push(part);
  }
  return new TextDecoder().decode(Buffer.concat(parts));
}
