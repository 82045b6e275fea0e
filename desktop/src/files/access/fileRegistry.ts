import { randomUUID } from "node:crypto";
import { resolve } from "node:path";
import type { FileToken } from "@quorvel/core/bridge/files";

/** Stands for a file however its path is written: Windows takes no notice of the case of letters. */
export function pathKey(path: string, platform = process.platform): string {
  return platform === "win32" ? path.toLowerCase() : path;
}

/** The files that the page knows. It names them by tokens, and only here a token leads back to a path. */
export class FileRegistry {
  readonly #paths = new Map<unknown, string>();
  readonly #tokens = new Map<string, FileToken>();

  constructor(
    private readonly platform = process.platform,
    private readonly tokenFor: (pathKey: string) => FileToken = () => randomUUID(),
  ) {}

  /** One file always has the same token. */
  register(path: string): FileToken {
    const whole = resolve(path);
    const key = pathKey(whole, this.platform);
    const known = this.#tokens.get(key);
    if (known) return known;
    const token = this.tokenFor(key);
    this.#tokens.set(key, token);
    this.#paths.set(token, whole);
    return token;
  }

  /** Null for anything that is no token of this registry. */
  resolve(token: unknown): string | null {
    return this.#paths.get(token) ?? null;
  }
}
