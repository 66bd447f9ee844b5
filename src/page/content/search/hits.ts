import type { DocSearchHit } from '../../../shared/bridge/content.ts';
import { addTo } from '../../../shared/maps.ts';
import { type Html, html } from '../../ui/html.ts';

/** A passage with its marked words. The places are taken in their order; none goes back, or beyond the end. */
export function snippetView(snippet: string, marks: readonly (readonly [number, number])[]): Html {
  let at = 0;
  const parts = marks.map(([from, to]) => {
    const start = Math.max(at, Math.min(from, snippet.length));
    const end = Math.max(start, Math.min(to, snippet.length));
    const before = snippet.slice(at, start);
    at = end;
    return html`${before}${end > start && html`<mark>${snippet.slice(start, end)}</mark>`}`;
  });
  return html`${parts}${snippet.slice(at)}`;
}

/** The hits of each document together, where its best one stands. */
export function byDocument(hits: readonly DocSearchHit[]): DocSearchHit[][] {
  const documents = new Map<string, DocSearchHit[]>();
  for (const hit of hits) addTo(documents, hit.fileId, hit);
  return [...documents.values()];
}
