import { ostnGridPath, readOstnGrid, setOstnGrid } from "@quorvel/measure/geo/regions/ostnGrid";

/** The shift grid of Great Britain is fetched when a drawing needs it. Without it positions are right to metres only. */

export type GridState = "idle" | "loading" | "loaded" | "failed";

/** In bytes, packed or unpacked. */
const MAX_GRID_SIZE = 12e6;
const GZIP_MAGIC = [31, 139];

export class OstnGridLoader {
  #state: GridState = "idle";
  readonly #listeners = new Set<() => void>();

  constructor(
    private readonly load: (path: string) => Promise<Response> = (path) => fetch(path),
    private readonly path = `${import.meta.env.BASE_URL}${ostnGridPath}`,
  ) {}

  get state(): GridState {
    return this.#state;
  }

  /** Returns the function that removes the listener. */
  onLoaded(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** True once the grid serves. It is asked for once: what failed isn't tried again. */
  async start(): Promise<boolean> {
    if (this.#state !== "idle") return this.#state === "loaded";
    this.#state = "loading";
    const grid = await this.#read().catch(() => null);
    this.#state = grid ? "loaded" : "failed";
    if (!grid) return false;
    setOstnGrid(grid);
    for (const listener of this.#listeners) {
      try {
        listener();
      } catch (error) {
        console.error("The positions could not be worked out anew:", error);
      }
    }
    return true;
  }

  async #read() {
    const reply = await this.load(this.path);
    const bytes = reply.ok ? await unpackGrid(new Uint8Array(await reply.arrayBuffer())) : null;
    return bytes && readOstnGrid(bytes);
  }
}

/** Gives plain bytes as they are, and null for more than a grid can have. */
export async function unpackGrid(bytes: Uint8Array<ArrayBuffer>): Promise<Uint8Array | null> {
  if (!GZIP_MAGIC.every((byte, at) => bytes[at] === byte)) return bytes.length <= MAX_GRID_SIZE ? bytes : null;
  const reader = new Blob([bytes]).stream().pipeThrough(new DecompressionStream("gzip")).getReader();
  const parts: Uint8Array<ArrayBuffer>[] = [];
  let size = 0;
  for (;;) {
    const { done, value } = await reader.read();
    if (done) return new Uint8Array(await new Blob(parts).arrayBuffer());
    size += value.length;
    if (size > MAX_GRID_SIZE) {
      await reader.cancel();
      return null;
    }
    parts.push(value);
  }
}
