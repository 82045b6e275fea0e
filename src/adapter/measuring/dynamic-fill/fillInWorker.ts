import type { Filling, FillSearch } from "./filling";
import type { WallSegment } from "./rings";

/** What the worker is asked; it keeps the lines of the search before where none are given. */
export type FillRequest = Omit<FillSearch, "lines"> & { readonly lines: readonly WallSegment[] | null };

/** Among fewer lines an area is found before anybody notices. */
const FEW_LINES = 2000;
const BUDGET = { room: 1000, outline: 300 };

/** Stays for the next areas: it gets faster with each. */
let worker: Worker | null = null;
/** The lines that it was sent last: it is told those of a busy sheet once. */
let sent: WeakRef<readonly WallSegment[]> | null = null;
/** It answers one search at a time. */
let latest: Promise<unknown> = Promise.resolve();

/** Like `findFilling`, but a busy sheet is searched in a worker. */
export async function fillInWorker(search: FillSearch): Promise<Filling> {
  if (search.lines.length < FEW_LINES || typeof Worker === "undefined") return fillInPage(search);
  const found = latest.then(() => askWorker(search));
  latest = found.catch(() => {});
  return found.catch((error) => {
    console.warn("The area is looked for without the worker:", error);
    return fillInPage(search);
  });
}

async function fillInPage(search: FillSearch): Promise<Filling> {
  const { findFilling } = await import("./filling");
  return findFilling(search, BUDGET);
}

async function askWorker(search: FillSearch): Promise<Filling> {
  const request: FillRequest = { ...search, lines: sent?.deref() === search.lines ? null : search.lines };
  worker ??= new Worker(new URL("./fillWorker.ts", import.meta.url), { type: "module", name: "quorvel-fill" });
  const asked = worker;
  try {
    return await new Promise<Filling>((resolve, reject) => {
      asked.onmessage = ({ data }: MessageEvent<Filling>) => resolve(data);
      asked.onerror = ({ message }) => reject(new Error(message || "it could not be started"));
      asked.postMessage(request);
      sent = new WeakRef(search.lines);
    });
  } catch (error) {
    asked.terminate();
    worker = null;
    sent = null;
    throw error;
  }
}
