import { join } from "node:path";
import type { RecentFile } from "@quorvel/core/bridge/files";
import { Emitter } from "@quorvel/core/events/emitter";
import type { DesktopHost } from "../platform/desktopHost";
import { readJsonSync, writeJson } from "../window/preferences/jsonFiles";
import { parseRecent, pushRecent, recentForPage, removeRecent } from "../window/preferences/recentList";

interface RecentEvents {
  changed: undefined;
}

/** The drawings that were opened or saved last. The page knows them by keys, which hold until the next listing. */
export class RecentDrawingList {
  readonly events = new Emitter<RecentEvents>();
  readonly #host: DesktopHost;
  readonly #file: string;
  #paths: readonly string[];
  #pathsByKey = new Map<unknown, string>();

  constructor(host: DesktopHost) {
    this.#host = host;
    this.#file = join(host.userData, "recent.json");
    this.#paths = parseRecent(readJsonSync(this.#file));
  }

  /** The newest first. */
  get paths(): readonly string[] {
    return this.#paths;
  }

  remember(path: string): void {
    this.#host.recentDocuments.add(path);
    this.#set(pushRecent(this.#paths, path, undefined, this.#host.platform));
  }

  forget(path: string): void {
    this.#set(removeRecent(this.#paths, path, this.#host.platform));
  }

  clear(): void {
    this.#host.recentDocuments.clear();
    this.#set([]);
  }

  /** Lists them with new keys. */
  list(): RecentFile[] {
    const { files, paths } = recentForPage(this.#paths, this.#host.platform);
    this.#pathsByKey = paths;
    return files;
  }

  pathOf(key: unknown): string | null {
    return this.#pathsByKey.get(key) ?? null;
  }

  #set(paths: readonly string[]): void {
    this.#paths = paths;
    writeJson(this.#file, paths).catch(() => {}); // the list holds for this run all the same
    this.events.emit("changed");
  }
}
