import { randomUUID } from "node:crypto";
import type { FileToken } from "@quorvel/core/bridge/files";
import { readJsonSync, writeJson } from "../window/preferences/jsonFiles";

const MOST_FILES = 2000;
const TOKEN = /^[\da-f-]{36}$/;

/** A file has the same token in every run of the application: what the page keeps for one is found again, and by it alone. */
export class LastingTokens {
  readonly #file: string;
  /** By the path; what was asked for last comes last. */
  readonly #tokens: Map<string, FileToken>;
  #stored: Promise<void> = Promise.resolve();

  constructor(file: string) {
    this.#file = file;
    const kept = readJsonSync(file);
    this.#tokens = new Map(Array.isArray(kept) ? kept.filter(isEntry) : []);
  }

  readonly tokenFor = (path: string): FileToken => {
    const token = this.#tokens.get(path) ?? randomUUID();
    const isNew = !this.#tokens.delete(path);
    this.#tokens.set(path, token);
    if (isNew) this.#store();
    return token;
  };

  /** Only for looking whether the file is there: the page has a right to what it was given in this run alone. */
  pathOf(token: unknown): string | null {
    for (const [path, own] of this.#tokens) if (own === token) return path;
    return null;
  }

  /** Ends once all tokens are on the disk. */
  get stored(): Promise<void> {
    return this.#stored;
  }

  #store(): void {
    for (const path of [...this.#tokens.keys()].slice(0, -MOST_FILES)) this.#tokens.delete(path);
    this.#stored = writeJson(this.#file, [...this.#tokens]).catch(() => {}); // they hold for this run all the same
  }
}

function isEntry(entry: unknown): entry is [path: string, token: FileToken] {
  return Array.isArray(entry) && typeof entry[0] === "string" && typeof entry[1] === "string" && TOKEN.test(entry[1]);
}
