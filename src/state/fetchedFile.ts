/** From this size on a served drawing's pages are shown before it has been downloaded. */
export const PREVIEW_MIN_BYTES = 4 * 1024 * 1024;

let fetched: { readonly address: string; readonly bytes: Promise<Uint8Array | null> } | null = null;

/** Downloads the drawing that the page is going to open first. Null for a big one, and for one that can't be had. */
export function fetchFile(address: string): Promise<Uint8Array | null> {
  const bytes = download(address).catch(() => null); // whoever opens it tries again, and tells what is wrong
  fetched = { address, bytes };
  return bytes;
}

/** What was downloaded ahead of this address, once. */
export function takeFetchedFile(address: string): Promise<Uint8Array | null> | null {
  const known = fetched;
  fetched = null;
  return known?.address === address ? known.bytes : null;
}

async function download(address: string): Promise<Uint8Array | null> {
  const end = new AbortController();
  const response = await fetch(address, { signal: end.signal });
  const size = Number(response.headers.get("Content-Length") ?? Number.NaN);
  if (response.ok && size < PREVIEW_MIN_BYTES) return new Uint8Array(await response.arrayBuffer());
  end.abort();
  return null;
}
