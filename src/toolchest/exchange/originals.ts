/*
 * Keeps the full-size files of shrunken JPEG pictures in a browser database, so that placing a
 * tool can use them. keepOriginal stores a file under the SHA-256 digest of its smaller form;
 * restoreOriginalJpeg decodes the picture inside a shape, computes the same digest and swaps the
 * original in. Both treat failures as "no original", and the smaller form then stays in use.
 */
import { BrowserDatabase } from "@app/state/browserDatabase";
import { base64ToBytes, bytesToBase64 } from "@quorvel/core/bytes";
import { hexText } from "@quorvel/core/hexText";
import { digest } from "@quorvel/forms/digital/keys/provider/digests";

const MAX_ORIGINALS = 16;
const MAX_TOTAL = 32_000_000;
/**
 * Checked by keepOriginal and restoreOriginalJpeg; OriginalsStore itself doesn't refuse a large
 * file.
 */
const MAX_ORIGINAL = 8_000_000;

/** The file of a picture that the chest holds in a smaller form, under the digest of that form. */
interface Original {
  readonly key: string;
  readonly bytes: Uint8Array;
}

/**
 * Held in a store of its own, so that ages and sizes can be read without loading the pictures.
 */
interface OriginalMeta {
  readonly key: string;
  /** When it was kept, in milliseconds. */
  readonly at: number;
  readonly size: number;
}

export class OriginalsStore {
  readonly #database = new BrowserDatabase("quorvel-toolchest-originals", ({ result }) => {
    for (const name of ["originals", "meta"]) result.createObjectStore(name, { keyPath: "key" });
  });

  /** The oldest ones make room. */
  async put(key: string, bytes: Uint8Array): Promise<void> {
    const all = await this.#database.ask<OriginalMeta[]>("meta", "readonly", (store) => store.getAll());
    // An entry with the same key will be overwritten, so it is neither counted nor dropped.
    const others = all.filter((meta) => meta.key !== key).toSorted((a, b) => a.at - b.at);
    const dropped: string[] = [];
    let total = others.reduce((sum, { size }) => sum + size, bytes.length);
    // The new file counts as one: with 16 others the oldest goes. The size rule stops once no
    // others are left, so a file over MAX_TOTAL would still be stored alone.
    while (others.length + 1 > MAX_ORIGINALS || (total > MAX_TOTAL && others.length > 0)) {
      const oldest = others.shift()!;
      total -= oldest.size;
      dropped.push(oldest.key);
    }
    const database = await this.#database.open();
    // One transaction covers both stores, so a picture and its meta entry are written or dropped
    // together.
    const transaction = database.transaction(["originals", "meta"], "readwrite");
    const written = new Promise<void>((resolve, reject) => {
      transaction.oncomplete = () => resolve();
      transaction.onerror = () => reject(new Error("Storage write failed."));
      transaction.onabort = () => reject(new Error("Storage write was cancelled."));
    });
    const [originals, meta] = ["originals", "meta"].map((name) => transaction.objectStore(name));
    for (const old of dropped) {
      originals!.delete(old);
      meta!.delete(old);
    }
    originals!.put({ key, bytes } satisfies Original);
    meta!.put({ key, at: Date.now(), size: bytes.length } satisfies OriginalMeta);
    await written;
  }

  async get(key: string): Promise<Uint8Array | null> {
    // Reading doesn't renew the time, so age counts from when a file was last put.
    const found = await this.#database.ask<Original | undefined>("originals", "readonly", (store) => store.get(key));
    return found?.bytes ?? null;
  }
}

const originalsStore = new OriginalsStore();

/** Without it the smaller form is placed. */
export async function keepOriginal(smaller: Uint8Array, original: Uint8Array): Promise<void> {
  if (original.length === 0 || original.length > MAX_ORIGINAL) return;
  try {
    await originalsStore.put(await digestOf(smaller), original);
  } catch (error) {
    console.warn("The original of a picture could not be kept:", error);
  }
}

async function digestOf(bytes: Uint8Array): Promise<string> {
  return hexText(await digest("SHA-256", bytes));
}

/**
 * The first group is the start of the address, the second its base64 text up to a quote or "<".
 */
const JPEG_ADDRESS = /(data:image\/jpe?g;base64,)([^"'<]*)/i;

/** The shape with the original of its first JPEG picture; null when none was kept. */
export async function restoreOriginalJpeg(shape: string): Promise<string | null> {
  const [, start, text] = JPEG_ADDRESS.exec(shape) ?? [];
  if (start === undefined || !text) return null;
  try {
    // Line breaks, also those written as %0A, are taken out before decoding.
    const smaller = base64ToBytes(text.replace(/\s|%0A/gi, ""));
    const original = await originalsStore.get(await digestOf(smaller));
    if (!original || original.length === 0 || original.length > MAX_ORIGINAL) return null;
    // Without a g flag the pattern replaces only the first match, the one that exec found above.
    return shape.replace(JPEG_ADDRESS, () => start + bytesToBase64(original));
  } catch {
    return null;
  }
}
