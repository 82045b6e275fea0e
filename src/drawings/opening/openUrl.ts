import { appStore } from "@app/state/app-store/appStore";
import { fileNameOfUrl } from "@app/state/app-store/drawingNames";
import type { Drawing } from "@app/state/drawing/drawing";
import type { Turn } from "@app/state/drawing/turns";
import { currentAdapter, engineFor } from "@app/state/engine-access/adapterAccess";
import { PREVIEW_MIN_BYTES, takeFetchedFile } from "@app/state/fetchedFile";
import { LAZY_OPEN_MIN_BYTES } from "@quorvel/viewer/rendering/memoryBudget";
import { openFrom, openWhole, restOf, showPreview, unlessGivenUp } from "./openFiles";
import { openInTurn, refuseToOpen } from "./openInTurn";

const TAIL_BYTES = 65536;
const UNREACHABLE =
  "The drawing could not be downloaded. The server may block other sites from reading it (CORS), or the address is wrong.";
export const NO_CONNECTION = "There is no connection to the network. Drawings of this computer open without one.";

/** Opens a drawing of the web in a new tab; null when that failed, which the page shows. */
export async function openPdfUrl(address: string): Promise<Drawing | null> {
  const base = globalThis.document?.baseURI;
  if (!URL.canParse(address, base)) {
    refuseToOpen(address, "That address is not a valid URL.");
    return null;
  }
  const url = new URL(address, base);
  const name = fileNameOfUrl(url);
  return openInTurn(name, {}, async (turn, signal) => {
    const fetched = await takeFetchedFile(url.href);
    signal.throwIfAborted();
    if (fetched) return openWhole(fetched, name, turn, { signal });
    const adapter = currentAdapter();
    const size = await probeRangeSize(url.href, signal);
    const open = () => adapter.openPreview(url.href, name, turn, { signal });
    const preview = size !== null && size >= PREVIEW_MIN_BYTES ? await showPreview(name, signal, open, false) : null;
    if (preview && size !== null && size >= LAZY_OPEN_MIN_BYTES) return openBig(url.href, name, turn, signal);

    const rest = preview && (await restOf(preview, signal));
    const bytes = rest ?? new Uint8Array(await (await download(url.href, signal)).arrayBuffer());
    return openWhole(bytes, name, turn, { signal, adoptPreview: preview !== null });
  });
}

/** The size of a file of which the server gives parts; null for any other. */
export async function probeRangeSize(address: string, signal?: AbortSignal): Promise<number | null> {
  try {
    const response = await fetch(address, { headers: { Range: "bytes=0-0" }, signal });
    void response.body?.cancel().catch(() => {});
    const { headers, status } = response;
    if (status !== 206 || (headers.get("Content-Encoding") ?? "identity").toLowerCase() !== "identity") return null;
    const [, total] = /^\s*bytes 0-0\/(\d{1,15})\s*$/i.exec(headers.get("Content-Range") ?? "") ?? [];
    return Number(total) > 0 ? Number(total) : null;
  } catch {
    signal?.throwIfAborted();
    return null; // the download tells why
  }
}

/** The browser keeps the file, which is then read part by part. The person stays where they are in the preview. */
async function openBig(address: string, name: string, turn: Turn, signal: AbortSignal): Promise<Drawing> {
  const { zoom: fitted } = appStore.get();
  const file = await download(address, signal);
  const { page, zoom } = appStore.get();
  if (await isEncrypted(file)) {
    return openWhole(new Uint8Array(await file.arrayBuffer()), name, turn, { signal, adoptPreview: true });
  }
  const drawing = await openFrom(file, name, turn, signal);
  const engine = engineFor(drawing);
  if (zoom !== fitted) engine.setZoom(zoom); // else the sheet goes on to fit the window
  if (page > 1) engine.goTo(page);
  return drawing;
}

async function download(address: string, signal: AbortSignal): Promise<Blob> {
  // The page's own server blocks nothing, and a browser may not have noticed yet.
  const isOwn = new URL(address).origin === globalThis.location?.origin;
  const why = isOwn || globalThis.navigator?.onLine === false ? NO_CONNECTION : UNREACHABLE;
  const response = await unlessGivenUp(fetch(address, { signal }), signal, why);
  if (!response.ok) throw new Error(`The server answered ${response.status} ${response.statusText}.`);
  return unlessGivenUp(response.blob(), signal, UNREACHABLE);
}

async function isEncrypted(file: Blob): Promise<boolean> {
  const tail = await file.slice(Math.max(0, file.size - TAIL_BYTES)).arrayBuffer();
  return new TextDecoder("latin1").decode(tail).includes("/Encrypt");
}
