import { trimAppearanceCache } from "../../widget-looks/icon-looks/appearanceSlots";

export interface PictureCacheLimits {
  readonly entries: number;
  readonly pixels: number;
}

/** Keeps pictures by key and gives up those unused for the longest time. Who asks twice gets the same promise. */
export class AppearanceCache<Pictures> {
  readonly #pictures = new Map<string, Promise<Pictures>>();
  /** In pixels, of those that are drawn. */
  readonly #sizes = new Map<string, number>();

  constructor(
    private readonly limits: PictureCacheLimits,
    private readonly sizeOf: (pictures: Pictures) => number,
  ) {}

  get(key: string, draw: () => Promise<Pictures>): Promise<Pictures> {
    const known = this.#pictures.get(key);
    const pictures = known ?? draw();
    this.#pictures.delete(key);
    this.#pictures.set(key, pictures);
    if (!known) {
      this.#trim();
      this.#follow(pictures);
    }
    return pictures;
  }

  /** Keeps each entry under the key that `rename` gives, and drops those that it gives null for. */
  rename(rename: (key: string) => string | null): void {
    const entries = [...this.#pictures].map(
      ([key, pictures]) => [rename(key), pictures, this.#sizes.get(key)] as const,
    );
    this.clear();
    for (const [key, pictures, size] of entries) {
      if (key === null) continue;
      this.#pictures.set(key, pictures);
      if (size !== undefined) this.#sizes.set(key, size);
    }
  }

  clear(): void {
    this.#pictures.clear();
    this.#sizes.clear();
  }

  async #follow(pictures: Promise<Pictures>): Promise<void> {
    const size = await pictures.then(this.sizeOf, () => null);
    // The entry may have been renamed or dropped meanwhile.
    const key = [...this.#pictures].find(([, kept]) => kept === pictures)?.[0];
    if (key === undefined) return;
    if (size === null) this.#pictures.delete(key);
    else this.#sizes.set(key, size);
    this.#trim();
  }

  #trim(): void {
    trimAppearanceCache(this.#pictures, this.#sizes, this.limits);
  }
}
